// Makes one small typeface of punctuation marks that come from many slices.
import subsetFont from "subset-font";

/**
 * Signs that end in an empty half, and those that begin with one. Where two signs meet, one half goes.
 * The browser does that by itself for all but exclamation and question marks, and only within one typeface.
 */
const CLOSING = "、。，：；）》〉】〕」』”’";
const OPENING = "（《〈【〔「『“‘";
const CALLS = "！？";
export const MARKS = CLOSING + OPENING + CALLS;

/**
 * @typedef {object} Glyph
 * @property {number} code
 * @property {number} width
 * @property {number} side Where its ink begins.
 * @property {Buffer} outline
 */

/**
 * @param {(sign: string) => Buffer} sourceOf The typeface that has the sign.
 * @param {Record<string, number>} [axes] Where a variable typeface is pinned.
 */
export async function makeMarks(sourceOf, axes) {
  const signs = [...MARKS].sort();
  const cuts = [];
  for (const sign of signs) {
    /** @type {import("subset-font").SubsetOptions} */
    const options = { targetFormat: "sfnt", variationAxes: axes, noLayoutClosure: true, keepFeatures: [] };
    cuts.push(readTables(await subsetFont(sourceOf(sign), sign, options)));
  }
  const first = cuts[0] ?? new Map();
  const glyphs = cuts.map((tables, at) => readGlyph(tables, signs[at] ?? ""));
  const font = writeTables(first, glyphs);
  return subsetFont(font, undefined, { targetFormat: "woff2", keepAllGlyphs: true });
}

/**
 * @param {Buffer} font
 * @returns {Map<string, Buffer<ArrayBuffer>>}
 */
export function readTables(font) {
  const tables = new Map();
  for (let at = 12, left = font.readUInt16BE(4); left > 0; at += 16, left--) {
    const start = font.readUInt32BE(at + 8);
    tables.set(font.toString("latin1", at, at + 4), font.subarray(start, start + font.readUInt32BE(at + 12)));
  }
  return tables;
}

export const table = (/** @type {Map<string, Buffer>} */ tables, /** @type {string} */ name) => {
  const found = tables.get(name);
  if (!found) throw new Error(`The typeface has no table "${name}".`);
  return found;
};

/**
 * The only sign of a cut. Brackets come in pairs, the opening one first.
 * @param {Map<string, Buffer>} tables
 * @param {string} sign
 * @returns {Glyph}
 */
function readGlyph(tables, sign) {
  const count = table(tables, "maxp").readUInt16BE(4);
  const index = count === 3 && CLOSING.includes(sign) ? 2 : 1;
  const loca = table(tables, "loca");
  const isLong = table(tables, "head").readInt16BE(50) === 1;
  const placeOf = (/** @type {number} */ at) => (isLong ? loca.readUInt32BE(at * 4) : loca.readUInt16BE(at * 2) * 2);
  const outline = table(tables, "glyf").subarray(placeOf(index), placeOf(index + 1));
  if (count > 3 || outline.readInt16BE(0) < 1) throw new Error(`The sign ${sign} is made of several.`);
  const metrics = table(tables, "hmtx");
  const last = table(tables, "hhea").readUInt16BE(34) - 1;
  const width = metrics.readUInt16BE(Math.min(index, last) * 4);
  return { code: sign.codePointAt(0) ?? 0, width, side: outline.readInt16BE(2), outline };
}

export const words = (/** @type {number[]} */ ...values) => {
  const bytes = Buffer.alloc(values.length * 2);
  for (const [at, value] of values.entries()) bytes.writeUInt16BE(value & 0xffff, at * 2);
  return bytes;
};
export const long = (/** @type {number} */ value) => words(value >>> 16, value);

/**
 * @param {Map<string, Buffer>} model Its general tables are taken over.
 * @param {Glyph[]} glyphs In the order of their codes; behind the empty one that every typeface begins with.
 */
function writeTables(model, glyphs) {
  const head = Buffer.from(table(model, "head"));
  head.writeInt16BE(1, 50);
  // The bounds of all outlines. A browser may leave out what lies beyond them.
  for (const [at, most] of [Math.min, Math.min, Math.max, Math.max].entries())
    head.writeInt16BE(most(...glyphs.map(({ outline }) => outline.readInt16BE(2 + at * 2))), 36 + at * 2);
  const hhea = Buffer.from(table(model, "hhea"));
  hhea.writeUInt16BE(glyphs.length + 1, 34);
  const maxp = Buffer.from(table(model, "maxp"));
  maxp.writeUInt16BE(glyphs.length + 1, 4);
  // Room for the most complicated outline.
  maxp.writeUInt16BE(400, 6);
  maxp.writeUInt16BE(10, 8);
  const post = Buffer.from(table(model, "post").subarray(0, 32));
  post.writeUInt32BE(0x00030000, 0);

  const outlines = glyphs.map(({ outline }) => Buffer.concat([outline, Buffer.alloc(-outline.length & 3)]));
  let place = 0;
  const places = [0, 0, ...outlines.map(outline => (place += outline.length))];
  const unitsPerEm = head.readUInt16BE(18);
  return joinTables(
    new Map([
      ["GPOS", positions(glyphs, unitsPerEm)],
      ["OS/2", table(model, "OS/2")],
      ["cmap", characterMap(glyphs)],
      ["glyf", Buffer.concat(outlines)],
      ["head", head],
      ["hhea", hhea],
      ["hmtx", Buffer.concat([words(unitsPerEm, 0), ...glyphs.map(({ width, side }) => words(width, side))])],
      ["loca", Buffer.concat(places.map(long))],
      ["maxp", maxp],
      ["name", table(model, "name")],
      ["post", post],
    ]),
  );
}

/** @param {{ code: number }[]} glyphs In the order of their codes, behind the empty one. */
export function characterMap(glyphs) {
  const short = shortMap(glyphs.filter(({ code }) => code < 0xffff));
  if (!glyphs.some(({ code }) => code > 0xffff)) return Buffer.concat([words(0, 1, 3, 1), long(12), short]);
  const groups = glyphs.flatMap(({ code }, at) => [long(code), long(code), long(at + 1)]);
  const head = [words(0, 2, 3, 1), long(20), words(3, 10), long(20 + short.length)];
  return Buffer.concat([
    ...head,
    short,
    words(12, 0),
    long(16 + glyphs.length * 12),
    long(0),
    long(glyphs.length),
    ...groups,
  ]);
}

/** @param {{ code: number }[]} glyphs */
function shortMap(glyphs) {
  const codes = [...glyphs.map(({ code }) => code), 0xffff];
  const power = 2 ** Math.floor(Math.log2(codes.length));
  const body = words(
    ...[0, codes.length * 2, power * 2, Math.log2(power), (codes.length - power) * 2],
    ...codes,
    0,
    ...codes,
    ...codes.map((code, at) => (code === 0xffff ? 1 : at + 1 - code)),
    ...codes.map(() => 0),
  );
  return Buffer.concat([words(4, body.length + 4), body]);
}

/**
 * "halt" tells the browser what a sign is without its empty half; "kern" closes up exclamation and question marks.
 * @param {Glyph[]} glyphs
 * @param {number} em
 */
function positions(glyphs, em) {
  const half = -em / 2;
  const indices = (/** @type {string} */ signs) =>
    glyphs.flatMap(({ code }, at) => (signs.includes(String.fromCodePoint(code)) ? at + 1 : []));
  // Some typefaces have narrow quotes.
  const hasEmptyHalf = (/** @type {number} */ glyph) => glyphs[glyph - 1]?.width === em;
  const coverage = (/** @type {number[]} */ covered) => words(1, covered.length, ...covered);

  const trimmed = indices(CLOSING + OPENING).filter(hasEmptyHalf);
  const opening = new Set(indices(OPENING));
  const trims = trimmed.flatMap(glyph => [opening.has(glyph) ? half : 0, half]);
  // placement (1) and advance (4)
  const halves = Buffer.concat([words(2, 8 + trims.length * 2, 5, trimmed.length, ...trims), coverage(trimmed)]);

  const before = indices(CALLS + CLOSING).filter(hasEmptyHalf);
  const calls = indices(CALLS);
  const marks = indices("）》〉】〕」』”’");
  const followers = (/** @type {number} */ glyph) => {
    if (calls.includes(glyph)) return [...marks, ...opening].sort((a, b) => a - b);
    return marks.includes(glyph) ? calls : [];
  };
  const sets = before.map(glyph => {
    const next = followers(glyph);
    return words(next.length, ...next.flatMap(second => [second, half]));
  });
  let offset = 10 + sets.length * 2;
  const offsets = sets.map(set => (offset += set.length) - set.length);
  const pairs = Buffer.concat([words(1, offset, 4, 0, sets.length, ...offsets), ...sets, coverage(before)]);

  const lookup = (/** @type {number} */ type, /** @type {Buffer} */ subtable) =>
    Buffer.concat([words(type, 0, 1, 8), subtable]);
  const lookups = [lookup(1, halves), lookup(2, pairs)];
  const scripts = Buffer.concat([words(1), Buffer.from("DFLT"), words(8), words(4, 0), words(0, 0xffff, 2, 0, 1)]);
  const features = Buffer.concat([
    words(2),
    ...[Buffer.from("halt"), words(14), Buffer.from("kern"), words(20)],
    words(0, 1, 0),
    words(0, 1, 1),
  ]);
  const list = Buffer.concat([words(2, 6, 6 + (lookups[0]?.length ?? 0)), ...lookups]);
  const header = words(1, 0, 10, 10 + scripts.length, 10 + scripts.length + features.length);
  return Buffer.concat([header, scripts, features, list]);
}

/** @param {Map<string, Buffer>} tables In the order of their names. */
export function joinTables(tables) {
  const power = 2 ** Math.floor(Math.log2(tables.size));
  /** @type {Uint8Array[]} */
  const parts = [long(0x00010000), words(tables.size, power * 16, Math.log2(power), (tables.size - power) * 16)];
  let place = 12 + tables.size * 16;
  for (const [name, content] of tables) {
    // Checksums are made anew when the typeface is packed.
    parts.push(Buffer.from(name), long(0), long(place), long(content.length));
    place += (content.length + 3) & ~3;
  }
  for (const content of tables.values()) parts.push(content, Buffer.alloc(-content.length & 3));
  return Buffer.concat(parts);
}
