import { type Fields, isRecord, isRecords, isText, numberOf, textOf } from "../../contract/loose-values";
import {
  CATALOGUE_PAGE,
  type CatalogueItem,
  type CreativeWork,
  cameraMoves,
  MOST_CHAPTERS,
  MOST_REVIEW_LETTERS,
  MOST_TITLE_LETTERS,
  type PublicWork,
  type Scene,
  type WorkContent,
  type WorkFields,
  type WorkKind,
  type WorkReview,
  type WorkSource,
  type WorldReview,
  workLanguageCodes,
} from "../../contract/works";
import { ServiceRefusal } from "../../service/service-request";
import { siteConfig } from "../../story/site-story";
import type { LibraryRecords } from "../libraries/libraries";
import { notify } from "../readers/notices";
import { nameOf } from "../readers/people";
import { alreadyHandled, existing, type Table, type UserCall } from "../requests/call";
import { isBlank, isLonger, pageOf, readOptional, readWords, searchFor } from "../requests/fields";
import type { WordRecords } from "../requests/forced-words";
import { decide, type Revision } from "../worlds/reviews";
import { applyJob, cancelJob, capabilitiesFor, jobsOf, makeQuote, startJob } from "./generation";
import { readManuscript } from "./manuscripts";
import { hideMedia } from "./work-media";
import {
  addWork,
  changeWork,
  decideOnWork,
  findWork,
  handInWork,
  published,
  refuseOldVersion,
  type StoredWork,
  type WorkRecords,
  type WorkRevision,
  worksOf,
} from "./work-records";
import { changeLicence, importSave, sourcesOf } from "./work-sources";

type Records = WorkRecords & LibraryRecords & WordRecords & { sealedArchives: Set<string> };

/** Novels, comics and motion comics: writing them, having them reviewed, and reading them. */
export const works: Table<Records> = {
  everybody: {
    "GET /ip/catalog": ({ site }, fields) => {
      const isFound = searchFor(fields.q);
      const found = published(site)
        .filter(one => one.kind === (fields.kind || "novel"))
        .map(one => ({ ...one, author_name: nameOf(site.people, one.owner_id) }))
        .filter(({ title, summary, author_name }) => isFound([title, summary, author_name]))
        .sort((a, b) => b.published_at - a.published_at || (a.work_id < b.work_id ? -1 : 1));
      const items = pageOf(found, { page: fields.page }, CATALOGUE_PAGE).map(
        ({ work_id: id, title, summary, cover, author_name }): CatalogueItem => ({
          id,
          title,
          summary,
          cover,
          author_name,
        }),
      );
      return { items, total: found.length };
    },
    "GET /ip/catalog/:id": ({ site }, { id }) => ({ work: publicView(site, findPublished(site, id)) }),
  },
  users: {
    "GET /ip/workshop": ({ site, user }) => ({
      items: worksOf(site, user)
        .sort((a, b) => b.updated_at - a.updated_at)
        .map(({ content: _, owner_id: __, ...work }) => work),
    }),
    "GET /ip/works/:id": ({ site, user }, { id }) => ({ work: ownView(findWork(site, user, id)) }),
    "PUT /ip/works/:id": saveWork,

    "POST /ip/import-file": (_, fields) => readManuscript(fields),
    "GET /ip/sources": ({ site, user }) => sourcesOf(site, user),
    "POST /ip/assets/migrate": ({ site, user }) => {
      for (const work of worksOf(site, user)) hideMedia(site.works.media, work);
    },

    "GET /ip/generation/capabilities": ({ site, user }) => capabilitiesFor(site, user),
    "POST /ip/generation/quote": ({ site, user }, fields) =>
      makeQuote(site, findWork(site, user, fields.work_id), fields),
    "GET /ip/generation/jobs": ({ site, user }, { work_id }) => ({ items: jobsOf(site, user, textOf(work_id)) }),
    "POST /ip/generation/jobs/:id/cancel": ({ site, user }, { id }) => ({ job: cancelJob(site, user, textOf(id)) }),
    "POST /ip/generation/jobs/:id/apply": ({ site, user }, { id, version }) => {
      const { job, content } = applyJob(site, user, textOf(id), numberOf(version));
      const work = findWork(site, user, job.work_id);
      changeWork(work, { content });
      return { job, work: ownView(work) };
    },
  },
  writers: {
    "POST /ip/workshop": createWork,
    "POST /ip/works/:id/submit": submitWork,
    "POST /ip/import-save": ({ site, user }, fields) => {
      const novel = { ...importSave(site, user, fields), language: readLanguage(fields.language) };
      return { work: ownView(addWork(site, user, novel)) };
    },
    "POST /ip/import-work": adaptWork,
    "PUT /ip/apps/:id/license": ({ site, user }, fields) => changeLicence(site, user, fields),
    "POST /ip/generation/jobs": ({ site, user }, { quote_id }) => ({ job: startJob(site, user, textOf(quote_id)) }),
  },
  administrators: {
    "GET /ip/reviews": ({ site }) => ({
      items: [...site.works.revisions.values()]
        .filter(one => one.status === "pending")
        .map(
          ({ id, work_id, kind, title, version, content, language, source, ...one }): WorkReview => ({
            revision_id: id,
            work_id,
            kind,
            title,
            author_name: nameOf(site.people, one.owner_id),
            version,
            snapshot: { content: forReaders(content), language, source: withoutSnapshot(source) },
          }),
        ),
    }),
    "POST /ip/reviews/:id": reviewWork,
    "GET /ip/interactive-reviews": ({ site }) => ({
      items: site.revisions.filter(one => one.status === "pending").map(revision => worldReview(site, revision)),
    }),
    "POST /ip/interactive-reviews/:id": ({ site }, { id, action, note }) => {
      const isApproved = readDecision(action);
      decide(site, textOf(id), { isApproved, note: readNote(isApproved, note) });
    },
  },
};

const findPublished = (site: Records, workId: unknown): WorkRevision =>
  existing(published(site).find(one => one.work_id === workId));

const ownView = ({ owner_id: _, ...work }: StoredWork): CreativeWork => work;

// writing

function createWork({ site, user }: UserCall<Records>, fields: Fields): { work: CreativeWork } {
  if (fields.kind !== "novel") throw new Error("这里只能创作小说。");
  const written = readFields("novel", fields);
  // Only a manuscript that is brought in has something to read from the start.
  if (hasContent(written.content) && fields.rights_confirmed !== true) throw new Error("请先确认你拥有作品的权利。");
  return { work: ownView(addWork(site, user, { kind: "novel", ...written })) };
}

/** What says the same as before is no change, so that the version stays. */
function saveWork({ site, user }: UserCall<Records>, { id, version, ...fields }: Fields): { work: CreativeWork } {
  const work = findWork(site, user, id);
  refuseOldVersion(work, version);
  const saved = readFields(work.kind, fields);
  const members = Object.keys(saved) as (keyof typeof saved)[];
  if (members.some(name => JSON.stringify(saved[name]) !== JSON.stringify(work[name]))) changeWork(work, saved);
  return { work: ownView(work) };
}

function readLanguage(value: unknown): string {
  const language = textOf(value) || "zh-Hans";
  if (!workLanguageCodes.includes(language)) throw new Error("请选择列表中的作品语言。");
  return language;
}

function readFields(kind: WorkKind, fields: Fields): Omit<WorkFields, "version"> {
  const title = textOf(fields.title).trim();
  const summary = textOf(fields.summary);
  if (isLonger(title, MOST_TITLE_LETTERS)) throw new Error(`标题最多 ${MOST_TITLE_LETTERS} 个字符。`);
  if (isLonger(summary, 2000)) throw new Error("简介最多 2000 个字符。");
  return {
    title,
    summary,
    cover: textOf(fields.cover).trim(),
    language: readLanguage(fields.language),
    allow_derivatives: fields.allow_derivatives === true,
    content: readContent(kind, fields.content),
  };
}

/** What the author's page keeps beside the rows is stored as it comes. */
function readContent(kind: WorkKind, content: unknown): WorkContent {
  const refusal = () => new Error("作品内容无法识别，没有保存。");
  if (!isRecord(content)) throw refusal();
  const { character_notes, style_bible, production } = content;
  const rows = content[kind === "novel" ? "chapters" : kind === "comic" ? "pages" : "scenes"];
  const texts = [character_notes, style_bible].filter(one => one !== undefined);
  const isSound = texts.every(one => typeof one === "string") && (production === undefined || isRecord(production));
  if (!isRecords(rows) || !isSound) throw refusal();
  if (rows.length > MOST_CHAPTERS) throw new ServiceRefusal(`一部作品最多 ${MOST_CHAPTERS} 章，请整理后再保存。`, 413);
  const textIn = (row: Fields, name: string): string => {
    const text = row[name] ?? "";
    if (!isText(text, Number.POSITIVE_INFINITY)) throw refusal();
    return text;
  };
  const notes = {
    ...(typeof character_notes === "string" && { character_notes }),
    ...(typeof style_bible === "string" && { style_bible }),
    ...(isRecord(production) && { production }),
  };
  if (kind === "novel")
    return { ...notes, chapters: rows.map(row => ({ title: textIn(row, "title"), text: textIn(row, "text") })) };
  const picture = (row: Fields) => ({ caption: textIn(row, "caption"), image_url: textIn(row, "image_url") });
  if (kind === "comic")
    return { ...notes, pages: rows.map(row => ({ ...picture(row), prompt: textIn(row, "prompt") })) };
  const scenes = rows.map(
    (row): Scene => ({
      ...picture(row),
      audio_url: textIn(row, "audio_url"),
      video_url: textIn(row, "video_url"),
      duration: numberOf(row.duration) || 5,
      camera: cameraMoves.find(move => move === row.camera) ?? "zoom_in",
    }),
  );
  return {
    ...notes,
    scenes,
    rendered_video_url: textIn(content, "rendered_video_url"),
    subtitle_url: textIn(content, "subtitle_url"),
  };
}

/** A work that may be adapted becomes a novel of its own, which says where it comes from. */
function adaptWork({ site, user }: UserCall<Records>, { source_id, kind }: Fields): { work: CreativeWork } {
  const revision = findPublished(site, source_id);
  if (kind !== "novel") throw new Error("这里只能创作小说。");
  if (!revision.allow_derivatives && revision.owner_id !== user.id)
    throw new ServiceRefusal("该来源尚未开放改编。", 403);
  const { title, summary, language, content, source } = revision;
  const captions = [...(content.pages ?? []), ...(content.scenes ?? [])].map(({ caption }) => caption);
  const chapters = content.chapters ?? [{ title, text: captions.join("\n\n") }];
  const work = addWork(site, user, {
    kind: "novel",
    title,
    summary,
    language,
    content: { chapters: structuredClone(chapters) },
    source: {
      type: revision.kind,
      title,
      attribution: [...(source?.attribution ?? []), { title, author_name: nameOf(site.people, revision.owner_id) }],
      revision_id: revision.id,
      snapshot: { content: { chapters } },
    },
  });
  return { work: ownView(work) };
}

// reviews

function submitWork(
  { site, user }: UserCall<Records>,
  { id, version, rights_confirmed }: Fields,
): { work: CreativeWork } {
  const work = findWork(site, user, id);
  refuseOldVersion(work, version);
  if (rights_confirmed !== true) throw new Error("请先确认你拥有作品的权利。");
  if (work.pending_revision_id) throw new ServiceRefusal("这部作品已在审核中。", 409);
  if (isBlank(work.title)) throw new Error("请先给作品写一个标题。");
  if (!hasContent(work.content)) throw new Error("作品还没有内容，写好后再提交。");
  const revision = handInWork(site, work);
  Object.assign(work, { status: "pending", pending_revision_id: revision.id, review_note: "" });
  return { work: ownView(work) };
}

const hasContent = ({ chapters = [], pages = [], scenes = [] }: WorkContent): boolean =>
  chapters.some(({ text }) => text.trim()) || [...pages, ...scenes].some(row => row.image_url || row.caption.trim());

function reviewWork({ site, user }: UserCall<Records>, { id, action, note }: Fields): void {
  const revision = existing(site.works.revisions.get(textOf(id)));
  if (revision.status !== "pending") throw alreadyHandled();
  const isApproved = readDecision(action);
  const words = readNote(isApproved, note);
  decideOnWork(site, revision, isApproved, words);
  notify(site.notices, site.people.users.get(revision.owner_id), "system", {
    title: isApproved ? `《${revision.title}》已通过审核` : `《${revision.title}》被退回修改`,
    content: words,
    by: user,
  });
}

function readDecision(action: unknown): boolean {
  if (action !== "approve" && action !== "reject") throw new Error("请选择通过或退回。");
  return action === "approve";
}

// reading

/** Who sends something back says why. */
const readNote = (isApproved: boolean, note: unknown): string =>
  (isApproved ? readOptional : readWords)(note, MOST_REVIEW_LETTERS);

function worldReview({ people }: Records, { id, author_id, version, world: { book, kind } }: Revision): WorldReview {
  const isCharacter = kind === "character";
  const config = siteConfig(book) ?? {};
  return {
    revision_id: id,
    title: book.title,
    author_name: nameOf(people, author_id),
    version,
    snapshot: {
      app: {
        app_id: book.id,
        summary: book.summary ?? "",
        description: textOf(config.source_description),
        char_card: isCharacter ? 1 : 0,
        source_type: isCharacter ? "character" : "interactive",
      },
      config: { ...config },
    },
  };
}

function publicView(site: Records, revision: WorkRevision): PublicWork {
  const { id, work_id, owner_id, kind, title, summary, cover, language, allow_derivatives, published_at } = revision;
  const source = withoutSnapshot(revision.source);
  return {
    id: work_id,
    kind,
    title,
    summary,
    cover,
    language,
    allow_derivatives,
    content: forReaders(revision.content),
    ...(source && { source }),
    owner_id,
    author_name: nameOf(site.people, owner_id),
    published_at,
    revision_id: id,
    published_revision_id: id,
  };
}

/** How a work is made concerns nobody but its author. */
function forReaders({
  production: _,
  character_notes: __,
  style_bible: ___,
  pages,
  ...content
}: WorkContent): WorkContent {
  return { ...content, ...(pages && { pages: pages.map(page => ({ ...page, prompt: "" })) }) };
}

function withoutSnapshot(source: WorkSource | undefined): WorkSource | undefined {
  if (!source) return undefined;
  const { snapshot: _, ...rest } = source;
  return rest;
}
