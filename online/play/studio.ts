import { idOfRoute } from "../../contract/guest";
import { type Fields, textOf } from "../../contract/loose-values";
import type { CatalogueWork, DraftView, PlayDay, PublishAnswer, StudioApp, UploadAnswer } from "../../contract/studio";
import { replicaDraft } from "../../service/replica-studio-drafts";
import { interests } from "../../service/replica-studio-media";
import type { BillRecords } from "../libraries/bills";
import { handOn, type LibraryRecords, studioOf } from "../libraries/libraries";
import { checkChoice } from "../libraries/models";
import type { Table, UserCall } from "../requests/call";
import type { WordRecords } from "../requests/forced-words";
import { addressOf, readUpload } from "../requests/media";
import { revisionOf, withdrawWorld } from "../worlds/reviews";
import { findBegun } from "../worlds/worlds";
import { paid } from "./play";

type Records = LibraryRecords & BillRecords & WordRecords;

/** Writing worlds. The application's own local service does it, over the author's own works. */
export const studio: Table<Records> = {
  users: {
    "GET /my/apps": async call => {
      const { apps } = (await pass(call)) as { apps: CatalogueWork[] };
      return { apps: apps.map(app => ownView(call, app)) };
    },
    "POST /my/apps": pass,
    "POST /my/encounter-template": pass,
    "GET /my/apps/:id": viewed,
    "PUT /my/apps/:id": viewed,
    "DELETE /my/apps/:id": async (call, { id }) => {
      const draft = replicaDraft(studioOf(call.site, call.user).holding, idOfRoute(textOf(id)));
      await pass(call);
      if (draft) withdrawWorld(call.site, draft.book.id);
    },
    "GET /my/apps/:id/stats": async (call, { id }) => {
      // It refuses other authors' works.
      await pass(call);
      return { days: playDays(call.site, bookOf(call.site, call.user, textOf(id))) };
    },
    "POST /my/apps/:id/mods": pass,
    "GET /my/apps/:id/world-package": call => pass(call).catch(nameTheSite),
    "POST /my/apps/:id/open-chapters": () => {
      throw new Error("剧情节点需要在桌面应用中编辑。");
    },
    "GET /my/voices": pass,
    "POST /my/voices/delete": pass,
    "POST /voice-design": pass,
    "POST /voice-clone": pass,
    "GET /image/library": pass,
    "POST /image/library": pass,
    "POST /uploads/image": pass,
  },
  writers: {
    "POST /my/apps/:id/publish": async call => {
      const answer = (await pass(call).catch(nameTheSite)) as PublishAnswer;
      return { ...answer, app: ownView(call, answer.app) };
    },
    "POST /my/apps/:id/preview": tryTurn,
    "POST /upload": takeFile,
    "POST /studio/ai-chat": assist,
    "POST /studio/ai-fill": assist,
  },
};

function pass(call: UserCall<Records>): Promise<unknown> {
  return handOn(call, studioOf(call.site, call.user));
}

/** Works are published here, and not on the author's own machine; an edition that was handed in may wait or have been sent back. */
function nameTheSite(error: unknown): never {
  if (error instanceof Error)
    error.message = error.message
      .replace("发布到本机", "发布")
      .replace("该版本已经发布或预约，请先更新草稿。", "这一版已经提交过，修改后就能再次提交。");
  throw error;
}

function assist(call: UserCall<Records>, fields: Fields): Promise<unknown> {
  return paid(call, fields, studioOf(call.site, call.user), { signal: call.left });
}

async function viewed(call: UserCall<Records>): Promise<DraftView> {
  const answer = (await pass(call)) as DraftView;
  return { ...answer, app: ownView(call, answer.app) };
}

/** What only the site knows of a work: whose it is, what its readers do, and how its review stands. */
function ownView<App extends StudioApp>({ site, user }: UserCall<Records>, app: App): App {
  const id = bookOf(site, user, app.id);
  const revision = revisionOf(site, id);
  const isReviewed = revision?.version === app.draft_version && revision.status !== "approved";
  const isPublic = site.worlds.has(id);
  return {
    ...app,
    creator_id: user.id,
    play_count: findBegun(site, id)?.plays.ever ?? 0,
    message_count: savesOf(site, id).reduce((sum, save) => sum + save.turns.filter(turn => turn.action).length, 0),
    on_shelf: isPublic,
    public_status: isPublic ? "published" : "draft",
    // Its author needs the note for as long as they mend the work.
    review_note: revision?.status === "rejected" ? revision.note : "",
    ...(isReviewed && { status: revision.status, review_revision_id: revision.id }),
  };
}

const bookOf = (site: Records, user: UserCall<Records>["user"], routeId: string): string => {
  const id = idOfRoute(routeId);
  return replicaDraft(studioOf(site, user).holding, id)?.book.id ?? id;
};

const shelves = ({ libraries }: Records) => [...libraries.values()].filter(one => one.kind === "shelf");

const savesOf = (site: Records, bookId: string) =>
  shelves(site).flatMap(({ db }) => db.saves.filter(save => save.bookId === bookId));

/** How often all readers have played a work on each of the last days. */
function playDays(site: Records, bookId: string): PlayDay[] {
  const days = new Map<string, PlayDay>();
  for (const holding of shelves(site))
    for (const day of interests(holding, bookId))
      days.set(day.d, { ...day, cnt: day.cnt + (days.get(day.d)?.cnt ?? 0) });
  return [...days.values()].sort((a, b) => (a.d < b.d ? 1 : -1));
}

/** A trial ends with the page that asked for it. It costs nothing, and nobody keeps what it writes. */
function tryTurn(call: UserCall<Records>, fields: Fields): Promise<unknown> {
  const { site, user, left, onEvent } = call;
  checkChoice(site, user, fields);
  return handOn(call, studioOf(site, user), { onEvent, signal: left });
}

/** Pictures that the studio can use stand in the author's image library too. */
async function takeFile(call: UserCall<Records>, { data_url }: Fields): Promise<UploadAnswer> {
  const { kind, dataUrl } = readUpload(data_url);
  const isPicture = kind === "image" && !dataUrl.startsWith("data:image/svg");
  // It takes smaller ones than the site does.
  if (isPicture) await pass({ ...call, body: { ...call.body, data_url: dataUrl } }).catch(() => {});
  return { url: addressOf(call.site.media, dataUrl), kind };
}
