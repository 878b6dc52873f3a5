import type {
  Conversation,
  ConversationCode,
  EditAnswer,
  EditRequest,
  MessageRow,
  TranscriptPreview,
} from "../../contract/play";
import { ask } from "../controls/ask";
import { copyComing, succeeds } from "../controls/copy";
import { change } from "../controls/store";
import { describeRequestError, siteApi } from "../requests/site-api";
import { listConversations, lookAnew, meetOthers, openConversation } from "./conversations";
import { readOn } from "./draft-box";
import { valuesIn } from "./intro-form";
import { type PlayPlace, placeFields } from "./play-place";
import { type Editing, leaveDeleted, nothingTold, type Play, sameView, writingWishes } from "./play-state";
import { PENDING, withoutChoices, withSuggestions } from "./play-turns";

export async function editMessage(play: Play, { id, query }: MessageRow): Promise<void> {
  // A new conversation is on its way, and would take what is written here with it.
  if (play.state.opening.state !== "ready" || !(await stopEditing(play))) return;
  const text = editableText(play, id) ?? "";
  goOnEditing(play, { id, kind: query ? "query" : "answer", text, before: text, isSaving: false });
}

/** Whether the editor is closed now. Whoever has changed the message in it is asked first. */
export async function stopEditing(play: Play): Promise<boolean> {
  const { editing } = play.state;
  if (!editing) return true;
  if (isChanged(editing) && !(await ask("对这条消息的修改还没有保存。", "舍弃修改"))) return false;
  play.saving?.stop.abort();
  // Why it couldn't be saved goes with it.
  if (play.state.editing?.id === editing.id) change(play, { editing: null, alert: "" });
  void meetOthers(play);
  return true;
}

export const isChanged = ({ text, before, isOthers }: Editing): boolean => isOthers || text !== before;

/** What can be corrected of a message on the page. The choices under the latest reply are no part of it. */
export function editableText({ state }: Play, id: string): string | undefined {
  const row = withoutChoices(state).find(one => one.id === id);
  return row && (row.query || row.answer);
}

/** The editor stays open, with its text, until the service has taken it. */
export async function saveEdit(play: Play): Promise<void> {
  const { editing } = play.state;
  if (!editing || editing.isSaving) return;
  if (!editing.text.trim()) {
    change(play, { ...nothingTold, alert: "内容不能为空" });
    return;
  }
  const { id, kind, text, before } = editing;
  const { messages } = play.state;
  // The latest action is played again where it stands, an earlier one in a branch.
  const [reply, ...later] = messages.slice(messages.findIndex(row => row.id === id) + 1);
  const isReplaced = kind === "query" && later.length === 0 && reply;
  if (isReplaced && !(await askToReplace("保存并重新生成"))) return;
  // It may have been given up for a branch that opened behind the question.
  if (play.state.editing !== editing) return;
  const holds = sameView(play);
  const inputs = valuesIn(text, play.state.fields);
  const body: EditRequest = { id, kind, content: text, before, inputs, ...writingWishes(play) };
  change(play, { editing: { ...editing, isSaving: true }, ...nothingTold });
  const stop = new AbortController();
  const saved = siteApi.post<EditAnswer>("/messages/edit", { ...body, ...placeFields(play.place) }, stop.signal);
  play.saving = { stop, isDone: succeeds(saved) };
  try {
    const answer = await saved;
    if ("branch_id" in answer) {
      if (holds()) change(play, { editing: null });
      await goOn(play, answer.branch_id, holds, "已进入改写分支，原时间线已保留");
    } else if (holds()) {
      showEdit(play, editing, answer.refreshed);
      change(play, { config: withSuggestions(play.state.config, answer) });
      void meetOthers(play);
    }
  } catch (error) {
    await lookAnew(play, holds);
    if (!holds()) return;
    // Its answer may have been lost on the way.
    if (text !== before && editableText(play, id) === text.trim()) return showEdit(play, editing, "");
    change(play, { alert: stop.signal.aborted ? "" : describeRequestError(error) });
    // Another message may be in the editor by now.
    if (play.state.editing?.id === id) goOnEditing(play, play.state.editing);
  }
}

/** Before a reply goes for a new one: no model writes the same words again. */
export const askToReplace = (answer: string): Promise<boolean> =>
  ask("重新生成这条回复？现在的文字会被替换，无法找回。要保留它，请先复制。", answer);

/** What others have written in the message meanwhile stands beside the editor, and may then be replaced. */
export function goOnEditing(play: Play, editing: Editing): void {
  play.stopEditing = () => stopEditing(play);
  const now = editableText(play, editing.id) ?? editing.before;
  const isOthers = editing.isOthers || now !== editing.before;
  change(play, { editing: { ...editing, before: now, isOthers, isSaving: false } });
  leaveDeleted(play);
}

function showEdit(play: Play, { id, kind, text }: Editing, refreshed: string): void {
  const { messages, editing, refreshNote } = play.state;
  const at = messages.findIndex(row => row.id === id);
  const replyAt = refreshed ? messages.findIndex((row, index) => index > at && !row.query && row.id !== PENDING) : -1;
  change(play, {
    messages: messages.map((row, index) => {
      // As it is stored: the next correction says what stood there.
      if (index === at) return { ...row, [kind]: text.trim(), edited: true, by_hand: kind === "answer" };
      return index === replyAt ? { ...row, answer: refreshed, edited: true, by_hand: false } : row;
    }),
    editing: editing?.id === id ? null : editing,
    // It told of a text that has given way.
    refreshNote: refreshNote?.state === "busy" ? refreshNote : null,
    info: kind === "answer" ? "✓ 回复已修改" : refreshed ? "✓ 已更新问题，AI 回复已自动刷新" : "✓ 问题已更新",
  });
}

/** Opens a conversation that has just been made. Whoever has gone elsewhere meanwhile finds it in the list. */
async function goOn(play: Play, id: string, holds: () => boolean, info = ""): Promise<boolean> {
  const { visit } = play;
  // It has been made, and can be opened without the list.
  const conversations = await listConversations(play).catch(() => null);
  if (conversations && play.visit === visit) change(play, { conversations });
  if (!holds() || !(await openConversation(play, id))) return false;
  change(play, { info });
  return true;
}

/** Runs what a click asked for, and says on the page why it failed, but not at another conversation. */
async function telling<Result>(play: Play, run: () => Promise<Result>): Promise<Result | undefined> {
  const holds = sameView(play);
  change(play, nothingTold);
  try {
    return await run();
  } catch (error) {
    if (holds()) change(play, { alert: describeRequestError(error) });
    return undefined;
  }
}

/** A new conversation that goes on from a message. */
export const branchFrom = (play: Play, messageId: string): Promise<void> =>
  telling(play, async () => {
    // Whoever stays with a correction wants no branch yet.
    if (!(await stopEditing(play))) return;
    const holds = sameView(play);
    const { id } = await siteApi.post<Conversation>("/apps/branch", { message_id: messageId });
    // The pressed button goes with its message.
    if (holds()) readOn(play);
    await goOn(play, id, holds);
  });

export const deleteMessage = (play: Play, id: string): Promise<void> =>
  telling(play, async () => {
    const holds = sameView(play);
    await siteApi.post("/messages/delete", { id, ...placeFields(play.place) });
    if (!holds()) return;
    change(play, { messages: play.state.messages.filter(row => row.id !== id) });
    await lookAnew(play, holds);
  });

/** Puts the code of the conversation into the clipboard, or onto the page when it can't. */
export const exportCode = (play: Play): Promise<void> =>
  telling(play, async () => {
    refusePreview(play);
    const { openId } = play.state;
    if (!openId) return;
    const holds = sameView(play);
    const body = { conversation_id: openId };
    const answer = siteApi.post<ConversationCode>("/conversations/export", body);
    const isCopied = await succeeds(copyComing(answer.then(({ code }) => code)));
    const { code, without_media } = await answer;
    const missing = without_media ? "。图片和声音太大，没有放进存档码" : "";
    if (holds()) change(play, { info: codeNote(play.place, code, isCopied) + missing });
  });

/** What couldn't be copied can be selected. */
function codeNote({ isCharacter }: PlayPlace, code: string, isCopied: boolean): string {
  if (!isCharacter)
    return `存档码${isCopied ? "已复制到剪贴板" : `：${code}`}（在其他设备/会话点「读档键」粘贴即可恢复）`;
  return isCopied ? `存档键已复制到剪贴板：${code.slice(0, 24)}…` : `存档键：${code}`;
}

/** Whether the conversation was made and is open now. A failure goes to the caller, who shows it beside the code. */
export const openCode = (play: Play, code: string): Promise<boolean> => importConversation(play, { code }, "读档成功");

/** The same where only the page can say why it failed. */
export const importCode = (play: Play, code: string): Promise<boolean | undefined> =>
  telling(play, () => openCode(play, code));

/** What the reader chose about a transcript before it becomes a conversation. */
export interface TranscriptImport {
  format: "txt";
  text: string;
  name: string;
  confirm_partial: boolean;
  request_id: string;
}

/** A failure goes to the caller, who shows it beside the file. */
export const importTranscript = (play: Play, data: TranscriptImport): Promise<boolean> =>
  importConversation(play, { ...data }, "已打开新会话");

export const previewTranscript = ({ place }: Play, text: string): Promise<TranscriptPreview> =>
  siteApi.post("/conversations/import", { format: "txt", text, preview_only: true, expected_app_id: place.id });

export const exportTranscript = ({ place, state }: Play): Promise<{ text: string; name: string }> =>
  siteApi.post("/conversations/export", { conversation_id: state.openId, expected_app_id: place.id, format: "txt" });

async function importConversation(play: Play, fields: Record<string, unknown>, info: string): Promise<boolean> {
  refusePreview(play);
  const holds = sameView(play);
  const body = { ...fields, expected_app_id: play.place.id };
  const { id } = await siteApi.post<{ id: string }>("/conversations/import", body);
  return goOn(play, id, holds, info);
}

function refusePreview({ place }: Play): void {
  if (place.isPreview) throw new Error("私有预览对话与正式存档隔离，不支持导入、导出或发布存档。");
}
