import { isSameTree } from "./clone-tree";
import { compactJson } from "./compact-json";
import type { Library } from "./library";
import { isRecord } from "./loose-values";

/** The lists of the library. Each of their elements has an id and is checked by itself. */
export const lists = ["books", "saves", "bonds", "drafts"] as const;
export type List = (typeof lists)[number];

/**
 * How a JSON value becomes another. Only what is different is told, so that a page can send a turn without its save, and
 * the host can write it without reading the others.
 */
export type Change =
  /** The whole new value. */
  | { put: unknown }
  /** Members of a record, in its order. Null: the member goes. Those that are not named stay. */
  | { members: [name: string, change: Change | null][] }
  /** A list from its beginning to its end. */
  | { elements: Piece[] };

/** A stretch of the old list without its end, an old element that has changed, or a new one. */
type Piece = { from: number; to: number } | { at: number; change: Change } | { put: unknown };

/** What the two sides have in common when a page saves. */
export interface CommonGround {
  /** Revision of the library that the change is about; empty when the whole library comes. */
  revision: string;
  /** Long texts under names of the page's own, each once, with references in the change. */
  texts: Record<string, string>;
}

export interface SavedRevision {
  revision: string;
  /** The lasting names of the texts, by the page's own. */
  names: Record<string, string>;
}

export const OUT_OF_STEP = "资料库已在别处更新，请重新打开窗口。";

/** Tells what is different; nothing when both are the same. The new values in it are those of `now` itself. */
export function changeOf(old: unknown, now: unknown): Change | undefined {
  if (isSameTree(old, now)) return undefined;
  if (Array.isArray(old) && Array.isArray(now)) return { elements: piecesOf(old, now) };
  return isRecord(old) && isRecord(now) ? changeOfRecord(old, now) : { put: now ?? null };
}

/** The value that a change makes of an old one. It shares with the old one, which stays as it is, all that hasn't changed. */
export function changed(old: unknown, change: unknown): unknown {
  if (isRecord(change)) {
    const { put, members, elements } = change;
    if (put !== undefined) return put;
    if (Array.isArray(members) && isRecord(old)) return changedRecord(old, members);
    if (Array.isArray(elements) && Array.isArray(old)) return concat(elements.map(piece => readPiece(old, piece)));
  }
  throw new Error(OUT_OF_STEP);
}

/** A record that was changed, came or went; of settings and office a member, by its name. */
export interface Told {
  kind: string;
  id: string;
}

/** Nobody else shows them, and each letter or piece of a reply is saved. */
const unfinished = [
  ...["input", "handwritten", "responseDraft", "widgetStates"],
  ...["replicaLines", "replicaInput", "replicaIntroPassed"],
  ...["unsentEntries", "unsentMessages"],
  ...["draft", "replyDraft"],
];

/** The records in which a library differs from an earlier one. What is the same in both must be the same record. */
export function recordsIn(old: Library, now: Library): Told[] {
  return (Object.keys(now) as (keyof Library)[]).flatMap(kind => {
    const [before, after] = [old[kind], now[kind]];
    if (before === after) return [];
    const ids =
      Array.isArray(before) && Array.isArray(after)
        ? idsIn(before, after)
        : namesOf(before, after).filter(name => !unfinished.includes(name));
    return ids.map(id => ({ kind, id }));
  });
}

function idsIn(old: { id: string }[], now: { id: string }[]): string[] {
  // Nearly always one of hundreds has changed, in its place.
  const [before, after] = [old.filter((one, at) => one !== now[at]), now.filter((one, at) => one !== old[at])];
  const [known, kept] = [new Set(before), new Set(after)];
  const gone = before.filter(one => !kept.has(one));
  const come = after.filter(one => !known.has(one));
  const ids = new Set([...gone, ...come].map(one => one.id));
  const find = (list: { id: string }[], id: string) => list.find(one => one.id === id);
  return [...ids].filter(id => !isSameStory(find(gone, id), find(come, id)));
}

const namesOf = (old: object, now: object): string[] =>
  [...new Set([...Object.keys(old), ...Object.keys(now)])].filter(name => member(old, name) !== member(now, name));

const member = (record: object, name: string): unknown => (record as Members)[name];

/** Whether two states of a record differ in nothing but words that are still being written. */
function isSameStory(old: unknown, now: unknown): boolean {
  if (old === now) return true;
  if (Array.isArray(old) && Array.isArray(now))
    return old.length === now.length && old.every((one, at) => isSameStory(one, now[at]));
  if (!isRecord(old) || !isRecord(now)) return false;
  return namesOf(old, now).every(name => unfinished.includes(name) || isSameStory(old[name], now[name]));
}

type Members = Record<string, unknown>;

function changeOfRecord(old: Members, now: Members): Change | undefined {
  const members: [string, Change | null][] = [];
  const names = namesIn(now);
  let place = 0;
  for (const name of namesIn(old)) {
    if (names[place] !== name) {
      if (names.includes(name)) return { put: now };
      members.push([name, null]);
      continue;
    }
    const change = changeOf(old[name], now[name]);
    if (change) members.push([name, change]);
    place++;
  }
  for (const name of names.slice(place)) members.push([name, { put: now[name] }]);
  return members.length > 0 ? { members } : undefined;
}

/** JSON leaves out a member that is undefined. */
const namesIn = (record: Members): string[] => Object.keys(record).filter(name => record[name] !== undefined);

function piecesOf(old: unknown[], now: unknown[]): Piece[] {
  const shortest = Math.min(old.length, now.length);
  let head = 0;
  while (head < shortest && isSameTree(old[head], now[head])) head++;
  let tail = 0;
  while (tail < shortest - head && isSameTree(old.at(-1 - tail), now.at(-1 - tail))) tail++;

  const places = new Map<unknown, number[]>();
  for (let at = head; at < old.length - tail; at++) {
    const id = idOf(old[at]);
    const others = places.get(id);
    if (others) others.push(at);
    else places.set(id, [at]);
  }
  const pieces: Piece[] = [];
  const keep = (from: number, to: number) => {
    const last = pieces.at(-1);
    if (last && "to" in last && last.to === from) last.to = to;
    else if (to > from) pieces.push({ from, to });
  };
  keep(0, head);
  for (const element of now.slice(head, now.length - tail)) {
    const at = places.get(idOf(element))?.shift();
    const change = at === undefined ? undefined : changeOf(old[at], element);
    if (at === undefined) pieces.push({ put: element ?? null });
    else if (change) pieces.push({ at, change });
    else keep(at, at + 1);
  }
  keep(old.length - tail, old.length);
  return pieces;
}

/** By what an element is found again in another place. */
function idOf(element: unknown): unknown {
  if (typeof element !== "object" || element === null) return element;
  return (element as Members).id ?? compactJson(element);
}

function changedRecord(old: Members, members: unknown[]): Members {
  // A member may have any name, "__proto__" too.
  const record = new Map(Object.entries(old));
  for (const member of members) {
    if (!Array.isArray(member) || typeof member[0] !== "string") throw new Error(OUT_OF_STEP);
    const [name, change] = member;
    if (change === null) record.delete(name);
    else record.set(name, changed(record.get(name), change));
  }
  return Object.fromEntries(record);
}

function readPiece(old: unknown[], piece: unknown): unknown[] {
  if (!isRecord(piece)) throw new Error(OUT_OF_STEP);
  const { from, to, at, change } = piece;
  if (isPlace(from, old) && isPlace(to, old)) return old.slice(from, to);
  if (isPlace(at, old) && at < old.length) return [changed(old[at], change)];
  return [changed(undefined, piece)];
}

/** Several times as fast as flattening, which looks at every element. */
const concat = (lists: unknown[][]): unknown[] => ([] as unknown[]).concat(...lists);

const isPlace = (value: unknown, list: unknown[]): value is number =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= list.length;
