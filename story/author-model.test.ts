import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import type { Book } from "../contract/library";
import {
  continueDraft,
  editorSnapshot,
  isBundledImage,
  isBundledVideo,
  newDraft,
  nextVersion,
  parseFlagText,
  portableWorld,
  readAsset,
} from "./author-model";
import { smallBook } from "./fixtures";
import { validateWorld } from "./package-world";

test("a new draft lacks nothing but its opening's text", () => {
  const { id, mode, book } = newDraft();
  expect([mode, book.id, book.title]).toEqual(["simple", id, "未命名世界"]);
  expect(id).toMatch(/^world-[0-9a-f-]{36}$/);
  expect(validateWorld(book).errors).toEqual(["「开场」需要标题和正文。"]);
  Object.assign(book.nodes[0] as object, { text: "雾。" });
  expect(validateWorld(book)).toEqual({ errors: [], warnings: [] });
});

test("a continued draft is a copy of the public book", () => {
  const book = smallBook();
  const draft = continueDraft({ ...book, note: 1 } as Book);
  draft.book.characters.pop();
  expect(draft).toMatchObject({ id: "harbour", mode: "advanced" });
  expect(draft.book).not.toHaveProperty("note");
  expect(book).toEqual(smallBook());
});

test("a snapshot doesn't follow later edits", () => {
  const book = smallBook({ assets: [{ id: "a", name: "a", type: "image/png", data: "data:" }] });
  const snapshot = editorSnapshot(book);
  Object.assign(book.assets?.[0] as object, { name: "b" });
  book.nodes[0]?.choices.pop();
  expect(snapshot).toEqual(smallBook({ assets: [{ id: "a", name: "a", type: "image/png", data: "data:" }] }));
  const bare = { ...smallBook(), characters: undefined, assets: undefined } as unknown as Book;
  expect(editorSnapshot(bare)).toMatchObject({ characters: [], assets: [] });
});

const versions: [version: string | number, next: string][] = [
  ["1.0.9", "1.0.10"],
  ["release-007", "release-8"],
  ["beta", "beta.1"],
  [2, "3"],
  ["20260101123456789012", "20260101123456789013"],
];
for (const [version, next] of versions)
  test(`${next} follows ${version}`, () => expect(nextVersion(version)).toBe(next));

const invalid = "变量名或值无效。值可以是文字、数字、布尔值或 null。";
const flagTexts: [text: string, read: object | string][] = [
  [" ", {}],
  ['{"已获钥匙":true,"coins":2,"name":"","none":null}', { 已获钥匙: true, coins: 2, name: "", none: null }],
  ["已获钥匙", '变量应使用 JSON 对象，例如 {"已获钥匙":true}。'],
  ["[]", "请输入键值对象。"],
  ["null", "请输入键值对象。"],
  ['{"a":{}}', invalid],
  ['{"a":1e999}', invalid],
  ['{"__proto__":1}', invalid],
  ['{" ":1}', invalid],
];
for (const [text, read] of flagTexts)
  test(`flags ${text}`, () => {
    if (typeof read === "string") expect(() => parseFlagText(text)).toThrow(new Error(read));
    else expect(parseFlagText(text)).toEqual(read);
  });

const fileOf = (type: string, bytes: number, name = "潮声.wav") => new File([new Uint8Array(bytes)], name, { type });
const MiB = 1024 * 1024;

for (const [type, proper] of [
  ["audio/x-m4a", "audio/mp4"],
  ["application/ogg", "audio/ogg"],
])
  test(`a sound that its browser calls ${type} is taken`, async () =>
    expect((await readAsset(fileOf(type as string, 9))).type).toBe(proper));

test("a chosen file becomes an asset", async () => {
  const asset = await readAsset(new File(["潮声"], "潮声.wav", { type: "audio/x-wav" }));
  const data = `data:audio/wav;base64,${Buffer.from("潮声").toString("base64")}`;
  expect(asset).toEqual({ id: expect.stringMatching(/^asset-/), name: "潮声.wav", type: "audio/wav", data });
  const largest = await readAsset(fileOf("image/png", 8 * MiB, ""));
  expect([largest.name, largest.data.length]).toEqual(["素材", 11_184_812 + "data:image/png;base64,".length]);
});

const refusals: [file: Parameters<typeof readAsset>[0], message: string][] = [
  [fileOf("image/svg+xml", 9), "请选择 PNG、JPEG、WebP、GIF、MP3、OGG、WAV、M4A、MP4 或 WebM。"],
  [fileOf("image/png", 0), "单个素材应大于 0 且不超过 8 MiB。"],
  [fileOf("image/png", 8 * MiB + 1), "单个素材应大于 0 且不超过 8 MiB。"],
  [{ name: "", type: "image/png", size: 9, arrayBuffer: async () => new ArrayBuffer(0) }, "素材数据无法读取。"],
  [{ name: "", type: "image/png", size: 9, arrayBuffer: () => Promise.reject() }, "读取素材失败，请重新选择文件。"],
];
for (const [file, message] of refusals)
  test(`a file of ${file.size} bytes of ${file.type}: ${message}`, () =>
    expect(readAsset(file)).rejects.toThrow(new Error(message)));

const bytesOf = (content: string) => new TextEncoder().encode(content).buffer;
const siteMedium = (content: string, extension: string) =>
  `assets/site-media/${createHash("sha256").update(content).digest("hex")}.${extension}`;
const fog = siteMedium("雾", "webp");
const film = siteMedium("潮", "mp4");
const embedded = (type: string, content: string) => `data:${type};base64,${Buffer.from(content).toString("base64")}`;

test("media of the application are known by their paths", () => {
  const paths = ["./assets/dunes.webp", fog, film, `/${fog}`, "assets/dunes.webp", siteMedium("雾", "png")];
  expect(paths.map(isBundledImage)).toEqual([true, true, false, false, false, false]);
  expect(paths.map(isBundledVideo)).toEqual([false, false, true, false, false, false]);
});

test("a portable copy carries the application's media, each read once", async () => {
  const book = smallBook({
    cover: "/assets/mist-harbor.webp",
    characters: [{ id: "wen", name: "闻舟", avatar: `/${fog}` }],
    assets: [
      { id: "film", name: "潮.mp4", type: "video/mp4", data: `/${film}` },
      { id: "own", name: "雾.png", type: "image/png", data: embedded("image/png", "雾") },
    ],
    siteConfig: { bg_image: fog, bg_mobile: "", char_avatar: "https://example.com/a.png", cg_images: [{ image: fog }] },
  });
  const contents = new Map([
    ["./assets/mist-harbor.webp", "港"],
    [fog, "雾"],
    [film, "潮"],
  ]);
  const loaded: string[] = [];
  const world = await portableWorld(book, async path => {
    loaded.push(path);
    return { ok: true, arrayBuffer: async () => bytesOf(contents.get(path) ?? "") };
  });
  expect(loaded).toEqual([...contents.keys()]);
  const picture = embedded("image/webp", "雾");
  expect(world).toMatchObject({
    cover: embedded("image/webp", "港"),
    characters: [{ avatar: picture }],
    assets: [{ data: embedded("video/mp4", "潮") }, { data: embedded("image/png", "雾") }],
    siteConfig: {
      bg_image: picture,
      bg_mobile: "",
      char_avatar: "https://example.com/a.png",
      cg_images: [{ image: picture }],
    },
  });
  expect(book.cover).toBe("/assets/mist-harbor.webp");
});

const failures: [what: string, load: Parameters<typeof portableWorld>[1], message: string][] = [
  ["missing", async () => ({ ok: false, arrayBuffer: async () => bytesOf("") }), "缺少内置作品素材。"],
  ["unreachable", () => Promise.reject(new TypeError("fetch failed")), "缺少内置作品素材。"],
  ["changed", async () => ({ ok: true, arrayBuffer: async () => bytesOf("雨") }), "内置作品素材校验失败。"],
];
for (const [what, load, message] of failures)
  test(`a ${what} medium of the application`, () =>
    expect(portableWorld(smallBook({ cover: fog }), load)).rejects.toThrow(new Error(message)));
