import type {
  Conversation,
  ConversationCode,
  EditAnswer,
  EditRequest,
  MessageRow,
  TranscriptPreview,
} from "../../contract/play";
import { ask } from "../controls/ask";
import { copy } from "../controls/copy";
import { change } from "../controls/store";
import { describeRequestError, siteApi } from "../requests/site-api";
import { listConversations, meetOthers, openConversation, reloadMessages } from "./conversations";
import { type PlayPlace, placeFields } from "./play-place";
import { addToDraft, type Editing, modelFields, type PlaySession, sameView } from "./play-session";
import { PENDING, withoutChoices, withSuggestions } from "./play-turns";

export async function editMessage(session: PlaySession, { id, query }: MessageRow): Promise<void> {
  if (!(await stopEditing(session))) return;
  session.stopEditing = () => stopEditing(session);
  const text = textOf(session, id) ?? "";
  change(session, { editing: { id, kind: query ? "query" : "answer", text, before: text, isSaving: false } });
}

/** Whether the editor is closed now. Whoever has changed the message in it is asked first. */
export async function stopEditing(session: PlaySession): Promise<boolean> {
  const { editing } = session.state;
  if (!editing) return true;
  if (isChanged(editing) && !(await ask("对这条消息的修改还没有保存。", "舍弃修改"))) return false;
  session.saving?.abort();
  if (session.state.editing?.id === editing.id) change(session, { editing: null });
  void meetOthers(session);
  return true;
}

export const isChanged = ({ text, before, isOthers }: Editing): boolean => isOthers || text !== before;

/** What can be corrected of a message on the page. The choices under the latest reply are no part of it. */
function textOf({ state }: PlaySession, id: string): string | undefined {
  const row = withoutChoices(state).find(one => one.id === id);
  return row && (row.query || row.answer);
}

/** The editor stays open, with its text, until the service has taken it. */
export async function saveEdit(session: PlaySession): Promise<void> {
  const { editing } = session.state;
  if (!editing || editing.isSaving) return;
  if (!editing.text.trim()) {
    change(session, { alert: "内容不能为空", info: "" });
    return;
  }
  const holds = sameView(session);
  const { id, kind, text, before } = editing;
  const body: EditRequest = { id, kind, content: text, before, ...modelFields(session) };
  change(session, { editing: { ...editing, isSaving: true }, alert: "", info: "" });
  const { signal } = (session.saving = new AbortController());
  try {
    const answer = await siteApi.post<EditAnswer>("/messages/edit", { ...body, ...placeFields(session.place) }, signal);
    if ("branch_id" in answer) {
      if (holds()) change(session, { editing: null });
      await goOn(session, answer.branch_id, holds, "已进入改写分支，原时间线已保留");
    } else if (holds()) {
      showEdit(session, editing, answer.refreshed);
      change(session, { config: withSuggestions(session.state.config, answer) });
      void meetOthers(session);
    }
  } catch (error) {
    await reloadMessages(session).catch(() => {});
    if (!holds()) return;
    change(session, { alert: signal.aborted ? "" : describeRequestError(error) });
    // Another message may be in the editor by now.
    if (session.state.editing?.id === id) goOnEditing(session, session.state.editing);
  }
}

/** What others have written in the message meanwhile stands beside the editor, and may then be replaced. */
function goOnEditing(session: PlaySession, editing: Editing): void {
  const now = textOf(session, editing.id);
  const isOthers = editing.isOthers || now !== editing.before;
  if (now !== undefined) change(session, { editing: { ...editing, before: now, isOthers, isSaving: false } });
  else {
    change(session, { editing: null });
    addToDraft(session, editing.text);
  }
}

function showEdit(session: PlaySession, { id, kind, text }: Editing, refreshed: string): void {
  const { messages, editing } = session.state;
  const at = messages.findIndex(row => row.id === id);
  const replyAt = refreshed ? messages.findIndex((row, index) => index > at && !row.query && row.id !== PENDING) : -1;
  change(session, {
    messages: messages.map((row, index) => {
      if (index === at) return { ...row, [kind]: text, edited: true };
      return index === replyAt ? { ...row, answer: refreshed, edited: true } : row;
    }),
    editing: editing?.id === id ? null : editing,
    info: kind === "answer" ? "✓ 回复已修改" : refreshed ? "✓ 已更新问题，AI 回复已自动刷新" : "✓ 问题已更新",
  });
}

/** Opens a conversation that has just been made. Whoever has gone elsewhere meanwhile finds it in the list. */
async function goOn(session: PlaySession, id: string, holds: () => boolean, info = ""): Promise<boolean> {
  const { visit } = session;
  const conversations = await listConversations(session);
  if (session.visit === visit) change(session, { conversations });
  if (!holds() || !(await openConversation(session, id))) return false;
  change(session, { info });
  return true;
}

/** Runs what a click asked for, and says on the page why it failed. */
async function telling(session: PlaySession, run: () => Promise<unknown>): Promise<void> {
  const { visit } = session;
  change(session, { info: "", alert: "" });
  try {
    await run();
  } catch (error) {
    if (session.visit === visit) change(session, { alert: describeRequestError(error) });
  }
}

/** A new conversation that goes on from a message. */
export const branchFrom = (session: PlaySession, messageId: string): Promise<void> =>
  telling(session, async () => {
    const holds = sameView(session);
    const { id } = await siteApi.post<Conversation>("/apps/branch", { message_id: messageId });
    await goOn(session, id, holds);
  });

export const deleteMessage = (session: PlaySession, id: string): Promise<void> =>
  telling(session, async () => {
    await siteApi.post("/messages/delete", { id, ...placeFields(session.place) });
    await reloadMessages(session);
  });

/** Puts the code of the conversation into the clipboard, or onto the page when it can't. */
export const exportCode = (session: PlaySession): Promise<void> =>
  telling(session, async () => {
    refusePreview(session);
    const { openId } = session.state;
    if (!openId) return;
    const body = { conversation_id: openId };
    const { code, without_media } = await siteApi.post<ConversationCode>("/conversations/export", body);
    const isCopied = await copy(code).then(
      () => true,
      () => false,
    );
    const missing = without_media ? "。图片和声音太大，没有放进存档码" : "";
    change(session, { info: codeNote(session.place, code, isCopied) + missing });
  });

/** What couldn't be copied can be selected. */
function codeNote({ isCharacter }: PlayPlace, code: string, isCopied: boolean): string {
  if (!isCharacter)
    return `存档码${isCopied ? "已复制到剪贴板" : `：${code}`}（在其他设备/会话点「读档键」粘贴即可恢复）`;
  return isCopied ? `存档键已复制到剪贴板：${code.slice(0, 24)}…` : `存档键：${code}`;
}

/** Whether the conversation was made and is open now. */
export async function importCode(session: PlaySession, code: string): Promise<boolean> {
  let isOpen = false;
  await telling(session, async () => {
    isOpen = await importConversation(session, { code }, "读档成功");
  });
  return isOpen;
}

/** What the reader chose about a transcript before it becomes a conversation. */
export interface TranscriptImport {
  format: "txt";
  text: string;
  name: string;
  confirm_partial: boolean;
  request_id: string;
}

/** A failure goes to the caller, who shows it beside the file. */
export const importTranscript = (session: PlaySession, data: TranscriptImport): Promise<boolean> =>
  importConversation(session, { ...data }, "已打开新会话");

export const previewTranscript = ({ place }: PlaySession, text: string): Promise<TranscriptPreview> =>
  siteApi.post("/conversations/import", { format: "txt", text, preview_only: true, expected_app_id: place.id });

export const exportTranscript = ({ place, state }: PlaySession): Promise<{ text: string; name: string }> =>
  siteApi.post("/conversations/export", { conversation_id: state.openId, expected_app_id: place.id, format: "txt" });

async function importConversation(
  session: PlaySession,
  fields: Record<string, unknown>,
  info: string,
): Promise<boolean> {
  refusePreview(session);
  const holds = sameView(session);
  const body = { ...fields, expected_app_id: session.place.id };
  const { id } = await siteApi.post<{ id: string }>("/conversations/import", body);
  return goOn(session, id, holds, info);
}

function refusePreview({ place }: PlaySession): void {
  if (place.isPreview) throw new Error("私有预览对话与正式存档隔离，不支持导入、导出或发布存档。");
}
