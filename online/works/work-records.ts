import { randomUUID } from "node:crypto";
import type { ModelMessage } from "../../contract/bridge";
import { numberOf, textOf } from "../../contract/loose-values";
import { unixNow } from "../../contract/unix-time";
import type {
  Chapter,
  CreativeWork,
  GenerationAction,
  GenerationJob,
  Quote,
  WorkFields,
  WorkKind,
  WorkSource,
} from "../../contract/works";
import { inPrint } from "../../service/novel-file";
import { ServiceRefusal } from "../../service/service-request";
import { inParagraphs } from "../../story/plain-text";
import type { StoredModel } from "../libraries/models";
import type { User } from "../readers/people";
import { notFound } from "../requests/call";

export interface WorkRecords {
  works: Works;
}

/**
 * Novels, comics and motion comics: what authors write, what is handed in for review, and what stands in the library.
 * `contract/works.ts` describes what pages get of it. `works.ts` answers them; what models write for authors is in
 * `generation.ts`, manuscripts from files in `manuscripts.ts`, those from saves in `work-sources.ts`, and private pictures
 * in `work-media.ts`.
 */
export interface Works {
  /** As their authors have them open, by id. */
  drafts: Map<string, StoredWork>;
  /** What has been handed in, by id, the oldest first. */
  revisions: Map<string, WorkRevision>;
  quotes: Quotes;
  /** Newest first. */
  jobs: StoredJob[];
  media: WorkMedia;
}

export interface StoredWork extends CreativeWork {
  owner_id: string;
}

/** Pictures, sounds and films of works, under addresses that are private until a published revision shows them. */
export interface WorkMedia {
  /** By address. */
  files: Map<string, PrivateFile>;
  /** What opens them, by its token. It opens nothing else. */
  tokens: Map<string, { userId: string; until: number }>;
}

export interface PrivateFile {
  /** The address at which it lies for whoever may see it. */
  lies: string;
  owners: Set<string>;
}

/** By id. */
export type Quotes = Map<string, StoredQuote>;

export interface StoredQuote extends Quote {
  user_id: string;
  until: number;
  order: Order;
  /** Of the job that was started on it. However often it is started, it is done and paid once. */
  job_id?: string;
}

/** What a model will be asked. It holds the work as it was then. */
export interface Order {
  work_id: string;
  version: number;
  action: GenerationAction;
  index: number;
  prompt: string;
  model: StoredModel;
  /** One after another. */
  questions: Question[];
  chapters: Chapter[];
}

/** What stands before a piece of text is known once that has been written. */
export type Question = (lead?: string) => ModelMessage[];

export interface StoredJob extends GenerationJob {
  user_id: string;
  index: number;
  prompt: string;
  cost: number;
  stop: AbortController;
}

/** A state of a work that no later change reaches. Approved, it is what readers see. */
export interface WorkRevision extends Omit<WorkFields, "version"> {
  id: string;
  work_id: string;
  owner_id: string;
  kind: WorkKind;
  version: number;
  source?: WorkSource;
  status: "pending" | "approved" | "rejected";
  published_at: number;
}

export const worksOf = ({ works }: WorkRecords, user: User): StoredWork[] =>
  [...works.drafts.values()].filter(work => work.owner_id === user.id);

export function findWork({ works }: WorkRecords, user: User, id: unknown): StoredWork {
  const work = works.drafts.get(textOf(id));
  if (work?.owner_id !== user.id) throw notFound();
  return work;
}

/** Refuses who has begun with another state than the stored one. */
export function refuseOldVersion({ version }: StoredWork, begun: unknown): void {
  if (numberOf(begun) !== version) throw new ServiceRefusal("作品已在别处更新，请重新打开后再保存。", 409);
}

/** What a model has written, as readers get it: their page shows letters alone, and parts paragraphs at blank lines. */
export const asChapter = (text: string): string => inParagraphs(inPrint(text));

export type NewWork = Pick<CreativeWork, "kind" | "title" | "language" | "content"> &
  Partial<Pick<CreativeWork, "summary" | "cover" | "allow_derivatives" | "source">>;

export function addWork({ works }: WorkRecords, user: User, work: NewWork): StoredWork {
  const stored = newWork(randomUUID(), user.id, work, unixNow());
  works.drafts.set(stored.id, stored);
  return stored;
}

export const newWork = (id: string, owner_id: string, work: NewWork, at: number): StoredWork => ({
  id,
  owner_id,
  summary: "",
  cover: "",
  allow_derivatives: false,
  ...work,
  version: 1,
  draft_version: 1,
  status: "draft",
  review_note: "",
  pending_revision_id: null,
  published_revision_id: null,
  created_at: at,
  updated_at: at,
});

/** A change that is stored. What was public stays so. */
export function changeWork(work: StoredWork, fields: Partial<WorkFields>): void {
  const version = work.version + 1;
  Object.assign(work, fields, { version, draft_version: version, updated_at: unixNow() });
  if (work.status === "published") work.status = "draft";
}

export function handInWork({ works }: WorkRecords, work: StoredWork): WorkRevision {
  const { title, summary, cover, language, allow_derivatives, content, source, kind, version } = work;
  const revision: WorkRevision = {
    id: randomUUID(),
    work_id: work.id,
    owner_id: work.owner_id,
    kind,
    version,
    title,
    summary,
    cover,
    language,
    allow_derivatives,
    // Changes replace what a draft holds and never reach into it.
    content: { ...content, ...(content.chapters && { chapters: withoutPlanned(content.chapters) }) },
    ...(source && { source }),
    status: "pending",
    published_at: 0,
  };
  works.revisions.set(revision.id, revision);
  return revision;
}

/** Chapters at the end that hold no text are only planned: their titles would tell readers how the story goes on. */
const withoutPlanned = (chapters: Chapter[]): Chapter[] =>
  chapters.slice(0, chapters.findLastIndex(({ text }) => text.trim()) + 1);

/** Approved, it takes the place of what was public. What its author has written since stays a draft. */
export function decideOnWork({ works }: WorkRecords, revision: WorkRevision, isApproved: boolean, note: string): void {
  revision.status = isApproved ? "approved" : "rejected";
  const work = works.drafts.get(revision.work_id);
  if (isApproved) revision.published_at = unixNow();
  if (!work) return;
  work.pending_revision_id = null;
  work.review_note = note;
  if (isApproved) work.published_revision_id = revision.id;
  work.status = !isApproved ? "rejected" : work.version === revision.version ? "published" : "draft";
}

/** What the library shows of each work. */
export function published({ works }: WorkRecords): WorkRevision[] {
  const ids = new Set(Array.from(works.drafts.values(), work => work.published_revision_id));
  return [...works.revisions.values()].filter(one => ids.has(one.id));
}
