import type { OpenedChapter } from "../../contract/novel";
import { endOf } from "../../story/plain-text";
import {
  type NovelDesk,
  noteEdit,
  setRevision,
  showChapter,
  showRevision,
  tell,
  tellFailure,
  whileBusy,
} from "./novel-desk";

const LEAD_IN_LENGTH = 1300;
/** The browser types in a few hundred lines a second. */
const LONGEST_TYPED = 20_000;

/** Has the model rewrite chapters one after another. The writer looks at each text before it takes another's place. */
export async function polish(desk: NovelDesk, chosen: OpenedChapter[]): Promise<void> {
  const { novel, parts, reader } = desk;
  if (desk.isBusy || !novel.model) return;
  const control = new AbortController();
  const { signal } = control;
  reader.stop();
  await whileBusy(desk, "polish", async () => {
    try {
      for (const [done, chapter] of chosen.entries()) {
        if (signal.aborted) break;
        tell(desk, `正在整理第 ${novel.chapters.indexOf(chapter) + 1} 章，共 ${novel.chapters.length} 章…`);
        if (done > 0) parts.tide.style.setProperty("--done", `${(100 * done) / chosen.length}%`);
        const text = await rewritten(desk, chapter, control);
        if (!signal.aborted) setRevision(desk, chapter, text);
      }
      tell(desk, signal.aborted ? "已停止，已完成的修订可逐章预览。" : "修订稿已生成，可逐章预览并选择采用。");
    } catch (error) {
      if (signal.aborted) tell(desk, "已停止整理。");
      else tellFailure(desk, error);
    } finally {
      desk.polishing = null;
    }
  });
  if (desk.dialog.open) showRevision(desk);
}

/** The model goes on from the end of the chapter before. */
async function rewritten(
  desk: NovelDesk,
  { id, title, text }: OpenedChapter,
  control: AbortController,
): Promise<string> {
  const { novel, revisions, request } = desk;
  const job = crypto.randomUUID();
  desk.polishing = { control, job };
  const before = novel.chapters[novel.chapters.findIndex(chapter => chapter.id === id) - 1];
  const preceding = before ? endOf(revisions.get(before.id) ?? before.text, LEAD_IN_LENGTH) : "";
  const sent = { action: "polish", job, revision: novel.revision, id, title, text, preceding } as const;
  return ((await request(sent, control.signal)) as { text: string }).text;
}

/** A chapter that the writer has emptied would end the whole run. */
export function polishAll(desk: NovelDesk): Promise<void> {
  const written = desk.novel.chapters.filter(chapter => chapter.text.trim());
  return polish(desk, written.length > 0 ? written : [desk.chapter]);
}

export function stopPolishing(desk: NovelDesk): void {
  if (!desk.polishing) return;
  const { control, job } = desk.polishing;
  control.abort();
  // The call ends by itself when this doesn't arrive.
  desk.request({ action: "stop", job }).catch(() => {});
  desk.parts.stopButton.disabled = true;
  tell(desk, "正在停止整理…");
}

/** Puts rewritten texts in the place of the writer's own. */
export function take(desk: NovelDesk, taken: OpenedChapter[]): void {
  for (const chapter of taken) {
    const text = desk.revisions.get(chapter.id);
    if (text === undefined) continue;
    chapter.text = text;
    setRevision(desk, chapter, null);
  }
  const { parts, chapter } = desk;
  const { textField } = parts;
  const { scrollTop } = parts.desk;
  // Typed in rather than set, so that the writer can undo it.
  if (textField.value !== chapter.text && chapter.text.length <= LONGEST_TYPED) {
    textField.focus({ preventScroll: true });
    textField.select();
    document.execCommand("insertText", false, chapter.text);
  }
  showChapter(desk, chapter);
  parts.desk.scrollTop = scrollTop;
  noteEdit(desk);
}

export function drop(desk: NovelDesk): void {
  setRevision(desk, desk.chapter, null);
  showRevision(desk);
  desk.parts.textField.focus({ preventScroll: true });
  tell(desk, "已舍弃本章修订。");
}
