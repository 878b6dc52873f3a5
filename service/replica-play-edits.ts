import type { Save, Turn } from "../contract/library";
import { type Fields, isRecord, textOf } from "../contract/loose-values";
import type { Conversation, EditAnswer } from "../contract/play";
import { memoryOf, withoutNotes } from "../story/replica-memory";
import { branchFrom, forgetLater, stamp } from "../story/world-engine";
import { tellingOf } from "../story/world-scene";
import { type FoundMessage, messageId, replyText, sentText } from "./replica-play-data";
import {
  isGenerating,
  jobsOf,
  refineRelationships,
  runTurn,
  stopMemory,
  stopRelationships,
  stopTurnRelationships,
} from "./replica-play-jobs";
import {
  fieldsFromQuery,
  knownConversations,
  listedConversation,
  type PlayContext,
  type PlayScope,
  scopedMessage,
  updateInputs,
} from "./replica-play-saves";
import { playTurn } from "./replica-play-turn";

/**
 * Puts other words in the place of a message. An action that has a reply is played again: the latest one where it
 * stands, an earlier one in a branch, because what followed came of the old words.
 */
export async function editMessage(
  ctx: PlayContext,
  scope: PlayScope,
  data: Fields,
  signal: AbortSignal,
): Promise<EditAnswer> {
  const found = editableMessage(scope, data.id);
  const { save, index, turn, kind } = found;
  const text = textOf(data.content).trim();
  if (!text || text.length > 40_000) throw new Error("请填写有效的消息内容。");
  if (data.kind && data.kind !== kind) throw new Error("消息类型不匹配。");
  if (data.before !== undefined && data.before !== textIn(found)) throw new Error(CHANGED);

  const isLast = index === save.turns.length - 1;
  const inputs = { ...(index === 1 && correctedFields(found, text)), ...(isRecord(data.inputs) && data.inputs) };
  if (kind === "query" && !isLast) return rewriteInBranch(ctx, scope, found, text, { ...data, inputs }, signal);
  if (kind === "query" && !turn.replicaHideAnswer && replyText(save, index)) {
    const reply = { regenerate: true, message_id: messageId(save, turn, "answer") };
    const body = { ...data, inputs, ...reply, conversation_id: save.id };
    const end = await runTurn(save, signal, handle =>
      playTurn({ ctx, scope, save, body, signal: handle.signal, editedQuery: text }),
    );
    const { answer: refreshed, suggested_questions } = end;
    return { message_id: textOf(data.id), refreshed, ...(suggested_questions && { suggested_questions }) };
  }
  await changeMessage(ctx, found, text);
  return { message_id: textOf(data.id), refreshed: "" };
}

const CHANGED = "消息已改变，请重试。";

/** What there is to correct. The choices under the latest reply are no part of it. */
const textIn = ({ save, index, turn, kind }: FoundMessage): string =>
  kind === "query" ? sentText(turn) : tellingOf(save, index);

/** What the first action says of the player in its new words, and didn't say before. */
function correctedFields({ save, turn }: FoundMessage, text: string): Fields {
  const before = fieldsFromQuery(sentText(turn), save);
  return Object.fromEntries(
    Object.entries(fieldsFromQuery(text, save)).filter(([key, value]) => value !== before[key]),
  );
}

/** Takes a message away. The turn stays, and with it how far the world has come. */
export async function deleteMessage(ctx: PlayContext, scope: PlayScope, data: Fields): Promise<EditAnswer> {
  await changeMessage(ctx, editableMessage(scope, data.id), "");
  return { message_id: textOf(data.id), refreshed: "" };
}

function editableMessage(scope: PlayScope, id: unknown): FoundMessage {
  const found = scopedMessage(scope, id);
  if (isGenerating(found.save)) throw new Error("请先停止生成，再编辑历史消息。");
  return found;
}

/** Plays an earlier action in its new wording, in a conversation of its own that ends there. */
async function rewriteInBranch(
  ctx: PlayContext,
  scope: PlayScope,
  { save, index, turn }: FoundMessage,
  action: string,
  data: Fields,
  signal: AbortSignal,
): Promise<EditAnswer> {
  const before = save.turns[index - 1];
  if (!before) throw new Error("开场之前没有可恢复的世界状态。");
  const { rewrites } = jobsOf(save);
  if (rewrites.has(turn.id)) throw new Error("正在为这条行动生成新分支。");
  rewrites.add(turn.id);
  const branch = branchFrom(save, before.id, `改写-${knownConversations(scope).length + 1}`);
  try {
    updateInputs(branch, turn.replicaInputs);
    const played = { conversation_id: branch.id, images: turn.replicaImages };
    const body = { ...data, ...played, regenerate: false };
    const branchScope = { ...scope, saves: [branch] };
    const end = await runTurn(branch, signal, handle =>
      playTurn({ ctx, scope: branchScope, save: branch, body, signal: handle.signal, editedQuery: action }),
    );
    await ctx.writes.turn(async writes => {
      if (signal.aborted || save.replicaDeleted || save.turns[index]?.id !== turn.id)
        throw new Error("原消息已改变，改写未提交。");
      await writes.insert(scope.saves, branch);
    });
    return { branch_id: branch.id, message_id: end.input_message_id };
  } catch (error) {
    stopMemory(branch);
    stopRelationships(branch);
    throw error;
  } finally {
    rewrites.delete(turn.id);
  }
}

/** Writes the new text of a message, or none when it is deleted. What the save remembers may speak of the old one. */
async function changeMessage(ctx: PlayContext, found: FoundMessage, text: string): Promise<void> {
  const { save, index, turn, kind } = found;
  const before = textIn(found);
  const changed = await ctx.writes.turn(async writes => {
    const current = save.turns[index];
    if (current?.id !== turn.id || textIn({ ...found, turn: current }) !== before) throw new Error(CHANGED);
    const changed = kind === "query" ? withAction(current, text) : withReply(current, text);
    if (save.replicaMemory) stopMemory(save);
    await writes.change(save, {
      turns: save.turns.with(index, changed),
      updatedAt: stamp(),
      ...(kind === "answer" && index === 0 && { replicaOpening: text }),
      ...(save.replicaMemory && {
        replicaMemory: withoutNotes(save),
        replicaMemoryAnchor: null,
      }),
    });
    return changed;
  });
  if (kind === "query") return;
  stopTurnRelationships(save, turn.id);
  const { connections } = ctx.db.settings;
  const isRead = changed.kind === "model" && changed.relationshipTracking !== false && memoryOf(save).world_on;
  if (text && isRead && connections.length > 0 && save.turns[index] === changed)
    refineRelationships(ctx, save, changed, connections.find(one => one.model === changed.replicaModel)?.id);
}

function withAction({ replicaImages, ...turn }: Turn, text: string): Turn {
  const marks = { replicaHideQuery: !text, replicaEditedQuery: !!text };
  return { ...turn, action: text, replicaQuery: text, ...marks, ...(text && replicaImages && { replicaImages }) };
}

function withReply({ relationshipEvents: _, replyMedia, ...turn }: Turn, text: string): Turn {
  const marks = { replicaHideAnswer: !text, replicaEditedAnswer: !!text };
  return { ...turn, text, ...marks, ...(text && replyMedia && { replyMedia }) };
}

/** Goes on from a message in a new conversation. From an action it begins with the reply still to come. */
export async function branchConversation(ctx: PlayContext, scope: PlayScope, data: Fields): Promise<Conversation> {
  const { save, index, turn, kind } = scopedMessage(scope, data.message_id);
  const branch = branchFrom(save, turn.id, `分支-${knownConversations(scope).length + 1}`);
  const before = branch.turns[index - 1];
  const last = branch.turns[index];
  if (kind === "query" && before && last) makePending(branch, last, before);
  branch.replicaIntro = true;
  await ctx.writes.insert(scope.saves, branch);
  return listedConversation(scope, branch);
}

function makePending(branch: Save, turn: Turn, before: Turn): void {
  Object.assign(turn, {
    nodeId: before.nodeId,
    title: before.title,
    flags: { ...before.flags },
    encounters: [],
    text: "",
    replicaHits: [],
    replicaHideAnswer: true,
    kind: "pending",
  } satisfies Partial<Turn>);
  for (const name of ["replyMedia", "relationshipEvents", "replicaModel"] as const) delete turn[name];
  forgetLater(branch);
}
