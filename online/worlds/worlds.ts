import type { Book, IdentityField, StoryNode } from "../../contract/library";
import { validBook } from "../../contract/library-check";
import type { WorldSummary } from "../../contract/online";
import type { FormField, WorkConfig } from "../../contract/site-config";
import { appView } from "../../service/replica-play-data";
import { isCharacterCard } from "../../story/book-kind";
import { siteConfig } from "../../story/site-story";
import { type CharacterContent, characters } from "../content/characters";
import { people } from "../content/people";
import type { SceneContent, WorldContent } from "../content/world";
import { worlds } from "../content/worlds";
import type { PeopleRecords, User } from "../readers/people";
import { existing } from "../requests/call";
import type { MediaRecords } from "../requests/media";

export interface WorldRecords extends PeopleRecords, MediaRecords {
  worlds: Worlds;
  /** No longer on anybody's shelf. Whoever has begun with one goes on. */
  withdrawn: Worlds;
  /** What readers write on title pages. */
  comments: StoredComment[];
}

export interface StoredComment {
  id: string;
  app_id: string;
  user_id: string;
  content: string;
  rating: number;
  is_anonymous: boolean;
  created_at: number;
  /** The comment that it answers. */
  parent_id?: string;
}

/** A published world, or a character to talk with, which is played like one. */
export interface World {
  /** The same as the book's. */
  id: string;
  /** Shared by everybody's shelf, so nobody may change it. */
  book: Book;
  kind: "world" | "character";
  /** Readers find the world under this title too. */
  former_title?: string;
  /** For the title page of a book that brings none. */
  description?: string;
  author_id: string;
  is_anonymous: boolean;
  allow_derivatives: boolean;
  published_at: number;
  plays: Record<Span, number>;
  /** User ids, and how many there were before the start. */
  likes: Marks;
  favourites: Marks;
  /** By user id. */
  ratings: Map<string, number>;
  earlier_ratings: { count: number; sum: number };
  /** How the character chat shows a character. */
  character?: Pick<CharacterContent, "avatar" | "voice">;
}

const spans = ["day", "week", "month", "ever"] as const;
export type Span = (typeof spans)[number];

interface Marks {
  users: Set<string>;
  earlier: number;
}

/** By id, in the order of publication. */
export type Worlds = Map<string, World>;

export function createWorlds(startedAt: number): Worlds {
  const all = [
    ...worlds.map(content => worldOf(content, startedAt)),
    ...characters.map(content => characterOf(content, startedAt)),
  ];
  const found = new Map(all.map(world => [world.id, world]));
  for (const { id, favourites = [], likes = [] } of people) {
    for (const one of favourites) found.get(one)?.favourites.users.add(id);
    for (const one of likes) found.get(one)?.likes.users.add(id);
  }
  return found;
}

export function worldOf(content: WorldContent, startedAt: number): World {
  const [day, week, month, ever] = content.plays ?? [0, 0, 0, 0];
  const [count, average] = content.ratings ?? [0, 0];
  const world = newWorld(checked(bookOf(content)), content.author, startedAt - content.daysAgo * 86_400);
  return {
    ...world,
    former_title: content.formerTitle,
    description: content.description,
    is_anonymous: content.isAnonymous ?? false,
    allow_derivatives: content.allowDerivatives ?? false,
    plays: { day, week, month, ever },
    likes: { users: new Set(), earlier: content.likes ?? 0 },
    favourites: { users: new Set(), earlier: content.favourites ?? 0 },
    earlier_ratings: { count, sum: Math.round(count * average) },
  };
}

export const newWorld = (book: Book, author_id: string, published_at: number): World => ({
  id: book.id,
  ...(isCharacterCard(book) ? cardAsWorld(book) : { kind: "world", book: freeze(book) }),
  author_id,
  published_at,
  is_anonymous: !!siteConfig(book)?.source_is_anonymous,
  allow_derivatives: false,
  plays: { day: 0, week: 0, month: 0, ever: 0 },
  likes: { users: new Set(), earlier: 0 },
  favourites: { users: new Set(), earlier: 0 },
  ratings: new Map(),
  earlier_ratings: { count: 0, sum: 0 },
});

/** A card is played like a world with one person. */
function cardAsWorld(book: Book): Pick<World, "kind" | "book" | "character"> {
  const [lead] = book.characters;
  const { char_avatar, char_voice_id } = siteConfig(book) ?? {};
  return {
    kind: "character",
    book: freeze({ ...book, catalogKind: "world" }),
    character: { avatar: char_avatar || lead?.avatar || "🎭", voice: char_voice_id || lead?.voiceURI || "" },
  };
}

/** A mistake of who wrote the content is told at start, not when somebody opens that world. */
function checked(book: Book): Book {
  if (!validBook(book)) throw new Error(`《${book.title}》（${book.id}）的场景、选项或人物没有接好。`);
  return book;
}

/** Whatever changes a shared record would change it for everybody, and fails here instead. */
function freeze<Value>(value: Value): Value {
  if (typeof value !== "object" || value === null || Object.isFrozen(value)) return value;
  Object.freeze(value);
  for (const member of Object.values(value)) freeze(member);
  return value;
}

/** Authors who ask nothing of their own still learn how to call the reader. */
const usualForm: FormField[] = [{ key: "name", label: "名字", type: "input", placeholder: "怎么称呼你" }];

function bookOf(content: WorldContent): Book {
  const { id, title, summary = "", cover = "", genre, tags = [], people = [], opening = "", scenes = [] } = content;
  const worn = [genre, ...tags];
  const publishedMods = (content.mods ?? []).map((mod, place) => ({
    ...mod,
    id: `mod-${place + 1}`,
    css: "",
    is_public: 1,
  }));
  const identityFields = (content.config?.pre_chat_form ?? usualForm).map(
    ({ key = "", label = "", options, default: value, required }): IdentityField => ({
      id: key,
      sourceKey: key,
      label,
      required: !!required,
      ...(options && { options }),
      ...(value && { defaultValue: String(value) }),
    }),
  );
  if (content.book) {
    const book = structuredClone(content.book);
    const tags = [...new Set([...worn, ...(book.tags ?? [])])];
    return { ...book, id, title, tags, publishedMods, identityFields };
  }
  const characters = people.map(({ name, description }, place) => ({ id: `person-${place + 1}`, name, description }));
  const idOf = (name: string) => characters.find(one => one.name === name)?.id ?? name;
  const first: SceneContent = { id: "opening", title, text: opening, choices: content.choices };
  const nodes = [first, ...scenes].map(
    ({ choices = [], meets = [], ...scene }): StoryNode => ({
      ...scene,
      encounters: meets.map(idOf),
      choices: choices.map(([label, to]) => ({ label, to })),
    }),
  );
  const config: WorkConfig = {
    source_mode: content.workflow ? "advanced" : "chat",
    source_description: content.description ?? "",
    source_is_anonymous: content.isAnonymous ?? false,
    pre_prompt: content.guide ?? "",
    opening_statement: opening,
    suggested_questions: content.suggestions ?? [],
    world_book: content.lore ?? [],
    memory_limit: 8,
    pre_chat_form: usualForm,
    ...(content.workflow && { workflow: content.workflow }),
    ...content.config,
  };
  return {
    id,
    version: 1,
    title,
    summary,
    cover: cover.replace(/^\//, "./"),
    tags: worn,
    opening: "opening",
    narration: { mode: "mixed" },
    nodes,
    characters,
    assets: [],
    suggestedActions: content.suggestions ?? [],
    publishedMods,
    identityFields,
    siteConfig: config,
  };
}

function characterOf(content: CharacterContent, startedAt: number): World {
  const { id, name, summary, avatar, voice, tags = [], cover = "", greetings, card } = content;
  const isPicture = avatar.startsWith("/");
  // By this a card is known that is played as a world.
  const about = summary || card;
  const book: Book = {
    id,
    version: 1,
    title: name,
    summary,
    cover: cover.replace(/^\//, "./"),
    tags,
    opening: "opening",
    narration: { mode: "free", style: about },
    nodes: [{ id: "opening", title: name, text: greetings[0] ?? summary, choices: [] }],
    characters: [{ id: "lead", name, description: about, ...(isPicture && { avatar: `.${avatar}` }) }],
    assets: [],
    siteConfig: {
      source_mode: "chat",
      pre_prompt: card,
      ai_opening_statements: greetings.join("\n"),
      memory_limit: 20,
    },
  };
  return {
    ...newWorld(checked(book), content.author, startedAt),
    kind: "character",
    character: { avatar, voice },
  };
}

export const findWorld = ({ worlds }: WorldRecords, id: unknown): World => existing(worlds.get(String(id)));

/** Also one that was withdrawn, for whoever has begun with it. */
export const findBegun = ({ worlds, withdrawn }: WorldRecords, id: string): World | undefined =>
  worlds.get(id) ?? withdrawn.get(id);

const marked = ({ users, earlier }: Marks): number => users.size + earlier;

export const likesOf = (world: World): number => marked(world.likes);
export const favouritesOf = (world: World): number => marked(world.favourites);

/**
 * Sets a mark that wasn't there, and takes away one that was. `seen` is what the page showed, if it says so. Where another
 * page has been quicker, it stays as it was wished.
 */
export function toggle(users: Set<string>, id: string, seen?: unknown): void {
  if (typeof seen === "boolean" && seen !== users.has(id)) return;
  if (!users.delete(id)) users.add(id);
}

export function ratingOf({ ratings, earlier_ratings }: World): { rating_count: number; rating_sum: number } {
  const given = [...ratings.values()];
  return {
    rating_count: earlier_ratings.count + given.length,
    rating_sum: earlier_ratings.sum + given.reduce((sum, one) => sum + one, 0),
  };
}

/** Whoever looks may learn who wrote a world. */
const isNamed = (world: World, viewer?: User): boolean => !world.is_anonymous || world.author_id === viewer?.id;

const youthAudiences = ["通用", "儿童向"];

/** The youth mode shows only what is meant for everybody. */
export const suits = ({ book, author_id }: World, viewer?: User): boolean =>
  !viewer?.is_minor || author_id === viewer.id || youthAudiences.includes(siteConfig(book)?.source_audience || "通用");

/** Whose worlds a reader's preference leaves out: nobody's, women's or men's. */
const othersAudiences = [null, "女性向", "男性向"];

/** Whether a world stands in this reader's lists. */
export function isListed(world: World, viewer?: User): boolean {
  const { hide_anonymous, prefs, gender_pref = 0 } = viewer?.settings ?? {};
  const hidesAnonymous = hide_anonymous || prefs?.hide_anon;
  const isForOthers = siteConfig(world.book)?.source_audience === othersAudiences[gender_pref];
  return suits(world, viewer) && !isForOthers && (!hidesAnonymous || isNamed(world, viewer));
}

/** Who made a world, as far as that may be told. */
export function authorOf(
  site: WorldRecords,
  world: World,
  viewer?: User,
): Pick<WorldSummary, "author_name" | "creator"> {
  const author = isNamed(world, viewer) ? site.people.users.get(world.author_id) : undefined;
  return author ? { author_name: author.name, creator: { id: author.id, name: author.name } } : {};
}

/** What stands on a world. Before a moving cover has begun, the still one is shown, if there is one. */
export function coversOf(book: Book): Pick<WorldSummary, "cover" | "jacket_poster"> {
  const { cover } = appView(book);
  const moving = book.assets?.find(asset => asset.id === book.motionCover)?.data;
  return moving ? { cover: moving, ...(cover && { jacket_poster: cover }) } : { cover };
}

/** A world as lists show it. */
export function worldSummary(site: WorldRecords, world: World, viewer?: User): WorldSummary {
  const { name, summary, tags } = appView(world.book);
  return {
    id: world.id,
    name,
    summary,
    tags,
    ...coversOf(world.book),
    is_anonymous: world.is_anonymous,
    ...authorOf(site, world, viewer),
    play_count: world.plays.ever,
    char_card: world.kind === "character" ? 1 : 0,
    source_type: world.kind === "character" ? "character" : "interactive",
    status: "published",
    ...ratingOf(world),
  };
}

export function countPlay(world: World): void {
  for (const span of spans) world.plays[span]++;
}
