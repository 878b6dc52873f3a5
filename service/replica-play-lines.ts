import type { Save } from "../contract/library";

/**
 * What has been typed in a conversation and not sent stands in its save as one text. Several pages can write on it at the
 * same time, each in a field of its own: what a page is writing belongs to it alone, and what it has left belongs to
 * whoever comes next.
 */
interface Part {
  /** The page that wrote it last. */
  page: string;
  isLeft: boolean;
  words: string;
  /** Milliseconds. */
  at: number;
}

/** Whoever hasn't written for so long may sit at another page by now. */
const REST_MS = 10_000;

interface Line {
  parts: Part[];
  /** When each page has written what it has told last. Others may have taken that up and sent it since. */
  told: Map<string, number>;
  /** What holds again when this one can't be stored. */
  before?: Line;
}

const lines = new WeakMap<Save, Line>();

/** What stands in a page's field. Without a page, all that has been typed. */
export const lineOf = (save: Save, page: string): string => textOf(openTo(page, lineIn(save)));

/** Gives a page what it had and what others have left, and the line as it is to be stored. */
export function takeLine(save: Save, page: string): string {
  const line = lineIn(save);
  const taken = openTo(page, line);
  return replace(save, line, taken, { page, isLeft: false, words: textOf(taken), at: Date.now() });
}

interface Writing {
  words: string;
  /** What stood in the page's field. Absent, all that has been typed. */
  before?: string;
  /** Milliseconds of the page. */
  at: number;
  line?: unknown;
}

/** Puts what a page has written in place of what stood in its field before. Gives the line as it is to be stored. */
export function writeLine(save: Save, page: string, { words, before, at, line }: Writing): string {
  const known = lineIn(save);
  const { parts } = known;
  // The page has told that, or more, before. Somebody else may have taken it up or sent it since.
  const isTold = at > 0 && (known.told.get(page) ?? 0) >= at;
  if (isTold && (line === "late" || !parts.some(part => part.page === page))) return textOf(parts);
  const told = new Map(known.told).set(page, at);
  const isLeft = line === "left" || line === "late";
  const open = openTo(page, known);
  const isWhole = !page || textOf(open) === before;
  // A page that was loaded anew has another name, and its words may come from both.
  const own = open.filter(one => isWhole || one.page === page || one.words === before || one.words === words);
  // After a crash the save can have an earlier or a later state of the line than the browser had noted.
  const isStray = line === "late" && own.length === 0 && words !== "";
  if (isStray && open.some(one => `\n${one.words}`.includes(`\n${words}`))) return textOf(parts);
  const old = isStray ? open.filter(one => words.startsWith(one.words)) : own;
  // Somebody else has taken them up.
  const isOthers = old.length === 0 && (words === before || (isLeft && parts.some(one => one.words === words)));
  if (isOthers) return replace(save, known, [], undefined, told);
  return replace(save, known, old, { page, isLeft, words, at: Date.now() }, told);
}

/** Takes out what a page has sent. What others write stays. */
export function withoutSent(save: Save, page: string, action: string): string {
  const line = lineIn(save);
  const open = openTo(page, line);
  const own = open.filter(part => part.page === page);
  const sent = [own, open, ...open.map(part => [part])].find(some => textOf(some).trim() === action) ?? [];
  return replace(save, line, sent);
}

function lineIn(save: Save): Line {
  const { replicaInput: words = "" } = save;
  const latest = lines.get(save);
  const known = [latest, latest?.before].find(line => line && textOf(line.parts) === words);
  return known ?? { parts: words ? [{ page: "", isLeft: true, words, at: 0 }] : [], told: new Map() };
}

const openTo = (page: string, { parts }: Line): Part[] =>
  parts.filter(part => !page || part.isLeft || part.page === page || part.at < Date.now() - REST_MS);

function replace(save: Save, line: Line, old: Part[], part?: Part, told = line.told): string {
  const { parts } = line;
  const at = parts.findIndex(one => old.includes(one));
  const next = parts.filter(one => !old.includes(one));
  if (part?.words) next.splice(at < 0 ? next.length : at, 0, part);
  lines.set(save, { parts: next, told, before: { parts, told: line.told } });
  return textOf(next);
}

const textOf = (parts: Part[]): string => parts.map(({ words }) => words).join("\n");
