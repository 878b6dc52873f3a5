import { cloneTree } from "../contract/clone-tree";
import { mediumType, nameOfStoredMedium } from "../contract/guest";
import type { Asset, Book, Draft, Flags } from "../contract/library";
import { type Fields, isKey, isRecord, parseJson, textOf } from "../contract/loose-values";
import { mediaPath, mediaTypes, typeOfFile } from "../contract/media-path";
import { addressOf, type MediaLoader, readMedium } from "./embedded-media";
import { sha256 } from "./media-bytes";
import { mimeTypes, publicWorld, safeImage, uid, validAssetURL } from "./package-world";

const builtInCovers = new Set(["./assets/mist-harbor.webp", "./assets/observatory.webp", "./assets/dunes.webp"]);

/** A draft with one empty scene; it passes validation once that scene has a text. */
export function newDraft(title = "未命名世界"): Draft {
  const id = uid("world");
  const book: Book = {
    id,
    title,
    version: "1.0.0",
    author: "",
    summary: "",
    tags: [],
    cover: "",
    opening: "opening",
    characters: [],
    assets: [],
    nodes: [{ id: "opening", title: "开场", text: "", choices: [], encounters: [], media: [], ending: true }],
  };
  return { id, updatedAt: new Date().toISOString(), mode: "simple", book };
}

/** A draft that goes on from a published book. */
export function continueDraft(book: Book): Draft {
  return { id: book.id, updatedAt: new Date().toISOString(), mode: "advanced", book: publicWorld(book) };
}

/** A copy for the undo history. It shares the texts, media included, and nothing that an edit could change. */
export function editorSnapshot(book: Book): Book {
  const { characters = [], assets = [] } = book;
  return cloneTree({ ...book, characters, assets });
}

/** The version with its last number raised: "1.0.9" becomes "1.0.10", "beta" becomes "beta.1". */
export function nextVersion(version: string | number): string {
  const text = String(version);
  const number = /\d+$/.exec(text)?.[0];
  // Versions made of dates and times are longer than a number can count.
  return number ? text.slice(0, -number.length) + (BigInt(number) + 1n) : `${text}.1`;
}

/** Reads the flags that an author typed as JSON. */
export function parseFlagText(raw: string): Flags {
  if (!raw.trim()) return {};
  const flags = parseJson(raw, '变量应使用 JSON 对象，例如 {"已获钥匙":true}。');
  if (!isRecord(flags)) throw new Error("请输入键值对象。");
  if (!areFlags(flags)) throw new Error("变量名或值无效。值可以是文字、数字、布尔值或 null。");
  return flags;
}

const areFlags = (flags: Fields): flags is Flags =>
  Object.entries(flags).every(
    ([name, value]) =>
      isKey(name) &&
      (value === null || typeof value === "string" || typeof value === "boolean" || Number.isFinite(value)),
  );

const MAX_ASSET_BYTES = 8 * 1024 * 1024;

/** Reads a file that the author chose. */
export async function readAsset(file: Pick<File, "name" | "type" | "size" | "arrayBuffer">): Promise<Asset> {
  const type = typeOfFile(file);
  if (!mimeTypes.includes(type)) throw new Error("请选择 PNG、JPEG、WebP、GIF、MP3、OGG、WAV、M4A、MP4 或 WebM。");
  if (file.size === 0 || file.size > MAX_ASSET_BYTES) throw new Error("单个素材应大于 0 且不超过 8 MiB。");
  const content = await file.arrayBuffer().catch(cause => {
    throw new Error("读取素材失败，请重新选择文件。", { cause });
  });
  const data = addressOf(type, new Uint8Array(content));
  if (!validAssetURL(data, type)) throw new Error("素材数据无法读取。");
  return { id: uid("asset"), name: file.name || "素材", type, data };
}

const extensionOf = (path: string): string | undefined => mediaPath.exec(path)?.[2];

/** Whether the path names a picture that comes with the application. */
export const isBundledImage = (path: string): boolean => builtInCovers.has(path) || extensionOf(path) === "webp";

export const isBundledVideo = (path: string): boolean => extensionOf(path) === "mp4";

export const isImageReference = (address: unknown): address is string =>
  typeof address === "string" && address !== "" && (isBundledImage(address) || safeImage(address));

type ArtKey = "sceneArt" | "sceneArtMobile" | "motionCover";
const artNames: Record<ArtKey, string> = { sceneArt: "场景背景", sceneArtMobile: "移动背景", motionCover: "动态封面" };

/**
 * Lets a book show a medium, which becomes one of its assets. An address that it can't carry with it is left out. What was
 * shown before goes with it, or it would still travel in each file.
 */
export function updateMedia(book: Book, key: ArtKey, url: unknown): void {
  const before = book[key];
  showMedium(book, key, url);
  const { nodes, sceneArt, sceneArtMobile, motionCover } = book;
  const shown = [sceneArt, sceneArtMobile, motionCover, ...nodes.flatMap(({ media = [] }) => media)];
  // Those with other ids their author has put into the list of media.
  if (before?.startsWith("art-") && !shown.includes(before))
    book.assets = book.assets?.filter(({ id }) => id !== before);
}

function showMedium(book: Book, key: ArtKey, url: unknown): void {
  const data = nativePath(textOf(url));
  const type = mediumType(data) ?? (isBundledVideo(data) ? "video/mp4" : "image/webp");
  const isVideo = isBundledVideo(data) || (/^video\/(?:mp4|webm)$/.test(type) && validAssetURL(data, type));
  if (key === "motionCover" ? !isVideo : !isImageReference(data)) {
    delete book[key];
    return;
  }
  book.assets ??= [];
  let asset = book.assets.find(one => one.data === data);
  if (!asset) {
    asset = { id: uid("art"), name: `${artNames[key]}.${type.split("/")[1]}`, type, data };
    book.assets.push(asset);
  }
  book[key] = asset.id;
}

/** The public world with every medium that comes with the application or the site embedded, ready to leave it. */
export async function portableWorld(source: Book, load: MediaLoader = path => fetch(path)): Promise<Book> {
  const world = publicWorld(source);
  const embedded = new Map<string, string>();

  async function embed(owner: object | undefined, field: string): Promise<void> {
    const fields = (owner ?? {}) as Fields;
    const reference = fields[field];
    if (typeof reference !== "string" || !reference) return;
    const path = nativePath(reference);
    if (isBundledImage(path) || isBundledVideo(path) || path.startsWith("./assets/")) {
      const address = embedded.get(path) ?? (await readBundled(path, load));
      embedded.set(path, address);
      fields[field] = address;
    } else fields[field] = path;
  }

  await embed(world, "cover");
  for (const character of world.characters) await embed(character, "avatar");
  for (const asset of world.assets ?? []) await embed(asset, "data");
  for (const field of ["bg_image", "bg_mobile", "char_avatar"]) await embed(world.siteConfig, field);
  const pictures = world.siteConfig?.cg_images;
  if (Array.isArray(pictures)) for (const picture of pictures) await embed(picture, "image");
  return world;
}

/** The form in which the library names a medium that comes with the application. */
export function nativePath(reference: string): string {
  if (nameOfStoredMedium(reference)) return reference;
  if (reference.startsWith("/assets/site-media/")) return reference.slice(1);
  return reference.startsWith("/assets/") ? `.${reference}` : reference;
}

async function readBundled(path: string, load: MediaLoader): Promise<string> {
  const bytes = await readMedium(path, load).catch(() => null);
  if (!bytes) throw new Error("缺少内置作品素材。");
  const [, hash, extension = "webp"] = mediaPath.exec(path) ?? [];
  if (hash && (await sha256(bytes)) !== hash) throw new Error("内置作品素材校验失败。");
  return addressOf(mediaTypes[extension] ?? "", bytes);
}
