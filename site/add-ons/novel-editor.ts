import type { NovelFormat, NovelRequest, OpenedChapter, OpenedNovel } from "../../contract/novel";
import { failureText } from "../../src/kit/failures";
import { element, fill, html } from "../../src/kit/markup";
import { endOf } from "../../src/story/plain-text";
import { createReader } from "./read-aloud";
import "./novel-editor.css";

const LEAD_IN_LENGTH = 1300;
/** The browser types in a few hundred lines a second. */
const LONGEST_TYPED = 20_000;
const UNSAVED = "有未保存的修改";

/** Opens the editor on a novel. While one is open, this only brings it to the front. */
export function open(request: NovelRequest, onClose?: () => void): void {
  const present = document.querySelector<HTMLDialogElement>(".novel-editor");
  if (present) {
    present.focus();
    return;
  }
  const dialog = element<HTMLDialogElement>(frame);
  const close = () => askToClose(dialog);
  dialog.querySelector("[data-act=close]")?.addEventListener("click", close);
  dialog.addEventListener("cancel", event => {
    event.preventDefault();
    close();
  });
  // The browser's own Escape can't be refused twice, and may close the dialogs beneath as well; `closedby` turns it off.
  dialog.addEventListener("keydown", event => {
    if (event.key !== "Escape" || event.isComposing) return;
    event.preventDefault();
    close();
  });
  let stop = () => {};
  dialog.addEventListener("close", () => {
    stop();
    dialog.remove();
    onClose?.();
  });
  document.body.append(dialog);
  dialog.showModal();
  dialog.focus();

  async function load(): Promise<void> {
    try {
      const novel = (await request({ action: "open" })) as OpenedNovel;
      if (dialog.open) stop = edit(dialog, novel, request);
    } catch (error) {
      say(dialog, messageOf(error, "无法打开小说。"), true);
      dialog.querySelector(".ui-tide")?.remove();
    }
  }
  void load();
}

function say(dialog: HTMLDialogElement, message: string, isFailure = false): void {
  const status = dialog.querySelector("[role=status]") as HTMLElement;
  // Said once, not again at every letter typed.
  if (status.textContent !== message) status.textContent = message;
  status.classList.toggle("failed", isFailure);
}

const messageOf = (error: unknown, otherwise: string): string =>
  error instanceof Error && error.message ? failureText(error) : otherwise;

function askToClose(dialog: HTMLDialogElement): void {
  if (!dialog.hasAttribute("data-unsaved")) {
    dialog.close();
    return;
  }
  if (document.querySelector(".novel-question")) return;
  const question = element<HTMLDialogElement>(html`
    <dialog class="novel-question" role="alertdialog" aria-labelledby="novel-question">
      <h2 id="novel-question">关闭前舍弃尚未保存的小说修改？</h2>
      <footer>
        <button type="button" class="l-btn" data-act="stay">继续编辑</button>
        <button type="button" class="l-btn danger" data-act="discard">舍弃修改</button>
      </footer>
    </dialog>`);
  question.addEventListener("close", () => question.remove());
  question.addEventListener("click", event => {
    const act = (event.target as Element).closest<HTMLElement>("[data-act]")?.dataset.act;
    if (act) question.close();
    if (act === "discard") dialog.close();
  });
  document.body.append(question);
  question.showModal();
}

/** Puts a loaded novel into the dialog. Gives what ends everything that still runs. */
function edit(dialog: HTMLDialogElement, novel: OpenedNovel, request: NovelRequest): () => void {
  const { chapters } = novel;
  const find = <Kind extends Element = HTMLButtonElement>(selector: string) => dialog.querySelector(selector) as Kind;
  const desk = find<HTMLElement>(".novel-desk");
  const tide = find<HTMLElement>(".ui-tide");
  const titleField = find<HTMLInputElement>("[name=title]");
  const chapterField = find<HTMLInputElement>("[name=chapter]");
  const textField = find<HTMLTextAreaElement>("[name=text]");
  const formatField = find<HTMLSelectElement>("[name=format]");
  const revision = find<HTMLElement>(".novel-revision");
  const stopButton = find("[data-act=stop]");
  const readButton = find("[data-act=read]");
  const contents = createContents(find<HTMLElement>("[role=listbox]"), chapters, showChapter, () => textField.focus());
  const gallery = createGallery(find<HTMLDetailsElement>(".novel-gallery"), request, {
    onChange() {
      showCount();
      noteEdit();
    },
    onFailure: tellFailure,
  });

  /** By chapter id: rewritten texts that the writer hasn't taken or dropped yet. */
  const revisions = new Map<string, string>();
  /** Where the writer was in a chapter, by its id. */
  const places = new Map<string, { top: number; caret: number }>();
  let chapter = chapters[0] as OpenedChapter;
  let edits = 0;
  let savedEdits = 0;
  let isBusy = false;
  let polishing: { control: AbortController; job: string } | null = null;

  const reader = createReader({
    onStop: () => showReading(false),
    onFailure: () => tell("本机语音未能朗读，请检查系统语音和音频输出。", true),
  });

  function tell(message: string, isFailure = false): void {
    say(dialog, message, isFailure);
  }

  function tellFailure(error: unknown): void {
    tell(messageOf(error, "操作失败，请重试。"), true);
  }

  function noteUnsaved(): void {
    dialog.toggleAttribute("data-unsaved", edits !== savedEdits || revisions.size > 0);
  }

  function noteEdit(): void {
    edits++;
    noteUnsaved();
    tell(UNSAVED);
  }

  function showChapter(next: OpenedChapter): void {
    reader.stop();
    places.set(chapter.id, { top: desk.scrollTop, caret: textField.selectionStart });
    chapter = next;
    contents.select(chapters.indexOf(chapter));
    chapterField.value = chapter.title;
    textField.value = chapter.text;
    updatePreview();
    gallery.show(chapter);
    const { top, caret } = places.get(chapter.id) ?? { top: 0, caret: 0 };
    textField.setSelectionRange(caret, caret);
    desk.scrollTop = top;
  }

  function updatePreview(): void {
    const text = revisions.get(chapter.id);
    revision.hidden = text === undefined;
    desk.classList.toggle("compares", text !== undefined);
    find<HTMLElement>(".novel-revised").textContent = text ?? "";
    find("[data-act=take-all]").hidden = revisions.size < 2;
    showCount();
  }

  function showCount(): void {
    find<HTMLElement>(".novel-count").textContent = `共 ${chapters.length} 章 · 本章 ${chapter.imageCount} 幅插图`;
  }

  function setRevision(of: OpenedChapter, text: string | null): void {
    if (text === null) revisions.delete(of.id);
    else revisions.set(of.id, text);
    contents.mark(chapters.indexOf(of), text !== null);
    noteUnsaved();
  }

  /** While the model writes, the texts that it was given stay as they are. A save takes nobody's pen away. */
  function setBusy(work: "" | "polish" | "write"): void {
    isBusy = work !== "";
    const isPolishing = work === "polish";
    for (const field of [titleField, chapterField, textField]) field.readOnly = isPolishing;
    contents.setDisabled(isPolishing);
    for (const button of dialog.querySelectorAll<HTMLButtonElement>("[data-busy=off]")) button.disabled = isBusy;
    for (const button of dialog.querySelectorAll<HTMLButtonElement>("[data-model]"))
      button.disabled = isBusy || !novel.model;
    gallery.setDisabled(isBusy);
    tide.hidden = !isBusy;
    tide.removeAttribute("style");
    stopButton.hidden = !isPolishing;
    stopButton.disabled = false;
  }

  /** A button that was switched off loses the focus; it comes back unless the writer has gone elsewhere. */
  async function whileBusy(work: "polish" | "write", task: () => Promise<void>): Promise<void> {
    const before = document.activeElement as HTMLElement | null;
    setBusy(work);
    if (work === "polish") stopButton.focus();
    await task();
    if (!dialog.open) return;
    const isLost = document.activeElement === document.body || document.activeElement === stopButton;
    setBusy("");
    if (isLost) before?.focus();
  }

  async function polish(chosen: OpenedChapter[]): Promise<void> {
    if (isBusy || !novel.model) return;
    const control = new AbortController();
    const { signal } = control;
    reader.stop();
    await whileBusy("polish", async () => {
      try {
        for (const [done, one] of chosen.entries()) {
          if (signal.aborted) break;
          const at = chapters.indexOf(one);
          tell(`正在整理第 ${at + 1} 章，共 ${chapters.length} 章…`);
          if (done > 0) tide.style.setProperty("--done", `${(100 * done) / chosen.length}%`);
          const job = crypto.randomUUID();
          polishing = { control, job };
          const before = chapters[at - 1];
          const preceding = before ? endOf(revisions.get(before.id) ?? before.text, LEAD_IN_LENGTH) : "";
          const { id, title, text } = one;
          const sent = { action: "polish", job, revision: novel.revision, id, title, text, preceding } as const;
          const answer = (await request(sent, signal)) as { text: string };
          if (!signal.aborted) setRevision(one, answer.text);
        }
        tell(signal.aborted ? "已停止，已完成的修订可逐章预览。" : "修订稿已生成，可逐章预览并选择采用。");
      } catch (error) {
        if (signal.aborted) tell("已停止整理。");
        else tellFailure(error);
      } finally {
        polishing = null;
      }
    });
    if (dialog.open) updatePreview();
  }

  /** A chapter that the writer has emptied would end the whole run. */
  function polishAll(): Promise<void> {
    const written = chapters.filter(one => one.text.trim());
    return polish(written.length > 0 ? written : [chapter]);
  }

  function stopModel(): void {
    if (!polishing) return;
    const { control, job } = polishing;
    control.abort();
    // The call ends by itself when this doesn't arrive.
    request({ action: "stop", job }).catch(() => {});
  }

  function take(taken: OpenedChapter[]): void {
    for (const one of taken) {
      const text = revisions.get(one.id);
      if (text === undefined) continue;
      one.text = text;
      setRevision(one, null);
    }
    const { text } = chapter;
    const { scrollTop } = desk;
    // Typed in rather than set, so that the writer can undo it.
    if (textField.value !== text && text.length <= LONGEST_TYPED) {
      textField.focus({ preventScroll: true });
      textField.select();
      document.execCommand("insertText", false, text);
    }
    showChapter(chapter);
    desk.scrollTop = scrollTop;
    noteEdit();
  }

  async function write(action: "save" | "export"): Promise<void> {
    if (isBusy) return;
    const written = edits;
    tell(action === "save" ? "正在保存书稿…" : "正在导出小说…");
    await whileBusy("write", async () => {
      try {
        const answer = await request({
          action,
          revision: novel.revision,
          title: novel.title,
          chapters: chapters.map(({ id, turnIds, title, text }) => ({ id, turnIds, title, text })),
          excluded: chapters
            .flatMap(one => one.illustrations)
            .filter(image => !image.included)
            .map(({ id, turnId }) => ({ id, turnId })),
          format: formatField.value as NovelFormat,
        });
        if (action === "export") return tell((answer as { saved: boolean }).saved ? "小说已导出。" : "已取消导出。");
        novel.revision = (answer as { revision: number }).revision;
        savedEdits = written;
        noteUnsaved();
        tell(edits === written ? "书稿已保存到本机。" : UNSAVED);
      } catch (error) {
        tellFailure(error);
        if (dialog.open) showMissingTitle();
      }
    });
  }

  function showMissingTitle(): void {
    const untitled = chapters.find(one => !one.title.trim());
    if (!novel.title.trim()) titleField.focus();
    else if (untitled) {
      showChapter(untitled);
      chapterField.focus();
    }
  }

  function showReading(isReading: boolean): void {
    readButton.textContent = isReading ? "停止朗读" : "朗读本章";
  }

  function toggleReading(): void {
    if (reader.isReading()) reader.stop();
    else if (reader.read(chapter.text)) showReading(true);
    else tell("本章暂无可朗读的文字。", true);
  }

  const acts = new Map<string, () => unknown>([
    ["polish", () => polish([chapter])],
    ["polish-all", polishAll],
    [
      "stop",
      () => {
        stopModel();
        stopButton.disabled = true;
        tell("正在停止整理…");
      },
    ],
    ["read", toggleReading],
    ["take", () => take([chapter])],
    ["take-all", () => take(chapters)],
    [
      "drop",
      () => {
        setRevision(chapter, null);
        updatePreview();
        textField.focus({ preventScroll: true });
        tell("已舍弃本章修订。");
      },
    ],
    ["save", () => write("save")],
    ["export", () => write("export")],
  ]);

  dialog.addEventListener("click", event => {
    const button = (event.target as Element).closest<HTMLElement>("[data-act]");
    void acts.get(button?.dataset.act ?? "")?.();
  });
  dialog.addEventListener("keydown", event => {
    if (event.key.toLowerCase() !== "s" || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    void write("save");
  });
  titleField.addEventListener("input", () => {
    novel.title = titleField.value;
    noteEdit();
  });
  chapterField.addEventListener("input", () => {
    chapter.title = chapterField.value;
    contents.rename(chapters.indexOf(chapter), chapter.title);
    noteEdit();
  });
  textField.addEventListener("input", () => {
    chapter.text = textField.value;
    reader.stop();
    setRevision(chapter, null);
    updatePreview();
    noteEdit();
  });
  chapterField.addEventListener("keydown", event => {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    textField.focus();
  });

  find<HTMLElement>(".novel-source").textContent = novel.source;
  titleField.value = novel.title;
  const canSpeak = "speechSynthesis" in window;
  readButton.disabled = !canSpeak;
  readButton.title = canSpeak ? "使用系统语音朗读当前章节" : "此系统没有提供本机朗读能力";
  for (const area of dialog.querySelectorAll<HTMLElement>("[data-loaded]")) area.hidden = false;
  showChapter(chapter);
  setBusy("");
  tell(novel.model ? "可直接编辑，或先预览 AI 修订稿。" : "可直接编辑。使用 AI 整理前，请在设置中连接文本模型。");
  contents.focus();

  return () => {
    stopModel();
    reader.stop();
    gallery.stop();
  };
}

/** The list of chapters. The arrow keys go through it, Enter goes on to the text. */
function createContents(
  list: HTMLElement,
  chapters: OpenedChapter[],
  onChoose: (chapter: OpenedChapter) => void,
  onEnter: () => void,
) {
  let current = 0;
  const row = (at: number) => list.children[at] as HTMLElement;
  const steps = new Map([
    ["ArrowDown", 1],
    ["ArrowUp", -1],
    ["PageDown", 10],
    ["PageUp", -10],
    ["End", chapters.length],
    ["Home", -chapters.length],
  ]);

  function choose(at: number): void {
    const chapter = chapters[Math.max(0, Math.min(at, chapters.length - 1))];
    if (chapter && list.ariaDisabled !== "true") onChoose(chapter);
  }

  fill(
    list,
    html`${chapters.map(
      ({ title }, at) =>
        html`<li role="option" id="novel-chapter-${at}"><span>${at + 1}</span>　<b translate="no">${title}</b></li>`,
    )}`,
  );
  list.addEventListener("click", event => {
    const chosen = (event.target as Element).closest("li");
    if (chosen) choose([...list.children].indexOf(chosen));
  });
  list.addEventListener("keydown", event => {
    const step = steps.get(event.key);
    if (step === undefined && event.key !== "Enter") return;
    event.preventDefault();
    if (step === undefined) onEnter();
    else choose(current + step);
  });

  return {
    select(at: number) {
      row(current).ariaSelected = "false";
      current = at;
      row(at).ariaSelected = "true";
      row(at).scrollIntoView({ block: "nearest" });
      list.setAttribute("aria-activedescendant", row(at).id);
    },
    rename(at: number, title: string) {
      (row(at).querySelector("b") as HTMLElement).textContent = title;
    },
    /** Shows whether a rewritten text waits there. */
    mark(at: number, isRevised: boolean) {
      row(at).querySelector("i")?.remove();
      if (isRevised) row(at).append(element(html`<i>修订</i>`));
    },
    setDisabled(isDisabled: boolean) {
      list.ariaDisabled = String(isDisabled);
    },
    focus: () => list.focus(),
  };
}

/** The illustrations of a chapter, fetched one after another while they are unfolded. */
function createGallery(
  area: HTMLDetailsElement,
  request: NovelRequest,
  parts: { onChange(): void; onFailure(error: unknown): void },
) {
  let chapter: OpenedChapter | null = null;
  /** Raised whenever the pictures that are being fetched are no longer wanted. */
  let round = 0;

  async function unfold({ illustrations }: OpenedChapter): Promise<void> {
    const own = ++round;
    const rows = illustrations.map(
      ({ name, included }, at) => html`
        <label>
          <span><input type="checkbox" data-at="${at}" ${included && "checked"}><span>收录「${name}」</span></span>
          <img alt="" hidden>
        </label>`,
    );
    fill(area.querySelector("div") as HTMLElement, html`${rows}`);
    const images = area.querySelectorAll("img");
    for (const [at, { turnId, id }] of illustrations.entries())
      try {
        const { url } = (await request({ action: "image", turnId, id })) as { url: string };
        if (own !== round) return;
        Object.assign(images[at] ?? {}, { src: url, hidden: false });
      } catch (error) {
        if (own !== round) return;
        parts.onFailure(error);
      }
  }

  area.addEventListener("toggle", () => {
    if (area.open && chapter) void unfold(chapter);
    else round++;
  });
  area.addEventListener("change", event => {
    const box = event.target as HTMLInputElement;
    const image = chapter?.illustrations[Number(box.dataset.at)];
    if (!chapter || !image) return;
    image.included = box.checked;
    chapter.imageCount = chapter.illustrations.filter(one => one.included).length;
    parts.onChange();
  });

  return {
    show(next: OpenedChapter) {
      round++;
      chapter = next;
      area.open = false;
      area.hidden = next.illustrations.length === 0;
      fill(area, html`<summary>选择本章插图（${next.illustrations.length}）</summary><div></div>`);
    },
    setDisabled(isDisabled: boolean) {
      area.inert = isDisabled;
    },
    stop() {
      round++;
    },
  };
}

const frame = html`
  <dialog class="novel-editor" aria-label="小说编辑器" tabindex="-1" closedby="none">
    <header>
      <div>
        <p class="novel-source" translate="no"></p>
        <h2>整理成小说</h2>
      </div>
      <button type="button" class="l-btn text" data-act="close" aria-label="关闭小说编辑器">关闭</button>
    </header>
    <div class="novel-bar">
      <p role="status">正在读取当前时间线…</p>
      <div class="novel-tools" data-loaded hidden>
        <button type="button" class="l-btn text" data-act="stop" hidden>停止整理</button>
        <button type="button" class="l-btn text" data-act="polish" data-model>AI 整理本章</button>
        <button type="button" class="l-btn text" data-act="polish-all" data-model>AI 整理全书</button>
        <button type="button" class="l-btn text" data-act="read">朗读本章</button>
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
      <div class="novel-desk">
        <div class="novel-sheet">
          <input name="chapter" maxlength="200" aria-label="章节标题" placeholder="章节标题" autocomplete="off">
          <textarea name="text" rows="10" spellcheck="false" aria-label="章节正文" placeholder="章节正文"></textarea>
        </div>
        <details class="novel-gallery" hidden></details>
        <section class="novel-revision" aria-labelledby="novel-revision" hidden>
          <header>
            <h3 id="novel-revision">AI 修订稿</h3>
            <div class="ui-actions">
              <button type="button" class="l-btn small" data-act="take" data-busy="off">采用本章</button>
              <button type="button" class="l-btn small" data-act="take-all" data-busy="off">采用全部修订</button>
              <button type="button" class="l-btn text" data-act="drop" data-busy="off">舍弃本章修订</button>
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
      <button type="button" class="l-btn" data-act="export" data-busy="off">导出小说</button>
      <button type="button" class="l-btn gold" data-act="save" data-busy="off" aria-keyshortcuts="Control+S">保存书稿</button>
    </footer>
  </dialog>`;
