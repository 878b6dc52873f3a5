import { mkdirSync } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import type { DataSpace, LoadedLibrary } from "../contract/bridge";
import type { Book } from "../contract/library";
import { type CommonGround, OUT_OF_STEP } from "../contract/library-changes";
import { fieldsOf } from "../contract/loose-values";
import { keyId } from "../contract/model-address";
import type { ChannelRegistry } from "./channels";
import { readTextFile, selectOpen, selectSave, writeWholeFile } from "./files";
import type { LibraryStore } from "./library/storage";
import type { MainWindow } from "./main-window";
import type { Desktop, Platform } from "./platform/types";

interface WindowRequestParts {
  ipc: ChannelRegistry;
  library: LibraryStore;
  platform: Platform;
  desktop: Desktop;
  setZoom: MainWindow["setZoom"];
  /** Shows the main window for the first time, and settles when the library can be read. */
  appear(): Promise<void>;
  dataFolder: string;
  version: string;
  catalog: { books: Book[]; revision: string };
}

/** The main window's own requests: its library, its zoom and sound, folders and text files. */
export function registerWindowRequests(parts: WindowRequestParts): void {
  const { ipc, library, platform, desktop, dataFolder } = parts;
  const recoveryFolder = join(dataFolder, "recovery");

  ipc.handle("data:load", async () => {
    await parts.appear();
    return loadLibrary(parts);
  });
  ipc.handle("data:save", (_request, record, common) =>
    common === undefined ? library.save(record) : library.saveChange(record, readCommonGround(common)),
  );
  ipc.handle("data:space", async (): Promise<DataSpace> => {
    const [inLibrary, recovery, cache] = await Promise.all([
      sizeOfFiles(dataFolder),
      sizeOfFiles(recoveryFolder),
      platform.cacheSize(),
    ]);
    return { library: inLibrary, recovery, cache };
  });
  ipc.handle("app:zoom", (_request, factor) => parts.setZoom(readZoom(factor)));
  ipc.handle("app:mute", (_request, muted) => platform.setMuted(!!muted));
  ipc.handle("app:clearCache", () => platform.clearCache());
  ipc.handle("app:openFolder", (_request, which) => {
    const folder = which === "recovery" ? recoveryFolder : dataFolder;
    mkdirSync(folder, { recursive: true });
    return desktop.openFolder(folder);
  });
  ipc.handle("file:open", async (_request, question) => {
    const path = await selectOpen(desktop, fieldsOf(question).extensions);
    return path && readTextFile(path);
  });
  ipc.handle("file:save", async (_request, file) => {
    const { name, text, extensions } = fieldsOf(file);
    const path = await selectSave(desktop, name, extensions);
    if (path) await writeWholeFile(path, String(text ?? ""));
    return path;
  });
}

async function loadLibrary({ library, dataFolder, version, catalog }: WindowRequestParts): Promise<LoadedLibrary> {
  const stored = library.load();
  const { books, revision } = catalog;
  if (!stored) return { db: null, path: dataFolder, version, initialCatalog: { books, revision } };
  const { library: found, ...known } = stored;
  const { settings } = found;
  const connections = settings.connections.map(one => ({ ...one, hasKey: hasKey(library, one.id, one.baseUrl) }));
  const db = { ...found, settings: { ...settings, connections } };
  return { ...known, db, path: dataFolder, version };
}

function hasKey(library: LibraryStore, id: string, baseUrl: string): boolean {
  try {
    return library.secret(keyId(id, baseUrl)) !== null;
  } catch {
    return false;
  }
}

function readCommonGround(value: unknown): CommonGround {
  const { revision, texts } = fieldsOf(value);
  const isCommon = typeof revision === "string" && Object.values(fieldsOf(texts)).every(one => typeof one === "string");
  if (!isCommon) throw new Error(OUT_OF_STEP);
  return { revision, texts: fieldsOf(texts) as Record<string, string> };
}

const readZoom = (factor: unknown): number => Math.min(Math.max(Number(factor) || 1, 0.85), 1.4);

/** Files directly in the folder; a folder that can't be read counts nothing. */
async function sizeOfFiles(folder: string): Promise<number> {
  const names = await readdir(folder).catch(() => []);
  const infos = await Promise.all(names.map(name => lstat(join(folder, name)).catch(() => null)));
  return infos.reduce((total, info) => total + (info?.isFile() ? info.size : 0), 0);
}
