import { createHash } from "node:crypto";
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { runInNewContext } from "node:vm";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import type { Book, Library, Save, Settings, Turn } from "../../contract/library";
import { openLibrary } from "./storage";
import { closeDatabase, openDatabase } from "./storage-database";

let folder = "";
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ltxy-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const picture = (sign: string) => `data:image/png;base64,${sign.repeat(8000)}`;
const book = (cover: string): Book => ({
  id: "harbor",
  title: "雾港",
  version: 1,
  cover,
  characters: [],
  nodes: [{ id: "quay", title: "码头", text: "雾。", choices: [] }],
});
const save = (id: string, from: Book): Save => ({
  id,
  bookId: from.id,
  version: "1",
  book: from,
  name: id,
  identity: "",
  createdAt: "",
  updatedAt: "",
  checkpoints: [],
  turns: [
    {
      id: "t",
      nodeId: "quay",
      title: "",
      text: "",
      action: "",
      flags: {},
      encounters: [],
      kind: "story",
      createdAt: "",
    },
  ],
});
const library = (parts: Partial<Library> = {}): Library => ({
  books: [],
  saves: [],
  bonds: [],
  drafts: [],
  office: {},
  settings: { connections: [] } as unknown as Library["settings"],
  ...parts,
});

test("a picture that many saves carry stands on disk once and comes back everywhere", async () => {
  const store = openLibrary(folder);
  const illustrated = book(picture("A"));
  const full = library({ books: [illustrated], saves: ["a", "b", "c"].map(id => save(id, illustrated)) });
  store.save(full);
  expect(store.get()).toEqual(full);
  store.close();
  const database = openDatabase(join(folder, "library.sqlite"));
  const count = () => database.prepare("SELECT count(*) AS number FROM long_texts").get().number;
  expect(count()).toBe(1);
  expect(database.prepare("SELECT sum(length(v)) AS size FROM entries").get().size).toBeLessThan(4000);

  const again = openLibrary(folder);
  const name = createHash("sha256").update(picture("B")).digest("hex");
  again.save(library({ books: [book(picture("B"))] }));
  await again.dropForgotten();
  // A page may still bring the first one back.
  expect(count()).toBe(2);
  again.close();
  const next = openLibrary(folder);
  expect(next.load()?.media).toEqual({ [`/assets/stored/${name}.png`]: picture("B").length });
  await next.dropForgotten();
  expect(count()).toBe(1);
  next.close();
  closeDatabase(database);
});

test("a restored library brings back a picture that earlier runs have left", async () => {
  const first = openLibrary(folder);
  first.save(library({ books: [book(picture("A"))] }));
  first.save(library());
  first.close();
  const store = openLibrary(folder);
  const name = createHash("sha256").update(picture("A")).digest("hex");
  const texts = new Map([[name, Buffer.from(picture("A"))]]);
  await store.replace(async () => ({ library: library({ books: [book(`ltxy-text:${name}`)] }), texts }));
  expect(Object.keys(store.load()?.media ?? {})).toEqual([`/assets/stored/${name}.png`]);
  await store.dropForgotten();
  expect(store.get()?.books).toEqual([book(picture("A"))]);
  store.close();
});

test("a closed library is whole in its one file", () => {
  const store = openLibrary(folder);
  store.save(library({ books: [book(picture("A"))] }));
  store.close();
  const copy = join(folder, "copy");
  mkdirSync(copy);
  copyFileSync(join(folder, "library.sqlite"), join(copy, "library.sqlite"));
  const copied = openLibrary(copy);
  expect(copied.get()?.books).toEqual([book(picture("A"))]);
  copied.close();
});

test("a text stays as it is that looks like a reference, or like a picture and holds a zero", () => {
  const store = openLibrary(folder);
  const unknown = `ltxy-text:${"0".repeat(64)}`;
  const odd = library({
    books: [
      { ...book("ltxy-text:abc"), title: "ltxy-text:=", summary: `"${unknown}`, flagLabels: { [unknown]: "" } },
      book(`data:,\0${"雾".repeat(5000)}`),
    ],
  });
  store.save(odd);
  expect(store.get()).toEqual(odd);
  store.close();
});

describe("a library of an earlier form opens unchanged, and is kept by the next save:", () => {
  const name = createHash("sha256").update(picture("A")).digest("hex");
  const forms: [what: string, version: number, cover: string, title: string][] = [
    ["long texts within the rows", 0, picture("A"), "ltxy-text:x"],
    ["a row for each section", 1, `ltxy-text:${name}`, "ltxy-text:=ltxy-text:x"],
  ];
  test.each(forms)("%s", (_what, version, cover, title) => {
    const illustrated = { ...book(picture("A")), title: "ltxy-text:x" };
    const old = library({ books: [illustrated], saves: [save("a", illustrated)] });
    const written = { ...book(cover), title };
    const database = openDatabase(join(folder, "library.sqlite"));
    database.exec(`PRAGMA library.user_version = ${version}; DROP TABLE parts`);
    if (version === 1) database.prepare("INSERT INTO long_texts VALUES (?, ?)").run(name, picture("A"));
    for (const [k, v] of Object.entries({ ...old, books: [written], saves: [save("a", written)] }))
      database.prepare("INSERT INTO entries VALUES (?, ?)").run(k, JSON.stringify(v));
    closeDatabase(database);

    for (const next of [old, { ...old, saves: [] }, { ...old, drafts: [] }]) {
      const store = openLibrary(folder);
      expect(store.get()).toEqual(old);
      store.save(next);
      expect(store.get()).toEqual(next);
      store.save(old);
      store.close();
    }
  });
});

test("a further turn writes itself and little else, and what has gone leaves no rows", () => {
  const store = openLibrary(folder);
  const world = { ...book(picture("A")), summary: "雾。".repeat(100_000) };
  const saves = ["a", "b", "c"].map(id => save(id, world));
  const long = saves[1] as Save;
  for (let at = 0; at < 500; at++)
    long.turns.push({ ...(long.turns[0] as Turn), id: `${at}`, text: "灯。".repeat(50) });
  const settings = { connections: [], archives: saves.map(one => ({ ...one, turns: long.turns })) };
  store.save(library({ saves, settings: settings as unknown as Settings }));
  const rows = () => {
    const database = openDatabase(join(folder, "library.sqlite"));
    const parts = database.prepare("SELECT id, length(v) AS length FROM parts").all() as {
      id: number;
      length: number;
    }[];
    closeDatabase(database);
    return new Map(parts.map(({ id, length }) => [id, length]));
  };
  const before = rows();
  expect(before.size).toBeGreaterThan(500);

  long.turns.push({ ...(long.turns[0] as Turn), id: "next", text: "门开了。" });
  store.save(library({ saves, settings: { ...settings, fontScale: 110 } as unknown as Settings }));
  const written = [...rows()].filter(([id]) => !before.has(id));
  expect(written.reduce((sum, [, length]) => sum + length, 0)).toBeLessThan(20_000);
  expect(store.get()?.saves[1]?.turns.at(-1)?.text).toBe("门开了。");

  store.save(library());
  expect(rows().size).toBe(0);
  store.close();
});

test("a refused record and an unknown reference leave the library as it was", () => {
  const store = openLibrary(folder);
  const good = library({ books: [book("")] });
  store.save(good);
  expect(() => store.save(library({ books: [{ ...book(""), nodes: [] }] }))).toThrow("资料库中含有不完整的世界书。");
  expect(() =>
    store.saveChange({ put: library({ books: [book(`ltxy-text:${"0".repeat(64)}`)] }) }, { revision: "", texts: {} }),
  ).toThrow("缺失");
  expect(store.get()).toEqual(good);
  store.close();
});

test("a damaged library is named and left as it is", () => {
  const path = join(folder, "library.sqlite");
  writeFileSync(path, "雾".repeat(2000));
  expect(() => openLibrary(folder)).toThrow(`资料库文件已损坏：${path}`);
  expect(readFileSync(path, "utf8")).toBe("雾".repeat(2000));

  rmSync(path);
  const store = openLibrary(folder);
  store.save(library());
  const other = new DatabaseSync(path);
  other.exec("UPDATE entries SET v = '{'");
  other.close();
  store.close();
  expect(() => openLibrary(folder)).toThrow("资料库文件已损坏");
});

test("a library in which the number of a row is damaged is named, and not read for ever", () => {
  const path = join(folder, "library.sqlite");
  const store = openLibrary(folder);
  store.save(library({ books: Array.from({ length: 20 }, (_, at) => ({ ...book(""), id: `book ${at + 1}` })) }));
  store.close();
  const file = readFileSync(path);
  const numberAt = file.indexOf('{"id":"book 16"') - 5;
  expect(file[numberAt]).toBe(16);
  file[numberAt] = 0;
  writeFileSync(path, file);
  // Only so can a loop be ended.
  const open = () => runInNewContext("open()", { open: () => openLibrary(folder) }, { timeout: 5000 });
  expect(open).toThrow("资料库文件已损坏");
});

test("what can't be opened is named", () => {
  mkdirSync(join(folder, "library.sqlite"));
  expect(() => openLibrary(folder)).toThrow("资料库文件无法打开");
});

test("secrets are kept apart from the record", () => {
  const store = openLibrary(folder);
  store.setSecret("one@https://a", "x");
  expect(store.secret("one@https://a")).toBe("x");
  store.setSecret("one@https://a", "");
  expect(store.secret("one@https://a")).toBeNull();
  expect(store.get()).toBeNull();

  const other = new DatabaseSync(join(folder, "library.sqlite"));
  other.exec("BEGIN IMMEDIATE");
  expect(() => store.setSecret("one@https://a", "y")).toThrow("资料库正被其他程序占用");
  other.close();
  store.close();
});
