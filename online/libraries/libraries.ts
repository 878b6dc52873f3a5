import { randomUUID } from "node:crypto";
import type { MediaWish, ModelChunk } from "../../contract/bridge";
import { nameOfStoredMedium, type StreamEvent } from "../../contract/guest";
import { type Draft, firstSettings, type Library, type ModelConnection, type Save } from "../../contract/library";
import { validate } from "../../contract/library-check";
import { type Fields, textOf } from "../../contract/loose-values";
import type { ExportedNovel } from "../../contract/novel";
import { speechUnits } from "../../contract/speech";
import { createModelGateway, type ModelGateway } from "../../desktop/models";
import type { Writes } from "../../kit/page-context";
import { createWrites } from "../../library/writes";
import { createModelCalls, type KnownModels, newModels } from "../../service/model-calls";
import { findMessage } from "../../service/replica-play-data";
import { dispatch } from "../../service/replica-router";
import { replicaDraft } from "../../service/replica-studio-drafts";
import { whenPublished } from "../../service/replica-studio-publish";
import type { GuestPage, ServiceContext } from "../../service/service-request";
import type { MediaLoader } from "../../story/embedded-media";
import { latestBooks } from "../../story/world-engine";
import { genres } from "../content/world";
import { type LedgerRecords, type ModelCall, noteModelCall } from "../readers/ledger";
import type { User } from "../readers/people";
import { type Call, existing, notFound } from "../requests/call";
import { checkMedia, keepMedia } from "../requests/media";
import { handIn, type ReviewRecords, revisionOf } from "../worlds/reviews";
import { findBegun, suits } from "../worlds/worlds";
import { addEarlierArchives, earlierSaves, earlierWorks } from "./beginnings";
import {
  answerOf,
  connectionOf,
  connectionsFor,
  gatewayOf,
  keyOf,
  type ModelRecords,
  type StoredConfiguration,
} from "./models";

export interface LibraryRecords extends ReviewRecords, ModelRecords, LedgerRecords {
  startedAt: number;
  libraries: Libraries;
  /** Reads what everybody can see at a path of the site. */
  loadMedium?: MediaLoader;
  /** A thread in which authors' replacement rules run. */
  startRegexWorker: ServiceContext["startRegexWorker"];
}

/**
 * Each reader has two libraries, with which the application's own local service works as it does on the desktop: the
 * shelf, where the site's worlds stand and the reader's saves, and the works that they write.
 */
export interface Holding {
  kind: "shelf" | "works";
  db: Library;
  writes: Writes;
  gateway: ModelGateway;
  models: KnownModels;
  /** One for each world and each preview. It holds what stops a running turn. */
  sessions: Map<string, GuestPage>;
}

/** By kind and user. */
export type Libraries = Map<string, Holding>;

export function libraryOf(site: LibraryRecords, user: User, kind: Holding["kind"]): Holding {
  const key = `${kind}:${user.id}`;
  const holding = site.libraries.get(key) ?? openLibrary(site, user, kind);
  site.libraries.set(key, holding);
  // Worlds come and go, and so do models.
  Object.assign(holding.db.settings, connectionsFor(site, user));
  if (kind === "shelf") holding.db.books = shelfOf(site, user);
  return holding;
}

function openLibrary(site: LibraryRecords, user: User, kind: Holding["kind"]): Holding {
  const db: Library = {
    books: [],
    drafts: [],
    ...(kind === "works" && earlierWorks(site, user)),
    saves: kind === "shelf" ? earlierSaves(site, user) : [],
    bonds: [],
    office: {},
    settings: firstSettings(),
  };
  addEarlierArchives(db);
  if (kind === "works") whenPublished(db, () => handInNewest(site, user, db));
  return {
    kind,
    db,
    writes: createWrites(db, saveOf(site, db)),
    gateway: createModelGateway({ settings: () => db.settings, keyOf: async id => keyOf(site, user, id) }),
    models: newModels(),
    sessions: new Map(),
  };
}

/** What an author has published since the last time. A booked edition comes when its time has come. */
function handInNewest(site: LibraryRecords, user: User, db: Library): void {
  for (const book of latestBooks(db.books)) {
    const last = revisionOf(site, book.id);
    const draft = replicaDraft({ db }, book.id);
    const version = draft?.replicaStudio?.publishedVersion ?? 1;
    if (last?.version !== version) handIn(site, user, book, version);
  }
}

/** Nothing is written anywhere; a change that would harm the library is refused as on the desktop. */
const saveOf =
  ({ media }: LibraryRecords, db: Library) =>
  async (changed: object = db) => {
    validate(db);
    keepMedia(media, changed);
  };

/** What stands on a reader's shelf. Authors also have there what still waits for its review. */
function shelfOf({ worlds, revisions }: LibraryRecords, user: User): Library["books"] {
  const waiting = revisions
    .filter(one => one.author_id === user.id && one.status === "pending")
    .map(one => one.world.book);
  return [...[...worlds.values()].map(world => world.book), ...waiting];
}

/** Where a request belongs: a library, and the window that the page would be in the application. */
export interface Place {
  holding: Holding;
  session: GuestPage;
  /** The world that is played; empty where there is none. */
  bookId: string;
  /** The conversation that is meant, which goes on with its own edition of the world. */
  save?: Save;
}

/** A request names its world, else its conversation, else a message, whose id begins with its conversation's. */
export function placeOf(site: LibraryRecords, user: User, fields: Fields): Place {
  const named = textOf(fields.app_id) || textOf(fields.expected_app_id);
  const conversation = fields.conversation_id;
  const message = fields.message_id ?? fields.id;
  const saveIn = (saves: Save[]) =>
    conversation ? saves.find(save => save.id === conversation) : findMessage(saves, message)?.save;
  const shelf = libraryOf(site, user, "shelf");
  const works = libraryOf(site, user, "works");
  if (fields.preview !== "draft") {
    const save = saveIn(shelf.db.saves);
    const bookId = named || save?.bookId;
    const world = findBegun(site, bookId ?? "");
    if (world && !suits(world, user)) throw notFound();
    if (bookId) return { holding: shelf, session: sessionOf(shelf, bookId, false), bookId, save };
  }
  const draft: Draft = existing(
    named ? replicaDraft(works, named) : works.db.drafts.find(one => saveIn(one.replicaPreviewSaves ?? [])),
  );
  const save = saveIn(draft.replicaPreviewSaves ?? []);
  return { holding: works, session: sessionOf(works, draft.id, true), bookId: draft.id, save };
}

/** Where an author writes. */
export function studioOf(site: LibraryRecords, user: User): Place {
  const holding = libraryOf(site, user, "works");
  return { holding, session: {}, bookId: "" };
}

function sessionOf({ sessions }: Holding, bookId: string, preview: boolean): GuestPage {
  const session = sessions.get(bookId) ?? { bookId, routeId: bookId, preview };
  sessions.set(bookId, session);
  return session;
}

/** What a call of a model was for. */
export type CallPurpose = "reply" | "step" | "memory" | "writing";

export interface Asking {
  onEvent?(event: StreamEvent): void;
  signal?: AbortSignal;
  /** The reader's own model, which answers in place of the site's. */
  own?: StoredConfiguration;
  /** What it throws refuses a call of a model. Without a connection's id it is one of the site's. */
  beforeCall?(connectionId?: string, wish?: MediaWish): void;
  /** Told of each call of a model that has succeeded. */
  onCall?(call: ModelCall, purpose: CallPurpose): void;
  /** Takes a file that the application would write. */
  saveText?: ServiceContext["api"]["saveText"];
}

/** Lets the application's local service answer a request. */
export async function handOn(
  { site, user, method, path, query, body }: Call<LibraryRecords> & { user: User },
  { holding, session, bookId }: Place,
  { onEvent = () => {}, signal = new AbortController().signal, ...calls }: Asking = {},
): Promise<unknown> {
  checkMedia(site.media, body);
  const request = { method, path, query, body, signal, onEvent };
  let file: ExportedNovel["file"];
  const saveText: Asking["saveText"] = async ({ name, text }) => {
    file = { name, text };
    return name;
  };
  const ctx = contextOf(site, user, holding, bookId, { ...calls, saveText });
  const answer = await dispatch(ctx, request, session);
  return file ? { ...(answer as object), file } : answer;
}

export function contextOf(
  site: LibraryRecords,
  user: User,
  holding: Holding,
  bookId: string,
  { own, beforeCall, onCall, saveText = async () => null }: Omit<Asking, "onEvent" | "signal"> = {},
): ServiceContext {
  const { db, writes, gateway, models } = holding;
  const maker = own ? gatewayOf(site, user, connectionOf(own)) : gateway;
  const save = saveOf(site, db);
  const findConnection = (id: unknown) => db.settings.connections.find(one => one.id === id);

  /** Model calls of one purpose, each noted with what it has used. */
  function callsFor(purpose: CallPurpose) {
    const caller = { id: randomUUID(), tell: (_channel: string, chunk: unknown) => tellChunk(chunk as ModelChunk) };
    let tellChunk: (chunk: ModelChunk) => void = () => {};
    const note = (connection: ModelConnection | undefined, used: Pick<ModelCall, "kind"> & Partial<ModelCall>) => {
      const call = noteModelCall(site.ledger, {
        user_id: user.id,
        app_id: bookId,
        model: connection?.model ?? "",
        provider: connection?.provider ?? "",
        ...used,
      });
      onCall?.(call, purpose);
    };
    return createModelCalls({
      db,
      save,
      known: models,
      desktop: {
        onChunk(listener) {
          tellChunk = listener;
          return () => {};
        },
        async runModel(run) {
          // What speaks or paints isn't paid by its words. It is asked where no other model is left, too.
          if (site.models.some(one => one.id === run.connectionId && one.unit !== "tokens"))
            throw new Error("这个模型不能写文字，请重新选择。");
          const result = await answerOf(site, run.connectionId, gateway.run(caller, run));
          const { prompt_tokens, completion_tokens } = result.usage ?? {};
          note(findConnection(run.connectionId), {
            kind: "text",
            prompt_tokens: prompt_tokens ?? 0,
            completion_tokens: completion_tokens ?? 0,
          });
          return result;
        },
        async generateMessageMedia(wish) {
          const ofSite = db.settings.mediaModels?.[wish.kind]?.connectionId;
          const result = await answerOf(site, own?.id ?? ofSite, maker.makeMedia(caller, wish));
          const connection = own ? connectionOf(own) : findConnection(ofSite);
          if (wish.kind === "image") note(connection, { kind: "image", units: 1 });
          else note(connection, { kind: "speech", units: speechUnits(wish.text) });
          return result;
        },
        async cancelModel(id) {
          gateway.cancel(caller, id);
          maker.cancel(caller, id);
        },
      },
    });
  }

  return {
    db,
    save,
    writes,
    toast: () => {},
    openChapterEditor: () => {},
    knownTags: genres,
    hidesLore: holding.kind === "shelf",
    opensWithMessage: findBegun(site, bookId)?.kind === "character",
    authorName: user.name,
    lengthOf: text => site.media.textOf(nameOfStoredMedium(text) ?? "")?.length ?? text.length,
    loadMedium: site.loadMedium,
    startRegexWorker: site.startRegexWorker,
    api: {
      async chat(call) {
        // A reader's own model also takes the steps for which an author has named one of the site's.
        const request = { ...call, connectionId: own?.type === "text" ? own.id : call.connectionId };
        beforeCall?.(request.connectionId);
        const purpose =
          request.purpose === "memory"
            ? "memory"
            : request.purpose === "create"
              ? "writing"
              : request.onChunk
                ? "reply"
                : "step";
        return callsFor(purpose).chat(request);
      },
      async generateMessageMedia(wish) {
        beforeCall?.(own?.id, wish);
        return callsFor("reply").generateMessageMedia(wish);
      },
      saveText,
    },
  };
}
