import type { ModelMessage } from "../../contract/bridge";
import { cutText } from "../../contract/chat";
import type { Book, Draft } from "../../contract/library";
import { keepEntries, SENT, whileResting } from "../../kit/dialogs";
import { failureText, showStatus } from "../../kit/failures";
import { option } from "../../kit/form-fields";
import { icon } from "../../kit/icons";
import { element, html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { foreignLanguage } from "../../story/narrator";
import { endOf, startOf } from "../../story/plain-text";

export type HelpKind = "开场候选" | "人物语气" | "世界设定" | "校对建议";
const kinds: HelpKind[] = ["开场候选", "人物语气", "世界设定", "校对建议"];

/** A text of the draft. It is found again whenever it is read or written: undo and other windows replace the book. */
export interface HelpTarget {
  title: string;
  /** Undefined when the text has gone. */
  read(): string | undefined;
  /** What is selected in it at the moment. */
  selected(): { start: number; end: number } | undefined;
  write(text: string): void;
}

/** What a model is to write about. */
interface Passage {
  /** The whole text in which it stands, from `start` to `end`. */
  text: string;
  start: number;
  end: number;
  quoted: string;
  around: string;
}

interface HelpOptions {
  target: HelpTarget;
  /** Names the target among all drafts. */
  about: string;
  kind?: HelpKind;
  /** The page that offered the help. */
  scope: HTMLElement;
}

/** So much of a long text is told before and behind what is selected. */
const AROUND = 2000;

const GONE = "原文所在的位置已被移除，建议仍保留在这里，可以复制。";

/** Ends when the words in it are kept. */
export async function closeHelp(): Promise<void> {
  const box = document.querySelector<HTMLDialogElement>(".la-floating");
  if (!box) return;
  const closed = new Promise(done => box.addEventListener("close", done));
  box.close();
  await closed;
}

/**
 * Asks a model for passages, lets the author compare and change them, and puts one into the draft. The author may go on to
 * another text beside it, so it names its own; of two, nobody would know which one writes where.
 */
export async function aiHelp(
  ctx: PageContext,
  draft: Pick<Draft, "book">,
  { target, about, kind = "开场候选", scope }: HelpOptions,
): Promise<void> {
  await closeHelp();
  let passage = passageIn(target);
  const box = element<HTMLDialogElement>(html`
    <dialog class="l-dialog la-floating" aria-label="辅助写作">
      <header><h2>辅助写作</h2><button type="button" class="l-close" data-close aria-label="关闭">${icon("x", 18)}</button></header>
      <div class="dlg-body la-form">
        ${target.title && html`<h3 translate="no">${target.title}</h3>`}
        <p class="la-note">生成建议时会将作品名称、当前节点正文和写作要求发给已配置的模型。</p>
        <label class="ui-field"><span>候选类型</span><select name="kind">${kinds.map(one => option(one, one, one === kind))}</select></label>
        <label class="ui-field"><span>写作要求</span><textarea class="st-sheet" name="wish" style="--rows:2" placeholder="例如：保持悬疑气氛，补写窗外的声音。" translate="no"></textarea></label>
        <div class="ui-actions"><button type="button" class="wr-btn primary" data-ask>生成建议</button></div>
        <p class="l-muted" role="status"></p>
        <div class="la-form" data-answer hidden>
          <label class="ui-field"><span>比较候选</span><select name="candidate"></select></label>
          <details class="la-fold"><summary>对照原稿</summary><blockquote class="wr-prose" translate="no">${passage.quoted}</blockquote><p data-now translate="no"></p></details>
          <label class="ui-field"><span>建议正文（可编辑）</span><textarea class="st-sheet book" name="text" style="--rows:5" translate="no"></textarea></label>
          <div class="ui-actions">
            <button type="button" class="wr-btn" data-append>${kind === "开场候选" ? "追加到节点正文" : "追加到当前条目"}</button>
            <button type="button" class="wr-btn" data-replace>替换选中原文</button>
            <button type="button" class="wr-btn text" data-drop>放弃建议</button>
          </div>
        </div>
      </div>
    </dialog>`);
  const find = <Kind extends HTMLElement>(selector: string) => box.querySelector(selector) as Kind;
  const [status, answer, now] = [find("[role=status]"), find("[data-answer]"), find("[data-now]")];
  const [wish, text] = [find<HTMLTextAreaElement>("[name=wish]"), find<HTMLTextAreaElement>("[name=text]")];
  const [choice, type] = [find<HTMLSelectElement>("[name=candidate]"), find<HTMLSelectElement>("[name=kind]")];
  const say = (message: string, isFailure?: boolean) => showStatus(status, message, isFailure);
  const candidates: string[] = [];
  const abort = new AbortController();

  async function request(): Promise<void> {
    if (!wish.value.trim()) {
      say("请先填写写作要求。", true);
      wish.focus();
      return;
    }
    say("正在生成建议…");
    const { book } = draft;
    // Its author may have gone on writing beside the help, or mean another passage now.
    passage = passageIn(target, passage);
    const { text: start, quoted, around } = passage;
    find("blockquote").textContent = quoted;
    try {
      const about = [
        `作品：《${book.title}》`,
        `条目或场景：${target.title}`,
        // What a selected word means shows in the text around it.
        ...(quoted === start ? [] : [`上下文：${around}`]),
        `目标原文：${quoted}`,
        `类型：${type.value}`,
      ].join("\n");
      const asked = `写作要求：${wish.value}`;
      // Whoever asks for less or more means the candidate in front of them, as they have left it.
      const shown = text.value.trim();
      const talk: ModelMessage[] = shown
        ? [
            { role: "user", content: about },
            { role: "assistant", content: shown },
            { role: "user", content: asked },
          ]
        : [{ role: "user", content: `${about}\n${asked}` }];
      let cut = "";
      const reply = await ctx.api.chat({
        purpose: "create",
        signal: abort.signal,
        onCut: by => (cut = cutText(by, "这份建议")),
        messages: [{ role: "system", content: roleFor(book) }, ...talk],
      });
      if (!reply.trim()) throw new Error("模型返回了空内容。");
      addCandidate(reply);
      answer.scrollIntoView({ block: "end" });
      const current = target.read();
      const isSame = current === start || (current === undefined && !start);
      say(cut + (isSame ? "草稿尚未变更。" : "生成期间原稿有改动，请对照后采纳。"));
      now.textContent = isSame ? "" : `当前手稿：${current ?? ""}`;
    } catch (error) {
      if (!abort.signal.aborted) say(`生成失败：${failureText(error)}`, true);
    }
  }

  function addCandidate(words: string): void {
    candidates.push(words);
    // Whoever is writing in another one goes on there.
    const isShown = document.activeElement !== text;
    choice.append(new Option(`候选 ${candidates.length}`, String(candidates.length - 1), false, isShown));
    if (isShown) text.value = words;
    answer.hidden = false;
  }

  /** Writes into the draft as it is now. */
  function take(change: (current: string, words: string) => string | undefined): void {
    const words = text.value.trim();
    const current = target.read();
    if (!words) return;
    if (current === undefined) {
      say(GONE, true);
      return;
    }
    const next = change(current, words);
    if (next === undefined) return;
    target.write(next);
    // The draft may have been deleted elsewhere.
    if (target.read() === next) box.close(SENT);
  }

  const on = (selector: string, act: () => unknown) => find(selector).addEventListener("click", () => void act());
  on("[data-close]", () => box.close());
  on("[data-drop]", () => box.close(SENT));
  on("[data-ask]", () => whileResting(find<HTMLButtonElement>("[data-ask]"), request));
  on("[data-append]", () => take((current, words) => (current ? `${current}\n\n${words}` : words)));
  on("[data-replace]", () =>
    take((current, words) => {
      const meant = target.selected() ?? (current === passage.text ? passage : undefined);
      if (meant) return current.slice(0, meant.start) + words + current.slice(meant.end);
      say("原稿已有改动。可对照后追加建议，或重新选取当前原文。");
      now.textContent = `当前手稿：${current}`;
      find<HTMLDetailsElement>("details").open = true;
      return undefined;
    }),
  );
  box.addEventListener("keydown", event => {
    if (event.key === "Escape") box.close();
  });
  choice.addEventListener("change", () => void (text.value = candidates[Number(choice.value)] ?? ""));
  text.addEventListener("input", () => void (candidates[Number(choice.value)] = text.value));

  // The help belongs to its page: it goes when the author goes elsewhere.
  const watcher = new MutationObserver(() => {
    if (!scope.isConnected || scope.closest("[hidden]")) box.close();
  });
  watcher.observe(document.body, { subtree: true, childList: true, attributes: true, attributeFilter: ["hidden"] });
  box.addEventListener("close", () => {
    watcher.disconnect();
    abort.abort();
    box.remove();
  });
  document.body.append(box);
  box.show();
  wish.focus();
  // What was made of a suggestion is kept too.
  answer.hidden = false;
  keepEntries(ctx, box, about);
  if (text.value) addCandidate(text.value);
  else answer.hidden = true;
}

/** What is selected in a text, or still was when it was last looked at. Without a selection the whole text is meant. */
function passageIn(target: HelpTarget, last?: Passage): Passage {
  const text = target.read() ?? "";
  const isSame = text === last?.text;
  const { start, end } = target.selected() ?? (isSame ? last : { start: 0, end: text.length });
  const quoted = text.slice(start, end);
  const around = endOf(text.slice(0, start), AROUND) + quoted + startOf(text.slice(end), AROUND);
  return { text, start, end, quoted, around };
}

const roleFor = (book: Book): string =>
  `你是互动小说作者的${foreignLanguage(book) || "中文"}写作助手。根据给定场景与作者要求提出可直接采用的正文，保留角色和剧情事实。只写一份正文，不加说明。`;
