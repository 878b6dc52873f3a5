import type { CgImage, RegexRule } from "../../contract/site-config";
import { rewriteQuickly, rulesFor } from "../../story/site-regex";
import { type RegexWorker, rewriteSiteText } from "../../story/site-rewrite";

/** How the texts of a world are shown: after its author's rules, each worked out once. */
export interface DisplayTexts {
  /** The text as it is shown, or null while slow rules still have to be applied. */
  find(text: string): string | null;
  /** Without the slow rules. */
  quickly(text: string): string;
  /** The text with all the rules that could be applied in time. */
  complete(text: string): Promise<string>;
}

const REMEMBERED = 1000;

/** Nobody says that a story has been left, and a browser lets its threads go on. */
const REST_MS = 10_000;

/** One thread for all the texts, until nothing has come for a while or a pattern holds it up. */
function lastingWorker(): () => RegexWorker {
  let worker: Worker | null = null;
  let rest: ReturnType<typeof setTimeout> | undefined;
  const end = () => {
    worker?.terminate();
    worker = null;
  };
  return () => {
    clearTimeout(rest);
    worker ??= new Worker(new URL("../../story/site-regex-worker.ts", import.meta.url), { type: "module" });
    const thread = worker;
    let isDone = false;
    const call: RegexWorker = {
      onmessage: null,
      onerror: null,
      postMessage(data: unknown) {
        thread.onmessage = event => {
          isDone = event.data !== null;
          call.onmessage?.call(thread, event);
        };
        thread.onerror = event => call.onerror?.call(thread, event);
        thread.postMessage(data);
      },
      terminate() {
        if (isDone) rest = setTimeout(end, REST_MS);
        else end();
      },
    };
    return call;
  };
}

export function createDisplayTexts(rows: RegexRule[], startWorker = lastingWorker()): DisplayTexts {
  const config = { regex_replaces: rows };
  const rules = rulesFor(config, "display");
  const shown = new Map<string, string>();
  let last: Promise<unknown> = Promise.resolve();

  function keep(text: string, result: string): string {
    if (shown.size >= REMEMBERED) shown.clear();
    shown.set(text, result);
    return result;
  }
  const quickly = (text: string) => rewriteQuickly(text, rules);
  return {
    find(text) {
      if (rules.length === 0) return text;
      const result = shown.get(text);
      if (result !== undefined) return result;
      const quick = quickly(text);
      return quick.complete ? keep(text, quick.text) : null;
    },
    quickly: text => quickly(text).text,
    complete(text) {
      // One after another: a page of messages would start a thread for each of them.
      const result = last.then(
        () =>
          shown.get(text) ??
          rewriteSiteText(config, text, "display", undefined, startWorker)
            .catch(() => quickly(text).text)
            .then(result => keep(text, result)),
      );
      last = result;
      return result;
    },
  };
}

/** The pictures that a reply calls up by its words: those in the text, and the one behind the story. */
export function matchCgImages(images: CgImage[], text: string): { chat: string[]; bg?: string } {
  const called = images.filter((one): one is CgImage & { image: string } => !!one.image && isCalled(one, text));
  return {
    chat: called.filter(one => one.region !== "bg").map(one => one.image),
    bg: called.findLast(one => one.region === "bg")?.image,
  };
}

function isCalled({ keywords = "", match_mode }: CgImage, text: string): boolean {
  const words = String(keywords)
    .split(/[,，、\s]+/)
    .filter(Boolean);
  if (words.length === 0) return false;
  return match_mode === "and" ? words.every(word => text.includes(word)) : words.some(word => text.includes(word));
}
