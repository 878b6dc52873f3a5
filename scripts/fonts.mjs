// Gathers the typefaces that the application serves, and their sheet.
import { createHash } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { cp, mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { availableParallelism } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import subsetFont from "subset-font";
import { readSlices, textOf } from "./join-slices.mjs";
import { MARKS, makeMarks } from "./mark-font.mjs";

/**
 * @typedef {object} Face One `@font-face`: a slice of a typeface, and the characters that it is for.
 * @property {string} family
 * @property {string} weight
 * @property {string} file
 * @property {string} range
 * @property {string} [size]
 */

const OTHER_LETTERS = ["cyrillic", "vietnamese", "latin-ext", "latin"];
/**
 * Typefaces that come in a hundred slices each, and the number of the first one with frequent characters. The browser
 * prepares every face of a sheet before it draws, so their characters are put together anew, in a few files.
 */
const LARGE = new Map([
  ["noto-sans-sc", 100],
  ["noto-serif-sc", 100],
  ["noto-serif-jp", 60],
]);
/** Slices that are taken as they are. @type {Map<string, string[]>} */
const SMALL = new Map([
  ["noto-sans-sc", OTHER_LETTERS],
  ["noto-serif-sc", OTHER_LETTERS],
  ["noto-serif-jp", OTHER_LETTERS],
  // Their other slices are Latin letters, which the Chinese faces bring.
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

/** What the typefaces are made with, those of the browser edition too. */
const SCRIPTS = [
  "fonts.mjs",
  "web-fonts.mjs",
  "mark-font.mjs",
  "join-slices.mjs",
  "common-characters.txt",
  "site-characters.txt",
];

const packages = [
  ...[...SMALL.keys(), EMOJI].map(name => `@fontsource-variable/${name}`),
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
  const made = await prepareFonts();
  const sheet = await readFile(path.join(made, "fonts.css"));
  const target = path.join(outFolder, "fonts");
  const present = await readFile(path.join(target, "fonts.css")).catch(() => null);
  if (present?.equals(sheet)) return;
  await rm(target, { recursive: true, force: true });
  // The sheet comes last: where it stands, everything that it names is there.
  await cp(made, target, { recursive: true, filter: file => !file.endsWith("fonts.css") });
  await cp(path.join(made, "fonts.css"), path.join(target, "fonts.css"));
}

/** Makes them unless they are there, and gives their folder. */
export async function prepareFonts() {
  const made = path.join(fileURLToPath(new URL("../node_modules/.cache/fonts", import.meta.url)), await fingerprint());
  if (!existsSync(path.join(made, "fonts.css"))) await makeFonts(made);
  return made;
}

async function fingerprint() {
  const hash = createHash("sha256");
  for (const script of SCRIPTS) hash.update(await readFile(fileURLToPath(new URL(script, import.meta.url))));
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
  const book = await readSheet("noto-serif-sc");
  const faces = await Promise.all([
    // The longest work begins first, in threads of its own.
    cutHand(book, unfinished),
    ...[...LARGE].map(([name, frequent]) => regroup(name, frequent, unfinished)),
    ...[...SMALL].map(([name, slices]) => copySlices(name, slices, unfinished)),
    joinMarks("UI Book Marks", book, unfinished),
    joinMarks("UI Tool Marks", await readSheet("noto-sans-sc"), unfinished),
    cutSigns(unfinished),
    inkSigns(unfinished),
  ]);
  await writeFile(path.join(unfinished, "licenses.txt"), await licenses());
  const used = faces.flat().filter(({ range }) => range);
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
    const cut = await subsetFont(await readFile(file), held, { targetFormat: "sfnt" });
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
 * @param {string} name
 * @param {number} firstFrequent
 * @param {string} folder
 * @returns {Promise<Face[]>}
 */
async function regroup(name, firstFrequent, folder) {
  const all = await readSheet(name);
  const slices = all.filter(slice => numberOf(slice) >= 0);
  const letters = new Set(all.flatMap(slice => (numberOf(slice) < 0 ? characters(slice.range) : [])));
  const typeface = await joinSlices(slices, sign => !letters.has(sign));
  const { family = "", weight = "" } = slices[0] ?? {};
  return Promise.all(
    groupCharacters(slices, firstFrequent, typeface.text).map(async ({ group, text, range }) => {
      const file = `${name}-${group}.ttf`;
      await writeFile(path.join(folder, file), await typeface.cut(text, group !== "signs"));
      return { family, weight, file, range };
    }),
  );
}

/**
 * One typeface of the wanted characters.
 * @param {Face[]} slices
 * @param {(sign: string) => boolean} isWanted
 */
export async function joinSlices(slices, isWanted) {
  const parts = slices
    .map(({ file, range }) => ({ file, text: characters(range).filter(isWanted).join("") }))
    .filter(({ text }) => text)
    .map(async ({ file, text }) => ({ font: await readFile(file), text }));
  return readSlices(await Promise.all(parts));
}

/**
 * Every page has some of the common characters, and most pages have some of the frequent ones. The rare ones lie together
 * by their codes. Of several files for a character the browser takes the last, so one of rare ones is for a whole range.
 * @param {Face[]} slices
 * @param {number} firstFrequent
 * @param {string} held What the typeface has.
 */
function groupCharacters(slices, firstFrequent, held) {
  const isHeld = new Set(held);
  /** @type {Map<string, string>} */
  const texts = new Map([..."3456789"].map(block => [block, ""]));
  for (const slice of slices.toSorted((a, b) => numberOf(a) - numberOf(b)))
    for (const sign of characters(slice.range)) {
      if (!isHeld.delete(sign)) continue; // two slices can have it
      const code = sign.codePointAt(0) ?? 0;
      const place = numberOf(slice) >= firstFrequent ? "frequent" : (code >> 12).toString(16);
      const other = numberOf(slice) < 0 ? "letters" : "signs";
      const group = COMMON.includes(sign) ? "common" : isFullWidth(code) ? place : other;
      texts.set(group, (texts.get(group) ?? "") + sign);
    }
  return Array.from(texts, ([group, text]) => ({
    group,
    text,
    range: group.length === 1 ? `U+${group}000-${group}FFF` : rangeOf(text),
  })).filter(({ text }) => text);
}

/** Chinese characters, their signs and kana. */
const isFullWidth = (/** @type {number} */ code) =>
  (code >= 0x3000 && code < 0x3100) || (code >= 0x3400 && code < 0xa000);

/** Of a slice that has no name. @param {Face} slice */
const numberOf = ({ file }) => Number(/-(\d+)-wght/.exec(file)?.[1] ?? -1);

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
 * @param {string[]} wanted
 * @param {string} folder
 */
async function copySlices(name, wanted, folder) {
  const faces = await readSheet(name);
  const kept = faces.filter(({ file }) => wanted.some(slice => path.basename(file).startsWith(`${name}-${slice}-`)));
  if (!kept.length) throw new Error(`The package ${name} has no slices that this script can read.`);
  return Promise.all(kept.map(face => copyFace(face, folder)));
}

/** @param {Face} face @param {string} folder */
async function copyFace(face, folder) {
  const file = path.basename(face.file);
  await cp(face.file, path.join(folder, file));
  return { ...face, file };
}

/**
 * The slices of a package, with the paths of their files.
 * @param {string} name
 */
export async function readSheet(name) {
  const source = folderOf(`@fontsource-variable/${name}`);
  const faces = readFaces(await readFile(path.join(source, "wght.css"), "utf8"));
  return faces.map(face => ({ ...face, file: path.join(source, "files", face.file) }));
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
 * The hand face comes as one file of 7 MB. It is cut like the book face.
 * @param {Face[]} pattern
 * @param {string} folder
 * @returns {Promise<Face[]>}
 */
async function cutHand(pattern, folder) {
  const font = await readHand();
  const groups = groupCharacters(pattern, LARGE.get("noto-serif-sc") ?? 0, textOf(font));
  const fileOf = (/** @type {string} */ group) => `lxgw-wenkai-${group}.ttf`;
  const slices = groups.map(({ group, text }) => ({ file: path.join(folder, fileOf(group)), text }));
  await cutSlices(font, slices, "sfnt");
  const cut = await subsetFont(font, MARKS, { targetFormat: "sfnt" });
  const file = "ui-hand-marks.woff2";
  await writeFile(path.join(folder, file), await makeMarks(() => cut));
  const weight = "500";
  return [
    ...groups.map(({ group, range }) => ({ family: "LXGW WenKai", weight, file: fileOf(group), range })),
    { family: "UI Hand Marks", weight, file, range: rangeOf(MARKS) },
  ];
}

export async function readHand() {
  const whole = await readFile(path.join(folderOf(HAND), "files/lxgw-wenkai-latin-500-normal.woff2"));
  return subsetFont(whole, undefined, { targetFormat: "sfnt", keepAllGlyphs: true });
}

/**
 * Cuts slices in several threads.
 * @param {Buffer} font Not packed.
 * @param {{ file: string, text: string }[]} slices
 * @param {"sfnt" | "woff2"} format
 */
export async function cutSlices(font, slices, format) {
  const shared = new Uint8Array(new SharedArrayBuffer(font.length));
  shared.set(font);
  const threads = Math.min(availableParallelism(), slices.length);
  await Promise.all(
    Array.from({ length: threads }, (_, thread) => {
      const own = slices.filter((_, at) => at % threads === thread);
      return new Promise((resolve, reject) => {
        const worker = new Worker(new URL("font-slicer.mjs", import.meta.url), {
          workerData: { font: shared, slices: own, format },
        });
        worker.once("error", reject);
        worker.once("exit", resolve);
      });
    }),
  );
}

/** @param {Iterable<string>} signs */
export function rangeOf(signs) {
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
export function characters(range) {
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
 * The Latin middle dot, quotes and ellipsis. The Chinese ones are as wide as a character and tear "a · b" and "l’eau"
 * apart, and their ellipsis floats above the line.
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
    await cut("UI Quotes", `${QUOTES}…`),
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
  const slices = await readSheet(EMOJI);
  const emoji = await Promise.all(slices.map(face => copyFace(face, folder)));
  const fixed = await joinSlices(slices, sign => FIXED_EMOJI.includes(sign));
  await writeFile(path.join(folder, "ui-emoji.ttf"), await fixed.cut(fixed.text, false));
  const others = SIGNS.map(async ({ from, slice, signs, size }, at) => {
    const source = await readFile(
      path.join(folderOf(`@fontsource/${from}`), `files/${from}-${slice}-400-normal.woff2`),
    );
    const file = `ui-signs-${at}.woff2`;
    await writeFile(path.join(folder, file), await subsetFont(source, signs, { targetFormat: "woff2" }));
    return { family, weight: "400", file, range: rangeOf(signs), size };
  });
  const rest = (/** @type {string} */ range) => rangeOf(characters(range).filter(sign => !fixed.text.includes(sign)));
  const whole = emoji.map(face => ({ ...face, family, weight: "400", range: rest(face.range) }));
  return [
    ...whole,
    { family, weight: "400", file: "ui-emoji.ttf", range: rangeOf(fixed.text) },
    ...(await Promise.all(others)),
  ];
}

async function licenses() {
  const texts = packages.map(
    async name => `${name}\n\n${await readFile(path.join(folderOf(name), "LICENSE"), "utf8")}`,
  );
  return (await Promise.all(texts)).join("\n\n");
}
