import { idOfRoute, studioRouteId } from "../contract/guest";
import type { Book, Choice, Draft, IdentityValue, Save } from "../contract/library";
import { type Fields, isRecord, isReserved, numberOf, textOf } from "../contract/loose-values";
import type { Conversation, WorldApp } from "../contract/play";
import { isCharacterCard } from "../story/book-kind";
import { fieldValues, MOST_FIELDS, nameKeys } from "../story/people";
import { readableOpening } from "../story/placeholders";
import { startOf } from "../story/plain-text";
import { siteConfig } from "../story/site-story";
import { availableChoices, latestBooks, nodeAt, startSave, withOpeningFilled } from "../story/world-engine";
import { choiceNumber, hasFreeAction, latestTurn } from "../story/world-scene";
import { conversationView, type FoundMessage, findMessage, validBookId } from "./replica-play-data";
import type { GuestPage, ServiceContext } from "./service-request";

export interface PlayContext extends ServiceContext {
  /** The draft that an id of the studio names. Absent as long as there is no studio. */
  replicaDraft?(id: string): Draft | undefined;
  /** A draft as the studio shows it, under the id by which the window knows it. */
  draftApp?(draft: Draft, routeId: string): WorldApp;
}

/** What a request may touch: a book, and the list in which its conversations stand. */
export interface PlayScope {
  book: Book;
  saves: Save[];
  /** Set when an author tries a draft; its conversations never mix with those of the library. */
  preview?: { draft: Draft; version: number; routeId: string };
}

export function viewScope(ctx: PlayContext, session: GuestPage, data: Fields): PlayScope {
  const requested = textOf(data.app_id) || textOf(data.expected_app_id);
  const isPreview = data.preview === "draft" || session.preview || (session.playPreview && !requested);
  if (isPreview) return previewScope(ctx, session, data, requested);
  const book = selectedBook(ctx, session, requested);
  session.playBookId = book.id;
  session.playPreview = false;
  return { book, saves: ctx.db.saves };
}

function previewScope(ctx: PlayContext, session: GuestPage, data: Fields, requested: string): PlayScope {
  const routeId = session.bookId || textOf(data.app_id) || routeOfPreview(ctx, data) || session.playBookId || "";
  const draft = ctx.replicaDraft?.(idOfRoute(routeId));
  const isOther = requested && ![draft?.id, draft?.book.id].includes(idOfRoute(requested));
  if (!draft || isOther) throw new Error("找不到指定的作品草稿。");
  session.playBookId = routeId;
  session.playPreview = true;
  draft.replicaPreviewSaves ??= [];
  const version = (isRecord(draft.replicaStudio) && numberOf(draft.replicaStudio.version)) || 1;
  return { book: draft.book, saves: draft.replicaPreviewSaves, preview: { draft, version, routeId } };
}

/** An author may try several drafts in several windows of the studio, which all have one session. */
function routeOfPreview({ db }: Pick<PlayContext, "db">, data: Fields): string | undefined {
  const isAskedFor = (saves: Save[]) =>
    saves.some(save => save.id === data.conversation_id) || !!findMessage(saves, data.message_id ?? data.id);
  const draft = db.drafts.find(({ replicaPreviewSaves = [] }) => isAskedFor(replicaPreviewSaves));
  return draft && studioRouteId(draft.id);
}

/**
 * The book of a window. One that has left the shelf is still played from its saves, also when another stands there that
 * was made from it.
 */
function selectedBook({ db }: Pick<PlayContext, "db">, session: GuestPage, requested: string): Book {
  const id = session.bookId || requested || session.playBookId || "";
  const books = [...latestBooks(db.books), ...db.saves.map(save => save.book)].filter(book => !isCharacterCard(book));
  const book = books.find(one => one.id === id) ?? books.find(one => validBookId(one, id));
  if (!book || (requested && !validBookId(book, requested))) throw new Error("这个窗口无法打开其他作品。");
  return book;
}

export const knownConversations = (scope: PlayScope): Save[] => scope.saves.filter(save => isKnown(scope, save));

const isKnown = ({ book }: PlayScope, save: Save): boolean => save.bookId === book.id && !save.replicaDeleted;

export const listedConversation = ({ preview }: PlayScope, save: Save): Conversation =>
  conversationView(save, preview && (save.replicaPreviewVersion ?? preview.version));

/** A deleted one is only for what began before that. */
export function chosenSave(scope: PlayScope, id: unknown, mayBeDeleted = false): Save {
  const save = scope.saves.find(one => one.id === id);
  if (save?.bookId !== scope.book.id || (save.replicaDeleted && !mayBeDeleted))
    throw new Error("会话不存在或与作品不匹配。");
  return save;
}

export function scopedMessage(scope: PlayScope, id: unknown): FoundMessage {
  const found = findMessage(scope.saves, id);
  if (!found || !isKnown(scope, found.save)) throw new Error("消息不存在或与作品不匹配。");
  return found;
}

/**
 * A new conversation, which the caller adds to a list. Where the author wrote greetings, it begins with one. With
 * `opensWithMessage`, the text that stands before other conversations serves for it.
 */
export function freshSave(book: Book, name: string, opensWithMessage = false): Save {
  const opening_statement = opensWithMessage ? siteConfig(book)?.opening_statement : "";
  const greeting = oneOf(greetingsOf(book)) ?? opening_statement ?? "";
  const save = startSave(book, name, book.playerIdentity || "旅人", openingFor(book, greeting), defaultFields(book));
  const [opening] = save.turns;
  if (greeting && opening) opening.text = greeting;
  save.replicaOpening = greeting;
  save.replicaIntro = false;
  return save;
}

export const greetingsOf = (book: Book): string[] =>
  (siteConfig(book)?.ai_opening_statements ?? "")
    .split("\n")
    .map(line => line.trim())
    .filter(Boolean);

function openingFor(book: Book, greeting: string): string | undefined {
  const told = greeting && book.nodes.find(node => node.text.endsWith(greeting));
  if (told) return told.id;
  if (book.openingMode !== "random") return book.opening;
  const openings = (book.openings ?? []).filter(({ nodeId }) => book.nodes.some(node => node.id === nodeId));
  return oneOf(openings)?.nodeId ?? book.opening;
}

const oneOf = <Item>(items: Item[]): Item | undefined => items[Math.floor(Math.random() * items.length)];

export const defaultFields = (book: Book): IdentityValue[] =>
  (book.identityFields ?? []).map(({ id, label, defaultValue }) => ({ id, label, value: textOf(defaultValue) }));

/** Under these names players say who they are. */
const identityKeys = new Set([...nameKeys, "identity"]);

/** Writes what the player says of themselves into the save. What matches no field of the book gets one of its own. */
export function updateInputs(save: Save, inputs: unknown): void {
  if (!isRecord(inputs)) return;
  const fields = new Map((save.identityFields ?? []).map(field => [field.id ?? field.label, { ...field }]));
  for (const [key, value] of fieldValues(inputs)) {
    const field = save.book.identityFields?.find(one => [one.id, one.sourceKey, one.label].includes(key));
    const id = field?.id ?? key;
    fields.set(id, { id, label: field?.label ?? key, value });
    if (identityKeys.has(key)) save.identity = startOf(value, 150);
  }
  save.identityFields = [...fields.values()];
}

/** Lets a story that begins know who its player is: its opening may speak of them. */
export function introduce(save: Save, inputs: Fields): void {
  const text = openingAsWritten(save);
  takeBack(save, inputs);
  updateInputs(save, inputs);
  save.turns = save.turns.map((turn, index) => (index ? turn : { ...turn, text: filledOpening(save, text) }));
  if (save.replicaOpening) save.replicaOpening = save.turns[0]?.text;
}

/** Whoever has emptied an answer no longer says that of themselves. */
function takeBack(save: Save, inputs: Fields): void {
  const { book, identityFields = [] } = save;
  save.identityFields = identityFields.map(field => {
    const asked = book.identityFields?.find(({ id }) => id === field.id);
    const isEmptied = [field.id, asked?.sourceKey, field.label].some(key => key && inputs[key] === "");
    if (!isEmptied) return field;
    if (save.identity === field.value) save.identity = book.playerIdentity || "旅人";
    return { ...field, value: textOf(asked?.defaultValue) };
  });
}

/** The author's words of an opening that speaks of the player as they were until now. */
function openingAsWritten(save: Save): string {
  const { book, turns, identityFields } = save;
  const told = turns[0]?.text ?? "";
  const texts = [
    ...book.nodes.map(({ text }) => text),
    ...greetingsOf(book),
    siteConfig(book)?.opening_statement ?? "",
  ];
  // It was told when nothing was known of them yet, or when they had said it.
  const known = [defaultFields(book), identityFields].map(fields => ({ ...save, identityFields: fields }));
  const isIt = (text: string) => known.some(then => filledOpening(then, text) === filledOpening(then, told));
  return texts.find(isIt) ?? told;
}

/** As the page shows it: what they keep to themselves is a gap. */
export function filledOpening(save: Save, text: string): string {
  const [opening] = withOpeningFilled({ ...save, turns: [{ ...latestTurn(save), text }] });
  return readableOpening(opening?.text ?? "", save.book, save.identityFields);
}

/** What the player says of themselves in lines such as "姓名：林舟". */
export function fieldsFromQuery(
  text: string,
  { book, identityFields = [] }: Pick<Save, "book" | "identityFields">,
): Record<string, string> {
  const known = new Set([...nameKeys, ...identityFields.map(({ id, label }) => id ?? label)]);
  for (const { id, label, sourceKey } of book.identityFields ?? [])
    for (const key of [id, label, sourceKey]) if (key && !isReserved(key)) known.add(key);
  const found = new Map<string, string>();
  for (const line of text.split("\n", MOST_FIELDS)) {
    const [, key, value] = /^([^：:\r]{1,128})[：:]\s*([^\r]{1,4000})$/.exec(line) ?? [];
    if (key && value && known.has(key)) found.set(key, value);
  }
  return Object.fromEntries(found);
}

/** Who the player is, as the form before the first action puts it above that. */
const identityLines = /^(?:【角色设定】\n)?(?:[^：:\n]+[：:].*\n)+/;

/** The author's choice that a text names, by its number or its label; nothing when the text is an action of its own. */
export function localAction(save: Save, text: string): Choice | undefined {
  const choices = availableChoices(save);
  const action = save.turns.length === 1 ? text.replace(identityLines, "") : text;
  // "1911" can be the answer to a question.
  const choice =
    choices.find(({ label }) => label.trim() === action.trim()) ?? choices[(choiceNumber(action) ?? 0) - 1];
  if (choice || hasFreeAction(save.book, nodeAt(save))) return choice;
  if (choices.length === 0) throw new Error("这个故事已完结，可以从已读回合建立分支。");
  throw new Error(`请选择当前回合的行动：${choices.map(({ label }) => label).join(" / ")}`);
}
