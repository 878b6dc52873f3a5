import { isAscii, isUtf8 } from "node:buffer";
import { randomUUID } from "node:crypto";
import { setImmediate as pause } from "node:timers/promises";
import { compactJson } from "../../contract/compact-json";
import { foldTexts, unfoldTexts } from "../../contract/long-texts";
import { sha256 } from "../sha256";

/**
 * JSON of hundreds of megabytes, most of it pictures. The pictures stay bytes, and in the records a mark with the
 * SHA-256 stands for each. Marks are drawn anew by every process, so that no text of a file can pass for one.
 */
const MARK = `${randomUUID()}:`;
const MARKED = new RegExp(`${MARK}([0-9a-f]{64})`);

/** Gives a long text as it stands in JSON between its quotation marks. */
type TextOf = (name: string) => Uint8Array;

/** A record that many pictures have left, and where they are. */
export interface Marked<T> {
  value: T;
  textOf: TextOf;
}

export const markOf = (name: string): string => MARK + name;

/** Marks take the place of the store's references, in place. */
export const toMarks = <T>(folded: T): T => unfoldTexts(folded, markOf);

export const toReferences = <T>(marked: T): T =>
  foldTexts(
    marked,
    mark => mark.slice(MARK.length),
    text => text.startsWith(MARK),
  );

const QUOTE = 0x22;
const BACKSLASH = 0x5c;
/** A shorter picture stays in its record. */
const MIN_PICTURE_BYTES = 4096;
const MIN_PIECE_BYTES = 64 * 1024;
/** After so much, others get their turn. */
const STRETCH_BYTES = 1024 * 1024;

/** The compact JSON text, pictures included, in pieces that are worth a write of their own. */
export function* jsonPieces({ value, textOf }: Marked<unknown>): Generator<Uint8Array> {
  let waiting: Uint8Array[] = [];
  let size = 0;
  for (const part of jsonParts(value))
    for (const [at, text] of part.split(MARKED).entries()) {
      const piece = at % 2 ? textOf(text) : Buffer.from(text);
      if (size + piece.length > MIN_PIECE_BYTES) {
        yield Buffer.concat(waiting);
        waiting = [];
        size = 0;
      }
      if (piece.length > MIN_PIECE_BYTES) yield piece;
      else {
        waiting.push(piece);
        size += piece.length;
      }
    }
  yield Buffer.concat(waiting);
}

/** Opens lists and records down to a depth, so that no part is long. */
function* jsonParts(value: unknown, depth = 3): Generator<string> {
  if (depth === 0 || typeof value !== "object" || value === null) return yield compactJson(value);
  const isList = Array.isArray(value);
  let before = isList ? "[" : "{";
  for (const [key, member] of Object.entries(value)) {
    yield isList ? before : `${before}${compactJson(key)}:`;
    yield* jsonParts(member, depth - 1);
    before = ",";
  }
  yield (before === "," ? "" : before) + (isList ? "]" : "}");
}

/** A text in UTF-8 as it stands in JSON. */
export function inJson(text: Buffer): Uint8Array {
  // A damaged text would take the whole file with it: read again, it isn't what was sealed.
  if (!isUtf8(text)) return inJson(Buffer.from(text.toString()));
  // Data addresses hardly ever hold a sign that JSON escapes.
  for (let at = 0, { length } = text; at < length; at++) {
    const byte = text[at] as number;
    if (byte < 0x20 || byte === QUOTE || byte === BACKSLASH)
      return Buffer.from(compactJson(text.toString()).slice(1, -1));
  }
  return text;
}

/** More than any library has. Parsing millions of empty lists, or one within the other, takes minutes. */
const MAX_DEPTH = 1000;
const MAX_VALUES = 10_000_000;

/** Parses a file that may be longer than any text. The pictures stay where they are in the file. */
export async function readJson(file: Buffer): Promise<Marked<unknown> & { texts: Map<string, Uint8Array> }> {
  const texts = new Map<string, Uint8Array>();
  const parts: string[] = [];
  let copied = 0;
  let rested = 0;
  const checkStructure = structureCheck(file);
  let start = file.indexOf(QUOTE) + 1;
  checkStructure(0, start || file.length);
  while (start > 0) {
    const picture = findPicture(file, start);
    if (picture) {
      const name = sha256(picture);
      texts.set(name, picture);
      parts.push(file.toString("utf8", copied, start), markOf(name));
      copied = start + picture.length;
    }
    const end = picture ? copied : findEnd(file, start);
    start = file.indexOf(QUOTE, end + 1) + 1;
    checkStructure(end + 1, start || file.length);
    if (end - rested < STRETCH_BYTES) continue;
    rested = end;
    await pause();
  }
  parts.push(file.toString("utf8", copied));
  return { value: JSON.parse(parts.join("")), textOf: name => texts.get(name) as Uint8Array, texts };
}

/** Looks at what stands between the texts of a file, before anything is parsed. */
function structureCheck(file: Buffer): (from: number, to: number) => void {
  let depth = 0;
  let values = 0;
  return (from, to) => {
    for (let at = from; at < to; at++) {
      const sign = file[at];
      if (sign === 0x5b || sign === 0x7b) depth++;
      else if (sign === 0x5d || sign === 0x7d) depth--;
      else if (sign !== 0x2c) continue;
      values++;
      if (depth > MAX_DEPTH || values > MAX_VALUES)
        throw new RangeError("No library has so many values, or so deep ones.");
    }
  };
}

/** The long data address that starts here, if it stands in the file as it is. */
function findPicture(file: Buffer, start: number): Buffer | null {
  if (file.toString("latin1", start, start + 5) !== "data:") return null;
  const end = file.indexOf(QUOTE, start);
  if (end - start < MIN_PICTURE_BYTES) return null;
  const text = file.subarray(start, end);
  return isAscii(text) && !text.includes(BACKSLASH) ? text : null;
}

/** The closing quotation mark of the text that starts here, or the end of a broken file. */
function findEnd(file: Buffer, start: number): number {
  let at = start;
  while (at < file.length && file[at] !== QUOTE) at += file[at] === BACKSLASH ? 2 : 1;
  return at;
}
