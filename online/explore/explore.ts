import { randomUUID } from "node:crypto";
import { type Fields, isWhole, textOf } from "../../contract/loose-values";
import type { CommentReply, Experience, WorldComment, WorldSummary } from "../../contract/online";
import { unixNow } from "../../contract/unix-time";
import { tagGroups } from "../../service/replica-studio-views";
import { ServiceRefusal } from "../../service/service-request";
import { genres } from "../content/world";
import { handOn, type LibraryRecords, libraryOf, studioOf } from "../libraries/libraries";
import { notify } from "../readers/notices";
import { findPerson, isKeeper, type User } from "../readers/people";
import { type Call, notFound, type Table, type UserCall } from "../requests/call";
import { pageOf, readWords, searchFor } from "../requests/fields";
import { refuseForcedWords, type WordRecords } from "../requests/forced-words";
import {
  favouritesOf,
  findBegun,
  findWorld,
  isListed,
  likesOf,
  type Span,
  type StoredComment,
  suits,
  toggle,
  type World,
  worldSummary,
} from "../worlds/worlds";

export interface ExploreRecords extends LibraryRecords, WordRecords {
  /** When somebody has chosen a world or character, by user and world. */
  experiences: Map<string, Map<string, number>>;
}

/** Finding a world, and what stands on its title page. */
export const explore: Table<ExploreRecords> = {
  everybody: {
    "GET /explore/search": search,
    "GET /explore/similar-apps": ({ site, user }, { app_id }) => {
      const world = findWorld(site, app_id);
      return { apps: similarTo(site, world, user).map(one => worldSummary(site, one, user)) };
    },
    "GET /explore/tag-groups": async call => {
      const { site, user } = call;
      if (!user) return { items: tagGroups({ db: { books: [], drafts: [] }, knownTags: genres }) };
      return handOn({ ...call, user }, studioOf(site, user));
    },
    "GET /experiences/recent": ({ site, user }) => ({ items: user ? recentExperiences(site, user) : [] }),
    "GET /apps/comments": ({ site, user }, { app_id }) => ({ items: commentsOn(site, textOf(app_id), user) }),
  },
  users: {
    "POST /experiences/events": ({ site, user }, { entity_id }) => {
      const world = findWorld(site, entity_id);
      const chosen = site.experiences.get(user.id) ?? new Map<string, number>();
      site.experiences.set(user.id, chosen.set(world.id, unixNow()));
    },
    "POST /comments/delete": deleteComment,
  },
  writers: {
    "POST /apps/comments": addComment,
    "POST /apps/favorite": ({ site, user }, { app_id, seen }) =>
      toggle(findWorld(site, app_id).favourites.users, user.id, seen),
    "POST /apps/like": ({ site, user }, { app_id, seen }) => toggle(findWorld(site, app_id).likes.users, user.id, seen),
    "POST /user/follow": ({ site, user }, { target_id, seen }) => {
      const target = findPerson(site.people, target_id);
      if (target === user) throw new ServiceRefusal("不能选择自己。", 400);
      toggle(user.following, target.id, seen);
    },
  },
};

// lists of worlds

const visibleWorlds = ({ worlds }: ExploreRecords, viewer?: User): World[] =>
  [...worlds.values()].filter(world => world.kind === "world" && isListed(world, viewer));

function search({ site, user }: Call<ExploreRecords>, fields: Fields): { apps: WorldSummary[]; total: number } {
  const isFound = searchFor(fields.keywords);
  const tags = textOf(fields.tag_ids).split(",").filter(Boolean);
  const found = ranked(site, textOf(fields.ranking), user).flatMap(world => {
    const entry = worldSummary(site, world, user);
    const { name, summary, author_name, tags: worn } = entry;
    // Who remembers it by its former title finds it under that too.
    const texts = [name, world.former_title, summary, author_name, ...worn.map(tag => tag.name)];
    return isFound(texts) && tags.every(id => worn.some(tag => tag.id === id)) ? [entry] : [];
  });
  return { apps: pageOf(found, fields, 30), total: found.length };
}

const spanOf = new Map<string, Span>([
  ["daily", "day"],
  ["weekly", "week"],
  ["monthly", "month"],
  ["overall", "ever"],
]);

function ranked(site: ExploreRecords, ranking: string, user?: User): World[] {
  const worlds = visibleWorlds(site, user);
  const span = spanOf.get(ranking);
  if (span) return sorted(worlds, world => world.plays[span]);
  if (ranking === "latest") return sorted(worlds, world => world.published_at);
  if (ranking === "personal_tailor" && user) {
    const played = new Set(playedWorlds(site, user).flatMap(({ world }) => genresOf(world)));
    return sorted(worlds, world => (genresOf(world).some(genre => played.has(genre)) ? 1e9 : 0) + liking(world));
  }
  if (["favorite", "history", "following"].includes(ranking)) {
    if (!user) throw new ServiceRefusal("请先登录。", 401);
    if (ranking === "favorite") return sorted(worlds, liking).filter(world => world.favourites.users.has(user.id));
    if (ranking === "history") {
      const played = playedWorlds(site, user).map(({ world }) => world);
      return played.filter(world => world.kind === "world" && isListed(world, user));
    }
    // Whoever followed an author would otherwise learn who wrote an anonymous world.
    return sorted(worlds, world => world.published_at).filter(
      world => !world.is_anonymous && user.following.has(world.author_id),
    );
  }
  return sorted(worlds, liking);
}

const liking = (world: World): number => likesOf(world) + favouritesOf(world);

/** Equal worlds are ordered by id, so that none stands on two pages. */
const sorted = (worlds: World[], worth: (world: World) => number): World[] =>
  worlds.toSorted((a, b) => worth(b) - worth(a) || (a.id < b.id ? -1 : 1));

const genresOf = ({ book }: World): string[] => (book.tags ?? []).filter(tag => genres.some(genre => genre === tag));

/** Worlds and characters with saves of the reader, the latest first. A save outlives its world. */
function playedWorlds(site: ExploreRecords, user: User): { world: World; at: number; detail: string }[] {
  const latest = new Map<string, { world: World; at: number; detail: string }>();
  for (const save of libraryOf(site, user, "shelf").db.saves) {
    const at = Date.parse(save.updatedAt) / 1000;
    const world = findBegun(site, save.bookId);
    if (!world || save.replicaDeleted || at <= (latest.get(world.id)?.at ?? 0)) continue;
    latest.set(world.id, { world, at, detail: save.name });
  }
  return [...latest.values()].sort((a, b) => b.at - a.at);
}

const MOST_SIMILAR = 6;

function similarTo(site: ExploreRecords, world: World, viewer?: User): World[] {
  const tags = new Set(world.book.tags);
  const shared = (one: World) => (one.book.tags ?? []).filter(tag => tags.has(tag)).length;
  const others = visibleWorlds(site, viewer).filter(one => one !== world && shared(one) > 0);
  return sorted(others, one => shared(one) * 1e6 + liking(one)).slice(0, MOST_SIMILAR);
}

/** What the reader has written in or chosen, the latest first. */
function recentExperiences(site: ExploreRecords, user: User): Experience[] {
  const recent = new Map(playedWorlds(site, user).map(one => [one.world.id, one]));
  for (const [id, at] of site.experiences.get(user.id) ?? []) {
    const known = recent.get(id);
    const world = known?.world ?? site.worlds.get(id);
    if (world) recent.set(id, { world, at: Math.max(at, known?.at ?? 0), detail: known?.detail ?? "" });
  }
  return [...recent.values()]
    .filter(({ world }) => suits(world, user))
    .sort((a, b) => b.at - a.at)
    .map(({ world: { id, kind, book }, detail }) => ({
      id,
      mode: kind === "character" ? "chat" : "story",
      url: kind === "character" ? `/xiyu?character=${encodeURIComponent(id)}` : `/play/${encodeURIComponent(id)}`,
      title: book.title,
      detail: detail || (book.summary ?? ""),
    }));
}

// comments

const MOST_COMMENTS = 100;

function commentsOn(site: ExploreRecords, appId: string, viewer?: User): WorldComment[] {
  const view = (comment: StoredComment): CommentReply => {
    const isOwn = comment.user_id === viewer?.id;
    const name = site.people.users.get(comment.user_id)?.name;
    return {
      id: comment.id,
      is_anonymous: comment.is_anonymous,
      ...(name && (!comment.is_anonymous || isOwn) && { user_name: name }),
      created_at: comment.created_at,
      content: comment.content,
      can_delete: isOwn || isKeeper(viewer),
    };
  };
  const all = site.comments.filter(comment => comment.app_id === appId).sort((a, b) => a.created_at - b.created_at);
  const threads = new Map<string, WorldComment>();
  for (const one of all) if (!one.parent_id) threads.set(one.id, { ...view(one), rating: one.rating, replies: [] });
  for (const one of all) threads.get(one.parent_id ?? "")?.replies.push(view(one));
  return [...threads.values()].reverse().slice(0, MOST_COMMENTS);
}

function addComment({ site, user }: UserCall<ExploreRecords>, fields: Fields): void {
  const content = readWords(fields.content);
  refuseForcedWords(site, user, content);
  const world = findWorld(site, fields.app_id);
  const parent = fields.parent_id ? site.comments.find(one => one.id === fields.parent_id) : undefined;
  if (fields.parent_id && (parent?.app_id !== world.id || parent.parent_id)) throw notFound();
  const rating = parent ? 0 : Number(fields.rating ?? 0);
  if (!isWhole(rating, 0, 10) || rating % 2 > 0) throw new Error("评分应为 2、4、6、8 或 10。");
  const comment: StoredComment = {
    id: randomUUID(),
    app_id: world.id,
    user_id: user.id,
    content,
    rating,
    is_anonymous: fields.is_anonymous === true,
    created_at: unixNow(),
    ...(parent && { parent_id: parent.id }),
  };
  site.comments.push(comment);
  if (rating > 0) world.ratings.set(user.id, rating);
  const name = comment.is_anonymous ? "有人" : user.name;
  const told = { title: `${name}${parent ? "回复了你的评论" : `评论了《${world.book.title}》`}`, content, by: user };
  if (parent) notify(site.notices, site.people.users.get(parent.user_id), "comment_reply", told);
  else notify(site.notices, site.people.users.get(world.author_id), "comment", told);
}

function deleteComment({ site, user }: UserCall<ExploreRecords>, { id }: Fields): void {
  const comment = site.comments.find(one => one.id === id);
  if (!comment || (comment.user_id !== user.id && !isKeeper(user))) throw notFound();
  site.comments = site.comments.filter(one => one !== comment && one.parent_id !== comment.id);
}
