import { keptBeside } from "../contract/kept-beside";
import type { Save } from "../contract/library";
import type { Fields } from "../contract/loose-values";
import { type UnsentLine, withoutPlayed } from "../contract/unsent-line";

/**
 * What has been typed in a conversation and not sent stands in its save, in a line for each page on which it was typed. It is
 * that page's alone until the page has gone. Then it waits for whoever opens the conversation next.
 */

/** A page that is killed can't say that it has gone. */
const LONGEST_REST_MS = 3_600_000;
/** So long may it take until a page that was given a line says that it has got it. */
const LONGEST_WAY_MS = 60_000;
/** What is told twice must find its empty line, or the words would come back. */
const MOST_EMPTY = 20;

interface Holder {
  /** The line of the page that has the words of this one. */
  line: string;
  until: number;
}

/** By the name of the line. After a start of the service nobody holds any. */
const holdersOf = keptBeside((_save: Save) => new Map<string, Holder>());

/** The text of an earlier version has itself for a name: its pages say by the text what they have written over. */
export const linesOf = ({ replicaLines = [], replicaInput: words }: Save): UnsentLine[] =>
  words ? [...replicaLines, { name: words, at: 0, words, sent: [] }] : replicaLines;

/** The lines with what a page has written on its own one, where the words of `over` stand now too. */
export function withLine(save: Save, line: UnsentLine, over: Fields[]): UnsentLine[] {
  const lines = linesOf(save);
  const known = lines.find(({ name }) => name === line.name);
  if ((known?.at ?? 0) >= line.at) return lines;
  hold(save, line.name, line.name, LONGEST_REST_MS);
  // Its own page may have come back to one of them, and written on.
  const isOver = (one: UnsentLine) => over.some(({ name, at }) => name === one.name && at === one.at);
  const others = lines.filter(one => one !== known).map(one => (isOver(one) ? { ...one, words: "", sent: [] } : one));
  const all = [...others, line];
  return all.filter(({ words }, place) => words || place >= all.length - MOST_EMPTY);
}

/** Gives a page what nobody else has. */
export function takeLines(save: Save, name: string): UnsentLine[] {
  const played = new Set(save.turns.map(turn => turn.replicaRequest));
  const found = linesOf(save)
    .filter(line => line.name !== name && isFree(save, line, name))
    .map(line => withoutPlayed(line, request => played.has(request)))
    .filter(({ words }) => words);
  for (const one of found) hold(save, one.name, name, LONGEST_WAY_MS);
  return found;
}

/** Whether the words that a page tells once more stand on somebody else's line by now. */
export const isTaken = (save: Save, { name, at, words }: UnsentLine): boolean =>
  linesOf(save).some(one => one.name === name && one.at === at && one.words !== words);

/** Whether the page of the line `name` may have the words of another one. */
function isFree(save: Save, other: UnsentLine, name: string): boolean {
  const holder = holdersOf(save).get(other.name);
  return !holder || holder.line === name || holder.until < Date.now();
}

/** Lets go of what a page has, and of what pages had that were killed. */
export function leaveLine(save: Save, name: string): void {
  const held = holdersOf(save);
  for (const [one, { line, until }] of held) if (line === name || until < Date.now()) held.delete(one);
}

const hold = (save: Save, name: string, line: string, ms: number) =>
  holdersOf(save).set(name, { line, until: Date.now() + ms });
