// Draws the pictures under assets/:  npm run art              all of them
//                                    npm run art dunes sea    some
//                                    npm run art -- --draft dunes    small and quick, into the temporary folder
// Those of the browser edition's worlds:  npm run art covers    all of them
//                                         npm run art covers sunset-ferry    one
// The pages and scenes of its comics:  npm run art comics    and by name in the same way; "film" for the film made of them
import { readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";
import sharp from "sharp";
import { findBrowser } from "../desktop/platform/find-browser.js";
import { comics, storyFilm } from "./art/comics.mjs";
import { avatars, covers } from "./art/covers.mjs";
import { draw } from "./art/draw.mjs";
import { encode, moveOver, webm } from "./art/film.mjs";

const SCENES = [
  "mist-harbor",
  "observatory",
  "dunes",
  "jacket-nocturne",
  "jacket-tide",
  "jacket-orchard",
  "jacket-city",
  "jacket-river",
  "sea",
];
const FRAMES = 60;
const FRAMES_A_SECOND = 12;
/** Drawn larger and then reduced, edges are smooth at half the cost of drawing each point four times. */
const FINER = 1.4;
const ICON_SIZES = [16, 24, 32, 48, 64, 256];

const assets = fileURLToPath(new URL("../assets/", import.meta.url));
const coversFolder = fileURLToPath(new URL("../site/web/public/assets/covers/", import.meta.url));
const comicsFolder = fileURLToPath(new URL("../site/web/public/assets/comics/", import.meta.url));
const names = process.argv.slice(2).filter(name => !name.startsWith("--"));
const wanted = names.length ? names : [...SCENES, "app"];

if (wanted[0] === "covers") await drawCovers(wanted.length > 1 ? wanted.slice(1) : Object.keys(covers));
else if (wanted[0] === "comics") {
  const pages = wanted.length > 1 ? wanted.slice(1) : [...Object.keys(comics), "film"];
  await drawComics(pages.filter(name => name !== "film"));
  if (pages.includes("film")) await makeStoryFilm();
} else {
  if (wanted.includes("app")) await drawIcon();
  await drawScenes(wanted.filter(name => name !== "app"));
}

/** @param {string[]} scenes */
async function drawScenes(scenes) {
  if (!scenes.length) return;
  const isDraft = process.argv.includes("--draft");
  const browser = await openBrowser();
  const page = await browser.newPage();
  for (const name of scenes) {
    // The picture behind the stage is wider, and so dark that stronger compression would show.
    const isSea = name === "sea";
    const height = isSea ? 1000 : 1200;
    const scale = isDraft ? 0.5 : 1;
    const picture = await page.evaluate(draw, {
      source: await readScene(name),
      width: 1600 * scale,
      height: height * scale,
      samples: isDraft ? 1 : 2,
    });
    const file = path.join(isDraft ? tmpdir() : assets, name);
    const drawn = sharp(bytesOf(picture));
    const packing = { quality: isSea ? 96 : 92, effort: 6, smartSubsample: true };
    await drawn.clone().webp(packing).toFile(`${file}.webp`);
    // Covers are mostly shown small, and a picture takes memory by its own size.
    if (!isSea) await drawn.clone().resize({ width: 800 }).webp(packing).toFile(`${file}-half.webp`);
    console.log(`${file}.webp`);
  }
  await browser.close();
}

/**
 * For who puts the browser edition onto a home screen. Some systems cut the corners themselves.
 * @param {Buffer} source
 * @param {(size: number) => Promise<Buffer>} at
 */
async function drawSiteIcons(source, at) {
  const write = (/** @type {string} */ name, /** @type {Buffer} */ picture) =>
    writeFile(fileURLToPath(new URL(`../site/web/public/icons/${name}.png`, import.meta.url)), picture);
  await write("bm-192", await at(192));
  await write("bm-512", await at(512));
  const uncut = Buffer.from(source.toString().replace('rx="96"', ""));
  await write("bm-maskable", await sharp(uncut, { density: 288 }).resize(512).png().toBuffer());
}

function openBrowser() {
  return chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ["--use-gl=angle", "--use-angle=swiftshader", "--enable-unsafe-swiftshader", "--ignore-gpu-blocklist"],
    chromiumSandbox: process.getuid?.() !== 0,
  });
}

/** @param {string} dataAddress */
function bytesOf(dataAddress) {
  return Buffer.from(dataAddress.slice(dataAddress.indexOf(",") + 1), "base64");
}

/** A film gets a still picture too, which is seen until it plays. @param {string[]} names */
async function drawCovers(names) {
  const browser = await openBrowser();
  const waiting = [...names];
  const drawNext = async () => {
    for (let name = waiting.shift(); name; name = waiting.shift()) {
      const cover = covers[name];
      if (!cover) throw new Error(`There is no cover "${name}".`);
      const page = await browser.newPage();
      const picture = { ...cover, source: await readScene(cover.scene) };
      const still = await page.evaluate(draw, { ...picture, width: 800, height: 600, samples: 2 });
      await sharp(bytesOf(still))
        .webp({ quality: 82, effort: 6, smartSubsample: true })
        .toFile(`${coversFolder}${name}.webp`);
      if (cover.isFilm) {
        const frames = [];
        for (let frame = 0; frame < FRAMES; frame++)
          frames.push(
            await page.evaluate(draw, { ...picture, width: 480, height: 360, samples: 1, time: frame / FRAMES }),
          );
        // Only a page that was loaded over a safe connection may encode.
        await page.route("https://art.example/", route => route.fulfill({ contentType: "text/html", body: "" }));
        await page.goto("https://art.example/");
        const film = await page.evaluate(encode, { frames, framesASecond: FRAMES_A_SECOND });
        await writeFile(`${coversFolder}${name}.webm`, webm(film, FRAMES_A_SECOND));
      }
      await page.close();
      console.log(name);
    }
  };
  await Promise.all([drawNext(), drawNext(), drawNext()]);
  await browser.close();
  await cutAvatars();
}

/** @param {string[]} names */
async function drawComics(names) {
  const browser = await openBrowser();
  const waiting = [...names];
  const drawNext = async () => {
    const tab = await browser.newPage();
    for (let name = waiting.shift(); name; name = waiting.shift()) {
      const comic = comics[name];
      if (!comic) throw new Error(`There is no page "${name}".`);
      const drawn = [];
      for (const { box, ...panel } of comic.panels) {
        const [left, top, width, height] = box;
        const large = { width: Math.round(width * FINER), height: Math.round(height * FINER), samples: 1 };
        const picture = await tab.evaluate(draw, { ...panel, ...large, source: await readScene(panel.scene) });
        drawn.push({ input: await sharp(bytesOf(picture)).resize(width, height).toBuffer(), left, top });
      }
      const [width, height] = comic.size;
      // The gutter has the colour of the page behind it.
      await sharp({ create: { width, height, channels: 3, background: "#15191c" } })
        .composite(drawn)
        .webp({ quality: 80, effort: 6, smartSubsample: true })
        .toFile(`${comicsFolder}${name}.webp`);
      console.log(name);
    }
  };
  await Promise.all([drawNext(), drawNext(), drawNext()]);
  await browser.close();
}

async function makeStoryFilm() {
  const { name, scenes, seconds } = storyFilm;
  const browser = await openBrowser();
  const tab = await browser.newPage();
  await tab.route("https://art.example/", route => route.fulfill({ contentType: "text/html", body: "" }));
  await tab.goto("https://art.example/");
  const pictures = await Promise.all(
    scenes.map(async scene => `data:image/webp;base64,${await readFile(`${comicsFolder}${scene}.webp`, "base64")}`),
  );
  const size = { width: 360, height: 640 };
  const frames = await tab.evaluate(moveOver, { pictures, seconds, framesASecond: FRAMES_A_SECOND, ...size });
  const film = await tab.evaluate(encode, { frames, framesASecond: FRAMES_A_SECOND });
  await writeFile(`${comicsFolder}${name}.webm`, webm(film, FRAMES_A_SECOND));
  await browser.close();
  console.log(name);
}

async function cutAvatars() {
  for (const [name, { cover, piece }] of Object.entries(avatars)) {
    const [x, y, height] = piece;
    const size = Math.round(600 * height);
    const area = {
      left: Math.round(800 * x - size / 2),
      top: Math.round(600 * y - size / 2),
      width: size,
      height: size,
    };
    const picture = sharp(`${coversFolder}${cover}.webp`).extract(area).resize(160);
    await picture.webp({ quality: 84 }).toFile(path.join(coversFolder, "../avatars", `${name}.webp`));
  }
}

/**
 * One scene with the parts that all share.
 * @param {string} name
 */
async function readScene(name) {
  const read = (/** @type {string} */ part) => readFile(new URL(`art/${part}.glsl`, import.meta.url), "utf8");
  const scene = await read(name);
  return [await read("kit"), scene.includes("water(") ? await read("water") : "", scene, await read("print")].join(
    "\n",
  );
}

/** The icon as one large picture and, for the edges of windows and task bars, as an ICO file of PNG pictures. */
async function drawIcon() {
  const source = await readFile(path.join(assets, "app.svg"));
  const at = (/** @type {number} */ size) => sharp(source, { density: 288 }).resize(size).png().toBuffer();
  await writeFile(path.join(assets, "app.png"), await at(512));
  await drawSiteIcons(source, at);

  const pictures = await Promise.all(ICON_SIZES.map(at));
  const head = Buffer.alloc(6 + 16 * pictures.length);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(pictures.length, 4);
  let offset = head.length;
  for (const [index, picture] of pictures.entries()) {
    const entry = 6 + 16 * index;
    const size = (ICON_SIZES[index] ?? 0) % 256;
    head.writeUInt8(size, entry);
    head.writeUInt8(size, entry + 1);
    head.writeUInt16LE(1, entry + 4);
    head.writeUInt16LE(32, entry + 6);
    head.writeUInt32LE(picture.length, entry + 8);
    head.writeUInt32LE(offset, entry + 12);
    offset += picture.length;
  }
  await writeFile(path.join(assets, "app.ico"), Buffer.concat([head, ...pictures]));
}
