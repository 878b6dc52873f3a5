import { compactJson } from "../contract/compact-json";
import { isLongText } from "../contract/long-texts";
import { isRecord } from "../contract/loose-values";
import { createPause, sha256 } from "./media-bytes";
import { startOf } from "./plain-text";

/**
 * The JSON text of a record in pieces. Embedded media are pieces of their own and are never copied: a page takes
 * seconds to write sixty megabytes of them anew.
 */
export function writePieces(value: unknown, write: (value: unknown) => string): string[] {
  const mark = crypto.randomUUID();
  const media: string[] = [];
  const folded = mapTexts(value, text => {
    if (!isLongText(text) || /[^ !#-[\]-~]/.test(text)) return text;
    media.push(text);
    return mark;
  });
  return write(folded)
    .split(mark)
    .flatMap((piece, index) => [media[index - 1] ?? "", piece]);
}

export function isSameJson(a: unknown, b: unknown): boolean {
  const names = new Map<string, string>();
  const mark = crypto.randomUUID();
  const nameLongTexts = (text: string) => {
    if (!isLongText(text)) return text;
    const name = names.get(text) ?? `${mark}${names.size}`;
    names.set(text, name);
    return name;
  };
  return compactJson(mapTexts(a, nameLongTexts)) === compactJson(mapTexts(b, nameLongTexts));
}

function mapTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === "string") return change(value);
  if (Array.isArray(value)) return value.map(item => mapTexts(item, change));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, mapTexts(member, change)]));
}

/** SHA-256 of the record's compact JSON text. */
export async function checksum(record: object): Promise<string> {
  const pieces = writePieces(record, compactJson);
  const bytes = new Uint8Array(sizeOf(pieces));
  const pause = createPause();
  let size = 0;
  for (const step of inSteps(pieces)) {
    size += encoder.encodeInto(step, bytes.subarray(size)).written;
    await pause();
  }
  return sha256(bytes);
}

const encoder = new TextEncoder();

/** Bytes of UTF-8. */
export function sizeOf(pieces: string[]): number {
  const buffer = new Uint8Array(3 * STEP);
  let size = 0;
  for (const step of inSteps(pieces)) size += encoder.encodeInto(step, buffer).written;
  return size;
}

/** Encoders take ten times as long for one large text as for many small ones. */
const STEP = 16_384;

function* inSteps(pieces: string[]): Generator<string> {
  for (const piece of pieces)
    for (let at = 0; at < piece.length; ) {
      const step = startOf(piece.slice(at, at + STEP + 1), STEP);
      yield step;
      at += step.length;
    }
}
