import type { OpenedChapter } from "../../contract/novel";
import { writeInto } from "../../kit/field-steps";
import { endOf } from "../../story/plain-text";
import {
  type NovelEditor,
  setRevision,
  sheetOf,
  showChapter,
  tell,
  tellFailure,
  updatePreview,
  whileBusy,
} from "./open-editor";

const LEAD_IN_LENGTH = 1300;

/** Has the model rewrite chapters one after another. The writer looks at each text before it takes another's place. */
export async function polish(editor: NovelEditor, chosen: OpenedChapter[]): Promise<void> {
  const { novel, parts, reader } = editor;
  if (editor.isBusy || !novel.model) return;
  const control = new AbortController();
  const { signal } = control;
  reader.stop();
  await whileBusy(editor, "polish", async () => {
    try {
      for (const [done, chapter] of chosen.entries()) {
        if (signal.aborted) break;
        tell(editor, `正在整理第 ${novel.chapters.indexOf(chapter) + 1} 章，共 ${novel.chapters.length} 章…`);
        if (done > 0) parts.tide.style.setProperty("--done", `${(100 * done) / chosen.length}%`);
        const text = await rewritten(editor, chapter, control);
        if (!signal.aborted) setRevision(editor, chapter, text);
      }
      tell(editor, signal.aborted ? "已停止，已完成的修订可逐章预览。" : "修订稿已生成，可逐章预览并选择采用。");
    } catch (error) {
      if (signal.aborted) tell(editor, "已停止整理。");
      else tellFailure(editor, error);
    } finally {
      editor.polishing = null;
    }
  });
  if (editor.dialog.open) updatePreview(editor);
}

/** The model goes on from the end of the chapter before. */
async function rewritten(
  editor: NovelEditor,
  { id, title, text }: OpenedChapter,
  control: AbortController,
): Promise<string> {
  const { novel, revisions, request } = editor;
  const job = crypto.randomUUID();
  editor.polishing = { control, job };
  const before = novel.chapters[novel.chapters.findIndex(chapter => chapter.id === id) - 1];
  const preceding = before ? endOf(revisions.get(before.id) ?? before.text, LEAD_IN_LENGTH) : "";
  const sent = { action: "polish", job, revision: novel.revision, id, title, text, preceding } as const;
  return ((await request(sent, control.signal)) as { text: string }).text;
}

/** A chapter that the writer has emptied would end the whole run. */
export function polishAll(editor: NovelEditor): Promise<void> {
  const written = editor.novel.chapters.filter(chapter => chapter.text.trim());
  return polish(editor, written.length > 0 ? written : [editor.chapter]);
}

export function stopModel(editor: NovelEditor): void {
  if (!editor.polishing) return;
  const { control, job } = editor.polishing;
  control.abort();
  // The call ends by itself when this doesn't arrive.
  editor.request({ action: "stop", job }).catch(() => {});
  editor.parts.stopButton.disabled = true;
  tell(editor, "正在停止整理…");
}

/** Puts rewritten texts in the place of the writer's own, who can take that back in each chapter. */
export function take(editor: NovelEditor, taken: OpenedChapter[]): void {
  for (const chapter of taken) {
    const text = editor.revisions.get(chapter.id);
    if (text === undefined) continue;
    const { textField } = sheetOf(editor, chapter);
    writeInto(textField, text, textField.selectionStart);
    setRevision(editor, chapter, null);
  }
  const { room } = editor.parts;
  const { scrollTop } = room;
  showChapter(editor, editor.chapter);
  sheetOf(editor).textField.focus({ preventScroll: true });
  room.scrollTop = scrollTop;
}

export function drop(editor: NovelEditor): void {
  setRevision(editor, editor.chapter, null);
  updatePreview(editor);
  sheetOf(editor).textField.focus({ preventScroll: true });
  tell(editor, "已舍弃本章修订。");
}
