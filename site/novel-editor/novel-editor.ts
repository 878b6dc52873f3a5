import type { NovelRequest, OpenedChapter, OpenedNovel } from "../../contract/novel";
import { failureText } from "../../kit/failures";
import { element, html } from "../../kit/markup";
import { onSaveKey } from "../../kit/save-key";
import { closeByWayBack } from "../../kit/way-back";
import { drop, polish, polishAll, stopModel, take } from "./novel-revisions";
import { clearEditor, layOut, type NovelEditor, say, toggleReading, write } from "./open-editor";
import { type EditsKeeper, keepEdits } from "./unsaved-edits";
import "./novel-editor.css";

/** Opens the editor on a novel. While one is open, this only brings it to the front. */
export function open(request: NovelRequest, onClose?: () => void): void {
  const present = document.querySelector<HTMLDialogElement>(".novel-editor");
  if (present) {
    present.focus();
    return;
  }
  const dialog = element<HTMLDialogElement>(frame);
  const close = () => void askToClose(dialog);
  dialog.querySelector("[data-act=close]")?.addEventListener("click", close);
  dialog.addEventListener("cancel", event => {
    event.preventDefault();
    close();
  });
  // The browser's own Escape can't be refused twice, and may close the dialogs beneath as well; `closedby` turns it off.
  dialog.addEventListener("keydown", event => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    close();
  });
  let stop = () => {};
  dialog.addEventListener("close", () => {
    endWayBack();
    stop();
    dialog.remove();
    onClose?.();
  });
  document.body.append(dialog);
  dialog.showModal();
  const endWayBack = closeByWayBack(close);
  dialog.focus();

  async function load(): Promise<void> {
    try {
      const novel = (await request({ action: "open" })) as OpenedNovel;
      const keeper = await keepEdits(novel.saveId);
      if (dialog.open) stop = edit(dialog, novel, request, keeper);
      else keeper.leave();
    } catch (error) {
      say(dialog, failureText(error, "无法打开小说。"), true);
      dialog.querySelector(".ui-tide")?.remove();
    }
  }
  void load();
}

async function askToClose(dialog: HTMLDialogElement): Promise<void> {
  const { unsaved, waits } = dialog.dataset;
  const [question, answer] =
    unsaved === "edits"
      ? ["关闭前舍弃尚未保存的小说修改？", "舍弃修改"]
      : ["关闭前舍弃还没有采用的 AI 修订稿？", "舍弃修订稿"];
  // Another window has saved the novel. Whoever opens it anew, as they are told to, finds their words in it.
  if (waits === undefined) {
    if (unsaved && !(await ask(question, answer))) return;
    delete dialog.dataset.unsaved;
  }
  dialog.close();
}

/** What was saved comes back with the keyboard; what wasn't would be gone with the window. */
async function askToTake(editor: NovelEditor, chapters: OpenedChapter[]): Promise<void> {
  const { revisions, told } = editor;
  const taken = chapters.filter(({ id }) => revisions.has(id));
  const isSaved = taken.every(({ id, text }) => text === told.get(id));
  if (isSaved || (await ask("用修订稿替换你没有保存的文字？", "替换"))) take(editor, taken);
}

/** Runs what puts an end to rewritten texts. Those that are the writer's own go only when they say so. */
async function askToDrop(editor: NovelEditor, chapters: OpenedChapter[], run: () => unknown): Promise<void> {
  const isOwn = chapters.some(({ id }) => editor.own.has(id));
  if (!isOwn || (await ask("舍弃修订稿中你没有保存的文字？", "舍弃"))) await run();
}

async function ask(words: string, answer: string): Promise<boolean> {
  if (document.querySelector(".novel-question[open]")) return false;
  const question = element<HTMLDialogElement>(html`
    <dialog class="novel-question" role="alertdialog" aria-labelledby="novel-question">
      <h2 id="novel-question">${words}</h2>
      <footer>
        <button type="button" class="wr-btn" data-act="stay">继续编辑</button>
        <button type="button" class="wr-btn danger" data-act="go">${answer}</button>
      </footer>
    </dialog>`);
  question.addEventListener("click", event => {
    const act = (event.target as Element).closest<HTMLElement>("[data-act]")?.dataset.act;
    if (act) question.close(act);
  });
  document.body.append(question);
  question.showModal();
  await new Promise(closed => question.addEventListener("close", closed));
  question.remove();
  return question.returnValue === "go";
}

/** Puts a loaded novel into the dialog. Gives what ends everything that still runs. */
function edit(dialog: HTMLDialogElement, novel: OpenedNovel, request: NovelRequest, keeper: EditsKeeper): () => void {
  const editor = layOut(dialog, novel, request, keeper);
  dialog.addEventListener("click", event => {
    const act = (event.target as Element).closest<HTMLElement>("[data-act]")?.dataset.act;
    void acts.get(act)?.(editor);
  });
  onSaveKey(dialog, () => void write(editor, "save"));
  return () => {
    stopModel(editor);
    clearEditor(editor);
  };
}

const acts = new Map<string | undefined, (editor: NovelEditor) => unknown>([
  ["polish", editor => askToDrop(editor, [editor.chapter], () => polish(editor, [editor.chapter]))],
  ["polish-all", editor => askToDrop(editor, editor.novel.chapters, () => polishAll(editor))],
  ["stop", stopModel],
  ["read", toggleReading],
  ["take", editor => askToTake(editor, [editor.chapter])],
  ["take-all", editor => askToTake(editor, editor.novel.chapters)],
  ["drop", editor => askToDrop(editor, [editor.chapter], () => drop(editor))],
  ["save", editor => write(editor, "save")],
  ["export", editor => write(editor, "export")],
]);

const frame = html`
  <dialog class="novel-editor" aria-label="小说编辑器" tabindex="-1" closedby="none">
    <header>
      <div>
        <p class="novel-source" translate="no"></p>
        <h2>整理成小说</h2>
      </div>
      <button type="button" class="wr-btn text" data-act="close" aria-label="关闭小说编辑器">关闭</button>
    </header>
    <div class="novel-bar">
      <p role="status">正在读取当前时间线…</p>
      <div class="novel-tools" data-loaded hidden>
        <button type="button" class="wr-btn text" data-act="stop" hidden>停止整理</button>
        <button type="button" class="wr-btn text" data-act="polish" data-model>AI 整理本章</button>
        <button type="button" class="wr-btn text" data-act="polish-all" data-model>AI 整理全书</button>
        <span class="novel-price l-muted" hidden></span>
        <button type="button" class="wr-btn text" data-act="read">朗读本章</button>
      </div>
      <div class="ui-tide"></div>
    </div>
    <div class="novel-work" data-loaded hidden>
      <div class="novel-contents">
        <label class="ui-field"><span>书名</span><input name="title" maxlength="200" autocomplete="off"></label>
        <h3>目录</h3>
        <ol role="listbox" tabindex="0" aria-label="选择章节"></ol>
        <p class="novel-count l-muted"></p>
      </div>
      <div class="novel-room">
        <details class="novel-gallery" hidden></details>
        <section class="novel-revision" aria-labelledby="novel-revision" hidden>
          <header>
            <h3 id="novel-revision">AI 修订稿</h3>
            <div class="ui-actions">
              <button type="button" class="wr-btn small" data-act="take" data-busy="off">采用本章</button>
              <button type="button" class="wr-btn small" data-act="take-all" data-busy="off">采用全部修订</button>
              <button type="button" class="wr-btn text" data-act="drop" data-busy="off">舍弃本章修订</button>
            </div>
          </header>
          <div class="novel-revised" translate="no"></div>
        </section>
      </div>
    </div>
    <footer data-loaded hidden>
      <label>
        <span>导出格式</span>
        <select name="format" data-busy="off">
          <option value="html">图文小说（HTML）</option>
          <option value="txt">纯文字（TXT）</option>
        </select>
      </label>
      <button type="button" class="wr-btn" data-act="export" data-busy="off">导出小说</button>
      <button type="button" class="wr-btn primary" data-act="save" data-busy="off" aria-keyshortcuts="Control+S">保存书稿</button>
    </footer>
  </dialog>`;
