import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { BackupScope } from "../../contract/bridge";
import type { Bond, Draft, Library } from "../../contract/library";
import { smallBook, smallLibrary, smallSave } from "../../story/fixtures";
import {
  createBackups,
  createRecovery,
  expand,
  exportBackup,
  parseBackup,
  readBackup,
  recoveryPoints,
} from "./backups";
import { toReferences } from "./large-json";
import { type LibraryStore, openLibrary } from "./storage";

let folder = "";
let path = "";
let store: LibraryStore;
let backups: ReturnType<typeof createBackups>;
/** What the file dialogs answer. */
let chosen: string | null = null;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ltxy-"));
  chosen = path = join(folder, "mine.ltbackup");
  store = openLibrary(folder);
  const places = { appRoot: folder, dataFolder: folder };
  backups = createBackups({
    library: store,
    desktop: { askForPath: async () => chosen },
    places,
    recovery: createRecovery(places),
    catalogRevision: "now",
  });
});
afterEach(() => {
  store.close();
  rmSync(folder, { recursive: true, force: true });
});

const picture = (sign: string, length = 5000) => `data:image/png;base64,${sign.repeat(length)}`;
const bond = (changes: Partial<Bond> = {}): Bond => ({
  id: "bond",
  saveId: "save",
  bookId: "harbour",
  version: "1",
  title: "",
  saveName: "",
  identity: "",
  character: { id: "wen", name: "闻舟" },
  origin: { turnId: "turn-0", title: "", encounter: "" },
  memories: [],
  messages: [],
  updatedAt: "",
  ...changes,
});

/** Something of everything that a backup treats in its own way. */
function fullLibrary(): Library {
  const book = smallBook({ cover: picture("A") });
  const page = `data:text/html,<p title="雾">\n${"雾。".repeat(3000)}`;
  const cutWithinASign = `data: ${"🌫".repeat(3000)}`.slice(0, -1);
  const assets = [picture("C", 100_000), page, cutWithinASign].map((data, id) => ({
    id: `${id}`,
    name: "",
    type: "",
    data,
  }));
  const edited = smallBook({ cover: picture("A"), summary: "ltxy-text:=", assets });
  const draft = { id: book.id, updatedAt: "", mode: "simple", book, checkpoint: edited } as Draft;
  return smallLibrary({
    books: [book, edited],
    saves: [smallSave(["雾。"], { book }), smallSave(['"引号"\\ \u2028 🌫'], { id: "other", book })],
    drafts: [{ ...draft, testSession: smallSave([""], { book: edited }) }],
    bonds: [
      bond({
        cardDraftId: "harbour",
        mail: { enabled: true, days: 7, quietStart: 22, quietEnd: 8, limit: 4, tokens: 256 },
      }),
    ],
    office: {
      schedules: [{ id: "daily", enabled: true }],
      appointments: [
        {
          id: "post",
          bondId: "bond",
          name: "闻舟",
          role: "助手",
          workspaceId: "",
          preference: "",
          connectionId: "",
          plugins: [],
          revision: 1,
          sources: [
            { name: "稿.txt", file: true, path: "/home/me/稿.txt", token: "secret" },
            { name: "摘录", text: "雾。" },
          ],
        },
      ],
      tasks: [
        {
          id: "task",
          companionBondId: "bond",
          appointmentId: "post",
          appointmentRevision: 1,
          bots: [{ id: "main-direct", name: "闻舟", role: "助手" }, { id: "second" }],
        },
        { id: "plain", bots: [{ id: "main-direct", name: "甲" }] },
      ],
    },
    settings: {
      companionBondId: "bond",
      unsentEntries: { "bond,添加共同记忆,text": { text: { text: "她数了", over: "" } } },
      novelManuscripts: {},
      replicaStudioMedia: [],
      fontScale: 110,
    },
  });
}

const sealed = (data: unknown, version: unknown = 2, seal = (hash: string) => hash) =>
  JSON.stringify({
    format: "lanting-personal-backup",
    version,
    sha256: seal(createHash("sha256").update(JSON.stringify(data)).digest("hex")),
    data,
  });

test("a backup holds every distinct book once, whole and sealed", async () => {
  const full = fullLibrary();
  store.save(full);
  expect(await backups.export()).toBe(path);
  const text = readFileSync(path, "utf8");
  const file = JSON.parse(text);
  expect(JSON.stringify(file)).toBe(text);
  expect(Object.keys(file)).toEqual(["format", "version", "createdAt", "sha256", "data"]);
  expect(file.createdAt).toBe(new Date(file.createdAt).toISOString());
  expect(file.sha256).toBe(createHash("sha256").update(JSON.stringify(file.data)).digest("hex"));
  expect(file.data.worlds).toEqual(full.books);
  expect(file.data.library.books).toEqual([0, 1]);
  expect(file.data.library.saves.map((save: { book: number }) => save.book)).toEqual([0, 0]);
  expect(file.data.library.drafts[0]).toMatchObject({ book: 0, checkpoint: 1, testSession: { book: 1 } });
  expect(text).not.toContain("secret");
});

test("a restore brings everything back, with schedules, letters and file grants off", async () => {
  const full = fullLibrary();
  store.save(full);
  await backups.export();
  const later = smallLibrary({ books: [smallBook({ cover: picture("B") })] });
  store.save(later);
  const preview = await backups.preview();
  expect(preview).toMatchObject({ name: "mine.ltbackup", books: 2, saves: 2, bonds: 1, drafts: 1 });

  const restoring = backups.restore(preview?.token);
  // It would bring the old library back.
  expect(() => store.save(later)).toThrow("正在恢复资料库。");
  expect(await restoring).toBe(true);
  const [appointment] = full.office.appointments as { sources: object[] }[];
  appointment?.sources.splice(0, 1, { file: true, name: "稿.txt", path: "/home/me/稿.txt" });
  Object.assign(full.office.schedules?.[0] ?? {}, { enabled: false });
  Object.assign(full.bonds[0]?.mail ?? {}, { enabled: false });
  full.settings.siteCatalogRevision = "now";
  expect(store.get()).toEqual(full);
  expect(store.text(createHash("sha256").update(picture("B")).digest("hex"))).toBeNull();

  const [before = ""] = readdirSync(join(folder, "recovery"));
  expect(before).toMatch(/^恢复前-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.ltbackup$/);
  const snapshot = await parseBackup(readFileSync(join(folder, "recovery", before)));
  expect(snapshot.library.books[0]?.summary).toBe(later.books[0]?.summary);
  store.save(later);
  expect(store.get()).toEqual(later);
  await expect(backups.restore(preview?.token)).rejects.toThrow("请选择要恢复的备份。");
});

test("only the last previewed backup can be restored, and a refused one stays", async () => {
  store.save(smallLibrary());
  await backups.export();
  const first = await backups.preview();
  const second = await backups.preview();
  chosen = null;
  expect(await backups.preview()).toBeNull();
  expect(await backups.export()).toBeNull();
  await expect(backups.restore(first?.token)).rejects.toThrow("请选择要恢复的备份。");
  writeFileSync((chosen = join(folder, "broken.ltbackup")), "{");
  await expect(backups.preview()).rejects.toThrow("个人备份的 JSON 不完整。");
  rmSync(join(folder, "recovery"), { recursive: true, force: true });
  writeFileSync(join(folder, "recovery"), "in the way");
  await expect(backups.restore(second?.token)).rejects.toThrow();
  rmSync(join(folder, "recovery"));
  store.save(smallLibrary()); // the failed restore holds up nothing
  expect(await backups.restore(second?.token)).toBe(true);
});

test("a backup holds the library of its beginning, whatever is saved meanwhile", async () => {
  const before = smallLibrary({ books: [smallBook({ cover: picture("A") })] });
  const after = smallLibrary({ books: [smallBook({ cover: picture("B") })] });
  store.save(before);
  void store.freeze(stored => {
    store.save(after);
    return createRecovery({ appRoot: folder, dataFolder: folder })("每日", stored);
  });
  await store.idle();
  expect(store.get()).toEqual(after);
  const [name = ""] = readdirSync(join(folder, "recovery"));
  expect(JSON.parse(readFileSync(join(folder, "recovery", name), "utf8")).data.worlds).toEqual(before.books);
});

test("of a large backup little waits for the disk at once, since a save waits behind it", async () => {
  const file = await open(folder);
  const handle = Object.getPrototypeOf(file);
  await file.close();
  const { writeFile, datasync } = handle;
  let waiting = 0;
  let most = 0;
  handle.writeFile = function (piece: Uint8Array) {
    most = Math.max(most, (waiting += piece.length));
    return writeFile.call(this, piece);
  };
  handle.datasync = function () {
    waiting = 0;
    return datasync.call(this);
  };
  try {
    store.save(
      smallLibrary({ books: [..."ABCDEFGHIJKL"].map(id => smallBook({ id, cover: picture(id, 1_000_000) })) }),
    );
    await backups.export();
  } finally {
    Object.assign(handle, { writeFile, datasync });
  }
  expect(most).toBeGreaterThan(1_000_000);
  expect(most).toBeLessThan(6_000_000);
});

describe("a backup leaves out", () => {
  const cases: [scope: BackupScope, expected: (library: Library) => void][] = [
    [{}, () => {}],
    [{ office: false }, one => Object.assign(one, { office: {} })],
    [
      { bonds: false },
      one => {
        one.bonds = [];
        delete one.settings.companionBondId;
        one.office.appointments = [];
        one.office.tasks = [
          {
            id: "task",
            bots: [{ id: "main-direct", name: "办公助手", role: "完成用户明确交付的办公任务。" }, { id: "second" }],
          },
          { id: "plain", bots: [{ id: "main-direct", name: "甲" }] },
        ];
      },
    ],
    [
      { drafts: false },
      one => {
        one.drafts = [];
        delete one.settings.novelManuscripts;
        delete one.settings.replicaStudioMedia;
        delete one.bonds[0]?.cardDraftId;
      },
    ],
  ];
  for (const [scope, expected] of cases)
    test(JSON.stringify(scope), async () => {
      const full = fullLibrary();
      for (const one of full.office.appointments as { sources: object[] }[]) one.sources = [];
      store.save(full);
      await backups.export(scope);
      expected(full);
      if (Object.values(scope).includes(false)) delete full.settings.unsentEntries;
      const { library: found, texts } = await parseBackup(readFileSync(path));
      await store.replace(async () => ({ library: toReferences(found), texts }));
      expect(store.get()).toEqual(full);
    });
});

test("a backup of the first form is read", async () => {
  const old = smallLibrary({ books: [smallBook({ cover: picture("A") })] });
  writeFileSync(path, JSON.stringify(JSON.parse(sealed(old, 1)), null, 2));
  const preview = await backups.preview();
  await backups.restore(preview?.token);
  expect(store.get()?.books).toEqual(old.books);
});

test("of a backup with more than a library has, the library is restored", async () => {
  const library = smallLibrary({ books: [smallBook()] });
  writeFileSync(path, sealed({ ...library, plugins: [{ id: "a".repeat(300) }] }, 1));
  await backups.restore((await backups.preview())?.token);
  expect(store.get()).toMatchObject(library);
  expect((await store.load())?.library).not.toHaveProperty("plugins");
});

test("a library too large for a backup keeps one copy of its file for each reason, and comes back from it", async () => {
  const recovery = createRecovery({ appRoot: folder, dataFolder: folder }, 100_000);
  const names = () => readdirSync(join(folder, "recovery")).sort();
  const point = async (library: Library) => {
    store.save(library);
    await store.freeze(stored => recovery("每日", stored));
  };
  await point(smallLibrary());
  const [small] = names();
  store.setSecret("key", "ciphertext of a key");
  const full = fullLibrary();
  await point(full);
  // Without pictures it is a matter of the records.
  const many = smallLibrary({
    saves: Array.from({ length: 30 }, (_, id) => smallSave(["雾".repeat(3000)], { id: `${id}` })),
  });
  await point(many);
  await point(full);
  const [first, copy = "", ...others] = names();
  expect([first, others]).toEqual([small, []]);
  expect(readFileSync(join(folder, "recovery", copy)).includes("ciphertext")).toBe(false);

  chosen = join(folder, "recovery", copy);
  store.save(smallLibrary());
  const preview = await backups.preview();
  expect(preview).toMatchObject({ name: copy, books: 2, saves: 2 });
  await backups.restore(preview?.token);
  expect(store.get()?.books).toEqual(full.books);
  expect(store.get()?.office.schedules).toEqual([{ id: "daily", enabled: false }]);
  expect(JSON.stringify(store.get())).not.toContain("secret");
  expect(store.secret("key")).toBe("ciphertext of a key");

  writeFileSync(chosen, readFileSync(chosen).subarray(0, 20_000));
  await expect(backups.preview()).rejects.toThrow("备份完整性校验失败。");
});

test.each([
  ["backup files", undefined, 8],
  ["copies of a large library", 1000, 2],
])(
  "after many restores in one evening, what was there before the first can still be had from %s",
  async (_what, most, count) => {
    const recovery = createRecovery({ appRoot: folder, dataFolder: folder }, most);
    for (let at = 0; at < 10; at++) {
      store.save(smallLibrary({ saves: [smallSave([`${at}`.repeat(1000)])] }));
      await store.freeze(stored => recovery("恢复前", stored));
    }
    const points = (await recoveryPoints(folder)).map(({ path }) => path);
    expect(points).toHaveLength(count);
    expect((await readBackup(points.at(-1) ?? "")).library.saves[0]?.turns[0]?.text).toMatch(/^0+$/);
  },
);

test("a picture that a backup holds without using it can be saved later", async () => {
  const unused = smallBook({ cover: picture("B") });
  writeFileSync(path, sealed({ worlds: [smallBook(), unused], library: { ...smallLibrary(), books: [0] } }));
  const preview = await backups.preview();
  await backups.restore(preview?.token);
  store.save(smallLibrary({ books: [unused] }));
  expect(store.get()?.books).toEqual([unused]);
});

describe("a damaged or foreign file is refused", () => {
  const book = smallBook();
  const data = (books: unknown[], worlds: unknown = [book]) => ({ worlds, library: { ...smallLibrary(), books } });
  const cases: [name: string, file: string, message: string][] = [
    ["cut short", sealed(data([0])).slice(0, -1), "个人备份的 JSON 不完整。"],
    ["another format", '{"format":"ltworld"}', "请选择此软件导出的个人备份。"],
    ["not a record", "null", "请选择此软件导出的个人备份。"],
    ["version as text", sealed(data([0]), "2"), "请选择此软件导出的个人备份。"],
    ["checksum in capitals", sealed(data([0]), 2, hash => hash.toUpperCase()), "备份完整性校验失败。"],
    [
      "a changed picture",
      sealed(data([0], [{ ...book, cover: picture("A") }])).replace("AAA", "AAB"),
      "备份完整性校验失败。",
    ],
    ["no list of books", sealed(data([0], null)), "备份中的作品索引不完整。"],
    ["no list of drafts", sealed({ worlds: [], library: { books: [], saves: [] } }), "备份中的资料索引无效。"],
    ["a number past the end", sealed(data([1])), "备份引用了不存在的作品快照。"],
    ["a negative number", sealed(data([-1])), "备份引用了不存在的作品快照。"],
    ["half a number", sealed(data([0.5])), "备份引用了不存在的作品快照。"],
    ["a book instead of its number", sealed(data([book])), "备份引用了不存在的作品快照。"],
    ["an incomplete book", sealed(data([0], [{ ...book, nodes: [] }])), "资料库中含有不完整的世界书。"],
  ];
  for (const [name, file, message] of cases)
    test(name, () => expect(parseBackup(Buffer.from(file))).rejects.toThrow(message));
});

describe("what would hold up the host for minutes isn't parsed:", () => {
  const cases: [name: string, piece: string][] = [
    ["lists within lists", "["],
    ["records within records", '{"a":'],
    ["millions of empty lists", "[],"],
    ["millions of numbers", "0,"],
  ];
  test.each(cases)("%s", (_name, piece) =>
    expect(parseBackup(Buffer.alloc(30_000_000, piece))).rejects.toThrow("备份超过 512 MiB 或无法读取。"),
  );
});

test("a backup that has changed since it was looked into isn't restored", async () => {
  store.save(smallLibrary({ books: [smallBook()] }));
  await backups.export();
  const preview = await backups.preview();
  store.save(smallLibrary());
  await backups.export();
  await expect(backups.restore(preview?.token)).rejects.toThrow("备份文件在查看之后有了改动，请重新选择。");
  expect(store.get()).toEqual(smallLibrary());
});

test("what a killed backup left beside the chosen file goes with the next one there", async () => {
  const ours = ".澜庭汐屿-2026-01-01.ltbackup.0f0e0d0c-1111-4222-8333-444455556666.tmp";
  const running = ours.replace("2026-01-01", "2026-01-02");
  const others = [".notes.tmp", ".a.txt.0f0e0d0c-1111-4222-8333-444455556666.tmp"];
  const long = new Date(Date.now() - 3_600_000);
  for (const name of [ours, running, ...others]) writeFileSync(join(folder, name), "");
  for (const name of [ours, ...others]) utimesSync(join(folder, name), long, long);
  store.save(smallLibrary());
  await backups.export();
  expect(
    readdirSync(folder)
      .filter(name => name.endsWith(".tmp"))
      .sort(),
  ).toEqual([...others, running].sort());
});

test("a library that would grow past what the store holds is refused before it is built, or written", async () => {
  const payload = { worlds: [smallBook()], library: { ...smallLibrary(), books: [0, 0, 0] } };
  const books = [smallBook(), smallBook(), smallBook()];
  const { length } = JSON.stringify(books);
  const write = (longest: number) =>
    exportBackup({ value: smallLibrary({ books }), textOf: () => new Uint8Array() }, join(folder, "a"), 1e6, longest);
  await write(length);
  await expect(write(length - 1)).rejects.toThrow("资料太多，写成备份文件后会恢复不了。");
  expect(expand(payload, length)).toMatchObject({ books: [smallBook(), smallBook(), smallBook()] });
  expect(() => expand(payload, length - 1)).toThrow("备份展开后超过本机资料库单类数据容量。");
});

test("the newest snapshots of each reason are kept", async () => {
  store.save(smallLibrary());
  const recovery = createRecovery({ appRoot: folder, dataFolder: folder });
  const kept = join(folder, "recovery");
  mkdirSync(kept);
  const days = [1, 2, 3, 4, 5, 6, 7].map(day => `每日-2026-01-0${day}T00-00-00-000Z.ltbackup`);
  const others = ["升级前-2026-01-01T00-00-00-000Z.ltbackup", "每日-记事.txt"];
  for (const name of [...days, ...others, ".每日-2026-01-08T00-00-00-000Z.ltbackup.x.tmp"])
    writeFileSync(join(kept, name), "");
  await store.freeze(stored => recovery("每日", stored));
  const names = readdirSync(kept).sort();
  expect(names).toHaveLength(9);
  expect(names).toEqual(expect.arrayContaining([...days.slice(1), ...others]));
});

test("a clock that went ahead takes away no snapshot of the right time, though an old one can't go", async () => {
  store.save(smallLibrary());
  const recovery = createRecovery({ appRoot: folder, dataFolder: folder });
  const kept = join(folder, "recovery");
  const right = "升级前-2020-01-01T00-00-00-000Z.ltbackup";
  const [stuck = "", ...ahead] = [1, 2, 3].map(day => `升级前-2999-01-0${day}T00-00-00-000Z.ltbackup`);
  mkdirSync(join(kept, stuck), { recursive: true });
  for (const name of [right, ...ahead]) writeFileSync(join(kept, name), "");
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  await store.freeze(stored => recovery("升级前", stored, 3));
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
  const written = expect.not.stringContaining("2999");
  expect(readdirSync(kept).sort()).toEqual([right, written, stuck, ahead[1]]);
});

test("a restore brings back a picture in which bytes have changed; one that can't be read takes nothing else with it", async () => {
  const books = ["A", "B"].map(id => smallBook({ id, cover: picture(id, 20_000) }));
  const library = smallLibrary({ books, settings: { siteCatalogRevision: "now" } });
  const damage = (id: string, change: (file: Buffer, at: number) => void) => {
    store.close();
    const file = readFileSync(join(folder, "library.sqlite"));
    change(file, file.indexOf(id.repeat(4000)));
    writeFileSync(join(folder, "library.sqlite"), file);
    store = Object.assign(store, openLibrary(folder));
  };
  const restore = async () => backups.restore((await backups.preview())?.token);
  store.save(library);
  await backups.export();

  damage("A", (file, at) => file.fill(0xff, at + 2000, at + 2001));
  await restore();
  expect(store.get()).toEqual(library);

  // Such a page begins with the number of the next one.
  damage("B", (file, at) => file.fill(0xff, at - (at % 4096), at - (at % 4096) + 4));
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  await expect(restore()).rejects.toThrow("请重新启动");
  await expect(backups.export()).rejects.toThrow("有 1 份图片或声音读不出来");
  warn.mockRestore();
  const rest = (await parseBackup(readFileSync(path))).library.books;
  expect(rest.map(({ title, cover }) => [title, cover === ""])).toEqual([
    ["雾港", false],
    ["雾港", true],
  ]);
});
