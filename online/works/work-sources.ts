import type { Save } from "../../contract/library";
import { type Fields, textOf } from "../../contract/loose-values";
import { MOST_CHAPTERS, type SourceSave, type WorkSources } from "../../contract/works";
import { latestFirst } from "../../kit/dates";
import { novelOf } from "../../service/save-novel";
import { ServiceRefusal } from "../../service/service-request";
import { type LibraryRecords, libraryOf } from "../libraries/libraries";
import { nameOf, type User } from "../readers/people";
import { existing, notFound } from "../requests/call";
import { findBegun, suits } from "../worlds/worlds";
import { asChapter, type NewWork } from "./work-records";

type Records = LibraryRecords & { sealedArchives: Set<string> };

/** What somebody has played can become a novel, where the world's author allows it. */
export function sourcesOf(site: Records, user: User): WorkSources {
  const own = [...site.worlds.values()].filter(world => world.kind === "world" && world.author_id === user.id);
  return {
    apps: own.map(({ id, book, allow_derivatives }) => ({ ...source(id), name: book.title, allow_derivatives })),
    archives: archivesOf(site, user).map(({ id, title, save }) => saveView(site, user, id, title, save)),
    conversations: conversationsOf(site, user).map(save => saveView(site, user, save.id, save.name, save)),
  };
}

const source = (app_id: string) => ({ app_id, source_type: "interactive", char_card: 0 }) as const;

const saveView = (site: Records, user: User, id: string, title: string, save: Save): SourceSave => ({
  ...source(save.bookId),
  id,
  title,
  app_name: save.book.title,
  can_import: isOpen(site, save, user),
});

/** Authors adapt their own worlds, also one that they have taken back. */
const isOpen = (site: Records, { bookId }: Save, user: User): boolean =>
  !!site.worlds.get(bookId)?.allow_derivatives || findBegun(site, bookId)?.author_id === user.id;

/** Characters make no novel, nor does the youth mode let anybody read here what it shows nowhere else. */
function isSource(site: Records, user: User, { bookId }: Save): boolean {
  const world = findBegun(site, bookId);
  return !world || (world.kind === "world" && suits(world, user));
}

const conversationsOf = (site: Records, user: User): Save[] =>
  libraryOf(site, user, "shelf")
    .db.saves.filter(save => !save.replicaDeleted && isSource(site, user, save))
    .sort(latestFirst);

interface Archive {
  id: string;
  title: string;
  save: Save;
}

const archivesOf = (site: Records, user: User): Archive[] =>
  Object.values(libraryOf(site, user, "shelf").db.settings.replicaPlayRecords ?? {})
    .flatMap(({ archives }) => archives)
    .sort((a, b) => b.created_at - a.created_at)
    .filter(({ id }) => !site.sealedArchives.has(id))
    .flatMap(({ id, title, snapshot }) =>
      snapshot && isSource(site, user, snapshot) ? [{ id, title, save: snapshot }] : [],
    );

export function changeLicence(site: Records, user: User, { id, allow_derivatives }: Fields): void {
  const world = site.worlds.get(textOf(id));
  if (world?.author_id !== user.id || world.kind !== "world") throw notFound();
  world.allow_derivatives = allow_derivatives === true;
}

/** The novel of a save, which names the world that it was played in. */
export function importSave(site: Records, user: User, fields: Fields): Omit<NewWork, "language"> {
  if (fields.rights_confirmed !== true) throw new Error("请先确认你拥有改编的权利。");
  const archive = fields.archive_id ? archivesOf(site, user).find(one => one.id === fields.archive_id) : undefined;
  const save = existing(archive?.save ?? conversationsOf(site, user).find(one => one.id === fields.conversation_id));
  const world = findBegun(site, save.bookId);
  if (!isOpen(site, save, user)) throw new ServiceRefusal("原作品尚未开放改编。", 403);
  const { db } = libraryOf(site, user, "shelf");
  // An archive ends where it was made. What was written on its conversation may tell what came later.
  const novel = novelOf(save, archive ? undefined : db);
  const chapters = novel.chapters.map(({ title, text }) => ({ title, text: asChapter(text) }));
  // Those that are too many follow in the last ones.
  const size = Math.ceil(chapters.length / MOST_CHAPTERS);
  const joined = Array.from({ length: Math.ceil(chapters.length / size) }, (_, place) => {
    const part = chapters.slice(place * size, (place + 1) * size);
    return { title: part[0]?.title ?? "", text: part.map(({ text }) => text).join("\n\n") };
  });
  const { title } = save.book;
  const author_name = world?.is_anonymous ? "" : nameOf(site.people, world?.author_id ?? "");
  return {
    kind: "novel",
    title: textOf(fields.title).trim() || archive?.title || novel.title,
    content: { chapters: joined },
    source: {
      type: "interactive",
      title,
      attribution: [{ title, author_name }],
      snapshot: { content: { chapters: structuredClone(joined) } },
    },
  };
}
