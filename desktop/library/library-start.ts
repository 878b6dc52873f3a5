import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { changeOf } from "../../contract/library-changes";
import { type Recovery, utcDate } from "./backups";
import { type Catalog, type MediaPlaces, mergeCatalog, retainMedia } from "./site-catalog";
import type { LibraryStore } from "./storage";
import { DamagedLibrary } from "./storage-database";

export interface LibraryStartParts {
  library: LibraryStore;
  catalog: Catalog;
  /** The running version. */
  version: string;
  places: MediaPlaces;
  recovery: Recovery;
  /** Tells the user without holding up the start. */
  tell(message: string, detail: string): void;
}

/** Brings the stored library up to the running edition, before a page sees it. */
export async function updateLibrary(parts: LibraryStartParts): Promise<void> {
  const { library, catalog, version, places, recovery, tell } = parts;
  const settings = library.settings();
  const isNewCatalog = settings?.siteCatalogRevision !== catalog.revision;
  if (settings && (isNewCatalog || settings.appVersion !== version)) {
    try {
      await library.freeze(stored => recovery("升级前", stored, 3));
    } catch (error) {
      const later = isNewCatalog ? "内置作品的更新会等到恢复点保存成功后再加入书架。" : "";
      // Without a way back nothing is merged: the catalogue waits for a start whose snapshot succeeds.
      return tell("升级前的恢复点未能保存", `${(error as Error).message}\n资料库没有改动，可以照常使用。${later}`);
    }
  }
  if (!isNewCatalog) return;
  await retainMedia(catalog, places);
  const stored = library.load();
  if (!stored) return;
  const old = stored.library;
  const merged = { ...old, books: [...old.books], settings: { ...old.settings } };
  if (mergeCatalog(merged, catalog, library.text))
    library.saveChange(changeOf(old, merged), { revision: stored.revision, texts: {} });
}

/**
 * On the day's first start, keeps the library as this start has found it. The snapshot is written when `isWhole` gives
 * true: once the window is open, and nothing is missing that an older one may still have.
 */
export async function saveDailySnapshot(parts: LibraryStartParts, isWhole: () => Promise<boolean>): Promise<void> {
  const { library, places, recovery, tell } = parts;
  if (library.settings()?.autoBackup !== true) return;
  const isDue = async () => {
    const names = await readdir(join(places.dataFolder, "recovery")).catch(() => []);
    return !names.some(name => name.startsWith(`每日-${utcDate()}`));
  };
  try {
    await library.freeze(async stored => {
      if ((await isDue()) && (await isWhole())) await recovery("每日", stored);
    });
  } catch (error) {
    const detail = "资料库可以照常使用。每日恢复点可以在设置的「备份与资料」中关闭。";
    tell("今天的恢复点未能保存", `${(error as Error).message}\n${detail}`);
  }
}

/** The machine may sleep over midnight, and its clock may be set: only looking tells the day. */
const LOOK_MS = 60_000;

/** Does the same on each later day on which the application is still open, once it is quiet. Gives what ends it. */
export function watchDays(parts: LibraryStartParts, isQuiet: () => boolean, lookThrough: () => Promise<boolean>) {
  let day = utcDate();
  const isWhole = async () => {
    // Without a restart there would be no snapshot any more.
    if (!(await lookThrough())) throw new DamagedLibrary();
    return true;
  };
  const timer = setInterval(() => {
    if (utcDate() === day || !isQuiet()) return;
    day = utcDate();
    void saveDailySnapshot(parts, isWhole);
  }, LOOK_MS);
  return () => clearInterval(timer);
}
