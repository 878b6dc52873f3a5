import { endOf, newest, whatFits } from "./plain-text";

/** So much of a text shows what it is about. */
const LONGEST_QUESTION = 1000;

/** Characters of which every question has some, as 你还记得我是怎么说的吗 does. */
const COMMON = "我你他她它们的了吗呢是有在不还这那个什么怎哪几多少能会要记得";
const hasCommon = new RegExp(`[${COMMON}]`);
const OTHER = `(?![${COMMON}])\\p{Script=Han}`;

/** No dictionary knows the names that a story gives. */
const TERMS = [
  // Two Chinese characters side by side, or one alone among common ones, as 吃 in 不能吃什么.
  /(?=(\p{Script=Han}{2}))/gu,
  new RegExp(`(?<!${OTHER})(${OTHER})(?!${OTHER})`, "gu"),
  // Dates, and words of other letters.
  /(?<!\d)(\d+[月日号])/gu,
  /(?<![^\s\p{P}\p{Script=Han}])([^\s\p{P}\p{Script=Han}]{2,})/gu,
];

/** What a text speaks of. */
export function termsOf(text: string): Set<string> {
  const asked = endOf(text, LONGEST_QUESTION);
  return new Set(TERMS.flatMap(term => Array.from(asked.matchAll(term), ([, found = ""]) => found)));
}

/** A name may have common characters, too. */
const weightOf = (term: string): number => (hasCommon.test(term) ? 0.1 : 1);

/**
 * All of these by what they are worth to somebody who is asked something, with what was said just before it: what has to do
 * with it, and what is new. A term that only one knows counts as much as being the newest, and one that four know as much as
 * being the one before. What was said before the question only shows what 它 means in it.
 */
export function byWorth<One>(
  all: One[],
  asked: string[],
  textOf: (one: One) => string,
  isKept?: (one: One) => boolean,
) {
  const worth = new Map(all.map((one, place) => [one, (isKept?.(one) ? 100 : 0) + 1 / (all.length - place)]));
  const weights = new Map(
    asked.flatMap((text, at) =>
      Array.from(termsOf(text), term => [term, weightOf(term) / 3 ** (asked.length - 1 - at)] as const),
    ),
  );
  for (const [term, weight] of weights) {
    const known = all.filter(one => textOf(one).includes(term));
    for (const one of known) worth.set(one, (worth.get(one) ?? 0) + weight / Math.sqrt(known.length));
  }
  return all.toSorted((one, other) => (worth.get(other) ?? 0) - (worth.get(one) ?? 0));
}

/** As many of these as have room, in their own order: those of most worth. */
export function whatMatters<One>(
  all: One[],
  asked: string[],
  room: number,
  textOf: (one: One) => string,
  isKept?: (one: One) => boolean,
): One[] {
  if (newest(all, room, textOf).length === all.length) return all;
  const told = new Set(whatFits(byWorth(all, asked, textOf, isKept), room, textOf));
  return all.filter(one => told.has(one));
}
