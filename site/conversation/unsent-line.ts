import type { UnfinishedAnswer, UnfinishedRequest } from "../../contract/play";
import { marksOfOthers, pageName, recall, remember, tabKey } from "../requests/page-memory";
import { siteApi } from "../requests/site-api";
import { draftKey, type PlayPlace, placeFields } from "./play-place";

/**
 * What has been typed in a conversation and not sent. It belongs to the save, so that every window finds it. While somebody
 * writes on it here, no other window has these words.
 */
export interface UnsentLine {
  conversation: string;
  words: string;
  /** The line as the save has it for this page. */
  kept: string;
  /** When the last letter was written. */
  at: number;
  /** Somebody is at the field. */
  isOpen: boolean;
  /** The service knows that. */
  isHeld: boolean;
  /** Words of this page have gone to the service, where others can take them up. */
  isTold?: boolean;
  /** Told of words that others had left here, and of what stood in their place. */
  onWords(words: string, before: string): void;
  timer?: ReturnType<typeof setTimeout>;
  /** When the first letter was written that the service hasn't been told. */
  waitsSince?: number;
  /** What the browser's own storage has of it. */
  mark?: string;
  /** Settles when the service knows all of it, or can't be told. */
  keeping?: Promise<void>;
}

/** Typing rests. */
const REST_MS = 400;
/** A browser that is killed has written nothing of the last seconds to its own storage. */
const LONGEST_WAIT_MS = 1500;

export const noLine: UnsentLine = {
  conversation: "",
  words: "",
  kept: "",
  at: 0,
  isOpen: false,
  isHeld: false,
  onWords() {},
};

/** Keeps the words once typing rests. Until then the browser's own storage has them. */
export function write(place: PlayPlace, line: UnsentLine, words: string): void {
  line.words = words;
  line.at = Date.now();
  line.mark = JSON.stringify([pageName(), line.kept, words, line.at]);
  remember(tabKey(draftKey(place, line.conversation)), line.mark);
  line.waitsSince ??= line.at;
  clearTimeout(line.timer);
  line.timer = setTimeout(() => void keep(place, line), Math.min(REST_MS, line.waitsSince + LONGEST_WAIT_MS - line.at));
}

/** Notes what is typed before the line has come. As if another page had written it, it joins what stands there. */
export const noteEarly = (place: PlayPlace, conversation: string, words: string): void =>
  remember(tabKey(draftKey(place, conversation)), JSON.stringify([crypto.randomUUID(), "", words, Date.now()]));

/** Somebody turns to the field: what still stands there is theirs from then on. */
export function takeUp(place: PlayPlace, line: UnsentLine): Promise<void> {
  line.isOpen = true;
  return keep(place, line);
}

/** Somebody turns away, or the page goes. Whoever comes next, here or elsewhere, finds the words. */
export function leave(place: PlayPlace, line: UnsentLine): void {
  line.isOpen = false;
  void keep(place, line);
}

/** Nobody else can have these words. */
export const isOwn = ({ conversation, isHeld, isTold, kept }: UnsentLine): boolean =>
  !conversation || isHeld || (!kept && !isTold);

/** Nobody writes on it here, and the service knows all of that. */
export const isLeft = ({ isOpen, isHeld, keeping, words, kept }: UnsentLine): boolean =>
  !isOpen && !isHeld && !keeping && words === kept;

function keep(place: PlayPlace, line: UnsentLine): Promise<void> {
  clearTimeout(line.timer);
  delete line.waitsSince;
  line.keeping ??= tellAll(place, line).finally(() => delete line.keeping);
  return line.keeping;
}

/** Tells the service what it doesn't know yet of the line. */
async function tellAll(place: PlayPlace, line: UnsentLine): Promise<void> {
  if (!line.conversation) return;
  const tell = (fields: Partial<UnfinishedRequest>) => tellOfLine(place, line.conversation, fields);
  try {
    while (line.words !== line.kept || line.isOpen !== line.isHeld) {
      const { words: draft, kept: before, at, isOpen, isHeld } = line;
      if (isOpen && !isHeld) {
        const { draft: found } = await tell({ line: "taken" });
        // Somebody may have begun to write meanwhile.
        const { words } = line;
        Object.assign(line, { kept: found, words: merged(before, words, found) });
        if (line.words !== words) line.onWords(line.words, words);
      } else {
        // Others may take it up before the answer is here.
        line.isHeld = isOpen;
        line.isTold = draft !== "";
        await tell({ draft, before, at, ...(!isOpen && { line: "left" }) });
        line.kept = draft;
      }
      line.isHeld = isOpen;
    }
    const key = tabKey(draftKey(place, line.conversation));
    if (recall(key) === line.mark) remember(key, null);
  } catch {
    // The words stay in the browser's own storage, and the next letter tries again.
  }
}

const tellOfLine = (
  place: PlayPlace,
  conversation: string,
  fields: Partial<UnfinishedRequest>,
): Promise<UnfinishedAnswer> => {
  const body: UnfinishedRequest = { conversation_id: conversation, page: pageName(), ...fields };
  return siteApi.post("/conversations/unfinished", { ...body, ...placeFields(place) });
};

/** Tells what this tab had noted when it was loaded anew or turned away, before it asks for the line. */
export async function tellOwnMark(place: PlayPlace, conversation: string): Promise<void> {
  const key = draftKey(place, conversation);
  const mark = recall(tabKey(key));
  if (mark === null) return;
  const isTold = await tellMark(place, conversation, mark);
  if (recall(tabKey(key)) === mark) remember(tabKey(key), null);
  if (isTold) return;
  // What is typed next would take its place, so it waits as the words of a page that is gone.
  const { before, draft, at } = readMark(mark);
  const page = crypto.randomUUID();
  remember(`${key}_${page}`, JSON.stringify([page, before, draft, at]));
}

/** Tells what a page that is gone had noted, in its name. False when the service doesn't hear of it. */
export const tellMark = (place: PlayPlace, conversation: string, mark: string): Promise<boolean> =>
  tellOfLine(place, conversation, { ...readMark(mark), line: "late" }).then(
    () => true,
    () => false,
  );

/** Earlier versions noted the words alone. */
function readMark(mark: string): Partial<UnfinishedRequest> {
  try {
    const [page, before, draft, at] = JSON.parse(mark) as [string, string, string, number];
    if (typeof draft === "string") return { page, before, draft, at };
  } catch {
    // The words themselves.
  }
  return { page: "earlier", before: "", draft: mark, at: 1 };
}

/** How long a tab that lives may take to keep what was typed in it. */
const LONGEST_KEEPING_MS = 2500;

/** What other tabs of this browser have noted under a key and don't look after any more, by the whole name. */
export async function findAbandoned(key: string): Promise<Map<string, string>> {
  const noted = marksOfOthers(key);
  if (noted.size === 0) return noted;
  await new Promise(done => setTimeout(done, LONGEST_KEEPING_MS));
  return new Map([...marksOfOthers(key)].filter(([name, text]) => noted.get(name) === text));
}

/** Takes over those of them that nobody has changed or taken over since. */
export function takeAbandoned(marks: Map<string, string>): string[] {
  const abandoned = [...marks].filter(([name, text]) => recall(name) === text);
  for (const [name] of abandoned) remember(name, null);
  return abandoned.map(([, text]) => text);
}

/**
 * What is to stand in the field when somebody has written there since `before`, and the service has found other words in its
 * place. What is no longer among them is being written on elsewhere, or has been sent. Writing goes on at the end.
 */
function merged(before: string, words: string, found: string): string {
  if (words === before) return found;
  const [old, lines] = [`\n${before}\n`, `\n${found}\n`];
  const isThere = !before || lines.includes(old);
  const others = before && isThere ? lines.replace(old, "\n").slice(1, -1) : found;
  // Words that came back may stand above it.
  const at = isThere ? -1 : `\n${words}`.indexOf(`\n${before}`);
  const own =
    at < 0 ? [words] : [words.slice(0, at), words.slice(at + before.length)].map(text => text.replace(/^\n|\n$/g, ""));
  return [others, ...own].filter(Boolean).join("\n");
}
