import type { Save } from "../contract/library";
import { type Fields, fieldsOf, numberOf, recordsOf, textOf } from "../contract/loose-values";
import {
  type ConfigAnswer,
  type Conversation,
  type ConversationCode,
  type GuestInvited,
  type GuestList,
  LONGEST_NAME,
  type MemoryAnswer,
  type MessagesAnswer,
  type ModelOffer,
  type ScenesRead,
  type ScenesToTake,
  type SearchAnswer,
  type SharedScene,
  type WorldAnswer,
} from "../contract/play";
import { unixSeconds } from "../contract/unix-time";
import { latestFirst } from "../kit/dates";
import { inviteFrom } from "../library/invitations";
import { takeOut } from "../library/take-out";
import { startOf } from "../story/plain-text";
import { anchorAfterEdit, manualMemory, memoryOf } from "../story/replica-memory";
import { relationshipGraph } from "../story/replica-relationships";
import { readScenes, wordsMark } from "../story/shared-scenes";
import { siteConfig } from "../story/site-story";
import { encountersIn, knownBond, meetingWith, scenesWith } from "../story/world-engine";
import { latestTurn } from "../story/world-scene";
import { searchConversations } from "./conversation-search";
import { formatConversationTxt, parseConversationTxt } from "./conversation-txt";
import { type MediaOperation, messageMedia } from "./replica-message-media";
import {
  importCode,
  importTxt,
  previewTranscript,
  readRequestId,
  restoreArchive,
  transcriptTurns,
  writeCode,
} from "./replica-play-codes";
import {
  appView,
  configView,
  messageId,
  messageRows,
  modeOf,
  picturePlacement,
  replyText,
  statementOf,
  validBookId,
} from "./replica-play-data";
import { branchConversation, deleteMessage, editMessage } from "./replica-play-edits";
import { jobsOf, stopMemory, stopRelationships, stopTask, stopTurn } from "./replica-play-jobs";
import {
  archiveSave,
  findArchive,
  findPlayRecord,
  likeArchive,
  listArchives,
  openArchive,
  rate,
} from "./replica-play-records";
import {
  chosenSave,
  freshSave,
  knownConversations,
  listedConversation,
  type PlayContext,
  type PlayScope,
  scopedMessage,
  viewScope,
} from "./replica-play-saves";
import { chat } from "./replica-play-turn";
import { keepUnfinished, keepWidget, readWidget } from "./replica-play-unfinished";
import { novelRequest } from "./save-novel";
import { decoded, type GuestPage, ServiceRefusal, type ServiceRequest } from "./service-request";

/** A request whose path and book are known. */
interface Asked {
  ctx: PlayContext;
  scope: PlayScope;
  session: GuestPage;
  request: ServiceRequest;
  /** The query of a GET, else the body. Nobody has checked the members. */
  data: Fields;
  /** The conversation that the request names. */
  save?: Save;
  /** What the path names: an archive, or a message and what is wanted of it. */
  names: string[];
}

type Route = (asked: Asked) => unknown;
type Routes = Partial<Record<"GET" | "POST" | "any", Route>>;

const endpoints = new Map<string, Routes>(
  Object.entries<Routes>({
    "/apps/config": { GET: readConfig },
    "/apps/conversations": { GET: listConversations, POST: addConversation },
    "/apps/chat-messages": { POST: ({ ctx, scope, request, session }) => chat(ctx, scope, request, session) },
    "/apps/chat-stop": { POST: stopReply },
    "/apps/branch": { POST: ({ ctx, scope, data }) => branchConversation(ctx, scope, data) },
    "/apps/chat-refund": { any: refusePayment },
    "/apps/free-chat-info": {},
    "/apps/mods": { GET: listMods },
    "/apps/rating": { POST: asked => rate(asked.ctx, publishedBook(asked), asked.data) },
    "/apps/tips": { GET: () => ({ items: [], total: 0 }) },
    "/apps/tip": { any: refusePayment },
    "/conversations/messages": { GET: readMessages },
    "/conversations/delete": { POST: deleteConversation },
    "/conversations/export": { POST: exportConversation },
    "/conversations/import": { POST: importConversation },
    "/conversations/memory": { GET: asked => memoryAnswer(needSave(asked, "缺少会话。")), POST: editMemory },
    "/conversations/unfinished": { POST: asked => keepUnfinished(asked.ctx, needSave(asked), asked.data) },
    "/conversations/invite": { GET: listGuests, POST: inviteGuest, any: refuseInvitation },
    "/conversations/invite/scenes": { GET: listScenes },
    "/conversations/invite/scenes/shared": { GET: findScenes },
    "/conversations/search": { GET: search },
    "/conversations/novel": { POST: editNovel },
    "/messages/delete": { POST: ({ ctx, scope, data }) => deleteMessage(ctx, scope, data) },
    "/messages/edit": { POST: ({ ctx, scope, data, request }) => editMessage(ctx, scope, data, request.signal) },
    "/messages/cost": { GET: readCost },
    "/archives": { POST: asked => archiveSave(asked.ctx, publishedBook(asked), needSave(asked), asked.data) },
    "/archives/list": { GET: asked => listArchives(asked.ctx, publishedBook(asked), asked.data) },
    "/archives/like": { POST: asked => likeArchive(asked.ctx, publishedBook(asked), asked.data) },
  }),
);

const patterns: [path: RegExp, routes: Routes][] = [
  [/^\/messages\/([^/]+)\/(media|characters|illustrate|narrate)$/, { any: answerMedia }],
  [
    /^\/messages\/([^/]+)\/widget$/,
    {
      GET: ({ scope, names }) => readWidget(scope, messageIn(names)),
      POST: ({ ctx, scope, names, data }) => keepWidget(ctx, scope, messageIn(names), data),
    },
  ],
  [/^\/archives\/([^/]+)$/, { GET: asked => openArchive(asked.ctx, publishedBook(asked), asked.names[0] ?? "") }],
];

/** Answers what the play page asks. A path that isn't one of its own gets no answer. */
export async function playRequest(ctx: PlayContext, request: ServiceRequest, session: GuestPage): Promise<unknown> {
  const { path, query, body } = request;
  const method = request.method.toUpperCase();
  const data = method === "GET" ? query : fieldsOf(body);
  if (method === "GET" && path === "/system/models") return { models: modelOffers(ctx) };
  if (method === "GET" && path === "/apps/free-chat-info") return freeQuota;
  if (path === "/archives/comments") return undefined;

  const found = findRoutes(path);
  if (!found) return method === "GET" ? worldAnswer(ctx, session, data, path) : undefined;
  if (path === "/conversations/search" && data.preview === "draft" && session.preview === false)
    throw new Error("不能在正式游玩窗口搜索草稿。");
  const [message_id = data.message_id] = found.names;
  const scope = viewScope(ctx, session, { ...data, message_id });
  const isOpenNovel = path === "/conversations/novel" && data.action !== "open";
  const save = data.conversation_id ? chosenSave(scope, data.conversation_id, isOpenNovel) : undefined;
  const { routes, names } = found;
  const asked: Asked = { ctx, scope, session, request, data, save, names };
  const route = (method === "GET" || method === "POST" ? routes[method] : undefined) ?? routes.any;
  if (route) return route(asked);
  publishedBook(asked);
  throw new Error("此操作不适用于当前游玩会话。");
}

function findRoutes(path: string): { routes: Routes; names: string[] } | undefined {
  const fixed = endpoints.get(path);
  if (fixed) return { routes: fixed, names: [] };
  for (const [pattern, routes] of patterns) {
    const match = pattern.exec(path);
    if (match) return { routes, names: match.slice(1) };
  }
  return undefined;
}

const modelOffers = ({ db }: PlayContext): ModelOffer[] =>
  db.settings.connections.map(({ id, name, model, provider }) => ({
    id,
    label: name || model,
    model,
    provider: provider || "custom",
    price: "自定",
  }));

/** Replies cost nothing here, and so none of them is free. */
const freeQuota = {
  level: 1,
  daily_total: 0,
  per_app: 0,
  used_total: 0,
  used_app: 0,
  refresh_cards: 0,
  refund_daily: 0,
};

/** A window shows its own world only. */
function worldAnswer(ctx: PlayContext, session: GuestPage, data: Fields, path: string): WorldAnswer | undefined {
  const [, segment] = /^\/apps\/([^/]+)$/.exec(path) ?? [];
  if (!segment) return undefined;
  const id = decoded(segment);
  const { bookId } = session;
  if (data.preview !== "draft" && !session.preview) {
    const books = () => [...ctx.db.books, ...ctx.db.saves.map(save => save.book)];
    if (!bookId || !books().some(book => validBookId(book, id) && validBookId(book, bookId))) return undefined;
  }
  const { book, preview } = viewScope(ctx, session, { ...data, app_id: id });
  const rating = findPlayRecord(ctx, book)?.rating ?? 0;
  const app = { ...appView(book, preview?.version), rating_count: rating ? 1 : 0, rating_sum: rating } as const;
  const config = configView(book);
  return { app: preview ? { ...app, id: preview.routeId } : app, cfg: config, config };
}

function needSave({ save }: Asked, refusal = "缺少会话"): Save {
  if (!save) throw new Error(refusal);
  return save;
}

function publishedBook({ scope }: Asked): PlayScope["book"] {
  if (scope.preview) throw new Error("私有预览不能读写正式作品存档。");
  return scope.book;
}

function refusePayment(): never {
  throw new Error("本地软件使用自己的模型连接，没有网站积分交易。");
}

/** A conversation keeps playing the edition of its book with which it began. */
function readConfig({ scope, save }: Asked): ConfigAnswer {
  const { preview } = scope;
  if (preview && !save) throw new Error("请先创建私有预览会话。");
  const book = save?.book ?? scope.book;
  const memory = save && memoryOf(save);
  const config = siteConfig(book);
  const answer: ConfigAnswer = {
    config: { ...configView(book, save), memory_enabled: Boolean(memory?.summary_on || memory?.world_on) },
    model: save?.replicaModel || config?.model_name || "",
    app_mode: modeOf(config),
  };
  if (!preview) return answer;
  const version = save?.replicaPreviewVersion ?? preview.version;
  const app = (save?.replicaPreviewApp as ConfigAnswer["app"]) ?? appView(book, version);
  return { ...answer, app, preview: "draft", preview_version: version };
}

function openConversations({ scope, session, data }: Asked): Save[] {
  const version = data.preview_version === undefined ? scope.preview?.version : Number(data.preview_version);
  return knownConversations(scope).filter(
    save =>
      (!save.archived || save.id === session.saveId) && (!scope.preview || save.replicaPreviewVersion === version),
  );
}

function listConversations(asked: Asked): { items: Conversation[] } {
  const { scope, session } = asked;
  const isCurrent = (save: Save) => Number(save.id === session.saveId);
  const saves = openConversations(asked).sort((a, b) => isCurrent(b) - isCurrent(a) || latestFirst(a, b));
  return { items: saves.map(save => listedConversation(scope, save)) };
}

function addConversation({ ctx, scope, data }: Asked): Promise<Conversation> {
  // Another one may be on its way, which counts too.
  return ctx.writes.turn(async writes => {
    const name = textOf(data.name) || `新的对话-${knownConversations(scope).length + 1}`;
    const save = freshSave(scope.book, startOf(name, LONGEST_NAME), ctx.opensWithMessage);
    if (scope.preview) {
      const { draft, version, routeId } = scope.preview;
      save.replicaPreviewVersion = version;
      save.replicaPreviewApp = ctx.draftApp?.(draft, routeId);
    }
    const putBack = takeOut(scope.saves, isForgottenPreview([...scope.saves, save]));
    scope.saves.push(save);
    await writes.saveOrUndo(() => {
      takeOut(scope.saves, one => one === save);
      putBack();
    }, [scope.saves, "length"]);
    return listedConversation(scope, save);
  });
}

/** No page lists the previews before the last two versions, while each of them holds a whole copy of the book. */
function isForgottenPreview(saves: Save[]): (save: Save) => boolean {
  const versions = new Set(saves.flatMap(save => save.replicaPreviewVersion ?? []));
  const [, previous = 0] = [...versions].sort((a, b) => b - a);
  return save => (save.replicaPreviewVersion ?? previous) < previous;
}

function readMessages(asked: Asked): MessagesAnswer {
  const { scope, session, data } = asked;
  const save = needSave(asked);
  session.saveId = save.id;
  const placeOf = (id: unknown) => scopedMessage(scope, id).index;
  const to = data.before ? placeOf(data.before) : save.turns.length;
  const latest = Math.max(0, to - (numberOf(data.turns) || to));
  const from = data.reach ? Math.min(latest, placeOf(data.reach)) : latest;
  return {
    items: messageRows(save, from, to),
    more: from > 0,
    statement: statementOf(save),
    backdrop: findBackdrop(save),
    draft: save.replicaInput ?? "",
    changed_at: save.updatedAt,
  };
}

function findBackdrop(save: Save): MessagesAnswer["backdrop"] {
  for (const turn of save.turns) {
    const item = !turn.replicaHideAnswer && picturePlacement(turn).backdrop;
    if (item) return { message: messageId(save, turn, "answer"), item };
  }
  return null;
}

const memoryAnswer = (save: Save): MemoryAnswer => ({
  memory: {
    ...memoryOf(save),
    // What a conversation begins with may stand before its first message.
    graph: relationshipGraph(save, (_save, turn, kind) =>
      turn === save.turns[0] && !replyText(save, 0) ? "" : messageId(save, turn, kind),
    ),
    graphPending: jobsOf(save).relationships.size > 0,
  },
});

async function editMemory(asked: Asked): Promise<MemoryAnswer> {
  const save = needSave(asked, "缺少会话。");
  const { expected_revision: expected, summary, world, summary_on, world_on } = asked.data;
  await asked.ctx.writes.turn(async writes => {
    if (expected !== undefined && expected !== null && Number(expected) !== memoryOf(save).revision)
      throw new Error("本轮回的记忆已经更新，请重新读取后再保存。");
    stopMemory(save);
    const replicaMemory = manualMemory(save, { summary, world, summary_on, world_on });
    await writes.change(save, { replicaMemory, replicaMemoryAnchor: anchorAfterEdit(save, replicaMemory) });
  });
  if (!memoryOf(save).world_on) stopRelationships(save);
  return memoryAnswer(save);
}

async function stopReply({ session, data }: Asked): Promise<object> {
  await stopTask(session, data.task_id);
  return {};
}

/** The save stays in the library and is never shown to the play page again. */
async function deleteConversation(asked: Asked): Promise<object> {
  const save = needSave(asked);
  stopTurn(save);
  stopMemory(save);
  stopRelationships(save);
  await asked.ctx.writes.change(save, { archived: true, replicaDeleted: true });
  return {};
}

async function exportConversation(asked: Asked): Promise<ConversationCode | { text: string; name: string }> {
  publishedBook(asked);
  const save = needSave(asked);
  if (asked.data.format !== "txt") return writeCode(save, asked.ctx);
  return { text: formatConversationTxt(transcriptTurns(save)), name: save.name || save.book.title };
}

async function importConversation(asked: Asked): Promise<unknown> {
  const book = publishedBook(asked);
  const { ctx, scope, data } = asked;
  const { expected_category: category } = data;
  if (category && category !== "interactive") throw new Error("角色聊天与互动作品存档不能交叉恢复。");
  const insert = async (save: Save, isSame?: (other: Save) => boolean): Promise<{ id: string }> => {
    const isRepeated = isSame && ((other: Save) => knownConversations(scope).includes(other) && isSame(other));
    return { id: (await ctx.writes.insert(scope.saves, save, isRepeated)).id };
  };
  if (data.format === "archive") {
    const item = findArchive(ctx, book, data.archive_id);
    const request = readRequestId(data.request_id, "读档请求标识无效。");
    const save = { ...restoreArchive(book, item), replicaArchiveImport: { id: item.id, request } };
    return insert(save, ({ replicaArchiveImport: made }) => made?.id === item.id && made.request === request);
  }
  if (data.format !== "txt") return insert(importCode(book, data.code));
  const transcript = parseConversationTxt(data.text);
  if (data.preview_only === true) return previewTranscript(transcript);
  const save = importTxt(book, transcript, data);
  const { replicaTxtImport: id } = save;
  return insert(save, id ? other => other.replicaTxtImport === id : undefined);
}

function search(asked: Asked): SearchAnswer {
  const saves = openConversations(asked).sort((a, b) => latestFirst(a, b) || (a.id < b.id ? -1 : 1));
  return searchConversations(saves, asked.data);
}

function guestSave(asked: Asked): Save {
  publishedBook(asked);
  return needSave(asked, "请选择当前作品的存档。");
}

function listGuests(asked: Asked): GuestList {
  const save = guestSave(asked);
  const people = encountersIn(save).map(({ character: { id, name }, turn }) => ({ id, name, chapter: turn.title }));
  return { people, saveName: save.name, anchor: latestTurn(save).id };
}

function listScenes(asked: Asked): ScenesToTake {
  const save = guestSave(asked);
  const { bonds, settings } = asked.ctx.db;
  const meeting = meetingWith(save, asked.data.characterId);
  return {
    ...scenesWith(save, meeting, settings.connections),
    words_mark: wordsMark(save),
    existing: !!knownBond(bonds, save, meeting.character.id, true),
  };
}

function findScenes(asked: Asked): Promise<ScenesRead> {
  const save = guestSave(asked);
  const { ctx, data, request } = asked;
  const { character } = meetingWith(save, data.characterId);
  return readScenes(save, character, numberOf(data.left), { chat: ctx.api.chat, signal: request.signal });
}

const readScene = ({ turnId, unseen }: Fields): SharedScene => ({
  turnId: textOf(turnId),
  unseen: Array.isArray(unseen) ? unseen.map(Number) : [],
});

/** The status for whoever has chosen among scenes that are no longer the story's. */
const OUTDATED = 409;

function inviteGuest(asked: Asked): Promise<GuestInvited> {
  const save = guestSave(asked);
  const { db, writes } = asked.ctx;
  const { characterId, anchor, words_mark, scenes } = asked.data;
  const chosen = Array.isArray(scenes) ? recordsOf(scenes).map(readScene) : undefined;
  return writes.turn(async writes => {
    if (save.replicaDeleted || !db.saves.includes(save)) throw new Error("存档已移除。");
    if (latestTurn(save).id !== anchor)
      throw new ServiceRefusal("存档已继续推进，请重新打开人物关系网再邀请。", OUTDATED);
    if (chosen && words_mark !== wordsMark(save))
      throw new ServiceRefusal("故事刚刚有改动，请重新邀请并选择场景。", OUTDATED);
    const known = new Set(db.bonds);
    const bond = await inviteFrom({ db, writes }, save, textOf(characterId), true, chosen);
    return { name: bond.character.name, bondId: bond.id, existing: known.has(bond) };
  });
}

function refuseInvitation(asked: Asked): never {
  guestSave(asked);
  throw new Error("无效的邀请操作。");
}

function editNovel({ ctx, scope, save, data, request }: Asked): Promise<unknown> {
  if (scope.preview || !save) throw new Error("请先打开正式游玩的存档。");
  return novelRequest(ctx, save, data, request.signal);
}

function readCost({ scope, data }: Asked): object {
  const { turn } = scopedMessage(scope, data.id);
  const model = turn.replicaModel || "";
  return { model, created_at: unixSeconds(turn.createdAt), input_cost: 0, output_cost: 0, points_cost: 0 };
}

function listMods({ scope }: Asked): { items: object[] } {
  const { book, preview } = scope;
  const mods = preview ? [] : (book.publishedMods ?? siteConfig(book)?.publishedMods);
  const asText = (value: unknown, absent: unknown) =>
    typeof value === "string" ? value : JSON.stringify(value ?? absent);
  const rows = recordsOf(mods).filter(mod => mod.id && mod.name);
  return {
    items: rows.map(({ id, name, is_public, content, css }) => ({
      id,
      name,
      is_public: is_public ? 1 : 0,
      content: asText(content, []),
      css: asText(css, ""),
    })),
  };
}

function answerMedia({ ctx, scope, request, data, names }: Asked): Promise<unknown> {
  const method = request.method.toUpperCase();
  const operation = names[1] as MediaOperation;
  return messageMedia({ ctx, scope, method, data, signal: request.signal }, messageIn(names), operation);
}

/** A message id has bars between its parts; one without them is still encoded as in an address. */
const messageIn = ([segment = ""]: string[]): string => (segment.includes("|") ? segment : decoded(segment));
