/*
 * Measures what single changes cost when the library already holds a long history, split into the
 * time of the page and that of the host. The page's own link, save queue and writes are joined to
 * a real store in one process, and messages pass between them as JSON text. Each kind of edit runs
 * for 15 rounds on the same open library, so later edits find what earlier ones added. A flushed
 * write of one turn is the baseline for all of them.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { cloneTree } from "../contract/clone-tree";
import type { Book, Library, Save } from "../contract/library";
import type { OfficeTask } from "../contract/office";
import { type LibraryStore, openLibrary } from "../desktop/library/storage";
import { createWrites } from "../library/writes";
import { officeStore } from "../src/office/office-store";
import { createLibraryLink } from "../src/shell/library-link";
import { createSaveQueue } from "../src/shell/save-queue";
import { smallLibrary } from "../story/fixtures";
import { seedBooks } from "../story/seed";
import { startSave } from "../story/world-engine";
import { newProfile } from "../tests/harness";
import { type Figure, median, timeMs } from "./figure";
import { benchPictures } from "./pictures";

const ROUNDS = 15;

/** A start with many pictures, and what one more turn or setting costs page and host beside a long history. */
export const benchLargeLibrary = async (): Promise<Figure[]> => [...(await benchPictures()), ...(await benchSaves())];

async function benchSaves(): Promise<Figure[]> {
  const profile = newProfile();
  const store = openLibrary(profile);
  // Has to be stored before the page is opened, because the page loads its own copy from the
  // store.
  store.save(longLibrary());
  const page = await openPage(store);
  const { db, writes } = page;
  // The save with 5,000 added turns. It is taken from the loaded library, since edits have to
  // touch the records that the queue saves.
  const save = db.saves[7] as Save;
  const task = officeStore(db).tasks[7] as OfficeTask;
  // The writes make the change and save it themselves. With page.save the edit changes the record
  // directly, and the arguments after it name what changed: a record with a member, a record
  // alone, or nothing at all.
  const edits: [name: string, edit: (round: number) => Promise<unknown>][] = [
    ["one more turn", round => writes.insert(save.turns, nextTurn(save, round))],
    ["a turn in a new list", round => writes.change(save, { turns: [...save.turns, nextTurn(save, round)] })],
    [
      "a piece of a reply",
      round => page.save(() => (save.responseDraft = draftOf(save, round)), save, "responseDraft"),
    ],
    ["a new save", () => writes.insert(db.saves, startSave(save.book, "新的一次", "旅人"))],
    ["a changed setting", round => writes.setSetting("fontScale", round)],
    ["a line in the office's log", round => page.save(() => task.log.push({ time: round, message: "" }), task)],
    ["a change that isn't named", round => page.save(() => (save.input = String(round)))],
  ];
  const bare = timeWrite(profile, JSON.stringify(save.turns[1]));
  const figures: Figure[] = [];
  for (const [name, edit] of edits) {
    const times = await page.time(edit);
    figures.push({ name: `${name}: page`, unit: "ms", ours: times.page, bare });
    figures.push({ name: `${name}: host`, unit: "ms", ours: times.host, bare });
  }
  store.close();
  return figures;
}

/** The page's side of saving over the real store, with messages that are copied on the way. */
export async function openPage(store: LibraryStore) {
  // Time spent on the host's side since the last reset. The link's save adds to it, and the method
  // time sets it to zero before each round.
  let host = 0;
  const link = createLibraryLink({
    async load() {
      const { library = null, ...stored } = store.load() ?? {};
      // The trip through JSON gives the page objects of its own, shared with nothing in the store.
      return { db: JSON.parse(JSON.stringify(library)), ...stored, path: "", version: "" };
    },
    async save(...args) {
      const message = JSON.stringify(args);
      // The clock starts after the message is written and before it is parsed, so writing it
      // counts for the page and reading it for the host.
      const received = performance.now();
      const [change, common] = JSON.parse(message);
      const saved = store.saveChange(change, common);
      host += performance.now() - received;
      return saved;
    },
  });
  // The load comes before the queue, which hands this same object to the link on each save.
  const db = (await link.load()).db as Library;
  const queue = createSaveQueue(touched => link.save(db, touched), console.error);
  return {
    db,
    writes: createWrites(db, queue.save),
    save(edit: () => unknown, ...changed: [record?: object, ...members: string[]]) {
      // The edit comes first, so that the change is in the library when the queue is told of it.
      edit();
      return queue.save(...changed);
    },
    /** How long an edit holds up the page, and how long the host. */
    async time(edit: (round: number) => Promise<unknown>) {
      const times: { page: number; host: number }[] = [];
      for (let round = 0; round < ROUNDS; round++) {
        host = 0;
        const started = performance.now();
        await edit(round);
        // Both sides run in this process, so the page's share is what remains: 12 ms in all with 9
        // ms on the host leave 3 ms.
        times.push({ page: performance.now() - started - host, host });
      }
      // The two medians are taken separately and can come from different rounds.
      return { page: median(times.map(time => time.page)), host: median(times.map(time => time.host)) };
    },
  };
}

/**
 * 500 saves, one of them with 5,000 turns, 10 million characters of archived saves among the settings, and 2,000 tasks of
 * the office with their materials.
 */
function longLibrary(): Library {
  const book = largeBook();
  // 499 saves get 30 turns and the one at place 7 gets 5,000, each in addition to its opening.
  const saves = Array.from({ length: 500 }, (_, at) => playedSave(book, at, at === 7 ? 5000 : 30));
  // 50 archives × 400 turns × 420 characters are 8.4 million characters of turn text alone. Ids,
  // actions and the rest come on top.
  const archives: unknown[] = Array.from({ length: 50 }, (_, at) => playedSave(book, at, 400));
  const library = libraryOf(saves);
  library.settings.archives = archives;
  library.office.tasks = Array.from({ length: 2000 }, (_, at) => officeTask(at));
  return library;
}

/** A hundred places, as many as a world of some length has. */
function largeBook(): Book {
  // Copied first, because the seed book is shared and the new places would otherwise be added to
  // it.
  const book: Book = cloneTree(seedBooks[0] as Book);
  const [node] = book.nodes;
  if (node) for (let at = 0; at < 100; at++) book.nodes.push({ ...node, id: `${node.id}+${at}` });
  return book;
}

/**
 * Each task has one source of 2,100 characters and 20 lines of log, which makes about 4.2 million
 * characters of sources for 2,000 tasks.
 */
const officeTask = (number: number) => ({
  id: `task-${number}`,
  title: "周报",
  sources: [{ name: "潮位.csv", path: "", text: "雾散开了一点。".repeat(300) }],
  log: Array.from({ length: 20 }, (_, time) => ({ time, message: "开始执行" })),
});

/**
 * Grows by seven characters with each round, from 420 in round 0 to 518 in round 14, so each save
 * has a new text to write.
 */
const draftOf = ({ turns }: Save, length: number) => ({
  turnId: turns.at(-1)?.id ?? "",
  action: "往前走。",
  text: "雾散开了一点。".repeat(60 + length),
});

const libraryOf = (saves: Save[]): Library => smallLibrary({ books: saves[0] ? [saves[0].book] : [], saves });

function playedSave(book: Book, number: number, turns: number): Save {
  const save = startSave(book, `第 ${number} 周目`, "旅人");
  for (let turn = 0; turn < turns; turn++) save.turns.push(nextTurn(save, turn));
  return save;
}

/**
 * Copies the opening turn under a new id. The id starts with the current number of turns, which
 * rises with each turn added, so ids stay apart even when the rounds begin again at 0.
 */
function nextTurn({ turns }: Save, round: number): Save["turns"][number] {
  const [first] = turns;
  if (!first) throw new Error("The save has no opening.");
  return { ...first, id: `${turns.length}+${round}`, action: "往前走。", text: "雾散开了一点。".repeat(60) };
}

/**
 * Writes into the profile's folder, and so to the same disk as the store, and waits until the data
 * is flushed.
 */
const timeWrite = (folder: string, content: string | Uint8Array): number =>
  timeMs(() => writeFileSync(join(folder, "bare"), content, { flush: true }));
