import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { cloneTree } from "../contract/clone-tree";
import type { Book, Library, Save, Settings } from "../contract/library";
import { type LibraryStore, openLibrary } from "../desktop/storage";
import { createLibraryLink } from "../src/shell/library-link";
import { seedBooks } from "../src/story/seed";
import { startSave } from "../src/story/world-engine";
import { drive, newProfile } from "../tests/harness";
import { type Figure, median, timeMs } from "./figure";

const SAVES = 15;
const PICTURES = 8;
const PICTURE_BYTES = 5_000_000;

/** Fifteen saves of a book with 40 MB of pictures: loading it, and saving after one more turn. */
export async function benchLargeLibrary(): Promise<Figure[]> {
  const profile = newProfile();
  const store = openLibrary(profile);
  store.save(largeLibrary());
  const { page, host } = await timeSaves(store);
  store.close();

  const driven = await drive({ profile });
  const load = await driven.page.evaluate(async () => {
    const started = performance.now();
    await desktop.load();
    return performance.now() - started;
  });
  const bare = bareWrite(profile);
  await driven.remove();
  return [
    { name: "load a library with 40 MB of pictures", unit: "ms", ours: load, bare },
    { name: "save it after one more turn: page", unit: "ms", ours: page, bare },
    { name: "save it after one more turn: host", unit: "ms", ours: host, bare },
  ];
}

/** How long a save holds up the page, and how long the host. */
async function timeSaves(store: LibraryStore): Promise<{ page: number; host: number }> {
  const page: number[] = [];
  const host: number[] = [];
  let started = 0;
  const link = createLibraryLink({
    async load() {
      const { library = null, ...stored } = (await store.load()) ?? {};
      return { db: library, ...stored, path: "", version: "" };
    },
    async save(...args) {
      const message = JSON.stringify(args);
      page.push(performance.now() - started);
      const [changes, common] = JSON.parse(message);
      const received = performance.now();
      const saved = store.saveChanges(changes, common);
      host.push(performance.now() - received);
      return saved;
    },
  });
  const { db } = await link.load();
  for (let round = 0; round < 9 && db; round++) {
    addTurn(db.saves[0], round);
    started = performance.now();
    await link.save(db);
  }
  return { page: median(page), host: median(host) };
}

function largeLibrary(): Library {
  const book: Book = cloneTree(seedBooks[0] as Book);
  book.assets = Array.from({ length: PICTURES }, (_, at) => ({
    id: `asset-${at}`,
    name: `${at}.png`,
    type: "image/png",
    data: `data:image/png;base64,${Buffer.alloc(PICTURE_BYTES * 0.75, at + 1).toString("base64")}`,
  }));
  const saves = Array.from({ length: SAVES }, (_, at) => startSave(book, `第 ${at + 1} 周目`, "旅人"));
  for (const save of saves) for (let turn = 0; turn < 100; turn++) addTurn(save, turn);
  return {
    books: [book],
    saves,
    bonds: [],
    drafts: [],
    office: {},
    settings: { connections: [] } as unknown as Settings,
  };
}

function addTurn(save: Save | undefined, round: number): void {
  const last = save?.turns.at(-1);
  if (last)
    save?.turns.push({ ...last, id: `${last.id}+${round}`, action: "往前走。", text: "雾散开了一点。".repeat(60) });
}

/** The same number of bytes, written and flushed plainly. */
function bareWrite(folder: string): number {
  const bytes = Buffer.alloc(PICTURES * PICTURE_BYTES);
  return timeMs(() => writeFileSync(join(folder, "bare"), bytes, { flush: true }));
}
