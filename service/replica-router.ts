import type { DesktopBridge, ReplicaRequest } from "../contract/bridge";
import { nameOfStoredMedium, storedMediaIn } from "../contract/guest";
import { appearanceOf, firstSettings, type Settings } from "../contract/library";
import type { Told } from "../contract/library-changes";
import { fieldsOf, isRecord, isWhole } from "../contract/loose-values";
import { failureText, showFailure } from "../kit/failures";
import type { PageContext } from "../kit/page-context";
import { isCharacterCard } from "../story/book-kind";
import { encounterDraft } from "./encounter-template";
import { playRequest } from "./replica-play";
import { appView } from "./replica-play-data";
import type { PlayContext } from "./replica-play-saves";
import { studioRequest } from "./replica-studio";
import { ensureStudioDraft, replicaDraft } from "./replica-studio-drafts";
import { startStudioSchedules, whenPublished } from "./replica-studio-publish";
import { studioDraftView } from "./replica-studio-views";
import {
  type GuestPage,
  type ServiceContext,
  type ServicePart,
  ServiceRefusal,
  type ServiceRequest,
} from "./service-request";

interface GuestLink {
  session: GuestPage;
  /** Requests that may change something. */
  writing: number;
}

const PAUSE_MS = 250;
/** While a reply is being written, whose end brings news too. */
const LONG_PAUSE_MS = 2000;

type Native = Pick<
  DesktopBridge,
  "onReplicaRequest" | "onReplicaCancel" | "onReplicaClosed" | "replicaReply" | "tellReplica"
>;

/**
 * Answers the pages of guest windows from the library. `refresh` redraws what they may have changed. Gives what tells them
 * of the records that a save was about.
 */
export function connectReplica(
  ctx: PageContext,
  native: Native,
  refresh: () => void,
  /** Puts paths in place of the data addresses that the library has. */
  recognise: <T>(value: T) => Promise<T>,
): (told: Told[]) => void {
  const guests = new Map<string, GuestLink>();
  const running = new Map<string, AbortController>();
  /** Something has been stored since the main window's page was last drawn for a guest. */
  let hasNews = false;
  let pause: ReturnType<typeof setTimeout> | undefined;

  /** The same thread answers what a guest asks for right after it has written. */
  function refreshAfter(pauseMs: number): void {
    clearTimeout(pause);
    pause = setTimeout(() => {
      hasNews = false;
      refresh();
    }, pauseMs);
  }

  function linkOf({ windowId, sessionInfo }: ReplicaRequest): GuestLink {
    const known = guests.get(windowId);
    if (known) return known;
    const link = { session: { ...sessionInfo }, writing: 0 };
    guests.set(windowId, link);
    return link;
  }

  async function answer(asked: ReplicaRequest): Promise<void> {
    const { id, req } = asked;
    const link = linkOf(asked);
    const { session } = link;
    const isWriting = req.method !== "GET";
    if (isWriting) link.writing++;
    const handle = new AbortController();
    running.set(id, handle);
    // A large message takes a way of its own, on which the next one would overtake it.
    let sending = Promise.resolve();
    const reply = (part: object) => {
      sending = sending.then(() => native.replicaReply({ id, ...part })).catch(console.error);
      return sending;
    };
    try {
      const request: ServiceRequest = {
        method: req.method,
        path: req.path,
        query: req.query as Record<string, string>,
        body: await recognise(req.body),
        signal: handle.signal,
        onEvent: event => void reply({ event, media: mediaIn(event) }),
      };
      const data = await dispatch(ctx, request, session);
      await reply({ data, media: mediaIn(data) });
    } catch (error) {
      const status = error instanceof ServiceRefusal ? error.status : 400;
      await reply({ error: failureText(error), status });
    } finally {
      running.delete(id);
      if (isWriting) {
        link.writing--;
        if (hasNews) refreshAfter(link.writing > 0 ? LONG_PAUSE_MS : PAUSE_MS);
      }
    }
  }

  native.onReplicaRequest(request => void answer(request));
  native.onReplicaCancel(id => running.get(id)?.abort());
  native.onReplicaClosed(windowId => {
    guests.delete(windowId);
    refresh();
  });
  whenPublished(ctx.db, refresh);
  startStudioSchedules(ctx).catch(error => showFailure(ctx, error));
  // The browser looks for its voices only once somebody has asked, and the first answer is empty.
  globalThis.speechSynthesis?.getVoices();
  return told => {
    hasNews = true;
    for (const [windowId, { session }] of guests) {
      const shown = told.filter(one => isAppearance(one) || mayShow(ctx, session, one));
      if (shown.length > 0) native.tellReplica({ windowId, told: shown }).catch(console.error);
    }
  };
}

/** Names of the stored media that a guest window may load from now on. */
const mediaIn = (value: unknown): string[] => Array.from(storedMediaIn(value), path => nameOfStoredMedium(path) ?? "");

const appearance = Object.keys(appearanceOf(firstSettings()));

/** What every page follows, whatever it shows. */
const isAppearance = ({ kind, id }: Told): boolean => kind === "settings" && appearance.includes(id);

/** A play page shows the saves of its book, the studio all works, and both the models. */
function mayShow({ db }: Pick<PageContext, "db">, { bookId, preview }: GuestPage, { kind, id }: Told): boolean {
  if (kind === "settings") return id === "connections" || id === "sitePlayerPrefs";
  if (!bookId || preview) return kind === "drafts" || kind === "books";
  return kind === "saves" && db.saves.find(save => save.id === id)?.bookId === bookId;
}

const parts: ServicePart[] = [routerRequest, studioRequest, playDrafts];

export async function dispatch(ctx: ServiceContext, request: ServiceRequest, session: GuestPage): Promise<unknown> {
  const translated = withBookId(request, session);
  for (const part of parts) {
    const data = await part(ctx, translated, session);
    if (data !== undefined) return data;
  }
  throw new ServiceRefusal("这个功能依赖网站在线服务。", 404);
}

/** An author plays drafts of the studio as everybody plays books. */
function playDrafts(ctx: ServiceContext, request: ServiceRequest, session: GuestPage): Promise<unknown> {
  const drafts: Pick<PlayContext, "replicaDraft" | "draftApp"> = {
    replicaDraft: id => replicaDraft(ctx, id),
    draftApp(draft, id) {
      const { app } = studioDraftView(ctx, draft, id);
      return { ...app, ...appView(draft.book, app.draft_version), id };
    },
  };
  return playRequest({ ...ctx, ...drafts }, request, session);
}

/** A play page knows its book by the id in its own address. */
function withBookId(request: ServiceRequest, { routeId, bookId }: GuestPage): ServiceRequest {
  if (!routeId || !bookId || routeId === bookId) return request;
  const translate = <Members>(members: Members): Members => {
    if (!isRecord(members)) return members;
    const ids = ["app_id", "expected_app_id"].filter(name => members[name] === routeId);
    return { ...members, ...Object.fromEntries(ids.map(name => [name, bookId])) };
  };
  return {
    ...request,
    path: request.path === `/apps/${routeId}` ? `/apps/${encodeURIComponent(bookId)}` : request.path,
    query: translate(request.query),
    body: translate(request.body),
  };
}

const localUser = {
  id: "local",
  name: "本地创作者",
  nickname: "本地创作者",
  avatar: "",
  role: "user",
  level: 1,
  points: 0,
};

const siteUi = {
  ui: {
    title: "澜庭汐屿",
    theme: {
      primary: "#b0b3cf",
      primary2: "#585b74",
      gold: "#c9a84c",
      sidebar: "#14161f",
      panel: "#ffffff",
      text: "#1f2430",
      text2: "#6b7280",
    },
    background: { type: "none", url: "" },
    extras: { starfield: true, serifTitle: true },
  },
  contact: {},
};

/** What an online service would know of its user and tell them. There is one user here, and nothing to tell. */
async function routerRequest(
  ctx: ServiceContext,
  { method, path, body }: ServiceRequest,
  session: GuestPage,
): Promise<unknown> {
  const { settings } = ctx.db;
  switch (`${method} ${path}`) {
    case "GET /auth/me":
      return { user: localUser };
    case "GET /user/appearance":
      return appearanceOf(settings);
    case "GET /user/profile":
      return { profile: { ...localUser, medals: [] } };
    case "GET /user/settings":
      return preferencesIn(settings);
    case "PUT /user/settings":
      return changePreferences(ctx, body);
    case "GET /user/byok":
      return {
        items: settings.connections.map(({ id, name, model }) => ({ id, type: "text", name: name || model, model })),
        configured: settings.connections.length > 0,
      };
    case "GET /site/ui":
      return siteUi;
    case "GET /system/announcements":
    case "GET /user/notifications":
      return { items: [], unread: 0 };
    case "POST /my/encounter-template":
      return openEncounter(ctx, body, session);
  }
  const [, routeId] = /^\/my\/apps\/([^/]+)\/open-chapters$/.exec(path) ?? [];
  return method === "POST" && routeId ? openChapters(ctx, routeId, session) : undefined;
}

/** The main window's chapter editor goes on with what was begun in the studio. */
async function openEncounter(ctx: ServiceContext, form: unknown, session: GuestPage): Promise<object> {
  if (session.bookId) throw new Error("请从创作工作台开始写作。");
  const draft = await ctx.writes.insert(ctx.db.drafts, encounterDraft(form));
  ctx.openChapterEditor(draft);
  return { id: draft.id };
}

async function openChapters(ctx: ServiceContext, routeId: string, session: GuestPage): Promise<object> {
  if (session.bookId) throw new Error("请从创作工作台打开剧情节点。");
  const draft = await ensureStudioDraft(ctx, routeId, { fromRoute: true });
  if (isCharacterCard(draft.book)) throw new Error("请选择书架中的互动作品。");
  ctx.openChapterEditor(draft);
  return {};
}

interface PlayerPreferences {
  /** 1 to 6. */
  font_size: number;
  prefs: { auto_scroll?: boolean; auto_copy?: boolean };
}

const preferencesIn = ({ sitePlayerPrefs }: Settings): PlayerPreferences =>
  (sitePlayerPrefs as PlayerPreferences | undefined) ?? { font_size: 2, prefs: {} };

function changePreferences({ db, writes }: ServiceContext, body: unknown): Promise<PlayerPreferences> {
  const { font_size, prefs } = fieldsOf(body);
  const wanted = fieldsOf(prefs);
  return writes.turn(async writes => {
    const stored = preferencesIn(db.settings);
    const next: PlayerPreferences = {
      font_size: isWhole(font_size, 1, 6) ? (font_size as number) : stored.font_size,
      prefs: { ...stored.prefs },
    };
    for (const name of ["auto_scroll", "auto_copy"] as const) {
      const value = wanted[name];
      if (typeof value === "boolean") next.prefs[name] = value;
    }
    await writes.setSetting("sitePlayerPrefs", next);
    return next;
  });
}
