import { endOf, newest, whatFits } from "./plain-text";

/** So much of a text shows what it is about. */
const LONGEST_QUESTION = 1000;

/**
 * Each Chinese character and any two side by side, for no dictionary knows the names that a story gives; dates, and words of
 * other letters. Japanese writes on behind マリア without a blank.
 */
const TERM =
  /(?=(\p{Script=Han}{2})?)(\p{Script=Han})|([\p{Script=Katakana}ー]{2,})|(?<![^\s\p{P}\p{Script=Han}])(\d+[月日号]|[^\s\p{P}\p{Script=Han}\p{Script=Katakana}]{2,})/gu;

/** What a text speaks of. */
export const termsOf = (text: string): Set<string> =>
  new Set(Array.from(endOf(text, LONGEST_QUESTION).matchAll(TERM), ([, ...found]) => found.filter(Boolean)).flat());

/** What a question names and few of all these know, with those who do. */
export function rareTerms<One>(question: string, all: One[], textOf: (one: One) => string): Map<string, One[]> {
  const rare = new Map<string, One[]>();
  // Signs stand behind the pairs that they begin, and whoever knows a pair knows both of its signs.
  for (const term of [...termsOf(question)].reverse()) {
    const among = [...term].map(sign => rare.get(sign)).find(Boolean) ?? all;
    const known: One[] = [];
    if (among.every(one => !textOf(one).includes(term) || known.push(one) <= Math.sqrt(all.length)))
      rare.set(term, known);
  }
  return new Map([...rare].reverse());
}

/** A word of two characters is three terms. Fewer may come together in any text by chance. */
export const TERMS_OF_A_WORD = 3;

/** Other languages part their words themselves, and a long one is as much as one of two characters. */
export const weightOf = (term: string): number => (/^[^\p{Script=Hiragana}]{5}/u.test(term) ? TERMS_OF_A_WORD : 1);

/** Those that know a whole word among rare terms. */
export function whoKnowsAWord<One>(rare: Map<string, One[]>): Set<One> {
  const known = new Map<One, number>();
  for (const [term, all] of rare) for (const one of all) known.set(one, (known.get(one) ?? 0) + weightOf(term));
  return new Set([...known].filter(([, terms]) => terms >= TERMS_OF_A_WORD).map(([one]) => one));
}

/**
 * All of these by what they are worth to somebody who is asked something, with what was said just before it: what has to do
 * with it, and what is new. A term that only one knows counts as much as being the newest, and one that two know as much as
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
    asked.flatMap((text, at) => Array.from(termsOf(text), term => [term, 1 / 3 ** (asked.length - 1 - at)] as const)),
  );
  for (const [term, weight] of weights) {
    const known = all.filter(one => textOf(one).includes(term));
    for (const one of known) worth.set(one, (worth.get(one) ?? 0) + weight / known.length);
  }
  return all.toSorted((one, other) => (worth.get(other) ?? 0) - (worth.get(one) ?? 0));
}

/** As many of these as have room, in their own order: those of most worth, and none of them twice. */
export function whatMatters<One>(
  all: One[],
  asked: string[],
  room: number,
  textOf: (one: One) => string,
  isKept?: (one: One) => boolean,
): One[] {
  if (newest(all, room, textOf).length === all.length) return all;
  const each = [...new Set(all)];
  const told = new Set(whatFits(byWorth(each, asked, textOf, isKept), room, textOf));
  return each.filter(one => told.has(one));
}
