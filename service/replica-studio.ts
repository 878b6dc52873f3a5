import { cloneTree } from "../contract/clone-tree";
import { idOfRoute } from "../contract/guest";
import { type Fields, fieldsOf, textOf } from "../contract/loose-values";
import type { CatalogueWork, WorldPackage } from "../contract/studio";
import { unixNow } from "../contract/unix-time";
import { portableWorld } from "../story/author-model";
import { oversized } from "../story/author-rules";
import { isCharacterCard } from "../story/book-kind";
import { packWorld, uid } from "../story/package-world";
import { fileName, startOf } from "../story/plain-text";
import { siteConfig } from "../story/site-story";
import { stamp } from "../story/world-engine";
import { assistFill, assistInChat } from "./replica-studio-assist";
import {
  draftOfFile,
  ensureStudioDraft,
  makeDraft,
  openDraft,
  putFirst,
  shelfEntry,
  syncedDraft,
  updateDraft,
} from "./replica-studio-drafts";
import { hideVoice, interests, library, removeImage, upload, voices } from "./replica-studio-media";
import { preview } from "./replica-studio-preview";
import { flushSchedules, publish, startStudioSchedules, withdraw } from "./replica-studio-publish";
import { catalogueWork, readShelf, studioDraftView, tagGroups } from "./replica-studio-views";
import type { GuestPage, ServiceContext, ServiceRequest } from "./service-request";

/** The studio: its catalogue, one work in its editor, and what helps to write it. */
export async function studioRequest(
  ctx: ServiceContext,
  request: ServiceRequest,
  session: GuestPage,
): Promise<unknown> {
  const { method, path, signal } = request;
  const body = fieldsOf(request.body);
  switch (`${method} ${path}`) {
    case "GET /explore/tag-groups":
      return { items: tagGroups(ctx) };
    case "POST /studio/ai-chat":
      return assistInChat(ctx, body, signal);
    case "POST /studio/ai-fill":
      return assistFill(ctx, body, signal);
    case "POST /upload":
      return upload(ctx, body, false);
    case "POST /uploads/image":
      return upload(ctx, body, true);
    case "GET /image/library":
      return { items: library(ctx) };
    case "POST /image/library":
      await removeImage(ctx, textOf(body.id));
      return {};
    case "GET /my/voices":
      return { items: voices(ctx) };
    case "POST /my/voices/delete":
      await hideVoice(ctx, textOf(body.voice_id));
      return {};
    case "POST /voice-design":
    case "POST /voice-clone":
      throw new Error("当前音色服务未连接。请选择已有的音色。");
    case "GET /my/apps":
      return { apps: await catalogue(ctx) };
    case "POST /my/apps":
      return newWork(ctx, body);
  }
  const [, routeId, ending = ""] =
    /^\/my\/apps\/([^/]+)(?:\/(publish|preview|stats|mods|world-package))?$/.exec(path) ?? [];
  return routeId ? workRequest(ctx, request, session, { routeId, ending, body }) : undefined;
}

interface WorkPath {
  routeId: string;
  ending: string;
  body: Fields;
}

async function workRequest(
  ctx: ServiceContext,
  request: ServiceRequest,
  session: GuestPage,
  { routeId, ending, body }: WorkPath,
): Promise<unknown> {
  const id = idOfRoute(routeId);
  switch (`${request.method} ${ending}`) {
    case "GET ":
      await publishWhatIsDue(ctx);
      return studioDraftView(ctx, await ensureStudioDraft(ctx, id), routeId);
    case "PUT ":
      return saveWork(ctx, id, routeId, body);
    case "DELETE ":
      await ctx.writes.turn(writes => withdraw(ctx, writes, id));
      return {};
    case "POST publish":
      return ctx.writes.turn(async writes => {
        await flushSchedules(ctx, writes).catch(() => {});
        return publish(ctx, writes, await openDraft(ctx, writes, id), body, routeId);
      });
    case "POST preview":
      return preview(ctx, await ensureStudioDraft(ctx, id), request);
    case "GET stats":
      return { days: interests(ctx, (await ensureStudioDraft(ctx, id)).book.id) };
    case "POST mods":
      return addMod(ctx, id, body);
    case "GET world-package":
      if (session.bookId) throw new Error("请在创作工作台分享自己的作品。");
      return worldPackage(ctx, id);
    default:
      return undefined;
  }
}

/** A publication that fails is tried again later; whoever only looks isn't kept waiting for it. */
const publishWhatIsDue = (ctx: ServiceContext): Promise<void> => startStudioSchedules(ctx).catch(() => {});

/** Every draft, and every book of the shelf as the draft that opening it would make. */
async function catalogue(ctx: ServiceContext): Promise<CatalogueWork[]> {
  await publishWhatIsDue(ctx);
  const { drafts } = ctx.db;
  const shelf = readShelf(ctx.db);
  const opened = new Set(drafts.map(draft => draft.book.id));
  const others = [...shelf.editions.values()].filter(book => !isCharacterCard(book) && !opened.has(book.id));
  const works = [
    ...drafts.map(draft => syncedDraft(draft, shelf.editions.get(draft.book.id))),
    ...others.map(shelfEntry),
  ];
  return works.map(work => catalogueWork(shelf, work)).sort((a, b) => b.created_at - a.created_at);
}

async function newWork({ db, writes }: ServiceContext, body: Fields): Promise<object> {
  const file = textOf(body.world_package);
  const draft = file ? await draftOfFile(file) : makeDraft(body);
  await writes.turn(writes => putFirst(db.drafts, draft, writes));
  return { id: draft.id, name: draft.book.title, mode: draft.mode === "advanced" ? "advanced" : "chat" };
}

const saveWork = (ctx: ServiceContext, id: string, routeId: string, body: Fields): Promise<unknown> =>
  ctx.writes.turn(async writes => {
    const draft = await openDraft(ctx, writes, id);
    const changed = updateDraft(ctx, draft, body);
    // What the main window's own editor writes during the save is a later version, which the page hasn't seen.
    const view = studioDraftView(ctx, changed ?? draft, routeId);
    if (changed) {
      const { book, updatedAt, replicaStudio } = changed;
      await writes.change(draft, { book, updatedAt, replicaStudio });
    }
    return view;
  });

/** The file holds what readers have, not what the author is writing. */
async function worldPackage(ctx: ServiceContext, id: string): Promise<WorldPackage> {
  await publishWhatIsDue(ctx);
  const draft = await ensureStudioDraft(ctx, id);
  const edition = readShelf(ctx.db).editions.get(draft.book.id);
  if (!edition) throw new Error("请先把这部作品发布到本机，再分享可游玩的世界书。");
  const isNamed = !siteConfig(edition)?.source_is_anonymous;
  const author = edition.author || (isNamed && ctx.authorName) || "";
  const portable = await portableWorld({ ...edition, author }, ctx.loadMedium);
  const text = await packWorld(portable, ctx.loadMedium).catch((cause: Error) => {
    throw new Error([cause.message, ...oversized(edition).slice(0, 5)].join("\n"), { cause });
  });
  const name = fileName(`${edition.title}-v${edition.version}`);
  return { name: `${startOf(name, 120)}.ltworld`, text };
}

const addMod = (ctx: ServiceContext, id: string, body: Fields): Promise<object> =>
  ctx.writes.turn(async writes => {
    const draft = await openDraft(ctx, writes, id);
    const name = startOf(textOf(body.name), 50);
    if (!name.trim()) throw new Error("请填写 MOD 名称。");
    const mod = {
      id: uid("mod"),
      name,
      content: startOf(textOf(body.content), 20_000),
      css: startOf(textOf(body.css), 20_000),
      is_public: !!body.is_public,
      creator_id: "local",
      creator_name: "本地创作者",
      created_at: unixNow(),
    };
    const { draft_version, published_version } = studioDraftView(ctx, draft).app;
    const { replicaStudio } = draft;
    const mods = [...(replicaStudio?.mods ?? cloneTree(draft.book.publishedMods ?? [])), mod];
    const next = { ...replicaStudio, mods, version: draft_version + 1, publishedVersion: published_version };
    await writes.change(draft, { updatedAt: stamp(), replicaStudio: next });
    return { id: mod.id };
  });
