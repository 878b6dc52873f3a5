import type { Bond, Book, Character, Save, Turn, WorldEntry } from "../contract/library";
import { isRecord, isReserved, textOf } from "../contract/loose-values";
import { isCharacterCard } from "./book-kind";
import { keywordSearch } from "./keyword-search";
import { surnameOf } from "./person-names";
import { templateFiller } from "./placeholders";
import { startOf } from "./plain-text";
import { PLAYER } from "./relationship-events";

/** Everybody whom a save knows: the cast of its book, then those whom the reader registered. */
export const peopleOf = ({ book, localCharacters = [] }: Pick<Save, "book" | "localCharacters">): Character[] => [
  ...book.characters,
  ...localCharacters,
];

/** How works call the field in which players give their name. */
export const nameKeys = ["name", "playerName", "player_name", "名字", "姓名"];

/** So much of a form is read. */
export const MOST_FIELDS = 128;

/** The values of a form as texts, without what is empty, too much, or named like a part of the language. */
export function fieldValues(raw: unknown): Map<string, string> {
  const fields = new Map<string, string>();
  if (!isRecord(raw)) return fields;
  for (const [key, value] of Object.entries(raw).slice(0, MOST_FIELDS)) {
    if (!key || key.length > 128 || isReserved(key)) continue;
    const text = Array.isArray(value)
      ? value.filter(item => typeof item === "string" || typeof item === "number").join("、")
      : textOf(value);
    if (text.trim()) fields.set(key, startOf(text.trim(), 4000));
  }
  return fields;
}

/** What the player said of themselves, under every name by which an author may call it. */
function identityInputs({ identity, identityFields = [], book }: Save): Map<string, string> {
  const asked = book.identityFields ?? [];
  const inputs = new Map([["identity", textOf(identity)]]);
  for (const { id, label, value } of identityFields) {
    const field = asked.find(one => one.id === id) ?? asked.find(one => one.label === label);
    for (const key of [id, field?.id, field?.sourceKey, label]) if (key) inputs.set(key, textOf(value));
  }
  return inputs;
}

/** The name that the player has given, else who they are. */
export function playerNameIn(save: Save): string {
  const inputs = identityInputs(save);
  return [...nameKeys, "identity"].map(key => inputs.get(key)).find(Boolean) ?? "";
}

/** Who the player is. Whoever has given a name is still what the author made of them. */
export function playerOf(save: Save): string {
  const { identity, book } = save;
  const role = book.playerIdentity;
  const inputs = identityInputs(save);
  const isName = nameKeys.some(key => inputs.get(key) === identity);
  return isName && role && role !== identity ? `${role}，名叫${identity}` : identity;
}

/**
 * Puts what the player said of themselves into an author's texts. Who has moved on to a newer edition wasn't asked all that it
 * asks.
 */
export function identityFiller(save: Save): ReturnType<typeof templateFiller> {
  const inputs = identityInputs(save);
  for (const { id, sourceKey, label, defaultValue = "" } of save.book.identityFields ?? [])
    for (const key of [id, sourceKey, label]) if (key && !inputs.has(key)) inputs.set(key, defaultValue);
  return templateFiller(inputs);
}

/** Everybody whom a save knows, as their author describes them to this player. */
export function peopleAsTold(save: Save): Character[] {
  const fill = identityFiller(save);
  return peopleOf(save).map(person => {
    const told = { ...person };
    for (const name of ["identity", "description", "shared", "hidden"] as const)
      if (told[name]) told[name] = fill(told[name]);
    return told;
  });
}

/** What the reader calls a contact. */
export const cardName = ({ nickname, character }: Pick<Bond, "nickname" | "character">): string =>
  nickname || character.name;

/** The people whom the author or the reader placed in a turn. In one that the player has deleted, nobody meets them. */
export const peopleIn = (save: Save, { encounters, replicaHideAnswer }: Turn): Character[] =>
  replicaHideAnswer ? [] : peopleOf(save).filter(({ id }) => encounters.includes(id));

/** The person who has that name, or has it among their other names. */
export const findPerson = (save: Save, name: string): Character | undefined =>
  peopleOf(save).find(one => one.name === name || one.aliases?.includes(name));

/** Somebody's name, with what else a story calls them. */
export const fullName = ({ name, aliases }: Character): string =>
  aliases?.length ? `${name}（也叫${aliases.join("、")}）` : name;

/** Who somebody is, and what they are like. */
export const aboutPerson = ({ identity, description }: Character): string =>
  [identity, description].filter(Boolean).join("。");

/** The person of a card. What they are like stands in its narration's style, also where the site plays it as a world. */
export function personOfCard(book: Book): Character | undefined {
  const [lead] = book.characters;
  const isStyle = !!lead?.description && lead.description === book.narration?.style;
  return isCharacterCard(book) || isStyle ? lead : undefined;
}

/** Of so many people a narrator is told at once: a long cast must leave room for the story. */
const MOST_TOLD = 20;

/** What can show that somebody is there. */
type Scene = Pick<Turn, "action" | "text" | "encounters">;

/**
 * What the narrator must know of the cast, also of those who haven't entered yet: it would invent others in their place. Of a
 * long cast, those who were seen last: whom these scenes or the action name, or whom the author placed there.
 */
export function notesOnPeople(
  save: Save,
  earlier: Scene[],
  action: string,
): Pick<WorldEntry, "name" | "text" | "hidden">[] {
  const lead = personOfCard(save.book);
  const scenes = [...earlier, { action, text: "", encounters: [] }];
  const occurs = keywordSearch();
  const lastSeen = ({ id, name, aliases }: Character) => {
    const names = [name, ...(aliases ?? [])].map(one => one.trim()).filter(Boolean);
    return scenes.findLastIndex(
      ({ encounters, action, text }) =>
        encounters.includes(id) || names.some(one => occurs(action, one) || occurs(text, one)),
    );
  };
  const seen = peopleOf(save)
    .filter(person => person !== lead)
    .map(person => ({ person, last: lastSeen(person) }))
    .sort((a, b) => b.last - a.last)
    .slice(0, MOST_TOLD)
    .map(({ person }) => ({ name: fullName(person), text: aboutPerson(person), hidden: person.hidden }));
  if (lead) {
    const text = `玩家遇见的人，由你扮演。${lead.shared ? `与玩家的共同记忆：${lead.shared}` : ""}`;
    seen.unshift({ name: lead.name, text, hidden: lead.hidden });
  }
  return seen.filter(({ text, hidden }) => text || hidden);
}

/** The id of a person met only in the narration. Whoever registers that name uses it too, or one person becomes two. */
export const narrativeId = (name: string): string => `narrative:${name}`;

const titles =
  "姑娘 小姐 先生 女士 公子 少爷 大人 夫人 太太 老师 师傅 大夫 医生 船长 队长 掌柜 老板 将军 警官 教授 大哥 大姐 大叔 总 哥 姐 叔 姨 師傅 醫生 船長 隊長 掌櫃 老闆 將軍 總".split(
    " ",
  );
/** Whose name ends so has no other title: 周先生 isn't 周婆婆, nor 白夫人 白先生. */
const titled = new RegExp(`(?:${titles.join("|")}|[婆奶爷爺伯婶嬸嫂])$`);

/**
 * How else a story calls its people: by the names that the author gives, and by surname and title. What could mean several of
 * them means none; the player's name counts too.
 */
export function otherNames(people: Character[], playerName: string): Map<string, string> {
  const meant = new Map<string, Set<string>>();
  const add = (alias: string, name: string) => meant.set(alias, (meant.get(alias) ?? new Set()).add(name));
  const addTitles = (name: string) => {
    const surname = !titled.test(name) && surnameOf(name);
    if (surname) for (const title of titles) add(surname + title, name);
  };
  addTitles(playerName.trim());
  for (const { name, aliases } of people) {
    addTitles(name.trim());
    for (const alias of aliases ?? []) if (alias.trim()) add(alias.trim(), name.trim());
  }
  const names = new Map<string, string>();
  for (const [alias, [name = "", ...others]] of meant)
    if (!others.length) names.set(alias, name === playerName.trim() ? PLAYER : name);
  return names;
}
