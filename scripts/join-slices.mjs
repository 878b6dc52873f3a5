// Makes one typeface of characters that lie scattered over many slices.
import subsetFont from "subset-font";
import { characterMap, joinTables, long, readTables, table, words } from "./mark-font.mjs";

/**
 * @typedef {object} Glyph
 * @property {number} code
 * @property {Buffer} outline
 * @property {Buffer} variation
 * @property {Buffer} across Advance and side bearing.
 * @property {Buffer} down
 */

/**
 * @typedef {object} Typeface
 * @property {string} text What it has of the wanted characters.
 * @property {(text: string, hasEvenWidths: boolean) => Promise<Buffer>} cut Makes one file of some of them. Widths that
 *   are the same in every weight need no look into each letter.
 */

/**
 * @param {{ font: Buffer, text: string }[]} slices Of one typeface, each with the characters to take from it.
 * @returns {Promise<Typeface>}
 */
export async function readSlices(slices) {
  /** @type {Map<string, Buffer>[]} */
  const cuts = [];
  for (const { font, text } of slices) {
    /** @type {import("subset-font").SubsetOptions} */
    const options = { targetFormat: "sfnt", noLayoutClosure: true, keepFeatures: [] };
    cuts.push(readTables(await subsetFont(font, text, options)));
  }
  const [model = new Map()] = cuts;
  const glyphs = new Map(cuts.flatMap(readGlyphs).map(glyph => [String.fromCodePoint(glyph.code), glyph]));
  return {
    text: [...glyphs.keys()].join(""),
    cut(text, hasEvenWidths) {
      const chosen = Array.from(text, sign => glyphs.get(sign) ?? emptyGlyph).sort((a, b) => a.code - b.code);
      const tables = writeTables(model, [emptyGlyph, ...chosen], cuts);
      if (!hasEvenWidths) tables.delete("HVAR");
      const joined = joinTables(tables);
      return subsetFont(joined, undefined, { targetFormat: "sfnt", keepAllGlyphs: true });
    },
  };
}

/** The characters of a typeface. */
export const textOf = (/** @type {Buffer} */ font) =>
  characters(table(readTables(font), "cmap"))
    .map(([code]) => String.fromCodePoint(code))
    .join("");

/** What every typeface begins with. @type {Glyph} */
const emptyGlyph = {
  code: 0,
  outline: Buffer.alloc(0),
  variation: Buffer.alloc(0),
  across: words(1000, 0),
  down: words(1000, 0),
};

/**
 * @param {Map<string, Buffer>} tables
 * @returns {Glyph[]}
 */
function readGlyphs(tables) {
  const isLong = table(tables, "head").readInt16BE(50) === 1;
  const outlineAt = places(table(tables, "loca"), 0, isLong);
  const variations = table(tables, "gvar");
  const variationAt = places(variations, 20, (variations.readUInt16BE(14) & 1) === 1);
  const start = variations.readUInt32BE(16);
  return characters(table(tables, "cmap")).map(([code, glyph]) => ({
    code,
    outline: table(tables, "glyf").subarray(outlineAt(glyph), outlineAt(glyph + 1)),
    variation: variations.subarray(start + variationAt(glyph), start + variationAt(glyph + 1)),
    across: metricsOf(tables, "hhea", "hmtx", glyph),
    down: metricsOf(tables, "vhea", "vmtx", glyph),
  }));
}

const places =
  (/** @type {Buffer} */ list, /** @type {number} */ from, /** @type {boolean} */ isLong) =>
  (/** @type {number} */ at) =>
    isLong ? list.readUInt32BE(from + at * 4) : list.readUInt16BE(from + at * 2) * 2;

/**
 * @param {Map<string, Buffer>} tables
 * @param {string} header
 * @param {string} metrics
 * @param {number} glyph
 */
function metricsOf(tables, header, metrics, glyph) {
  const list = table(tables, metrics);
  const last = table(tables, header).readUInt16BE(34) - 1;
  // Behind the last whole entry stand bearings alone.
  const bearing = glyph <= last ? glyph * 4 + 2 : (last + 1) * 4 + (glyph - last - 1) * 2;
  return words(list.readUInt16BE(Math.min(glyph, last) * 4), list.readUInt16BE(bearing));
}

/**
 * Codes with their glyphs. Only a map of long codes has all of them where there is one.
 * @param {Buffer} maps
 * @returns {[code: number, glyph: number][]}
 */
function characters(maps) {
  const all = Array.from({ length: maps.readUInt16BE(2) }, (_, at) => maps.subarray(maps.readUInt32BE(8 + at * 8)));
  const formatted = (/** @type {number} */ format) => all.find(map => map.readUInt16BE(0) === format);
  const long = formatted(12);
  const short = formatted(4);
  if (long) return longCodes(long);
  return short ? shortCodes(short) : [];
}

/**
 * @param {Buffer} map
 * @returns {[code: number, glyph: number][]}
 */
function longCodes(map) {
  /** @type {[code: number, glyph: number][]} */
  const found = [];
  for (let at = 16, left = map.readUInt32BE(12); left > 0; at += 12, left--) {
    const first = map.readUInt32BE(at);
    for (let code = first; code <= map.readUInt32BE(at + 4); code++)
      found.push([code, map.readUInt32BE(at + 8) + code - first]);
  }
  return found;
}

/**
 * @param {Buffer} map
 * @returns {[code: number, glyph: number][]}
 */
function shortCodes(map) {
  const size = map.readUInt16BE(6);
  /** @type {[code: number, glyph: number][]} */
  const found = [];
  for (let at = 0; at < size; at += 2) {
    const end = map.readUInt16BE(14 + at);
    const first = map.readUInt16BE(16 + size + at);
    const delta = map.readUInt16BE(16 + size * 2 + at);
    const place = 16 + size * 3 + at;
    const offset = map.readUInt16BE(place);
    for (let code = first; code <= end && code !== 0xffff; code++) {
      const glyph = offset ? map.readUInt16BE(place + offset + (code - first) * 2) : code;
      if (glyph) found.push([code, (glyph + delta) & 0xffff]);
    }
  }
  return found;
}

/**
 * @param {Map<string, Buffer>} model Its general tables are taken over.
 * @param {Glyph[]} glyphs
 * @param {Map<string, Buffer>[]} cuts
 */
function writeTables(model, glyphs, cuts) {
  const count = glyphs.length;
  const copy = (/** @type {string} */ name) => Buffer.from(table(model, name));
  /** Takes a number of each cut, such as the widest one. */
  const join = (
    /** @type {Buffer} */ target,
    /** @type {string} */ name,
    /** @type {number} */ at,
    /** @type {(...values: number[]) => number} */ choose,
  ) => target.writeInt16BE(choose(...cuts.map(cut => table(cut, name).readInt16BE(at))), at);

  const head = copy("head");
  head.writeInt16BE(1, 50);
  // The box around all outlines.
  for (const at of [36, 38]) join(head, "head", at, Math.min);
  for (const at of [40, 42]) join(head, "head", at, Math.max);
  const maxp = copy("maxp");
  for (let at = 6; at < maxp.length; at += 2) join(maxp, "maxp", at, Math.max);
  const hhea = copy("hhea");
  const vhea = copy("vhea");
  maxp.writeUInt16BE(count, 4);
  for (const header of [hhea, vhea]) header.writeUInt16BE(count, 34);
  const post = copy("post").subarray(0, 32);
  post.writeUInt32BE(0x00030000, 0);

  const outlines = padded(glyphs.map(({ outline }) => outline));
  /** @type {(name: string) => [string, Buffer][]} */
  const same = name => (model.has(name) ? [[name, table(model, name)]] : []);
  return new Map([
    ...same("BASE"),
    ["HVAR", evenWidths(count)],
    ...same("OS/2"),
    ...same("STAT"),
    ...same("avar"),
    ["cmap", characterMap(glyphs.slice(1))],
    ...same("fvar"),
    ...same("gasp"),
    ["glyf", Buffer.concat(outlines)],
    ["gvar", variationsOf(glyphs, cuts)],
    ["head", head],
    ["hhea", hhea],
    ["hmtx", Buffer.concat(glyphs.map(({ across }) => across))],
    ["loca", Buffer.concat(placesOf(outlines))],
    ["maxp", maxp],
    ...same("name"),
    ["post", post],
    ...same("prep"),
    ["vhea", vhea],
    ["vmtx", Buffer.concat(glyphs.map(({ down }) => down))],
  ]);
}

const evenWidths = (/** @type {number} */ count) =>
  Buffer.concat([
    ...[words(1, 0), long(20), long(0), long(0), long(0)],
    ...[words(1), long(12), words(1), long(16), words(1, 0), words(count, 0, 0)],
  ]);

/**
 * @param {Glyph[]} glyphs
 * @param {Map<string, Buffer>[]} cuts
 */
function variationsOf(glyphs, cuts) {
  const peaks = cuts.map(cut => {
    const variations = table(cut, "gvar");
    return variations.subarray(variations.readUInt32BE(8), variations.readUInt32BE(8) + 2 * variations.readUInt16BE(6));
  });
  const [peak = Buffer.alloc(0)] = peaks;
  if (peaks.some(one => !one.equals(peak))) throw new Error("The slices vary in different ways.");
  const parts = padded(glyphs.map(({ variation }) => variation));
  const head = 20 + (glyphs.length + 1) * 4;
  return Buffer.concat([
    ...[words(1, 0, 1, peak.length / 2), long(head), words(glyphs.length, 1), long(head + peak.length)],
    ...placesOf(parts),
    ...[peak, ...parts],
  ]);
}

const padded = (/** @type {Buffer[]} */ parts) =>
  parts.map(part => Buffer.concat([part, Buffer.alloc(-part.length & 3)]));

function placesOf(/** @type {Buffer[]} */ parts) {
  let place = 0;
  return [long(0), ...parts.map(part => long((place += part.length)))];
}
