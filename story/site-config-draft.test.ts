import { expect, test } from "vitest";
import type { Draft } from "../contract/library";
import { validate } from "../contract/library-check";
import { importCardConfig } from "./character-card";
import { smallBook, smallLibrary } from "./fixtures";
import { importWebsiteConfig, syncSiteIdentity } from "./site-config-draft";

const library = (draft: Draft) => smallLibrary({ drafts: [draft] });

test("a configuration with numbers where texts belong makes a draft that the library takes", () => {
  const draft = importWebsiteConfig(
    JSON.stringify({
      name: 1984,
      tags: ["海港", 7],
      mode: "advanced",
      config: {
        ai_opening_statements: "\n雾散了。|灯亮了。",
        pre_chat_form: [
          { key: 1, label: 2, default: 3, options: ["四", "五"] },
          { key: "name", label: "姓名", required: 1 },
          { key: "note" },
          { key: " ", label: "来处" },
        ],
        secret: "sk",
      },
    }),
  );
  expect(() => validate(library(draft))).not.toThrow();
  expect(draft).toMatchObject({ mode: "advanced", book: { title: "1984", tags: ["海港"] } });
  expect(draft.book.nodes[0]).toMatchObject({ text: "雾散了。", ending: false });
  expect(draft.book.siteConfig).not.toHaveProperty("secret");
  expect(draft.book.identityFields).toMatchObject([
    { sourceKey: "1", label: "2", defaultValue: "3", options: ["四", "五"], required: false },
    { sourceKey: "name", label: "姓名", required: true },
  ]);
});

test("a configuration can't name pictures of this library", () => {
  const path = `/assets/stored/${"a".repeat(64)}.png`;
  const file = { name: path, cover: path, char_avatar: path, config: { bg_image: path, cg_images: [{ image: path }] } };
  const drafts = [
    importWebsiteConfig(JSON.stringify(file)),
    importCardConfig(JSON.stringify({ ...file, char_card: true })),
  ];
  expect(JSON.stringify(drafts)).not.toContain("/assets/stored/");
});

test.each([
  ["{", "请输入有效的网站配置 JSON。"],
  ["[]", "请选择网站创作页导出的作品配置，需包含 config 对象。"],
  ['{"config":{},"char_card":1}', "这是角色卡配置，请在独立角色卡入口使用。"],
  ['{"config":{"memory_limit":0}}', "请检查记忆轮数或目标分数范围。"],
  [`{"config":{},"summary":"${"潮".repeat(400_000)}"}`, "作品的简介、说明或标签过长。"],
])("refuses %.40s", (text, message) => expect(() => importWebsiteConfig(text)).toThrow(message));

test("a configuration of millions of brackets is refused at once, wherever they stand", () => {
  const nested = "[".repeat(10_000_000) + "]".repeat(10_000_000);
  const start = process.cpuUsage();
  expect(() => importWebsiteConfig(`{"config":{},"note":${nested}}`)).toThrow("请输入有效的网站配置 JSON。");
  expect(() => importCardConfig(`{"config":{},"char_card":true,"note":${nested}}`)).toThrow(
    "请选择网站导出的角色卡配置。",
  );
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(2000);
});

test("identity fields follow their form, and others stay", () => {
  const book = smallBook({
    identityFields: [
      { id: "own", label: "来历" },
      { id: "old", label: "姓名", sourceKey: "name" },
      { id: "gone", label: "年龄", sourceKey: "age" },
      { id: "port", label: "来处" },
    ],
    siteConfig: {
      pre_chat_form: [
        { key: "port", label: "出身" },
        { key: "name", label: "称呼" },
        { key: "name", label: "别名" },
      ],
    },
  });
  syncSiteIdentity(book, ["age"]);
  expect(book.identityFields?.map(({ id, label }) => [id, label])).toEqual([
    ["own", "来历"],
    ["port", "出身"],
    ["old", "称呼"],
    [expect.not.stringMatching("old"), "别名"],
  ]);
});

test("a card's configuration becomes one person in one free scene", () => {
  const { id, book } = importCardConfig(
    JSON.stringify({
      name: "闻舟 · 渡口",
      char_card: true,
      config: { pre_prompt: "摆渡人", opening_statement: "上船吧。" },
    }),
  );
  expect(book).toMatchObject({
    id,
    catalogKind: "character",
    characters: [{ id: "lead", name: "闻舟", description: "摆渡人" }],
    narration: { mode: "free", style: "摆渡人" },
    nodes: [{ text: "上船吧。", encounters: ["lead"], ending: false }],
  });
  expect(() => importCardConfig('{"config":{}}')).toThrow("请选择网站导出的角色卡配置。");
});
