// Gathers the typefaces that the application serves, and their sheet.
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { cp, mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { availableParallelism } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import subsetFont from "subset-font";
import { joinSlices } from "./join-slices.mjs";
import { MARKS, makeMarks } from "./mark-font.mjs";

/**
 * @typedef {object} Face One `@font-face`: a slice of a typeface, and the characters that it is for.
 * @property {string} family
 * @property {string} weight
 * @property {string} file
 * @property {string} range
 * @property {string} [size]
 */

/** Packages that come in slices. Where slices are named, the others are Latin letters that the Chinese faces bring. */
const SLICED = new Map([
  ["noto-sans-sc", null],
  ["noto-serif-sc", null],
  ["noto-serif-jp", null],
  ["noto-naskh-arabic", ["arabic"]],
  ["noto-nastaliq-urdu", ["arabic"]],
  ["noto-sans-devanagari", ["devanagari"]],
]);
const HAND = "@fontsource/lxgw-wenkai";
const LATIN = "@fontsource-variable/noto-sans";
const QUOTES = "‘’“”";
/** The weights that texts are set in. */
const WEIGHTS = [400, 500, 600, 700];
/** The most frequent ones of the language, and those of the application's own texts and worlds. */
const COMMON = readFileSync(new URL("common-characters.txt", import.meta.url), "utf8").replaceAll("\n", "");
const SLICES_TOGETHER = 5;
const EMOJI = "noto-emoji";
/** Those of fixed texts. A whole slice for one of them is a hundred times as large. */
const FIXED_EMOJI = "✏🔢📋📌🔘☑📄🎚🎨🖼🗂⚙🔊🔇⭐⚔👤🎂👁💪🎲✨💡▶🤖💾💬🚨💠➿📖🎴🎭⚠🪄✅🔍🔓🧪❌💰";
/** The signs of fixed texts that the emoji lack. Beside letters the branch is small. */
const SIGNS = [
  { from: "noto-sans-symbols", slice: "symbols", signs: "ⅠⅡⅢⅣⅤ⛶" },
  { from: "noto-sans-symbols-2", slice: "symbols", signs: "☰◈▸▾✕✗✦✎" },
  { from: "noto-sans-symbols-2", slice: "symbols", signs: "⑂", size: "170%" },
  { from: "noto-sans-math", slice: "latin", signs: "↻" },
];

const packages = [
  ...[...SLICED.keys(), EMOJI].map(name => `@fontsource-variable/${name}`),
  ...new Set(SIGNS.map(({ from }) => `@fontsource/${from}`)),
  HAND,
  LATIN,
];

const require = createRequire(import.meta.url);
const folderOf = (/** @type {string} */ name) => path.dirname(require.resolve(`${name}/package.json`));

/**
 * Writes `fonts/*.woff2` and `fonts/fonts.css` under a folder. The first call takes some seconds; the result is kept
 * under `node_modules/.cache` until a package or this script changes.
 * @param {string} outFolder
 */
export async function buildFonts(outFolder) {
  const made = path.join(fileURLToPath(new URL("../node_modules/.cache/fonts", import.meta.url)), await fingerprint());
  const sheet = await readFile(path.join(made, "fonts.css")).catch(() => null);
  const target = path.join(outFolder, "fonts");
  const present = await readFile(path.join(target, "fonts.css")).catch(() => null);
  if (sheet && present?.equals(sheet)) return;
  if (!sheet) await makeFonts(made);
  await rm(target, { recursive: true, force: true });
  // The sheet comes last: where it stands, everything that it names is there.
  await cp(made, target, { recursive: true, filter: file => !file.endsWith("fonts.css") });
  await cp(path.join(made, "fonts.css"), path.join(target, "fonts.css"));
}

async function fingerprint() {
  const hash = createHash("sha256");
  for (const script of ["fonts.mjs", "mark-font.mjs", "join-slices.mjs", "common-characters.txt"])
    hash.update(await readFile(fileURLToPath(new URL(script, import.meta.url))));
  for (const name of packages) hash.update(await readFile(path.join(folderOf(name), "package.json")));
  return hash.digest("hex").slice(0, 16);
}

/**
 * The folder gets its name at the end, so that a build that was stopped leaves nothing that looks finished.
 * @param {string} folder
 */
async function makeFonts(folder) {
  const unfinished = `${folder}.${process.pid}`;
  await mkdir(unfinished, { recursive: true });
  /** @type {Face[]} */
  const faces = [];
  for (const [name, wanted] of SLICED) faces.push(...(await copySlices(name, wanted, unfinished)));
  const slicesOf = (/** @type {string} */ name) => faces.filter(({ file }) => file.startsWith(`${name}-`));
  const book = slicesOf("noto-serif-sc");
  const tool = slicesOf("noto-sans-sc");
  const made = await Promise.all([
    // The longest work begins first, in threads of its own.
    sliceHand(book, unfinished),
    joinMarks("UI Book Marks", book, unfinished),
    joinMarks("UI Tool Marks", tool, unfinished),
    cutSigns(unfinished),
    inkSigns(unfinished),
    joinCommon("noto-serif-sc", book, unfinished),
    joinCommon("noto-sans-sc", tool, unfinished),
  ]);
  for (const face of [...book, ...tool]) face.range = rareOf(face.range);
  const used = [...faces, ...made.flat()].filter(({ range }) => range);
  for (const { file, range } of faces) if (!range) await rm(path.join(unfinished, file));
  await writeFile(path.join(unfinished, "licenses.txt"), await licenses());
  await writeFile(path.join(unfinished, "fonts.css"), used.map(rule).join("\n"));
  await rename(unfinished, folder).catch(async error => {
    // Another build at the same time was faster.
    await readFile(path.join(folder, "fonts.css")).catch(() => Promise.reject(error));
    await rm(unfinished, { recursive: true });
  });
}

/**
 * Where two signs meet, as in `。”`, one of them gives up the empty half of its square. The browser sees to that only
 * within one file, and the slices hold one or two signs each: so all signs get a file of their own for each weight.
 * @param {string} family
 * @param {Face[]} slices
 * @param {string} folder
 * @returns {Promise<Face[]>}
 */
async function joinMarks(family, slices, folder) {
  const cuts = new Map();
  for (const { file, range } of slices) {
    const held = characters(range)
      .filter(sign => MARKS.includes(sign))
      .join("");
    if (!held) continue;
    const cut = await subsetFont(await readFile(path.join(folder, file)), held, { targetFormat: "sfnt" });
    for (const sign of held) cuts.set(sign, cut);
  }
  return Promise.all(
    WEIGHTS.map(async weight => {
      const file = `${fileName(family)}-${weight}.woff2`;
      await writeFile(path.join(folder, file), await makeMarks(sign => cuts.get(sign), { wght: weight }));
      return { family, weight: `${weight}`, file, range: rangeOf(MARKS) };
    }),
  );
}

/**
 * A page of ordinary Chinese has characters from twenty slices of each typeface, so the common ones lie in one file.
 * @param {string} name
 * @param {Face[]} slices
 * @param {string} folder
 * @returns {Promise<Face>}
 */
async function joinCommon(name, slices, folder) {
  const parts = [];
  for (const { file, range } of slices) {
    const text = characters(range)
      .filter(sign => COMMON.includes(sign))
      .join("");
    if (text) parts.push({ font: await readFile(path.join(folder, file)), text });
  }
  const { family = "", weight = "" } = slices[0] ?? {};
  const file = `${name}-common.ttf`;
  await writeFile(path.join(folder, file), await joinSlices(parts));
  return { family, weight, file, range: rangeOf(COMMON) };
}

/** What is left of a slice. A character that two files are for would fetch both. */
const rareOf = (/** @type {string} */ range) => rangeOf(characters(range).filter(sign => !COMMON.includes(sign)));

const fileName = (/** @type {string} */ family) => family.toLowerCase().replaceAll(" ", "-");

/**
 * What is cut here isn't packed: it never travels, and both packing and unpacking take longer than reading it.
 * `block` keeps a text invisible for the moment that its slice takes to arrive, instead of showing another face.
 * @param {Face} face
 */
const rule = ({ family, weight, file, range, size = "100%" }) =>
  `@font-face{font-family:"${family}";font-weight:${weight};font-display:block;size-adjust:${size};src:url(${file})format("${file.endsWith(".ttf") ? "truetype" : "woff2"}");unicode-range:${range}}`;

/**
 * @param {string} name
 * @param {string[] | null} wanted
 * @param {string} folder
 */
async function copySlices(name, wanted, folder) {
  const source = folderOf(`@fontsource-variable/${name}`);
  const faces = readFaces(await readFile(path.join(source, "wght.css"), "utf8"));
  const kept = wanted ? faces.filter(({ file }) => wanted.some(slice => file.startsWith(`${name}-${slice}-`))) : faces;
  if (!kept.length) throw new Error(`The package ${name} has no slices that this script can read.`);
  await Promise.all(kept.map(({ file }) => cp(path.join(source, "files", file), path.join(folder, file))));
  return kept;
}

/**
 * @param {string} css
 * @returns {Face[]}
 */
function readFaces(css) {
  return css
    .split("@font-face")
    .slice(1)
    .map(text => {
      const read = (/** @type {RegExp} */ pattern) => pattern.exec(text)?.[1] ?? "";
      return {
        family: read(/font-family: '([^']+)'/),
        weight: read(/font-weight: ([^;]+);/),
        file: read(/\/files\/([\w-]+\.woff2)/),
        range: read(/unicode-range: ([^;]+);/),
      };
    });
}

/**
 * The hand face comes as one file of 7 MB. It is cut like the book face, but in larger slices: each takes as long as the
 * whole file does.
 * @param {Face[]} pattern
 * @param {string} folder
 * @returns {Promise<Face[]>}
 */
async function sliceHand(pattern, folder) {
  const whole = await readFile(path.join(folderOf(HAND), "files/lxgw-wenkai-latin-500-normal.woff2"));
  const font = await subsetFont(whole, undefined, { targetFormat: "sfnt", keepAllGlyphs: true });
  const shared = new Uint8Array(new SharedArrayBuffer(font.length));
  shared.set(font);

  const ranges = pattern.map(({ range }) => rareOf(range)).filter(range => range);
  const parts = new Map([["common", rangeOf(COMMON)]]);
  for (let at = 0; at < ranges.length; at += SLICES_TOGETHER)
    parts.set(`${at}`, ranges.slice(at, at + SLICES_TOGETHER).join());
  const faces = Array.from(parts, ([name, range]) => ({
    family: "LXGW WenKai",
    weight: "500",
    file: `lxgw-wenkai-${name}.ttf`,
    range,
  }));
  const slices = faces.map(({ file, range }) => ({ file: path.join(folder, file), text: characters(range).join("") }));
  const threads = Math.min(availableParallelism(), slices.length);
  await Promise.all(
    Array.from({ length: threads }, (_, thread) =>
      runSlicer(
        shared,
        slices.filter((_, at) => at % threads === thread),
      ),
    ),
  );
  const cut = await subsetFont(font, MARKS, { targetFormat: "sfnt" });
  const file = "ui-hand-marks.woff2";
  await writeFile(path.join(folder, file), await makeMarks(() => cut));
  return [...faces, { family: "UI Hand Marks", weight: "500", file, range: rangeOf(MARKS) }];
}

/**
 * @param {Uint8Array} font
 * @param {{ file: string, text: string }[]} slices
 */
function runSlicer(font, slices) {
  return new Promise((resolve, reject) => {
    const worker = new Worker(new URL("font-slicer.mjs", import.meta.url), { workerData: { font, slices } });
    worker.once("error", reject);
    worker.once("exit", resolve);
  });
}

/** @param {Iterable<string>} signs */
function rangeOf(signs) {
  const codes = Array.from(signs, sign => sign.codePointAt(0) ?? 0).sort((a, b) => a - b);
  /** @type {{ first: number, last: number }[]} */
  const parts = [];
  for (const code of codes) {
    const part = parts.at(-1);
    if (part?.last === code - 1) part.last = code;
    else parts.push({ first: code, last: code });
  }
  const hex = (/** @type {number} */ code) => code.toString(16).toUpperCase();
  return parts.map(({ first, last }) => `U+${hex(first)}${first === last ? "" : `-${hex(last)}`}`).join(",");
}

/**
 * The characters of a range such as "U+0-FF,U+2026".
 * @param {string} range
 */
function characters(range) {
  const signs = [];
  for (const part of range.split(",")) {
    const [first = 0, last = first] = part
      .replace("U+", "")
      .split("-")
      .map(code => Number.parseInt(code, 16));
    for (let code = first; code <= last; code++) signs.push(String.fromCodePoint(code));
  }
  return signs;
}

/**
 * The Latin middle dot and quotes. The Chinese ones are as wide as a character and tear "a · b" and "l’eau" apart.
 * @param {string} folder
 * @returns {Promise<Face[]>}
 */
async function cutSigns(folder) {
  const source = await readFile(path.join(folderOf(LATIN), "files/noto-sans-latin-wght-normal.woff2"));
  const cut = async (/** @type {string} */ family, /** @type {string} */ signs) => {
    const file = `${fileName(family)}.woff2`;
    await writeFile(path.join(folder, file), await subsetFont(source, signs, { targetFormat: "woff2" }));
    return { family, weight: "100 900", file, range: rangeOf(signs) };
  };
  return [
    await cut("UI Dot", "·"),
    await cut("UI Quotes", QUOTES),
    // The Japanese serif has narrow ones.
    {
      family: "UI Book Quotes",
      weight: "200 900",
      file: "noto-serif-jp-latin-wght-normal.woff2",
      range: rangeOf(QUOTES),
    },
  ];
}

/**
 * Signs such as 🔊 and ✏, printed like letters. All have one weight: of several, a bold label would lose those without.
 * @param {string} folder
 * @returns {Promise<Face[]>}
 */
async function inkSigns(folder) {
  const family = "UI Signs";
  const emoji = await copySlices(EMOJI, null, folder);
  const fixed = emoji.map(async ({ file, range }) => {
    const signs = characters(range).filter(sign => FIXED_EMOJI.includes(sign));
    const name = file.replace(/^.*?(\d+).*$/, "ui-emoji-$1.woff2");
    const cut = await subsetFont(await readFile(path.join(folder, file)), signs.join(""), { targetFormat: "woff2" });
    if (signs.length) await writeFile(path.join(folder, name), cut);
    return { family, weight: "400", file: name, range: rangeOf(signs) };
  });
  const others = SIGNS.map(async ({ from, slice, signs, size }, at) => {
    const source = await readFile(
      path.join(folderOf(`@fontsource/${from}`), `files/${from}-${slice}-400-normal.woff2`),
    );
    const file = `ui-signs-${at}.woff2`;
    await writeFile(path.join(folder, file), await subsetFont(source, signs, { targetFormat: "woff2" }));
    return { family, weight: "400", file, range: rangeOf(signs), size };
  });
  const whole = emoji.map(face => ({ ...face, family, weight: "400" }));
  // Of several files for a sign, the browser takes the last.
  return [...whole, ...(await Promise.all([...fixed, ...others]))];
}

async function licenses() {
  const texts = packages.map(
    async name => `${name}\n\n${await readFile(path.join(folderOf(name), "LICENSE"), "utf8")}`,
  );
  return (await Promise.all(texts)).join("\n\n");
}
