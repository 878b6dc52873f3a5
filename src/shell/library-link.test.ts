import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DesktopBridge } from "../../contract/bridge";
import { nameOfStoredMedium } from "../../contract/guest";
import type { Book, Library, Save, Turn } from "../../contract/library";
import { replaceTexts } from "../../contract/long-texts";
import { type LibraryStore, openLibrary } from "../../desktop/library/storage";
import { smallLibrary } from "../../story/fixtures";
import { seedBooks } from "../../story/seed";
import { startSave } from "../../story/world-engine";
import { createForgottenChanges } from "./forgotten-changes";
import { createLibraryLink, type LibraryLink } from "./library-link";
import { createSaveQueue } from "./save-queue";

let folder = "";
let store: LibraryStore;
let sent: string[];
let link: LibraryLink;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ltxy-"));
  store = openLibrary(folder);
  sent = [];
  link = createLibraryLink(host());
});
afterEach(() => {
  store.close();
  rmSync(folder, { recursive: true, force: true });
});

/** The real store behind messages that are copied on the way, as between page and host. */
const host = (): Pick<DesktopBridge, "load" | "save"> => ({
  load: async () => {
    const { library: db = null, ...stored } = store.load() ?? {};
    const answer = { db, ...stored };
    return { ...JSON.parse(JSON.stringify(answer)), path: "", version: "" };
  },
  save: async (...args) => {
    sent.push(JSON.stringify(args));
    const [library, common] = JSON.parse(sent.at(-1) ?? "");
    return store.saveChange(library, common);
  },
});

/** With the pictures themselves in place of their paths. */
const whole = <T>(library: T): T => replaceTexts(library, text => store.text(nameOfStoredMedium(text) ?? "") ?? text);

const picture = (sign: string) => `data:image/png;base64,${sign.repeat(8000)}`;

function newLibrary(): Library {
  const books = seedBooks.map((book, at) => ({ ...structuredClone(book), cover: picture(String(at)) }));
  const saves = books.flatMap(book => ["一", "二"].map(name => startSave(book, name, "旅人")));
  return smallLibrary({ books, saves });
}

test("whatever pages change in place, the host stores the library as it is, and receives little", async () => {
  await link.save(newLibrary());
  link = createLibraryLink(host());
  const { db } = await link.load();
  const library = db as Library;
  const [first, second, third] = library.saves;
  if (!first || !second || !third) throw new Error("The library has no saves.");
  const edits: [what: string, edit: () => void][] = [
    ["nothing", () => {}],
    ["a typed word", () => (first.input = "往前走")],
    ["a word taken back", () => delete first.input],
    ["a flag deep inside", () => Object.assign(first.turns[0]?.flags ?? {}, { seen: true })],
    ["the first save removed", () => library.saves.shift()],
    ["two saves exchanged", () => library.saves.splice(0, 2, third, second)],
    ["another picture in one book", () => Object.assign(library.books[0] ?? {}, { cover: picture("x") })],
    ["a picture that only this save still has", () => library.books.splice(1, 1)],
    ["a copy of a save", () => library.saves.push({ ...structuredClone(second), id: "copy" })],
    ["a list replaced", () => (library.saves = library.saves.filter(save => save !== third))],
    ["a setting", () => (library.settings.muted = true)],
    ["everything gone", () => library.saves.splice(0)],
  ];
  for (const [what, edit] of edits) {
    sent = [];
    edit();
    await link.save(library);
    expect(store.get(), what).toEqual(whole(library));
    expect(sent.join().length, what).toBeLessThan(10_000);
  }
  store.close();
  store = openLibrary(folder);
  expect(store.get()).toEqual(whole(library));
});

test("when another library has taken the place of the known one, everything is sent once more", async () => {
  const library = newLibrary();
  await link.save(library);
  store.save({ ...newLibrary(), books: [] });
  library.saves.pop();
  await link.save(library);
  expect(store.get()).toEqual(whole(library));
});

test("after a refused save the next one still sends what was refused", async () => {
  const library = newLibrary();
  await link.save(library);
  const [save] = library.saves;
  if (!save) throw new Error("The library has no save.");
  const { name } = save;
  Object.assign(save, { name: 7, input: "别丢" });
  await expect(link.save(library)).rejects.toThrow("游玩存档");
  save.name = name;
  await link.save(library);
  expect(store.get()).toEqual(whole(library));
});

test("who names what has changed saves that alone, and the rest goes with the next save of everything", async () => {
  const library = newLibrary();
  await link.save(library);
  const [first, second] = library.saves;
  if (!first || !second) throw new Error("The library has no saves.");
  const stored = () => store.get()?.saves.slice(0, 2);
  const before = structuredClone(whole(library.saves.slice(0, 2)));

  Object.assign(first, { name: "新的名字", input: "往前走" });
  Object.assign(second, { input: "往后退" });
  library.settings.muted = true;
  await link.save(library, new Map([[first, new Set(["input"])]]));
  expect(stored()).toEqual([{ ...before[0], input: "往前走" }, before[1]]);
  await link.save(
    library,
    new Map<object, null>([
      [first, null],
      [library.settings, null],
    ]),
  );
  expect(stored()).toEqual([whole(first), before[1]]);
  expect(store.settings()).toEqual(library.settings);

  // In a list that has changed as well, a save's place no longer tells which one it is.
  const added = { ...structuredClone(first), id: "added" };
  library.saves.unshift(added);
  added.turns.push({ ...structuredClone(added.turns[0] as Turn), id: "next" });
  await link.save(library, new Map([[added.turns, null]]));
  expect(store.get()).toEqual(whole(library));
});

test("a list's length stands for what came and went, also among versions that share an id", async () => {
  const library = newLibrary();
  const { books, saves } = library;
  await link.save(library);
  const next = { ...structuredClone(books[0] as Book), version: "next" };
  const edits: [list: object[], edit: () => unknown][] = [
    [books, () => books.push(next)],
    [books, () => books.shift()],
    [saves, () => saves.splice(1, 1)],
    [saves, () => saves.unshift({ ...structuredClone(saves[0] as Save), id: "copy" })],
    [saves, () => saves.push(...saves.splice(0, 2))],
  ];
  for (const [list, edit] of edits) {
    edit();
    await link.save(library, new Map([[list, new Set(["length"])]]));
    expect(store.get()).toEqual(whole(library));
  }
  // Whoever changes an element names it.
  Object.assign(saves[0] ?? {}, { input: "往前走" });
  await link.save(library, new Map([[saves, new Set(["length"])]]));
  expect(store.get()).not.toEqual(whole(library));
});

test("what a writer forgot to name is found a little later, and saved", async () => {
  vi.useFakeTimers();
  const library = newLibrary();
  await link.save(library);
  const queue = createSaveQueue(
    async touched => {
      await link.save(library, touched);
      if (touched) findForgotten();
    },
    () => {},
  );
  const findForgotten = createForgottenChanges(() => link.unsaved(library), queue.save);
  const { saves, books, settings } = library;
  const forgotten: [what: string, edit: () => unknown][] = [
    ["a word in another save", () => Object.assign(saves[2] ?? {}, { input: "往前走" })],
    ["two saves exchanged", () => saves.push(...saves.splice(0, 1))],
    ["a book removed", () => books.pop()],
    ["a setting", () => Object.assign(settings, { muted: true })],
    ["a setting removed", () => delete settings.muted],
    ["the office's first work", () => Object.assign(library.office, { tasks: [{ id: "task" }] })],
  ];
  for (const [what, edit] of forgotten) {
    edit();
    settings.lastPage = what;
    await queue.save(settings, "lastPage");
    expect(store.get(), what).not.toEqual(whole(library));
    await vi.advanceTimersByTimeAsync(6000);
    expect(store.get(), what).toEqual(whole(library));
  }
  await vi.advanceTimersByTimeAsync(20_000);
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

test("a stored picture is a path, which brings it back also when nothing has held it meanwhile", async () => {
  const renamed = vi.fn();
  link = createLibraryLink(host(), renamed);
  const library = newLibrary();
  const [book] = library.books;
  const cover = book?.cover ?? "";
  await link.save(library);
  expect(renamed.mock.lastCall?.[0].get(cover)).toBe(book?.cover);
  expect([book?.cover, link.lengthOf(book?.cover ?? "")]).toEqual([
    expect.stringMatching(/^\/assets\/stored\/[0-9a-f]{64}\.png$/),
    cover.length,
  ]);
  expect(await link.recognise({ cover })).toEqual({ cover: book?.cover });
  const gone = `/assets/stored/${"0".repeat(64)}.png`;
  const named: [value: unknown, name: string][] = [
    [[gone], "一幅图片或一段声音"],
    [{ constructor: gone }, "一幅图片或一段声音"],
    [{ name: "夜雨", url: gone.replace("png", "mp3") }, "「夜雨」的声音"],
    [{ cover, config: { bg_image: gone } }, "背景图"],
    [
      {
        config: {
          cg_images: [
            { name: "雾", image: cover },
            { name: "灯塔", image: gone },
          ],
        },
      },
      "「灯塔」的图片",
    ],
  ];
  for (const [value, name] of named)
    await expect(link.recognise(value)).rejects.toThrow(new Error(`${name}已经不在资料库中，请重新添加。`));
  library.books.shift();
  library.saves = library.saves.filter(save => save.bookId !== book?.id);
  await link.save(library);
  library.books.push(book as Book);
  await link.save(library);
  expect(store.get()?.books.at(-1)?.cover).toBe(cover);
});
