import { isSameTree } from "../../contract/clone-tree";
import type {
  IllustrationPlace,
  NovelEdits,
  NovelFormat,
  NovelRequest,
  OpenedChapter,
  OpenedNovel,
} from "../../contract/novel";
import { failureText } from "../../kit/failures";
import { addBehind } from "../../kit/field-steps";
import { element, html } from "../../kit/markup";
import { type Contents, createContents } from "./novel-contents";
import { createGallery, type Gallery } from "./novel-gallery";
import { createReader, type Reader } from "./read-aloud";
import type { EditsKeeper, UnsavedEdits } from "./unsaved-edits";

const UNSAVED = "有未保存的修改";

/** What a writer changes: the novel has a title, and so has each chapter, beside its text. */
interface Piece {
  title: string;
  text?: string;
}

/** Where a chapter is written. Its fields know what was done there, and where its writer was. */
interface Sheet {
  paper: HTMLElement;
  titleField: HTMLInputElement;
  textField: HTMLTextAreaElement;
  /** How far it was scrolled when another one was shown. */
  top: number;
}

/** An opened novel in front of its writer. */
export interface NovelEditor {
  dialog: HTMLDialogElement;
  novel: OpenedNovel;
  told: UnsavedEdits["told"];
  request: NovelRequest;
  keeper: EditsKeeper;
  parts: Parts;
  contents: Contents;
  gallery: Gallery;
  reader: Reader;
  /** The one that is shown. */
  chapter: OpenedChapter;
  /** By chapter id: rewritten texts that the writer hasn't taken or dropped yet. */
  revisions: Map<string, string>;
  /** Ids of the chapters whose rewritten text no model wrote: it is the writer's own, and stands nowhere else. */
  own: Set<string>;
  /** Those that have been needed so far. */
  sheets: Map<OpenedChapter, Sheet>;
  edits: number;
  savedEdits: number;
  isBusy: boolean;
  /** The writer wants it stored as soon as what is being done is done. */
  savesNext: boolean;
  /** What the model is writing at the moment. */
  polishing: { control: AbortController; job: string } | null;
}

type Parts = ReturnType<typeof partsOf>;

function partsOf(dialog: HTMLDialogElement) {
  const find = <Kind extends Element = HTMLButtonElement>(selector: string) => dialog.querySelector(selector) as Kind;
  return {
    room: find<HTMLElement>(".novel-room"),
    tide: find<HTMLElement>(".ui-tide"),
    count: find<HTMLElement>(".novel-count"),
    titleField: find<HTMLInputElement>("[name=title]"),
    formatField: find<HTMLSelectElement>("[name=format]"),
    revision: find<HTMLElement>(".novel-revision"),
    revised: find<HTMLElement>(".novel-revised"),
    price: find<HTMLElement>(".novel-price"),
    takeAllButton: find("[data-act=take-all]"),
    stopButton: find("[data-act=stop]"),
    readButton: find("[data-act=read]"),
  };
}

/** Shows a loaded novel, its first chapter open. What its writer had not saved when a window ended stands there again. */
export function layOut(
  dialog: HTMLDialogElement,
  stored: OpenedNovel,
  request: NovelRequest,
  keeper: EditsKeeper,
): NovelEditor {
  const parts = partsOf(dialog);
  const left = keeper.left && overNewer(keeper.left, stored);
  const novel = left ? { ...stored, title: left.novel.title, chapters: left.novel.chapters } : stored;
  const { chapters } = novel;
  const list = dialog.querySelector("[role=listbox]") as HTMLElement;
  const illustrations = dialog.querySelector(".novel-gallery") as HTMLDetailsElement;
  const editor: NovelEditor = {
    dialog,
    novel,
    told: left?.told ?? toldOf(novel),
    request,
    keeper,
    parts,
    contents: createContents(
      list,
      chapters,
      chapter => {
        showChapter(editor, chapter);
        dropOutcome(editor);
      },
      () => sheetOf(editor).textField.focus(),
    ),
    gallery: createGallery(illustrations, request, {
      onChange() {
        showCount(editor);
        noteEdit(editor);
      },
      onFailure: error => tellFailure(editor, error),
    }),
    reader: createReader({
      onStop: () => showReading(editor, false),
      onFailure: () => tell(editor, "本机语音未能朗读，请检查系统语音和音频输出。", true),
    }),
    chapter: chapters[0] as OpenedChapter,
    revisions: left?.revisions ?? new Map(),
    own: left?.own ?? new Set(),
    sheets: new Map(),
    edits: left && !left.isSaved ? 1 : 0,
    savedEdits: 0,
    isBusy: false,
    savesNext: false,
    polishing: null,
  };

  (dialog.querySelector(".novel-source") as HTMLElement).textContent = novel.source;
  parts.titleField.value = novel.title;
  follow(editor, parts.titleField, novel, "title");
  const canSpeak = "speechSynthesis" in window;
  parts.readButton.disabled = !canSpeak;
  parts.readButton.title = canSpeak ? "使用系统语音朗读当前章节" : "此系统没有提供本机朗读能力";
  parts.price.textContent = `${novel.price} 积分/千Token`;
  parts.price.hidden = !novel.price;
  for (const area of dialog.querySelectorAll<HTMLElement>("[data-loaded]")) area.hidden = false;
  for (const [at, { id }] of chapters.entries()) editor.contents.mark(at, editor.revisions.has(id));
  noteUnsaved(editor);
  meetStory(editor, stored);
  showChapter(editor, editor.chapter);
  setBusy(editor, "");
  if (editor.own.size > 0) tell(editor, "书稿或剧情已在另一窗口更新。你没有保存、又放不回原处的文字在修订稿中。");
  else if (editor.edits > 0) tell(editor, UNSAVED);
  else
    tell(
      editor,
      novel.model ? "可直接编辑，或先预览 AI 修订稿。" : "可直接编辑。使用 AI 整理前，请在设置中连接文本模型。",
    );
  editor.contents.focus();
  return editor;
}

/**
 * What a writer has left, over what others have saved or the story has become since. Where the same chapter has changed, it
 * stands beside that text as a rewritten one; where the chapter is gone, beside the last.
 */
function overNewer(left: UnsavedEdits, stored: OpenedNovel): UnsavedEdits | undefined {
  /** What the writer has changed stands, and else what others have made of it. */
  const latest = <Value>(written: Value | undefined, before: Value | undefined, now: Value) =>
    written === before ? now : (written ?? now);
  /** The pictures that its turns have by now, as the writer has chosen among them. */
  const withPictures = (chapter: OpenedChapter, now = chapter, mine?: OpenedChapter): OpenedChapter => {
    const illustrations = now.illustrations
      .filter(({ turnId }) => chapter.turnIds.includes(turnId))
      .map(picture => {
        const mark = mine?.illustrations.find(one => pictureKey(one) === pictureKey(picture));
        return { ...picture, included: latest(mark?.included, !left.told.has(pictureKey(picture)), picture.included) };
      });
    return { ...chapter, illustrations, imageCount: illustrations.filter(({ included }) => included).length };
  };
  if (goesOn(left, stored)) {
    const chapters = left.novel.chapters.map((mine, at) => withPictures(mine, stored.chapters[at], mine));
    return { ...left, novel: { ...left.novel, chapters } };
  }
  const revisions = new Map(left.revisions);
  const own = new Set(left.own);
  // What stood beside it already may be the writer's own, too.
  const putBeside = (id: string, text: string) => {
    revisions.set(id, own.has(id) ? `${text}\n\n${revisions.get(id)}` : text);
    own.add(id);
  };
  const title = latest(left.novel.title, left.told.get(TITLE), stored.title);
  const chapters = stored.chapters.map(chapter => {
    const mine = left.novel.chapters.find(({ id }) => id === chapter.id);
    const now = {
      ...withPictures(chapter, chapter, mine),
      title: latest(mine?.title, left.told.get(TITLE + chapter.id), chapter.title),
    };
    const before = left.told.get(now.id);
    const written = mine?.text ?? now.text;
    if (written === before || written === now.text) return now;
    if (now.text === before) return { ...now, text: written };
    putBeside(now.id, written);
    return now;
  });
  for (const { id, text } of left.novel.chapters) {
    if (chapters.some(chapter => chapter.id === id)) continue;
    if (text !== left.told.get(id)) putBeside(id, text);
    const words = own.delete(id) && revisions.get(id);
    revisions.delete(id);
    if (words) putBeside(chapters.at(-1)?.id ?? "", words);
  }
  const isSaved = title === stored.title && isSameTree(chapters, stored.chapters);
  if (revisions.size === 0 && isSaved) return undefined;
  return { novel: { ...stored, title, chapters }, told: toldOf(stored), revisions, own, isSaved };
}

/** What was told of titles stands under it, for a chapter with its id. */
const TITLE = "title ";
/** Under it stands a picture that was told to stay out. */
const pictureKey = ({ turnId, id }: IllustrationPlace): string => `picture ${turnId} ${id}`;

function toldOf({ title, chapters, excluded }: Omit<NovelEdits, "format">): UnsavedEdits["told"] {
  const told = new Map([[TITLE, title]]);
  for (const { id, title, text } of chapters) told.set(id, text).set(TITLE + id, title);
  for (const picture of excluded) told.set(pictureKey(picture), "");
  return told;
}

/** Ends what still runs of the writer's own; the model is stopped elsewhere. */
export function clearEditor({ dialog, reader, gallery, keeper }: NovelEditor): void {
  reader.stop();
  gallery.stop();
  // The way back can close it over words that nobody has given up. They wait for the next editor.
  if (dialog.dataset.unsaved) keeper.leave();
  else keeper.end();
}

export function say(dialog: HTMLDialogElement, message: string, isFailure = false): void {
  const status = dialog.querySelector("[role=status]") as HTMLElement;
  // Said once, not again at every letter typed.
  if (status.textContent !== message) status.textContent = message;
  status.classList.toggle("failed", isFailure);
}

export const tell = ({ dialog }: NovelEditor, message: string, isFailure = false): void =>
  say(dialog, message, isFailure);

export const tellFailure = (editor: NovelEditor, error: unknown): void => tell(editor, failureText(error), true);

export function showChapter(editor: NovelEditor, next: OpenedChapter): void {
  const { novel, parts, contents, gallery, reader } = editor;
  const { room } = parts;
  reader.stop();
  const last = sheetOf(editor);
  last.top = room.scrollTop;
  editor.chapter = next;
  contents.select(novel.chapters.indexOf(next));
  const { paper, top } = sheetOf(editor);
  if (!paper.isConnected) {
    last.paper.remove();
    room.prepend(paper);
  }
  updatePreview(editor);
  gallery.show(next);
  room.scrollTop = top;
}

/** What has failed or was said of a chapter has nothing to do with the next one. */
function dropOutcome(editor: NovelEditor): void {
  const { dialog, edits, savedEdits } = editor;
  const status = dialog.querySelector("[role=status]");
  if (status?.matches(".failed") || status?.textContent?.includes("本章"))
    tell(editor, edits === savedEdits ? "" : UNSAVED);
}

/** The sheet of a chapter, or of the one that is shown. */
export function sheetOf(editor: NovelEditor, chapter = editor.chapter): Sheet {
  const known = editor.sheets.get(chapter);
  if (known) return known;
  const paper = element(html`
    <div class="ui-paper novel-sheet">
      <input maxlength="200" aria-label="章节标题" placeholder="章节标题" autocomplete="off">
      <textarea rows="10" spellcheck="false" aria-label="章节正文" placeholder="章节正文"></textarea>
    </div>`);
  const titleField = paper.querySelector("input") as HTMLInputElement;
  const textField = paper.querySelector("textarea") as HTMLTextAreaElement;
  titleField.value = chapter.title;
  textField.value = chapter.text;
  textField.setSelectionRange(0, 0);
  titleField.addEventListener("keydown", event => {
    if (event.key !== "Enter") return;
    event.preventDefault();
    textField.focus();
  });
  follow(editor, titleField, chapter, "title");
  follow(editor, textField, chapter, "text");
  const sheet = { paper, titleField, textField, top: 0 };
  editor.sheets.set(chapter, sheet);
  return sheet;
}

/** The rewritten text beside the writer's own, where there is one. */
export function updatePreview(editor: NovelEditor): void {
  const { parts, revisions, chapter } = editor;
  const text = revisions.get(chapter.id);
  parts.revision.hidden = text === undefined;
  parts.room.classList.toggle("compares", text !== undefined);
  parts.revised.textContent = text ?? "";
  parts.takeAllButton.hidden = revisions.size < 2;
  showCount(editor);
}

function showCount({ parts, novel, chapter }: NovelEditor): void {
  parts.count.textContent = `共 ${novel.chapters.length} 章 · 本章 ${chapter.imageCount} 幅插图`;
}

/** Puts a model's text beside a chapter, or nothing, in the place of what stood there. */
export function setRevision(editor: NovelEditor, { id }: OpenedChapter, text: string | null): void {
  const { revisions, own, contents, novel } = editor;
  if (text === null) revisions.delete(id);
  else revisions.set(id, text);
  own.delete(id);
  contents.mark(
    novel.chapters.findIndex(chapter => chapter.id === id),
    text !== null,
  );
  noteUnsaved(editor);
}

function noteUnsaved({ dialog, edits, savedEdits, revisions, own, keeper, novel, told }: NovelEditor): void {
  const unsaved = edits !== savedEdits || own.size > 0 ? "edits" : revisions.size > 0 && "revisions";
  if (unsaved) dialog.dataset.unsaved = unsaved;
  else delete dialog.dataset.unsaved;
  keeper.keep(unsaved ? { novel, told, revisions, own, isSaved: edits === savedEdits } : null);
}

function noteEdit(editor: NovelEditor): void {
  editor.edits++;
  noteUnsaved(editor);
  tell(editor, UNSAVED);
}

/** Takes over what is written in a field. A word that is still being composed isn't written yet. */
function follow(
  editor: NovelEditor,
  field: HTMLInputElement | HTMLTextAreaElement,
  piece: Piece,
  name: keyof Piece,
): void {
  const { novel, contents, reader } = editor;
  const read = ({ isComposing }: Partial<InputEvent>) => {
    if (isComposing || field.value === piece[name]) return;
    piece[name] = field.value;
    if (name === "text") reader.stop();
    else if (piece !== novel) contents.rename(novel.chapters.indexOf(piece as OpenedChapter), field.value);
    noteEdit(editor);
  };
  for (const type of ["input", "compositionend"] as const) field.addEventListener(type, read);
}

type Work = "polish" | "write";

/** While the model writes, the texts that it was given stay as they are. A save takes nobody's pen away. */
function setBusy(editor: NovelEditor, work: Work | ""): void {
  const { dialog, novel, parts, contents, gallery } = editor;
  const isBusy = work !== "";
  const isPolishing = work === "polish";
  editor.isBusy = isBusy;
  const { titleField, textField } = sheetOf(editor);
  for (const field of [parts.titleField, titleField, textField]) field.readOnly = isPolishing;
  contents.setDisabled(isPolishing);
  for (const button of dialog.querySelectorAll<HTMLButtonElement>("[data-busy=off]")) button.disabled = isBusy;
  for (const button of dialog.querySelectorAll<HTMLButtonElement>("[data-model]"))
    button.disabled = isBusy || !novel.model;
  gallery.setDisabled(isBusy);
  parts.tide.hidden = !isBusy;
  parts.tide.removeAttribute("style");
  parts.stopButton.hidden = !isPolishing;
  parts.stopButton.disabled = false;
}

/** A button that was switched off loses the focus; it comes back unless the writer has gone elsewhere. */
export async function whileBusy(editor: NovelEditor, work: Work, task: () => Promise<void>): Promise<void> {
  const { dialog, parts } = editor;
  const before = document.activeElement as HTMLElement | null;
  setBusy(editor, work);
  if (work === "polish") parts.stopButton.focus();
  await task();
  if (!dialog.open) return;
  // The second press of a double click has given it to the dialog.
  const isLost = [document.body, dialog, parts.stopButton].includes(document.activeElement as HTMLElement);
  setBusy(editor, "");
  if (isLost) before?.focus();
  if (!editor.savesNext) return;
  editor.savesNext = false;
  if (editor.edits !== editor.savedEdits) await write(editor, "save");
}

export async function write(editor: NovelEditor, action: "save" | "export"): Promise<void> {
  if (editor.isBusy) {
    editor.savesNext ||= action === "save";
    return;
  }
  const { novel, edits } = editor;
  tell(editor, action === "save" ? "正在保存书稿…" : "正在导出小说…");
  await whileBusy(editor, "write", async () => {
    try {
      const answer = await send(editor, action);
      if (action === "export") {
        tell(editor, (answer as { saved: boolean }).saved ? "小说已导出。" : "已取消导出。");
        return;
      }
      novel.revision = (answer as { revision: number }).revision;
      editor.savedEdits = edits;
      noteUnsaved(editor);
      tell(editor, editor.edits === edits ? (novel.isOnSite ? "书稿已保存。" : "书稿已保存到本机。") : UNSAVED);
    } catch (error) {
      tellFailure(editor, error);
      if (editor.dialog.open) showMissingTitle(editor);
    }
  });
}

/** A novel that lacks what its story has told since it was opened is refused. It takes that in and goes out once more. */
async function send(editor: NovelEditor, action: "save" | "export"): Promise<unknown> {
  const go = async () => {
    const edits = editsOf(editor);
    const answer = await editor.request({ action, ...edits });
    if (action === "save") editor.told = toldOf(edits);
    return answer;
  };
  try {
    return await go();
  } catch (error) {
    const now = (await editor.request({ action: "open" }).catch(() => null)) as OpenedNovel | null; // what was refused matters more
    if (now && !goesOn(editor, now)) editor.dialog.dataset.waits = "";
    if (!now || !meetStory(editor, now)) throw error;
    return go();
  }
}

/** Whether a novel is still the one that is written here, if with more of its story. */
const goesOn = ({ novel, told }: Pick<UnsavedEdits, "novel" | "told">, now: OpenedNovel): boolean =>
  now.revision === novel.revision &&
  novel.chapters.every(({ id, turnIds, text }, at) => {
    const next = now.chapters[at];
    const before = told.get(id) ?? "";
    const isSame = next?.id === id && turnIds.every((turnId, turn) => turnId === next.turnIds[turn]);
    return isSame && (turnIds.length === next.turnIds.length || next.text.startsWith(before) || text === before);
  });

/** Puts what the story has told meanwhile behind the texts that stand here. False when that isn't what was refused. */
function meetStory(editor: NovelEditor, now: OpenedNovel): boolean {
  const { novel, told, contents } = editor;
  const added = now.chapters.slice(novel.chapters.length);
  const grown = novel.chapters.filter((chapter, at) => chapter.turnIds.length !== now.chapters[at]?.turnIds.length);
  if (!goesOn(editor, now) || grown.length + added.length === 0) return false;
  for (const chapter of grown) goOn(editor, chapter, now.chapters[novel.chapters.indexOf(chapter)] as OpenedChapter);
  for (const { id, text } of added) told.set(id, text);
  novel.chapters.push(...added);
  contents.add(added);
  updatePreview(editor);
  return true;
}

/**
 * Text and pictures of the new turns come behind what the writer has made of the others. Where a reply was written anew
 * meanwhile, only a text that nobody has touched can follow.
 */
function goOn(editor: NovelEditor, chapter: OpenedChapter, next: OpenedChapter): void {
  const { told, revisions, own, gallery } = editor;
  const { textField } = sheetOf(editor, chapter);
  const before = told.get(chapter.id) ?? "";
  const hasGrown = next.text.startsWith(before);
  const rest = next.text.slice(before.length);
  const revision = revisions.get(chapter.id);
  const pictures = next.illustrations.filter(({ turnId }) => !chapter.turnIds.includes(turnId));
  told.set(chapter.id, next.text);
  if (hasGrown) {
    addBehind(textField, rest);
    if (revision !== undefined) revisions.set(chapter.id, revision + rest);
  } else {
    textField.value = next.text;
    if (!own.has(chapter.id)) setRevision(editor, chapter, null);
  }
  Object.assign(chapter, {
    text: hasGrown ? chapter.text + rest : next.text,
    turnIds: next.turnIds,
    illustrations: [...chapter.illustrations, ...pictures],
    imageCount: chapter.imageCount + pictures.length,
  });
  if (chapter === editor.chapter && pictures.length > 0) gallery.show(chapter);
}

const editsOf = ({ novel: { revision, title, chapters }, parts }: NovelEditor) => ({
  revision,
  title,
  chapters: chapters.map(({ id, turnIds, title, text }) => ({ id, turnIds, title, text })),
  excluded: chapters
    .flatMap(one => one.illustrations)
    .filter(image => !image.included)
    .map(({ id, turnId }) => ({ id, turnId })),
  format: parts.formatField.value as NovelFormat,
});

function showMissingTitle(editor: NovelEditor): void {
  const { novel, parts } = editor;
  const untitled = novel.chapters.find(one => !one.title.trim());
  if (!novel.title.trim()) parts.titleField.focus();
  else if (untitled) {
    showChapter(editor, untitled);
    sheetOf(editor).titleField.focus();
  }
}

export function toggleReading(editor: NovelEditor): void {
  const { reader, chapter } = editor;
  if (reader.isReading()) {
    reader.stop();
    return;
  }
  try {
    if (!reader.read(chapter.text)) throw new Error("本章暂无可朗读的文字。");
    showReading(editor, true);
  } catch (error) {
    tellFailure(editor, error);
  }
}

function showReading({ parts }: NovelEditor, isReading: boolean): void {
  parts.readButton.textContent = isReading ? "停止朗读" : "朗读本章";
}
