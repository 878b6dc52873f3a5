import { cloneTree } from "../contract/clone-tree";
import { keptBeside } from "../contract/kept-beside";
import type { Book, Draft, Library, StudioJob } from "../contract/library";
import { validBook } from "../contract/library-check";
import type { Fields } from "../contract/loose-values";
import { type PublishAnswer, SHORTEST_PROMPT } from "../contract/studio";
import { unixNow, unixSeconds } from "../contract/unix-time";
import { failureText } from "../kit/failures";
import type { PageContext, Writes } from "../kit/page-context";
import { bringBack, commitBook } from "../library/publishing";
import { takeOut } from "../library/take-out";
import { nextVersion } from "../story/author-model";
import { publicWorld, uid, validateWorld } from "../story/package-world";
import { latestBooks, openingOf } from "../story/world-engine";
import { replicaDraft } from "./replica-studio-drafts";
import { studioDraftView } from "./replica-studio-views";

type Context = Pick<PageContext, "db" | "writes">;

/** Puts the current version of a work onto the shelf, now or at a time to come. Runs within a turn. */
export async function publish(
  ctx: Context,
  writes: Writes,
  draft: Draft,
  body: Fields,
  routeId: string,
): Promise<PublishAnswer> {
  const { app, config } = studioDraftView(ctx, draft, routeId);
  const version = app.draft_version;
  if (body.version !== undefined && body.version !== version) throw new Error("作品已更新，请刷新后重新发布。");
  if (!app.name.trim()) throw new Error("请填写作品名称。");
  if (app.requires_prompt && (config.pre_prompt ?? "").trim().length < SHORTEST_PROMPT)
    throw new Error("提示词至少 20 字才能发布。");
  if (app.status !== "draft") throw new Error("该版本已经发布或预约，请先更新草稿。");
  const at = Number(body.scheduled_at || 0);
  if (!Number.isSafeInteger(at) || at < 0 || (at > 0 && at <= unixNow()))
    throw new Error("预约发布时间必须是未来的有效时间。");

  const job = makeJob(draft, version, at);
  const saving =
    at > 0
      ? writes.change(draft, {
          replicaStudio: { ...draft.replicaStudio, version, publishedVersion: app.published_version, scheduled: job },
        })
      : materialize(ctx, writes, draft, job);
  // What the main window's own editor writes during the save is a later version, which the page hasn't seen.
  const answer: PublishAnswer = {
    app: studioDraftView(ctx, draft, routeId).app,
    status: at > 0 ? "approved_scheduled" : "published",
    version,
    revision_id: job.id,
    scheduled_at: at,
  };
  await saving;
  arm(ctx);
  if (at === 0) scheduleOf(ctx.db).onPublished?.();
  return answer;
}

function makeJob(draft: Draft, version: number, at: number): StudioJob {
  const book = publicWorld(draft.book);
  const { mods } = draft.replicaStudio ?? {};
  if (mods) book.publishedMods = cloneTree(mods);
  const opening = openingOf(book);
  if (opening && !opening.text.trim()) opening.text = `${book.title} · 故事开始。`;
  checkFinished(book);
  return { id: uid("edition"), version, book, at };
}

/** One book on the shelf whose choices lead nowhere would keep the whole library from being saved. */
function checkFinished(book: Book): void {
  if (validBook(book)) return;
  // What is wrong with a scene begins with its title. The rest is for files, where media have another place.
  const reasons = validateWorld(book).errors.filter(reason => reason.startsWith("「"));
  throw new Error(["剧情还没有接好，补全后就能发布。", ...reasons.slice(0, 3)].join("\n"));
}

/** Puts a job's book onto the shelf. It stands there at once, before it is stored. */
async function materialize({ db }: Pick<Context, "db">, writes: Writes, draft: Draft, job: StudioJob): Promise<void> {
  const { book, replicaStudio } = draft;
  const { version: oldVersion } = book;
  const version = shelfVersion(db.books, job.book);
  const edition = { ...cloneTree(job.book), version };
  draft.replicaStudio = {
    ...replicaStudio,
    publishedVersion: job.version,
    lastRevisionId: job.id,
    scheduled: null,
    releases: [...releasesOf(db, draft), String(version)],
  };
  // Another editor may be open on this very book.
  book.version = version;
  db.books.push(edition);
  const undo = () => {
    takeOut(db.books, one => one === edition);
    book.version = oldVersion;
    draft.replicaStudio = replicaStudio;
  };
  const saving = writes.saveOrUndo(undo, [db.books, "length"], [draft, "book", "replicaStudio"]);
  await Promise.all([saving, bringBack(db, writes, edition)]);
}

/** Versions on the shelf that are the work's own. Of one that was published without the studio all are. */
function releasesOf({ books }: Pick<Library, "books">, { book, replicaStudio }: Draft): string[] {
  const { releases, shelfBacked, publishedVersion } = replicaStudio ?? {};
  if (releases || shelfBacked || publishedVersion === null) return releases ?? [];
  return books.filter(({ id }) => id === book.id).map(({ version }) => String(version));
}

/**
 * Puts an edition of a draft onto the shelf as it is, and lets the studio know of it. False when it stands there already.
 * The studio's own works go out through `publish`.
 */
export async function publishEdition(ctx: Context, draft: Draft, edition: Book): Promise<boolean> {
  const { updatedAt } = draft;
  const { version = 1 } = draft.replicaStudio ?? {};
  const isNew = await commitBook(ctx, edition);
  const { db } = ctx;
  const isWrittenOn = draft.updatedAt !== updatedAt;
  await ctx.writes.change(draft, () => ({
    replicaStudio: {
      createdAt: unixSeconds(updatedAt),
      ...draft.replicaStudio,
      version: draft.replicaStudio?.version ?? (isWrittenOn ? version + 1 : version),
      publishedVersion: version,
      scheduled: null,
      releases: [...new Set([...releasesOf(db, draft), String(edition.version)])],
    },
  }));
  return isNew;
}

/** Lets the studio know of a work that was published before it took note of such ones. */
export function noteRelease(db: Pick<Library, "books">, draft: Draft): void {
  if (draft.replicaStudio) return;
  const releases = releasesOf(db, draft);
  if (releases.length > 0)
    draft.replicaStudio = { createdAt: unixSeconds(draft.updatedAt), version: 1, publishedVersion: 1, releases };
}

function shelfVersion(books: Book[], book: Book): Book["version"] {
  const [latest] = latestBooks(books.filter(one => one.id === book.id));
  return latest && latestBooks([latest, book])[0] === latest ? nextVersion(latest.version) : book.version;
}

// booked publications

/** What a library's booked publications wait for. */
interface Schedule {
  timer?: ReturnType<typeof setTimeout>;
  /** By job: how often it has failed, and when it is tried again. */
  retries: Map<string, { failures: number; at: number }>;
  /** Told when a work has come onto the shelf. */
  onPublished?(): void;
}

const scheduleOf = keptBeside((_db: Library): Schedule => ({ retries: new Map() }));

const FIRST_RETRY_S = 60;
/** While a machine sleeps its timers stand still: one for a whole night would end in the afternoon. */
const LONGEST_WAIT_MS = 60_000;

const dueTime = (db: Library, job: StudioJob): number => scheduleOf(db).retries.get(job.id)?.at ?? job.at;

export function whenPublished(db: Library, listener: () => void): void {
  scheduleOf(db).onPublished = listener;
}

/** Publishes what is due, and waits for the rest. A failure is told once everything has had its turn. */
export async function startStudioSchedules(ctx: Context): Promise<void> {
  try {
    await ctx.writes.turn(writes => flushSchedules(ctx, writes));
  } finally {
    arm(ctx);
  }
}

/** Each publication is saved by itself, so that one which can't be keeps no other from the shelf. */
export async function flushSchedules(ctx: Context, writes: Writes): Promise<void> {
  const { db } = ctx;
  const { retries, onPublished } = scheduleOf(db);
  const problems: unknown[] = [];
  let hasPublished = false;
  for (const draft of [...db.drafts]) {
    const job = draft.replicaStudio?.scheduled;
    if (!job || dueTime(db, job) > unixNow()) continue;
    try {
      checkFinished(job.book);
      await materialize(ctx, writes, draft, job);
      retries.delete(job.id);
      hasPublished = true;
    } catch (error) {
      const failures = (retries.get(job.id)?.failures ?? 0) + 1;
      retries.set(job.id, { failures, at: unixNow() + FIRST_RETRY_S * 2 ** (failures - 1) });
      problems.push(new Error(`《${draft.book.title}》没有按时发布：${failureText(error)}`, { cause: error }));
    }
  }
  if (hasPublished) onPublished?.();
  if (problems.length > 0) throw problems[0];
}

/** Wakes up for the earliest booked publication. */
function arm(ctx: Context): void {
  const { db } = ctx;
  const schedule = scheduleOf(db);
  clearTimeout(schedule.timer);
  const jobs = db.drafts.flatMap(draft => draft.replicaStudio?.scheduled ?? []);
  const times = jobs.map(job => dueTime(db, job)).filter(Number.isFinite);
  if (times.length === 0) return;
  const next = Math.min(...times) * 1000;
  const wait = Math.min(Math.max(next - Date.now(), 1000), LONGEST_WAIT_MS);
  schedule.timer = setTimeout(() => {
    if (Date.now() < next) arm(ctx);
    else startStudioSchedules(ctx).catch(() => {});
  }, wait);
}

/** Takes a work out of the studio, and off the shelf what it has put there. Runs within a turn. */
export async function withdraw(ctx: Context, writes: Writes, id: string): Promise<void> {
  const { db } = ctx;
  const draft = replicaDraft(ctx, id);
  const isOnShelf = db.books.some(book => book.id === draft?.book.id);
  if (!draft || (draft.replicaStudio?.shelfBacked && isOnShelf)) throw new Error("请在书架管理这部作品。");
  const releases = new Set(releasesOf(db, draft));
  const returnBooks = takeOut(db.books, book => book.id === draft.book.id && releases.has(String(book.version)));
  const returnDraft = takeOut(db.drafts, one => one === draft);
  const undo = () => {
    returnBooks();
    returnDraft();
  };
  await writes.saveOrUndo(undo, [db.books, "length"], [db.drafts, "length"]);
  arm(ctx);
}
