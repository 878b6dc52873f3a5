import type { MediaWish } from "../../contract/bridge";
import type { StreamEvent } from "../../contract/guest";
import { type Fields, isRecord, textOf } from "../../contract/loose-values";
import type { OpenedNovel } from "../../contract/novel";
import type { SiteWorldAnswer } from "../../contract/online";
import type { MessagesAnswer, PlayConfig } from "../../contract/play";
import { speechCost } from "../../contract/speech";
import { appView, configView, findMessage } from "../../service/replica-play-data";
import { stopTask } from "../../service/replica-play-jobs";
import { localAction } from "../../service/replica-play-saves";
import { siteConfig } from "../../story/site-story";
import {
  type Bill,
  type BillRecords,
  closeBill,
  FREE_IN_ALL,
  FREE_IN_WORLD,
  freeRepliesUsed,
  likelyCost,
  noteCall,
  openBill,
  promise,
  propsOf,
  type ReplyCost,
  settle,
} from "../libraries/bills";
import { type Asking, handOn, type LibraryRecords, libraryOf, type Place, placeOf } from "../libraries/libraries";
import {
  checkChoice,
  configurationsOf,
  mediaPrices,
  offeredModels,
  type StoredConfiguration,
} from "../libraries/models";
import { notePlayed } from "../readers/growth";
import { levelOf, refuseAtNight, refuseBanned, type User } from "../readers/people";
import { type Call, existing, notFound, type Table, type UserCall } from "../requests/call";
import { readWords } from "../requests/fields";
import { refuseForcedWords, type WordRecords } from "../requests/forced-words";
import { authorOf, countPlay, coversOf, favouritesOf, findBegun, ratingOf, suits, type World } from "../worlds/worlds";

type Records = LibraryRecords & BillRecords & WordRecords;

/** Conversations, with worlds and with characters. The application's own local service holds and writes them. */
export const play: Table<Records> = {
  everybody: {
    "GET /apps/:id": openWorld,
    "GET /apps/mods": ({ site }, { app_id }) => ({ items: modsOf(site.worlds.get(textOf(app_id))) }),
    "GET /apps/free-chat-info": freeReplies,
    "GET /system/models": ({ site }) => ({ models: offeredModels(site) }),
  },
  users: {
    "GET /apps/config": async (call, fields) => {
      const place = placeOf(call.site, call.user, fields);
      const answer = (await handOn(call, place)) as { config: PlayConfig };
      return place.holding.kind === "works" ? answer : { ...answer, config: forReaders(answer.config) };
    },
    "GET /apps/conversations": pass,
    "POST /apps/conversations": pass,
    "POST /apps/branch": pass,
    "POST /apps/chat-stop": stopReply,
    "POST /apps/chat-refund": () => {
      throw new Error("这里的回复不会被截断，没有可以退还的积分。");
    },
    "POST /conversations/delete": pass,
    "POST /conversations/export": pass,
    "POST /conversations/import": pass,
    "GET /conversations/memory": pass,
    "POST /conversations/memory": pass,
    "GET /conversations/messages": readMessages,
    "GET /conversations/search": pass,
    "POST /conversations/unfinished": pass,
    "POST /conversations/novel": async (call, fields) => {
      const answer = await write(call, fields);
      if (fields.action !== "open") return answer;
      return {
        ...(answer as object),
        price: mediaPrices(call.site).text,
        isOnSite: true,
      } satisfies Partial<OpenedNovel>;
    },
    "GET /conversations/invite": refuseInvitation,
    "POST /conversations/invite": refuseInvitation,
    "POST /messages/delete": pass,
    "GET /messages/cost": async (call, fields) => ({
      ...((await pass(call, fields)) as object),
      ...costView(call.site.replies.get(textOf(fields.id))),
    }),
    "GET /messages/:id/widget": pass,
    "POST /messages/:id/widget": pass,
    "GET /messages/:id/media": async (call, fields) => ({
      ...((await pass(call, fields)) as object),
      prices: mediaPrices(call.site),
    }),
    "POST /messages/:id/media": pass,
    "POST /messages/:id/characters": write,
    "POST /messages/:id/illustrate": (call, fields) => write(call, fields, "image"),
    "POST /messages/:id/narrate": (call, fields) => write(call, fields, "tts"),
  },
  writers: {
    "POST /apps/chat-messages": reply,
    "POST /apps/rating": rateWorld,
    "POST /messages/edit": editMessage,
  },
};

function pass(call: UserCall<Records>, fields: Fields): Promise<unknown> {
  return handOn(call, placeOf(call.site, call.user, fields));
}

function refuseInvitation(): never {
  throw new Error("邀请角色同行需要在桌面应用中进行。");
}

/**
 * What a model does beside the conversation is paid as it is used. A picture and a sound are stored with their reply,
 * whether or not somebody still waits for them; a text that nobody waits for is given up.
 */
async function write(call: UserCall<Records>, fields: Fields, type?: StoredConfiguration["type"]): Promise<unknown> {
  return paid(call, fields, placeOf(call.site, call.user, fields), type ? { type } : { signal: call.left });
}

/** Once the signal is aborted nothing is written any more, and nothing paid. */
export async function paid(
  call: UserCall<Records>,
  fields: Fields,
  place: Place,
  { type, signal }: { type?: StoredConfiguration["type"]; signal?: AbortSignal },
): Promise<unknown> {
  const { site, user } = call;
  const own = checkChoice(site, user, fields, type);
  const bill: Bill = { pays: "points", appId: place.bookId, promised: 0, calls: [] };
  user.bills.add(bill);
  try {
    const answer = await handOn(call, place, {
      own,
      signal,
      // The same requests open and store what was made, which needs no points.
      beforeCall(connectionId, wish) {
        refuseBanned(user);
        if (configurationsOf(site, user).some(one => one.id === connectionId)) return;
        promise(user, bill, wish ? priceOf(site, wish) : likelyCost(site, user, place.bookId, connectionId));
      },
      onCall: (made, purpose) => noteCall(site, bill, made, purpose),
    });
    // Nobody has got it.
    signal?.throwIfAborted();
    settle(site, user, bill);
    return answer;
  } finally {
    closeBill(user, bill);
  }
}

function priceOf(site: Records, wish: MediaWish): number {
  const { image, audio } = mediaPrices(site);
  return wish.kind === "image" ? image : speechCost(audio, wish.text);
}

// worlds

/** The members of a configuration that an author writes for the model alone. */
const ownersMembers = [
  "pre_prompt",
  "pre_text",
  "post_text",
  "world_book",
  "world_categories",
  "knowledge_base",
  "workflow",
  "banned_words",
];

function forReaders(config: PlayConfig): PlayConfig {
  const hidden = new Set(ownersMembers);
  return Object.fromEntries(Object.entries(config).filter(([name]) => !hidden.has(name))) as PlayConfig;
}

async function openWorld(call: Call<Records>, fields: Fields): Promise<unknown> {
  const { site, user } = call;
  if (fields.preview === "draft" && user)
    return handOn({ ...call, user }, placeOf(site, user, { ...fields, app_id: fields.id }));
  const id = textOf(fields.id);
  const world = site.worlds.get(id);
  const shelf = user && libraryOf(site, user, "shelf").db;
  // Whoever has begun a story goes on with it, also when its world is no longer there for others.
  const book =
    world?.book ?? shelf?.books.find(one => one.id === id) ?? shelf?.saves.find(one => one.bookId === id)?.book;
  // What its readers have made of it outlives its place on the shelf.
  const known = findBegun(site, id);
  if (!book || (known && !suits(known, user))) throw notFound();
  const { creator: _, creator_name: _name, author_name: _author, jacket: _jacket, ...app } = appView(book);
  const config = forReaders(configView(book));
  return {
    app: {
      ...app,
      ...coversOf(book),
      id,
      is_deleted: world ? 0 : 1,
      // The instructions, which the application shows its own user, are written for the model.
      description: siteConfig(book)?.source_description || world?.description || book.summary || "",
      // To a reader a story with choices is one of its own kind, however it was written.
      mode: book.nodes.some(({ choices }) => choices.length > 0) ? "advanced" : app.mode,
      char_card: known?.kind === "character" ? 1 : 0,
      is_anonymous: world?.is_anonymous ?? false,
      ...(world && authorOf(site, world, user)),
      play_count: known?.plays.ever ?? 0,
      ...(known ? ratingOf(known) : { rating_count: 0, rating_sum: 0 }),
      is_favorite: !!user && !!world?.favourites.users.has(user.id),
      is_like: !!user && !!world?.likes.users.has(user.id),
      // Whoever follows its author would otherwise learn who wrote an anonymous world.
      is_follow: !!user && !!world && !world.is_anonymous && user.following.has(world.author_id),
      fav_count: known ? favouritesOf(known) : 0,
    },
    cfg: config,
    config,
  } satisfies SiteWorldAnswer;
}

const modsOf = (world: World | undefined) =>
  (world?.book.publishedMods ?? [])
    .filter(mod => mod.is_public)
    .map(({ id, name, content, css }) => ({ id, name, content, css, is_public: 1 }));

function freeReplies({ site, user }: Call<Records>, { app_id }: Fields) {
  return {
    level: user ? levelOf(user) : 1,
    per_app: FREE_IN_WORLD,
    daily_total: FREE_IN_ALL,
    ...(user ? freeRepliesUsed(site, user, textOf(app_id)) : { used_app: 0, used_total: 0 }),
    refresh_cards: user ? propsOf(site, user, "refresh_card") : 0,
    refund_daily: 0,
  };
}

/** The same rating as the one that comes with a comment. */
function rateWorld({ site, user }: UserCall<Records>, { app_id, rating }: Fields) {
  const world = existing(site.worlds.get(textOf(app_id)));
  const given = Number(rating);
  if (!Number.isInteger(given) || given < 1 || given > 10) throw new Error("评分范围为 1 到 10。");
  world.ratings.set(user.id, given);
  const { rating_count, rating_sum } = ratingOf(world);
  return { rating: given, avg: Math.round((rating_sum / rating_count) * 10) / 10 };
}

// conversations

async function reply(call: UserCall<Records>, fields: Fields): Promise<unknown> {
  const { site, user } = call;
  refuseAtNight(user);
  if (!fields.regenerate) readWords(fields.query);
  refuseForcedWords(site, user, fields.query);
  const own = checkChoice(site, user, fields);
  const place = placeOf(site, user, fields);
  const steps = paidSteps(place);
  const bill = openBill(site, user, {
    appId: place.bookId,
    model: fields.model,
    refreshMode: fields.refresh_mode,
    isOwn: !!own || isAuthored(place, fields),
    steps,
  });
  const onEvent = ({ event, data }: StreamEvent) => {
    const id = isRecord(data) ? textOf(data.message_id) : "";
    if (event !== "message_end" || !id) return call.onEvent({ event, data });
    // A request that came before is answered with what it cost then.
    const known = bill.calls.length === 0 ? site.replies.get(id) : undefined;
    const cost = known ?? settle(site, user, bill, steps > 0);
    site.replies.set(id, cost);
    if (!known && !fields.regenerate) notePlay(site, user, place, id);
    call.onEvent({
      event,
      data: { ...(data as object), ...costView(cost), cost: cost.total_cost, free: cost.reply_free },
    });
  };
  // The reply is written to its end whether or not somebody still listens.
  return handOn(call, place, {
    own,
    onEvent,
    onCall: (made, purpose) => noteCall(site, bill, made, purpose),
  }).finally(() => closeBill(user, bill));
}

/** What comes of an author's choice stands in the world already. */
function isAuthored({ save }: Place, { query, regenerate }: Fields): boolean {
  try {
    return !regenerate && !!save && !!localAction(save, textOf(query));
  } catch {
    // It is refused, whoever would pay.
    return true;
  }
}

const paidSteps = ({ save }: Place): number => (save ? configView(save.book).workflow_billing.extra_steps : 0);

/** A world counts as played with the first reply of a conversation. */
function notePlay(site: Records, user: User, { holding, bookId }: Place, messageId: string): void {
  const world = holding.kind === "shelf" ? site.worlds.get(bookId) : undefined;
  if (!world || findMessage(holding.db.saves, messageId)?.index !== 1) return;
  countPlay(world);
  notePlayed(site, user, world);
}

const costView = (cost: ReplyCost | undefined) => cost && { ...cost, points_cost: cost.total_cost };

/** The request names nothing but its task. */
async function stopReply({ site, user }: UserCall<Records>, { task_id }: Fields): Promise<void> {
  for (const kind of ["shelf", "works"] as const)
    for (const session of libraryOf(site, user, kind).sessions.values()) await stopTask(session, task_id);
}

async function readMessages(call: UserCall<Records>, fields: Fields): Promise<unknown> {
  const answer = (await pass(call, fields)) as MessagesAnswer;
  return { ...answer, items: answer.items.map(row => ({ ...row, ...costView(call.site.replies.get(row.id)) })) };
}

/** An action in other words is played again, and paid like any other. Whoever stops it keeps the story as it was. */
async function editMessage(call: UserCall<Records>, fields: Fields): Promise<unknown> {
  const { site, user, left: signal } = call;
  refuseForcedWords(site, user, fields.content);
  const own = checkChoice(site, user, fields);
  const place = placeOf(site, user, fields);
  // Only what the player did is told anew.
  if (textOf(fields.id).endsWith("|answer")) return handOn(call, place);
  refuseAtNight(user);
  readWords(fields.content);
  const steps = paidSteps(place);
  const bill = openBill(site, user, { appId: place.bookId, model: fields.model, isOwn: !!own, steps });
  try {
    const onCall: Asking["onCall"] = (made, purpose) => noteCall(site, bill, made, purpose);
    const answer = await handOn(call, place, { own, signal, onCall });
    if (bill.calls.length > 0 && isRecord(answer)) {
      const id = textOf(answer.message_id).replace(/\|query$/, "|answer");
      site.replies.set(id, settle(site, user, bill, steps > 0));
    }
    return answer;
  } finally {
    closeBill(user, bill);
  }
}
