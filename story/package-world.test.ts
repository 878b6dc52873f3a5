/*
 * Exercises the way of a book from validation and its public form to a packed text file and back,
 * and then its comparison with the books on a shelf. Most tests are driven by tables: a row holds
 * a small change to a valid book or file and the exact messages or result expected. The helpers
 * build books, nodes and data addresses afresh, so a row can alter its input without touching
 * another. Later parts feed in oversized or malformed text and limit the processor time spent on
 * refusing it.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { cloneTree } from "../contract/clone-tree";
import type { Book } from "../contract/library";
import { validBook } from "../contract/library-check";
import { smallBook } from "./fixtures";
import { conflictOf, mediaManifest, packWorld, publicWorld, unpackWorld, validateWorld } from "./package-world";

/**
 * Buffer encodes the text as UTF-8, so sizes and hashes count bytes and not characters: "雾" is one
 * character but three bytes, hence the size of 3 expected in the manifest below.
 */
const addressOf = (type: string, content: string) => `data:${type};base64,${Buffer.from(content).toString("base64")}`;
const picture = addressOf("image/png", "雾");
const hash = (data: string | Buffer) => createHash("sha256").update(data).digest("hex");
const errorsOf = (book: unknown) => validateWorld(book).errors;

/** A book that uses every public field. */
const richBook = (): Book =>
  smallBook({
    cover: picture,
    art: "harbor",
    playerIdentity: "邮差",
    openingMode: "select",
    openings: [{ nodeId: "quay", label: "码头" }],
    identityFields: [
      { id: "name", label: "姓名", options: ["阿澄"], required: true, sourceKey: "n", defaultValue: "" },
    ],
    worldEntries: [
      {
        id: "fog",
        name: "雾",
        text: "不散。",
        aliases: [],
        keywords: ["雾"],
        hidden: "",
        priority: 1,
        requires: {},
        refs: [],
      },
    ],
    panels: [{ title: "物品", items: [{ key: "ticket", label: "船票" }] }],
    flagLabels: { ticket: "船票" },
    suggestedActions: ["等待"],
    narration: { mode: "mixed", memoryBudget: 9 },
    theme: "paper",
    catalogKind: "world",
    allowRemix: true,
    sceneArt: "fog",
    publishedMods: [{ id: "mod", name: "夜色", content: "", css: "", is_public: true }],
    source: { id: "old", title: "旧作", version: 1 },
    siteConfig: { pre_prompt: "雾", world_book: [{ name: "雾" }] },
    nodes: [
      {
        id: "quay",
        title: "码头",
        text: "雾很大。",
        encounters: ["wen"],
        media: ["fog"],
        narration: "mixed",
        choices: [{ label: "上船", to: "lamp", requires: { ticket: true }, effects: { set: {}, add: { coins: 1 } } }],
      },
      { id: "lamp", title: "灯塔", text: "灯亮了。", ending: true, choices: [] },
    ],
    characters: [
      {
        id: "wen",
        name: "闻舟",
        avatar: picture,
        aliases: ["船家"],
        shared: "",
        identity: "",
        hidden: "",
        voiceURI: "",
      },
    ],
    assets: [{ id: "fog", name: "雾.png", type: "image/png", data: picture }],
  });

test("a book comes back from its file as it was", async () => {
  const book = richBook();
  const text = await packWorld(book);
  // The leading byte order mark stands for a file saved by an editor that adds one; reading has to
  // strip it, since JSON.parse rejects it.
  const back = await unpackWorld(`\ufeff${text}`);
  expect(back).toEqual(book);
  expect(conflictOf([book], back)).toBe("identical");
  const file = JSON.parse(text);
  expect(text).toBe(JSON.stringify(file, null, 2));
  expect(Object.keys(file)).toEqual(["format", "formatVersion", "minAppVersion", "media", "world", "sha256"]);
  // The checksum covers the compact JSON of the world alone, not the indented text of the file.
  // Indentation can therefore change without breaking it, but a changed value cannot.
  expect(file.sha256).toBe(hash(JSON.stringify(file.world)));
  const medium = { type: "image/png", size: 3, sha256: hash("雾") };
  // The order is part of the expectation: assets first, then the cover, then avatars, whose ids
  // carry the character id after "avatar:".
  expect(file.media).toEqual([
    { id: "fog", name: "雾.png", ...medium },
    { id: "cover", name: "cover", ...medium },
    { id: "avatar:wen", name: "闻舟", ...medium },
  ]);
});

test("the public form keeps known fields in their order", () => {
  // Mixes an unknown field with malformed members. The public form has to drop the first and
  // repair the others: a null node becomes one with an empty list of choices, and characters that
  // are not a list become an empty list.
  const book = { draftNote: 1, ...richBook(), nodes: [null], characters: "none" };
  const world = publicWorld(book);
  expect(Object.keys(world).slice(0, 10).join()).toBe(
    "id,version,title,author,summary,cover,tags,opening,art,playerIdentity",
  );
  expect(Object.keys(world).slice(-3).join()).toBe("nodes,characters,assets");
  expect(world).not.toHaveProperty("draftNote");
  expect([world.nodes, world.characters]).toEqual([[{ choices: [] }], []]);
  const source = richBook();
  // Changing a nested list of the result must leave the source as it was, which proves that the
  // public form shares no such list with the book. The comparison works because richBook builds a
  // new object at each call.
  publicWorld(source).nodes[0]?.encounters?.push("lin");
  expect(source).toEqual(richBook());
});

/**
 * Shorthand on the left, the form that validation accepts on the right. An effects object with a
 * set or add member is read as structured, while one without them is a flat map of flags to set.
 * For null the member disappears, as toEqual does not tell a missing property from an undefined
 * one.
 */
const readings: [what: string, read: object, written: object][] = [
  ["a flat map of effects", { effects: { ticket: true } }, { effects: { set: { ticket: true } } }],
  ["a list of flags to set", { effects: ["ticket"] }, { effects: { set: { ticket: true } } }],
  ["numbers to add", { effects: { add: { coins: 1 } } }, { effects: { add: { coins: 1 }, set: {} } }],
  ["both", { effects: { set: { a: 1 }, add: null } }, { effects: { set: { a: 1 } } }],
  ["an empty map", { effects: {} }, { effects: { set: {} } }],
  ["no effects", { effects: null }, {}],
  ["one flag as requirement", { requires: "ticket" }, { requires: ["ticket"] }],
  ["no requirement", { requires: null }, {}],
];
for (const [what, read, written] of readings)
  test(`the public form of ${what} is one that validation accepts`, () => {
    const book = smallBook();
    const choice = { label: "上船", to: "lamp" };
    // Object.assign gets around the static types, so that the book can hold forms the Book type
    // does not allow. The choice leads to "lamp", which has to exist in the fixture for validation
    // to end without errors.
    Object.assign(book.nodes[0] as object, { narration: { mode: "free" }, choices: [{ ...choice, ...read }] });
    Object.assign(book.characters[0] as object, { aliases: null });
    const world = publicWorld(book);
    expect(world.nodes[0]).toMatchObject({ narration: "free" });
    expect(world.nodes[0]?.choices).toEqual([{ ...choice, ...written }]);
    expect(errorsOf(world)).toEqual([]);
  });

/**
 * The extra members are spread last and so replace the defaults, including the choices built from
 * the targets.
 */
const node = (id: string, to: string[] = [], more: object = {}) => ({
  id,
  title: id,
  text: "雾。",
  choices: to.map(target => ({ label: "走", to: target })),
  ...more,
});
const choice = (more: object) => node("quay", [], { choices: [{ label: "走", to: "lamp", ...more }] });
/**
 * Each row lists all errors in the order they are reported. A fault found in several records is
 * named once: two characters without a name give one message. Names such as "toString" and
 * "__proto__" make sure that members inherited from Object.prototype do not pass for ids.
 * Shorthand for requirements and effects is refused here, although publicWorld would convert it.
 */
const changes: [change: object, errors: string[]][] = [
  [{ id: "__proto__" }, ["缺少有效的作品标识。"]],
  [{ version: " " }, ["请填写版本号。"]],
  [{ version: Infinity }, ["请填写版本号。"]],
  [{ title: "雾".repeat(251), tags: null }, ["请填写作品名称（最多 250 字）。", "标签格式有误。"]],
  [{ cover: "./assets/mist-harbor.webp" }, ["封面需要使用嵌入作品的图片。"]],
  [{ opening: "nowhere" }, ["请选择存在的开场节点。"]],
  [{ nodes: Array(10_001).fill(null) }, ["剧情节点格式不正确或数量超过限制。", "请选择存在的开场节点。"]],
  [{ nodes: [node("quay"), node("quay"), 1] }, ["剧情节点包含无效记录。", "剧情节点的标识缺失或重复。"]],
  [{ characters: [{ id: "a" }, { id: "b", aliases: [1] }] }, ["角色缺少有效姓名。", "角色别名格式有误。"]],
  [
    { assets: [{ id: "a", name: "../a", type: "image/png", data: picture }] },
    ["素材「../a」的名称、文件类型或数据有误。"],
  ],
  [{ nodes: [node("quay", [], { title: "", narration: "never" })] }, ["「」需要标题和正文。", "「」的叙事模式无效。"]],
  [
    { nodes: [node("quay", [], { encounters: ["x"], media: "y" })] },
    ["「quay」引用了不存在的角色。", "「quay」引用了不存在的素材。"],
  ],
  [{ nodes: [node("quay", [], { narration: "choice" })] }, ["「quay」需要至少一个选项、自由叙事或结局。"]],
  [{ nodes: [node("quay", ["quay"], { ending: true })] }, ["「quay」是结局，请移除选项或取消结局标记。"]],
  [{ nodes: [node("quay", ["toString"])] }, ["「quay」有缺少文字或目标的选项。"]],
  [{ nodes: [choice({ requires: "ticket" }), node("lamp")] }, ["「quay」的前置条件格式有误。"]],
  [{ nodes: [choice({ effects: { ticket: true } }), node("lamp")] }, ["「quay」的变量效果格式有误。"]],
  [{ nodes: [choice({ effects: { set: {}, add: { coins: "1" } } }), node("lamp")] }, ["「quay」的变量效果格式有误。"]],
];
for (const [change, errors] of changes)
  test(`refuses ${JSON.stringify(change).slice(0, 60)}`, () => {
    // Starting from one node and no characters keeps unrelated errors out of the result. The
    // change comes last, so it can replace these two as well.
    expect(errorsOf({ ...smallBook(), nodes: [node("quay")], characters: [], ...change })).toEqual(errors);
  });

/**
 * An empty cover is allowed. The refused ones include base64 whose length is no multiple of four,
 * a lone character before the padding, a line break, and types not accepted for a cover. The last
 * holds 16 Mi characters of base64, which decode to 12 MiB.
 */
const addresses: [address: string, valid: boolean][] = [
  ["", true],
  [picture, true],
  ["data:image/png;base64,", false],
  ["data:image/png;base64,AAA", false],
  ["data:image/png;base64,A===", false],
  ["data:image/png;base64,AA\nA", false],
  [addressOf("image/svg+xml", "<svg/>"), false],
  [addressOf("video/mp4", "雾"), false],
  [`data:image/png;base64,${"A".repeat(16 * 1024 * 1024)}`, false],
];
for (const [cover, valid] of addresses)
  test(`cover ${cover.slice(0, 40)} is ${valid ? "embedded" : "refused"}`, () => {
    expect(errorsOf(smallBook({ cover }))).toHaveLength(valid ? 0 : 1);
  });

/**
 * Warnings do not block a book, so errors stay empty in each row. In the last one the opening
 * reaches an ending, but seven nodes lead only to themselves; the warning names the first five of
 * them.
 */
const graphs: [what: string, nodes: object[], warnings: string[]][] = [
  ["an ending for everyone", [node("quay", ["b"]), node("b", [], { ending: true })], []],
  ["a circle", [node("quay", ["b"]), node("b", ["quay"])], ["从开场未找到结局。循环叙事可以继续发布。"]],
  [
    "an unreachable ending",
    [node("quay"), node("b", [], { ending: true })],
    ["有 1 个节点从开场无法到达。", "从开场未找到结局。循环叙事可以继续发布。"],
  ],
  [
    "seven traps",
    [
      node("quay", ["end", ..."1234567"]),
      node("end", [], { ending: true }),
      ...[..."1234567"].map(id => node(id, [id])),
    ],
    ["以下分支未连接到结局，可检查是否有意设计为循环：1、2、3、4、5。"],
  ],
];
for (const [what, nodes, warnings] of graphs)
  test(`warns of ${what}`, () => {
    expect(validateWorld({ ...smallBook(), nodes })).toEqual({ errors: [], warnings });
  });

// Puts each odd value in place of each member at every depth, list elements included. Whenever
// validation finds no error, the public form must also satisfy validBook. The reverse is not
// demanded: a refused book is simply passed over.
test("the library takes every book that passes", () => {
  const oddValues = [null, [], {}, 0, "", "x", true, [null], [1], Infinity, undefined, { length: 1 }];
  const accepted: string[] = [];
  function spoil(owner: Record<string, unknown>, path: string, book: Book): void {
    for (const [key, member] of Object.entries(owner)) {
      for (const value of oddValues) {
        owner[key] = value;
        if (!errorsOf(book).length && !validBook(publicWorld(book))) accepted.push(`${path}.${key} = ${value}`);
      }
      // The member has to be restored before descending, or the deeper replacements would be tried
      // on a book that is already spoiled here.
      owner[key] = member;
      if (typeof member === "object" && member) spoil(member as Record<string, unknown>, `${path}.${key}`, book);
    }
  }
  const book = richBook();
  spoil(book as unknown as Record<string, unknown>, "book", book);
  expect(accepted).toEqual([]);
});

interface File {
  [field: string]: unknown;
  world: Record<string, unknown>;
}
/**
 * Renews the checksum after a change, so that the file gets past that check and the one meant by
 * the row can answer.
 */
const seal = (file: File) => {
  file.sha256 = hash(JSON.stringify(file.world));
};
const mismatch = "作品校验失败，文件可能已损坏。";
/**
 * A null message means that the file is accepted. Versions are compared number by number: "0.10.0"
 * is later than "0.3.0" though it sorts before it as text, and "0.03.0" equals "0.3.0". With
 * format version 1, neither the manifest nor the minimum version is looked at.
 */
const files: [what: string, change: (file: File) => void, message: string | null][] = [
  ["no format", file => delete file.format, "文件缺少世界书格式标识。"],
  ["a version as text", file => (file.formatVersion = "2"), "当前应用不支持此世界书格式版本。"],
  ["the current application", file => (file.minAppVersion = "0.3.0"), null],
  ["leading zeros", file => (file.minAppVersion = "0.03.0"), null],
  ["a later application", file => (file.minAppVersion = "0.3.1"), "此世界书需要更新版本的软件。"],
  ["a much later application", file => (file.minAppVersion = "0.10.0"), "此世界书需要更新版本的软件。"],
  ["half a version", file => (file.minAppVersion = "0.3"), "此世界书需要更新版本的软件。"],
  ["a changed text", file => (file.world.title = "雨港"), mismatch],
  ["no world", file => (file.world = [] as never), mismatch],
  ["another order of fields", file => (file.world = { ...file.world, id: file.world.id, author: "" }), mismatch],
  ["a changed and sealed text", file => (file.world.title = "雨港"), null],
  [
    "flat effects",
    file => (file.world.nodes = [choice({ effects: { a: 1 } }), node("lamp")]),
    "「quay」的变量效果格式有误。",
  ],
  ["a changed manifest", file => (file.media = []), "媒体清单或素材校验值不匹配。"],
  [
    "the old format without a manifest",
    file => Object.assign(file, { formatVersion: 1, media: 0, minAppVersion: 0 }),
    null,
  ],
];
for (const [what, change, message] of files)
  test(`a file with ${what}`, async () => {
    // The cover puts an entry in the manifest, so that the row which empties the list really
    // changes it.
    const file = JSON.parse(await packWorld(smallBook({ cover: picture })));
    change(file);
    // Rows that expect the checksum error keep the old checksum; sealing them would hide the very
    // change they test.
    if (message !== mismatch) seal(file);
    const reading = unpackWorld(JSON.stringify(file));
    // Given an Error, toThrow compares the whole message, where a plain string would also match a
    // part of it.
    if (message) await expect(reading).rejects.toThrow(new Error(message));
    else await expect(reading).resolves.toMatchObject({ id: "harbour" });
  });

test("at most five errors are named", async () => {
  // Seven nodes with a missing target, plus an opening that is not among them, make eight errors.
  // The message keeps the first five: the opening and nodes 1 to 4.
  const nodes = [..."1234567"].map(id => node(id, ["nowhere"]));
  await expect(packWorld({ ...smallBook(), nodes })).rejects.toThrow(
    new Error(
      ["请选择存在的开场节点。", ..."1234"]
        .map(id => (id.length > 1 ? id : `「${id}」有缺少文字或目标的选项。`))
        .join("\n"),
    ),
  );
});

test("a film needs a later application", async () => {
  const data = addressOf("video/mp4", "雾");
  const versions = [[], [{ id: "film", name: "雾.mp4", type: "video/mp4", data }]].map(async assets => {
    return JSON.parse(await packWorld(smallBook({ assets }))).minAppVersion;
  });
  expect(await Promise.all(versions)).toEqual(["0.1.0", "0.1.5"]);
});

const MiB = 1024 * 1024;
const tooLarge = "作品包过大或无法读取。";
const broken = "无法解析世界书，请选择有效的 .ltworld 文件。";
/**
 * The texts are built by functions, so these large strings exist only once their test runs. "雾"
 * repeated 22 Mi times stays below 64 Mi characters but takes 66 MiB, so counting characters would
 * let it through. The eight million records fill only about 24 MiB, and must be refused for their
 * number instead.
 */
const hostile: [what: string, text: () => unknown, message: string][] = [
  ["no text", () => null, tooLarge],
  ["too many characters", () => " ".repeat(64 * MiB + 1), tooLarge],
  ["too many bytes", () => "雾".repeat(22 * MiB), tooLarge],
  ["brackets without end", () => "[".repeat(16 * MiB), tooLarge],
  ["eight million records", () => `[${"{},".repeat(8 * MiB)}0]`, tooLarge],
  ["half a file", () => `{"format":"ltworld","world":{"title":"${"A".repeat(16 * MiB)}`, broken],
  ["escapes", () => `["${"\\".repeat(16 * MiB)}"`, broken],
  [
    "a version of millions of digits",
    () => {
      const minAppVersion = `${"9".repeat(4 * MiB)}.0.0`;
      // There is no world or checksum here, so the expected message also shows that the version is
      // checked before them.
      return JSON.stringify({ format: "ltworld", formatVersion: 2, minAppVersion });
    },
    "此世界书需要更新版本的软件。",
  ],
];
for (const [what, text, message] of hostile)
  test(`a file of ${what} is refused in time`, async () => {
    const input = text();
    // Measuring starts after the input is built, and counts processor time, so that waiting for
    // other processes does not matter. The value is in microseconds; divided by 1000 it must stay
    // below 3000 milliseconds.
    const start = process.cpuUsage();
    await expect(unpackWorld(input)).rejects.toThrow(new Error(message));
    expect(process.cpuUsage(start).user / 1000).toBeLessThan(3000);
  });

test("a file is measured in bytes", async () => {
  const text = "雾".repeat(100_000);
  // Each text takes 300,000 bytes, so 225 of them make 67.5 million, above the 67,108,864 of 64
  // MiB, with only 22.5 million characters. The first node is called "quay" because the opening
  // must exist for packing to get as far as the size.
  const nodes = Array.from({ length: 225 }, (_, i) => node(i ? `n${i}` : "quay", [], { text }));
  await expect(packWorld({ ...smallBook(), nodes })).rejects.toThrow("作品包超过 64 MiB，请减少素材后重试。");
});

test("an incoming book is new, another version, identical or a collision", () => {
  const shelf = [smallBook({ version: "0" }), smallBook({ version: 1 })];
  // The version is "1" here and 1 on the shelf. The expected collision shows that both count as
  // the same version, which leaves the differing content to decide.
  const edited = cloneTree(smallBook({ version: "1" }));
  Object.assign(edited.characters[0] as object, { description: "灯塔看守。" });
  expect(conflictOf(shelf, smallBook({ id: "other" }))).toBe("new");
  expect(conflictOf(shelf, smallBook({ version: 2 }))).toBe("version");
  expect(conflictOf(shelf, smallBook({ version: 1 }))).toBe("identical");
  expect(conflictOf(shelf, edited)).toBe("collision");
});

test("the manifest is made of the decoded bytes", async () => {
  // "abcd" needs padding in base64 and takes eight characters there, so a size of 4 can only come
  // from the decoded bytes.
  const [cover] = await mediaManifest(smallBook({ cover: addressOf("image/gif", "abcd") }));
  expect(cover).toEqual({ id: "cover", name: "cover", type: "image/gif", size: 4, sha256: hash("abcd") });
});
