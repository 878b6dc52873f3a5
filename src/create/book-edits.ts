import type { Asset, Book, Character, Choice, Draft, StoryNode } from "../../contract/library";
import { continueDraft, newDraft } from "../../story/author-model";
import { isCharacterCard } from "../../story/book-kind";
import { uid } from "../../story/package-world";
import { followCover } from "../../story/site-config-draft";
import { openingOf } from "../../story/world-engine";

/** What authors do to a book as a whole: its nodes, people and media, with everything that names them. */

export const nodeOf = ({ nodes }: Book, id: string): StoryNode | undefined =>
  nodes.find(node => node.id === id) ?? nodes[0];

/** Changes a book, and its settings where they said the same as it did, or nothing. */
export function inStep<Result>(book: Book, change: () => Result): Result {
  const { cover } = book;
  const before = new Map(saidTwice(book));
  const result = change();
  followCover(book, cover);
  const { siteConfig: settings } = book;
  for (const [name, said] of saidTwice(book)) {
    const known = settings?.[name];
    if (settings && (!known || known === before.get(name)) && said !== before.get(name)) settings[name] = said;
  }
  return result;
}

/** What the studio's settings say once more, by their names there. */
function saidTwice(book: Book): [name: string, said: string][] {
  const pictureOf = (id?: string) => book.assets?.find(asset => asset.id === id)?.data ?? "";
  return [
    ["opening_statement", openingOf(book)?.text ?? ""],
    ["pre_prompt", book.narration?.style ?? ""],
    ["bg_image", pictureOf(book.sceneArt)],
    ["bg_mobile", pictureOf(book.sceneArtMobile)],
  ];
}

export function addNode(book: Book): StoryNode {
  const node: StoryNode = { id: uid("scene"), title: "新节点", text: "", choices: [], ending: true };
  book.nodes.push(node);
  if (book.nodes.length === 1) book.opening = node.id;
  return node;
}

/** A new node to which the story goes on. */
export function addNext(book: Book, from: StoryNode): StoryNode {
  const node = addNode(book);
  from.choices.push({ label: "继续前行", to: node.id });
  from.ending = false;
  return node;
}

/** Also removes the ways that lead to it. False for the last one, which stays. */
export function removeNode(book: Book, id: string): boolean {
  if (book.nodes.length < 2 || !book.nodes.some(node => node.id === id)) return false;
  book.nodes = book.nodes.filter(node => node.id !== id);
  for (const node of book.nodes) node.choices = node.choices.filter(({ to }) => to !== id);
  if (book.opening === id) book.opening = book.nodes[0]?.id;
  if (book.openings?.some(({ nodeId }) => nodeId === id)) {
    book.openings = book.openings.filter(({ nodeId }) => nodeId !== id);
    // Without anything to choose from, the story begins where it always does.
    if (book.openings.length === 0) book.openingMode = "fixed";
  }
  return true;
}

export function addChoice(node: StoryNode): Choice {
  const choice = { label: "", to: "" };
  node.choices.push(choice);
  node.ending = false;
  return choice;
}

export function addPerson(book: Book): Character {
  const person = { id: uid("person"), name: "新角色", description: "", aliases: [] };
  book.characters.push(person);
  return person;
}

export function removePerson(book: Book, id: string): void {
  book.characters = book.characters.filter(person => person.id !== id);
  for (const node of book.nodes) if (node.encounters) node.encounters = node.encounters.filter(one => one !== id);
}

export const bindings = ["sceneArt", "sceneArtMobile", "motionCover"] as const;
export const bindingLabels = { sceneArt: "桌面场景图", sceneArtMobile: "移动场景图", motionCover: "动态封面" };

export function removeAsset(book: Book, id: string): void {
  book.assets = (book.assets ?? []).filter(asset => asset.id !== id);
  for (const node of book.nodes) if (node.media) node.media = node.media.filter(one => one !== id);
  for (const name of bindings) if (book[name] === id) delete book[name];
}

/** Where a picture or sound is used, in words. */
export function usesOf(book: Book, { id }: Asset): string {
  const nodes = book.nodes.filter(node => node.media?.includes(id)).map(({ title }) => title);
  const bound = bindings.filter(name => book[name] === id).map(name => bindingLabels[name]);
  return [...nodes, ...bound].join("、") || "未使用";
}

/** A work of one's own that goes on from a published one. */
export function remix(book: Book): Draft {
  if (book.allowRemix === false || isCharacterCard(book)) throw new Error("此作品未开放普通作品改编。");
  const draft = copyOf(book);
  draft.book.version = "1.0.0";
  return draft;
}

export function duplicate({ book }: Draft): Draft {
  const draft = copyOf(book);
  draft.book.title = `${book.title} · 副本`;
  return draft;
}

function copyOf(source: Book): Draft {
  const draft = continueDraft(source);
  const { id, title, author = "", version } = source;
  draft.id = draft.book.id = uid("world");
  draft.book.source = { id, title, author, version };
  return draft;
}

/** A small story to learn on. */
export function starterDraft(): Draft {
  const draft = newDraft("渡口的旧车票");
  Object.assign(draft.book, {
    summary: "在旧渡口，决定一张车票的去向。",
    playerIdentity: "路过渡口的旅人",
    characters: [{ id: "keeper", name: "守票人", description: "在岸边保管旧车票。" }],
    nodes: [
      {
        id: "opening",
        title: "旧渡口",
        text: "守票人将一张泛黄的票放在窗台上。",
        encounters: ["keeper"],
        media: [],
        ending: false,
        choices: [
          { label: "接过旧票", to: "boat", effects: { set: { ticket: true } } },
          { label: "挥手道别", to: "shore" },
        ],
      },
      { id: "boat", title: "登船", text: "汽笛响起，你登上最后一班船。", choices: [], ending: true },
      { id: "shore", title: "岸上", text: "你顺着亮起的路灯，向内陆走去。", choices: [], ending: true },
    ],
  });
  return draft;
}
