import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { compactJson } from "../../contract/compact-json";
import { readDataAddress } from "../../contract/data-address";
import type { Book, Library } from "../../contract/library";
import { isLongText, isReference, REFERENCE } from "../../contract/long-texts";
import { haveDistinctIds, isRecord, isRecords } from "../../contract/loose-values";
import { mediaPath, mediaTypes } from "../../contract/media-path";
import { atomicWrite } from "../atomic-write";
import { sha256 } from "../sha256";
import { type Marked, markOf } from "./large-json";

/** World books that an edition ships. */
export interface Catalog {
  books: Book[];
  /** Paths of the shipped pictures, sounds and videos. */
  media: string[];
  /** Names one state of the catalogue. */
  revision: string;
}

/** Where shipped media lie: in the application, and as copies in the data folder. */
export interface MediaPlaces {
  appRoot: string;
  dataFolder: string;
}

export function readCatalog(appRoot: string): Catalog {
  const description = join(appRoot, "package.json");
  if (existsSync(description) && JSON.parse(readFileSync(description, "utf8")).ltxyEdition === "originals")
    return { books: [], media: [], revision: sha256("[]") };
  const catalog: unknown = JSON.parse(readFileSync(join(appRoot, "assets", "site-catalog.json"), "utf8"));
  if (!isCatalog(catalog)) throw new Error("内置网站作品目录校验失败。");
  return catalog;
}

const isCatalog = (value: unknown): value is Catalog =>
  isRecord(value) &&
  isRecords(value.books) &&
  value.books.length > 0 &&
  haveDistinctIds(value.books) &&
  Array.isArray(value.media) &&
  value.media.every(path => typeof path === "string" && mediaPath.test(path)) &&
  value.revision === sha256(compactJson(value.books));

/** Copies missing and damaged media into the data folder: works stay illustrated when a later edition ships others. */
export async function retainMedia({ media }: Catalog, { appRoot, dataFolder }: MediaPlaces): Promise<void> {
  const folder = join(dataFolder, "site-media");
  mkdirSync(folder, { recursive: true });
  for (const path of media) {
    const [, hash] = mediaPath.exec(path) ?? [];
    const copy = join(folder, basename(path));
    if (existsSync(copy) && sha256(await readFile(copy)) === hash) continue;
    const bytes = await readFile(join(appRoot, path));
    if (sha256(bytes) !== hash) throw new Error("安装包中的作品素材校验失败。");
    await atomicWrite(copy, bytes);
  }
}

/** Gives a long text of the library by its name. */
type TextOf = (name: string) => string | null;

/**
 * Adds shipped books that the library lacks, in place. A book that the user has changed stays as it is; the shipped one
 * arrives beside it as a version of its own. Gives whether anything changed.
 */
export function mergeCatalog({ books, settings }: Library, catalog: Catalog, textOf: TextOf): boolean {
  if (settings.siteCatalogRevision === catalog.revision) return false;
  const find = (id: string, version: string) => books.find(book => book.id === id && String(book.version) === version);
  for (const shipped of catalog.books) {
    const own = find(shipped.id, String(shipped.version));
    const signature = own && storySignature(shipped, textOf);
    if (!own) books.push(shipped);
    else if (signature && storySignature(own, textOf) !== signature) {
      const version = `${shipped.version}-site.${signature.slice(0, 12)}`;
      if (!find(shipped.id, version)) books.push({ ...shipped, version });
    }
  }
  settings.siteCatalogRevision = catalog.revision;
  return true;
}

const comparedTypes = /^(?:image\/|audio\/|video\/mp4$)/;

/** The same for two books that tell the same, however their members are ordered and their media are kept. */
export function storySignature(book: Book, textOf: TextOf): string {
  const byContents = mapMedia(book, given => {
    const text = isReference(given) ? (textOf(given.slice(REFERENCE.length)) ?? "") : given;
    const [, hash, extension = ""] = mediaPath.exec(text) ?? [];
    if (hash) return `site-binary:${mediaTypes[extension]}:${hash}`;
    const { type = "", base64 = "" } = readDataAddress(text) ?? {};
    return comparedTypes.test(type) ? `site-binary:${type}:${sha256(Buffer.from(base64, "base64"))}` : text;
  });
  return sha256(compactJson(sortMembers(byContents)));
}

function sortMembers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sortMembers);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.keys(value)
      .sort()
      .map(key => [key, sortMembers(value[key])]),
  );
}

/** A copy that holds the shipped media itself. Each file is read once, however often it is shown. */
export async function embedForBackup<T>({ value, textOf }: Marked<T>, places: MediaPlaces): Promise<Marked<T>> {
  const addresses = new Map<string, string>();
  const texts = new Map<string, Uint8Array>();
  mapMedia(value, text => {
    if (mediaPath.test(text)) addresses.set(text, "");
    return text;
  });
  for (const path of addresses.keys()) {
    const address = await readMedium(path, places);
    const name = isLongText(address) && sha256(address);
    if (name) texts.set(name, Buffer.from(address));
    addresses.set(path, name ? markOf(name) : address);
  }
  return {
    value: mapMedia(value, text => addresses.get(text) ?? text),
    textOf: name => texts.get(name) ?? textOf(name),
  };
}

/** The shipped medium as a data address. */
async function readMedium(path: string, { appRoot, dataFolder }: MediaPlaces): Promise<string> {
  const [, hash, extension = ""] = mediaPath.exec(path) ?? [];
  const bytes = await readFile(join(appRoot, path))
    .catch(() => readFile(join(dataFolder, "site-media", basename(path))))
    .catch(cause => {
      if (cause.code === "ENOENT") return null;
      throw new Error(`作品素材 ${basename(path)} 缺失。`, { cause });
    });
  if (!bytes) return path;
  if (sha256(bytes) !== hash) throw new Error("作品素材校验未通过。");
  return `data:${mediaTypes[extension]};base64,${bytes.toString("base64")}`;
}

const mediaMembers = new Set(["cover", "avatar", "data"]);

/** A copy with other media texts; what holds none is shared with the original. */
function mapMedia<T>(value: T, change: (text: string) => string): T {
  const map = (item: unknown, key: string): unknown => {
    if (typeof item === "string") return mediaMembers.has(key) ? change(item) : item;
    if (typeof item !== "object" || item === null) return item;
    const isList = Array.isArray(item);
    let copy: Record<string, unknown> | undefined;
    for (const [name, old] of Object.entries(item)) {
      const member = map(old, isList ? "" : name);
      if (member !== old) (copy ??= (isList ? item.slice() : { ...item }) as Record<string, unknown>)[name] = member;
    }
    return copy ?? item;
  };
  return map(value, "") as T;
}
