import type { Cut } from "../contract/bridge";
import { answeringConnection, type Chat, cutText, REPLY_LATE } from "../contract/chat";
import { isBase64, readDataAddress } from "../contract/data-address";
import type {
  MemoryRecord,
  ModelConnection,
  RefreshStatus,
  Save,
  StoryNode,
  Turn,
  WorldHit,
} from "../contract/library";
import { type Fields, fieldsOf, numberOf, textOf } from "../contract/loose-values";
import { pictureTypes } from "../contract/media-path";
import { paramNames } from "../contract/model-params";
import type { ChatEvent, RefreshEnd, SaveMemory, TurnEnd } from "../contract/play";
import { failureText } from "../kit/failures";
import { clamp, memoryRounds, type StoryPreferences } from "../story/narrator";
import { offlineRetelling } from "../story/offline-retell";
import { playerNameIn } from "../story/people";
import { startOf } from "../story/plain-text";
import { memoryBefore, memoryOf, recordedMemory } from "../story/replica-memory";
import { choiceSign } from "../story/reply-parts";
import { advance, extend, forgetLater, generateStory, stamp } from "../story/world-engine";
import { choiceNumber, isGenerated, latestTurn, tellingOf } from "../story/world-scene";
import {
  canRefreshReply,
  lastMessageId,
  localMedia,
  messageId,
  replyText,
  sentText,
  truncationOf,
  turnSuggestions,
} from "./replica-play-data";
import { refineMemory, refineRelationships, runTurn, stopMemory, stopTurnRelationships } from "./replica-play-jobs";
import {
  chosenSave,
  defaultFields,
  fieldsFromQuery,
  introduce,
  localAction,
  type PlayContext,
  type PlayScope,
  scopedMessage,
  updateInputs,
} from "./replica-play-saves";
import type { GuestPage, ServiceRequest } from "./service-request";

/** Plays one turn of a conversation, or writes one of its replies anew, and tells of it while it happens. */
export async function chat(
  ctx: PlayContext,
  scope: PlayScope,
  request: Pick<ServiceRequest, "body" | "onEvent" | "signal">,
  session: GuestPage,
): Promise<object> {
  const body = fieldsOf(request.body);
  const send: (event: ChatEvent) => void = request.onEvent;
  const save = chosenSave(scope, body.conversation_id);
  const known = findRepeated(save, body);
  if (known) {
    send({ event: "message_end", data: known });
    return {};
  }
  await runTurn(save, request.signal, async ({ signal }) => {
    // Whoever asks can stop it before anything has been answered.
    const taskId = textOf(body.request_id) || crypto.randomUUID();
    const tasks = (session.playTasks ??= new Map());
    tasks.set(taskId, save);
    let hasText = false;
    const onText = (delta: string) => {
      if (!delta || signal.aborted) return;
      hasText = true;
      send({ event: "text", data: { delta } });
    };
    const isStreamed = body.response_mode !== "blocking";
    const { updatedAt } = save;
    try {
      send({ event: "start", data: { task_id: taskId } });
      const end = await playTurn({ ctx, scope, save, body, signal, ...(isStreamed && { onText }) });
      const isUnchanged = "refresh_status" in end && end.refresh_status === "authored_unchanged";
      if (isStreamed && !hasText && !isUnchanged) onText(end.answer);
      send({ event: "message_end", data: { ...end, changed_from: updatedAt } });
    } catch (error) {
      const msg = failureText(error);
      send({ event: "error", data: { msg } });
      send({ event: "message_end", data: { answer: "", finish_reason: "error", err_msg: msg } });
    } finally {
      tasks.delete(taskId);
    }
  });
  return {};
}

/** What a request made when it came before. */
function findRepeated(save: Save, body: Fields): TurnEnd | RefreshEnd | undefined {
  const id = textOf(body.request_id);
  if (!id) return undefined;
  const isMadeByIt = (turn: Turn) =>
    body.regenerate
      ? turn.replicaRefreshRequest === id && messageId(save, turn, "answer") === body.message_id
      : turn.replicaRequest === id;
  const index = save.turns.findLastIndex(isMadeByIt);
  const turn = save.turns[index];
  if (!turn) return undefined;
  if (!body.regenerate) return endData(save, turn, index);
  if (!canRefreshReply(turn, index)) throw new Error("这条回复无法重做。");
  return refreshData(save, turn, index, turn.replicaRefreshStatus ?? "generated");
}

function endData(save: Save, turn: Turn, index: number): TurnEnd {
  return {
    message_id: messageId(save, turn, "answer"),
    input_message_id: messageId(save, turn, "query"),
    input_text: sentText(turn),
    conversation_id: save.id,
    answer: replyText(save, index),
    finish_reason: "normal",
    cost: 0,
    total_cost: 0,
    input_cost: 0,
    output_cost: 0,
    free: true,
    reply_free: true,
    truncated: truncationOf(turn),
    changed_at: save.updatedAt,
    ...turnSuggestions(save),
  };
}

const refreshData = (save: Save, turn: Turn, index: number, status: RefreshStatus): RefreshEnd => ({
  ...endData(save, turn, index),
  refresh_status: status,
  refresh_meta: {
    world_hits: turn.replicaHits ?? [],
    model: turn.replicaModel || "",
    inputs: turn.replicaInputs ?? {},
    generated: isGenerated(turn),
  },
});

/** A turn that is to be played. */
interface Play {
  ctx: PlayContext;
  scope: PlayScope;
  save: Save;
  /** The request for the turn, which nobody has checked. */
  body: Fields;
  signal: AbortSignal;
  /** Receives the reply as it is written. Without it the model is asked for the whole. */
  onText?(delta: string): void;
  /** The player's action in a new wording. With `regenerate` it takes the place of the latest one. */
  editedQuery?: string;
}

/** Nothing of a turn that fails or is stopped is written. */
export const playTurn = (play: Play): Promise<TurnEnd | RefreshEnd> =>
  play.body.regenerate && play.editedQuery === undefined ? refreshReply(play) : addTurn(play);

const MOVED_ON = "会话已改变，本轮没有写入。";

/** Plays an action. An edited one of the latest turn is played again from the turn before. */
async function addTurn(play: Play): Promise<TurnEnd> {
  const { ctx, save, body, signal, editedQuery } = play;
  const { turns } = save;
  const last = latestTurn(save);
  const action = textOf(editedQuery ?? body.query).trim();
  if (!action || action.length > 30_000) throw new Error("请填写有效的行动内容。");
  const replaced = body.regenerate ? replyToRefresh(play).turn : undefined;
  if (replaced && replaced !== last) throw new Error(NO_REPLY);
  const index = replaced ? turns.length - 1 : turns.length;
  if (!isSeen(save, action, body)) throw new Error(MOVED_ON);

  const working = contextBefore(save, index);
  const inputs = fieldsOf(body.inputs);
  if (save.replicaIntro === false) introduce(working, { ...fieldsFromQuery(action, working), ...inputs });
  // Whoever corrects the first action may correct there who they are.
  else if (index === 1 && editedQuery !== undefined) introduce(working, inputs);
  else updateInputs(working, inputs);
  const earlier = [...working.turns];
  const choice = localAction(working, action);
  const images = replaced ? (replaced.replicaImages ?? []) : readImages(body.images);
  const written = choice ? undefined : await narrate(play, working, action);
  keepWhole(replaced, written);
  const made = choice
    ? advance(working, choice)
    : extend(working, action, written?.text ?? "", "model", latestTurn(working).id);
  const turn: Turn = {
    ...made,
    ...(replaced && { id: replaced.id, createdAt: replaced.createdAt }),
    ...(replaced?.replyMedia && { replyMedia: replaced.replyMedia }),
    ...(editedQuery !== undefined && { action, replicaEditedQuery: true, replicaEditedAnswer: true }),
    replicaQuery: action,
    replicaImages: images,
    replicaHits: written?.hits ?? [],
    replicaRequest: replaced ? replaced.replicaRequest || "" : textOf(body.request_id),
    replicaInputs: Object.fromEntries(
      (working.identityFields ?? []).map(({ id, label, value }) => [id ?? label, value]),
    ),
    replicaIdentity: working.identity,
    replicaModel: written?.model ?? "",
    ...(written?.cut && { truncated: true }),
  };

  const recorded = await ctx.writes.turn(async writes => {
    if (signal.aborted || save.replicaDeleted || save.turns !== turns || latestTurn(save) !== last)
      throw new Error(MOVED_ON);
    if (memoryOf(save).world_on) delete turn.relationshipTracking;
    else turn.relationshipTracking = false;
    const recording = recordTurn(save, turn, replaced);
    stopMemory(save);
    await writes.change(save, {
      turns: [...earlier, turn],
      updatedAt: replaced ? stamp() : turn.createdAt,
      identity: working.identity,
      identityFields: working.identityFields,
      replicaIntro: true,
      replicaOpening: working.replicaOpening,
      replicaModel: turn.replicaModel,
      ...(replaced && widgetsBeside(save, replaced)),
      ...recording?.patch,
    });
    return recording;
  });
  if (replaced) stopTurnRelationships(save, replaced.id);
  if (recorded && written) refine(play, turn, recorded, save);
  return { ...endData(save, turn, index), ...noticeOf(written) };
}

const noticeOf = (written?: Written) => written?.cut && { notice: cutText(written.cut) };

/**
 * Whether the story stands where its player saw it. An action that was corrected elsewhere keeps its message, but not the
 * choices, so a number also says what it stood for.
 */
function isSeen(save: Save, action: string, { last_message_id: last, choice }: Fields): boolean {
  if (last !== undefined && last !== lastMessageId(save)) return false;
  const { suggested_questions: offered } = turnSuggestions(save);
  const number = choiceNumber(action);
  return !offered || !number || choice === undefined || choice === offered[number - 1];
}

const CHANGED = "会话已改变，本次重做没有写入。";

/** Tells a turn anew and keeps everything else: what the player did, where the story stands, and the turns after it. */
async function refreshReply(play: Play): Promise<RefreshEnd> {
  const { ctx, save, body, signal } = play;
  const { turns } = save;
  const { index, turn: target } = replyToRefresh(play);
  if (body.before !== undefined && body.before !== tellingOf(save, index)) throw new Error(CHANGED);
  const isLast = index === turns.length - 1;
  const scene = target.kind === "story" ? save.book.nodes.find(node => node.id === target.nodeId) : undefined;
  const working = contextBefore(save, index);
  const isOffline = ctx.db.settings.connections.length === 0;
  const telling =
    scene && isOffline ? retell(save, scene, target) : await tellAnew(play, working, target, scene, isLast);
  const { text, status, written } = telling;
  if (status === "authored_unchanged") return refreshData(save, target, index, status);
  const turn: Turn = {
    ...target,
    text,
    replicaEditedAnswer: false,
    // A model writes Markdown, also where a transcript's plain text stood.
    replicaExactTranscript: undefined,
    replicaRefreshRequest: textOf(body.request_id),
    replicaRefreshStatus: status,
    truncated: !!written?.cut,
    ...(written && { replicaHits: written.hits }),
    replicaModel: written?.model ?? "",
  };

  const recorded = await ctx.writes.turn(async writes => {
    const isMoved = save.turns !== turns || turns[index] !== target || (isLast && latestTurn(save) !== target);
    if (signal.aborted || save.replicaDeleted || isMoved) throw new Error(CHANGED);
    const recording = isLast && memoryBefore(save, target) ? recordTurn(save, turn, target) : undefined;
    if (recording) stopMemory(save);
    await writes.change(save, {
      turns: turns.with(index, turn),
      updatedAt: stamp(),
      ...(isLast && { replicaModel: turn.replicaModel }),
      ...(text !== target.text && widgetsBeside(save, target)),
      ...recording?.patch,
    });
    return recording;
  });
  stopTurnRelationships(save, target.id);
  if (written) refine(play, turn, recorded, working);
  return { ...refreshData(save, turn, index, status), ...noticeOf(written) };
}

/** What was done in the widgets of other replies. Another text brings another one along, which begins anew. */
function widgetsBeside(save: Save, turn: Turn): Pick<Save, "widgetStates"> | undefined {
  const { [messageId(save, turn, "answer")]: _, [`${turn.id}:0`]: __, ...widgetStates } = save.widgetStates ?? {};
  return save.widgetStates && { widgetStates };
}

const NO_REPLY = "请选择有玩家行动的作品回复。";

function replyToRefresh({ scope, save, body }: Play): { index: number; turn: Turn } {
  const found = scopedMessage(scope, body.message_id);
  if (found.save !== save || found.kind !== "answer" || !canRefreshReply(found.turn, found.index))
    throw new Error(NO_REPLY);
  return found;
}

/** The save as it stood before one of its turns. It can be played on; what is stored stays as it is. */
function contextBefore(save: Save, index: number): Save {
  const working = { ...save, turns: save.turns.slice(0, index), identityFields: [...(save.identityFields ?? [])] };
  const target = save.turns[index];
  if (target && target !== save.turns.at(-1)) restoreEarlierContext(working, target);
  else if (target) working.replicaMemory = memoryBefore(save, target) ?? save.replicaMemory;
  return working;
}

/** Who the player was and what was known before a turn in the middle of a story. */
function restoreEarlierContext(working: Save, target: Turn): void {
  const { book, turns } = working;
  const known = target.replicaInputs ? target : turns.findLast(turn => turn.replicaInputs);
  // Where no turn has noted it, they still are who they were when the story began.
  if (known) {
    working.identity = book.playerIdentity || "旅人";
    working.identityFields = defaultFields(book);
  }
  updateInputs(working, known ? known.replicaInputs : fieldsFromQuery(sentText(turns[1] ?? target), working));
  if (known) working.identity = target.replicaIdentity || known.replicaIdentity || playerNameIn(working);
  forgetLater(working);
}

function readImages(images: unknown): string[] {
  if (images === undefined || images === null) return [];
  if (!Array.isArray(images) || images.length > 4) throw new Error("每条消息最多附加 4 张图片。");
  return images.map(image => {
    const url = localMedia(image);
    const picture = readDataAddress(url);
    if (!url.startsWith("/assets/") && !(picture && pictureTypes.includes(picture.type) && isBase64(picture.base64)))
      throw new Error("请选择本地上传的图片附件。");
    return url;
  });
}

interface Telling {
  text: string;
  status: RefreshStatus;
  /** Set when a model wrote it. */
  written?: Written;
}

interface Written {
  text: string;
  hits: WorldHit[];
  /** Name of the model that wrote it. */
  model: string;
  /** Why it ends too early. */
  cut?: Cut;
}

/** What can be told without a model: the author's words, or another telling that the book came with. */
function retell({ book }: Save, scene: StoryNode, { text, replicaEditedAnswer }: Turn): Telling {
  const retelling = replicaEditedAnswer ? null : offlineRetelling(book, scene, text);
  const told = retelling ?? scene.text;
  if (told === text && !replicaEditedAnswer) return { text, status: "authored_unchanged" };
  return { text: told, status: told === scene.text ? "authored_restored" : "authored_variant" };
}

async function tellAnew(
  play: Play,
  working: Save,
  target: Turn,
  scene: StoryNode | undefined,
  isLast: boolean,
): Promise<Telling> {
  const directive = [
    "重新回应本轮玩家的同一行动，用新的叙事表达，不要复述上一稿。",
    !isLast && "这是对历史回合的改写。保留上一稿中已发生的关键事实与结果，不要提前描写之后的剧情。",
    scene && `保留作者设定的地点、人物、事件和结果，不要列出行动选项。作者原文：\n${startOf(scene.text, 12_000)}`,
    `这条回复的上一稿：\n${startOf(target.text, 8000)}`,
  ];
  const said = sentText(target);
  // The reply before it may list other choices by now.
  const action = scene || choiceSign(said) ? target.action : said;
  const written = await narrate(play, working, action, directive.filter(Boolean).join("\n"));
  keepWhole(target, written);
  const text = written.text.trim();
  if (!text) throw new Error("模型没有返回新的剧情正文。");
  return { text, status: text === target.text ? "same_result" : "generated", written };
}

/** A whole reply isn't given up for what a slow model has written of the next one. */
function keepWhole(replaced?: Turn, written?: Written): void {
  if (replaced && !replaced.truncated && written?.cut === "time") throw new Error(REPLY_LATE);
}

/** Lets the model write what comes of an action. */
async function narrate(play: Play, working: Save, action: string, directive?: string): Promise<Written> {
  const { ctx, body, signal, onText } = play;
  const { settings } = ctx.db;
  const { connections } = settings;
  if (connections.length === 0) throw new Error("请先在澜庭汐屿的设置中连接文本模型，再回来继续本次会话。");
  let hits: WorldHit[] = [];
  let cut: Cut | undefined;
  let model = "";
  const ask: Chat = call => {
    const isReply = !!call.onChunk; // Only the call that writes the reply itself hands on what arrives.
    if (isReply) model = answeringConnection(settings, "worlds", call.connectionId)?.model ?? "";
    return ctx.api.chat({ ...call, stream: onText !== undefined });
  };
  const text = await generateStory(working, action, preferencesOf(working, body), {
    chat: ask,
    connections,
    connectionId: connectionOf(play)?.id,
    signal,
    startRegexWorker: ctx.startRegexWorker,
    directive,
    onLore(rows) {
      if (!ctx.hidesLore) hits = rows.map(({ name = "", content = "" }) => ({ name, content }));
    },
    onChunk: delta => onText?.(delta),
    onCut(by) {
      cut = by;
    },
  });
  if (signal.aborted) throw new Error("生成已停止。");
  return { text, hits, model, cut };
}

function preferencesOf({ book, playOptions }: Save, body: Fields): StoryPreferences {
  const given = fieldsOf(body.params);
  const params = [...paramNames, "context"].flatMap(name =>
    Number.isFinite(given[name]) ? [[name, given[name]]] : [],
  );
  const rounds = numberOf(body.memory_rounds) || memoryRounds(book);
  return {
    ...playOptions,
    ...Object.fromEntries(params),
    memory: clamp(rounds + (body.memory_boost ? 4 : 0), 1, 100),
  };
}

/** The connection that the player chose. Without one the book and the settings decide. */
function connectionOf({ ctx, body }: Play): ModelConnection | undefined {
  const { connections } = ctx.db.settings;
  const name = textOf(body.model);
  return (
    connections.find(one => one.id === body.byok_id) ??
    connections.find(one => name && (one.id === name || one.model === name))
  );
}

interface Recording {
  /** What the save remembered without the turn. */
  base: MemoryRecord;
  memory: SaveMemory;
  patch: Pick<Save, "replicaMemory" | "replicaMemoryAnchor">;
}

/** The memory with a turn in it. One that takes the place of another is recorded as if that had never been. */
function recordTurn(save: Save, turn: Turn, replaced?: Turn): Recording | undefined {
  const current = memoryOf(save);
  const { summary_on, world_on } = current;
  if (!summary_on && !world_on) return undefined;
  const before = replaced && memoryBefore(save, replaced);
  const base = before ? { ...before, summary_on, world_on } : current;
  const memory = recordedMemory(save, turn, base);
  const replicaMemoryAnchor = { turnId: turn.id, base, revision: memory.revision };
  return { base, memory, patch: { replicaMemory: memory, replicaMemoryAnchor } };
}

function refine(play: Play, turn: Turn, recorded: Recording | undefined, context: Save): void {
  const { ctx, save } = play;
  const connectionId = connectionOf(play)?.id;
  if (recorded?.memory.summary_on) refineMemory(ctx, save, turn, recorded.base, recorded.memory, connectionId);
  if (turn.relationshipTracking !== false && memoryOf(save).world_on)
    refineRelationships(ctx, save, turn, connectionId, context);
}
