// The typefaces for pages that travel over a network: packed, and in files that hold what a page needs and little else.
import { existsSync, readFileSync } from "node:fs";
import { cp, mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { characters, cutSlices, joinSlices, prepareFonts, rangeOf, readHand, readSheet } from "./fonts.mjs";
import { textOf } from "./join-slices.mjs";

/** @typedef {import("./fonts.mjs").Face} Face */

/** Those of the site's texts and its first worlds that aren't common. Else a few of them would fetch a slice each. */
const OFTEN = readFileSync(new URL("site-characters.txt", import.meta.url), "utf8").replaceAll("\n", "");

/**
 * Gives a folder with two sheets: `common.css` for the first picture of any page, and `rare.css` for what is seldom seen,
 * in hundreds of slices that would hold up that picture. The first call takes half a minute.
 */
export async function buildWebFonts() {
  const made = await prepareFonts();
  const folder = path.join(path.dirname(made), `web-${path.basename(made)}`);
  if (existsSync(folder)) return folder;
  const unfinished = `${folder}.${process.pid}`;
  await mkdir(unfinished, { recursive: true });
  const common = readFaces(await readFile(path.join(made, "fonts.css"), "utf8")).filter(isCommon);
  const [rare] = await Promise.all([cutRare(common, unfinished), pack(common, made, unfinished)]);
  await writeFile(path.join(unfinished, "common.css"), common.map(rule).join("\n"));
  await writeFile(path.join(unfinished, "rare.css"), rare.map(rule).join("\n"));
  // Another build at the same time may have been faster.
  await rename(unfinished, folder).catch(() => rm(unfinished, { recursive: true }));
  return folder;
}

/** @param {string} sheet @returns {Face[]} */
const readFaces = sheet =>
  sheet.split("\n").map(line => {
    const read = (/** @type {RegExp} */ pattern) => pattern.exec(line)?.[1] ?? "";
    return {
      family: read(/font-family:"([^"]+)"/),
      weight: read(/font-weight:([^;]+);/),
      size: read(/size-adjust:([^;]+);/),
      file: read(/url\(([^)]+)\)/),
      range: read(/unicode-range:([^}]+)\}/),
    };
  });

/** Not the large groups of rare characters, nor a typeface that only Japanese texts are set in. */
const isCommon = (/** @type {Face} */ { family, file }) =>
  family !== "Noto Serif JP Variable" && !/-(?:\d|signs|frequent)\.ttf$/.test(file);

/** @param {Face[]} faces @param {string} from @param {string} folder */
async function pack(faces, from, folder) {
  for (const file of new Set(faces.map(face => face.file))) {
    if (!file.endsWith(".ttf")) {
      await cp(path.join(from, file), path.join(folder, file));
      continue;
    }
    const font = await readFile(path.join(from, file));
    await cutSlices(font, [{ file: path.join(folder, packed(file)), text: textOf(font) }], "woff2");
  }
}

const packed = (/** @type {string} */ file) => file.replace(/\.ttf$/, ".woff2");

/**
 * The slices of the packages, without the characters that are in a common file: the browser takes the last face that has
 * one.
 * @param {Face[]} common
 * @param {string} folder
 */
async function cutRare(common, folder) {
  const held = new Set([
    ...common.filter(({ file }) => file.endsWith(".ttf")).flatMap(({ range }) => characters(range)),
    ...OFTEN,
  ]);
  /** @type {(face: Face) => Face} */
  const without = face => ({ ...face, range: rangeOf(characters(face.range).filter(sign => !held.has(sign))) });
  const isSlice = (/** @type {Face} */ { file }) => /-\d+-wght/.test(file);
  const wholeBook = (await readSheet("noto-serif-sc")).filter(isSlice);
  const wholeTool = (await readSheet("noto-sans-sc")).filter(isSlice);
  const [book, tool] = [wholeBook.map(without), wholeTool.map(without)];
  const often = await Promise.all([joinOften(wholeBook, folder), joinOften(wholeTool, folder)]);
  const slices = [...book, ...tool, ...(await readSheet("noto-serif-jp"))].filter(({ range }) => range);
  for (const { file } of slices) await cp(file, path.join(folder, path.basename(file)));

  const font = await readHand();
  const inHand = new Set(textOf(font));
  const texts = book.map(({ range }) => characters(range).filter(sign => inHand.has(sign))).filter(text => text.length);
  const hand = texts.map((text, at) => ({
    family: "LXGW WenKai",
    weight: "500",
    file: `lxgw-wenkai-${at}.woff2`,
    range: rangeOf(text),
  }));
  texts.push([...OFTEN].filter(sign => inHand.has(sign)));
  hand.push({ family: "LXGW WenKai", weight: "500", file: "lxgw-wenkai-often.woff2", range: rangeOf(OFTEN) });
  const cuts = hand.map(({ file }, at) => ({ file: path.join(folder, file), text: texts[at]?.join("") ?? "" }));
  await cutSlices(font, cuts, "woff2");
  return [...slices.map(face => ({ ...face, file: path.basename(face.file) })), ...often, ...hand];
}

/** @param {Face[]} slices Of one typeface. @param {string} folder @returns {Promise<Face>} */
async function joinOften(slices, folder) {
  const { text, cut } = await joinSlices(slices, sign => OFTEN.includes(sign));
  const { family = "", weight = "" } = slices[0] ?? {};
  const file = `${family.toLowerCase().replaceAll(" ", "-")}-often.woff2`;
  await cutSlices(await cut(text, true), [{ file: path.join(folder, file), text }], "woff2");
  return { family, weight, file, range: rangeOf(text) };
}

/** Texts are there at once, in a typeface of the system until their own has come. @param {Face} face */
const rule = ({ family, weight, file, range, size = "100%" }) =>
  `@font-face{font-family:"${family}";font-weight:${weight};font-display:swap;size-adjust:${size};src:url(${packed(file)})format("woff2");unicode-range:${range}}`;
