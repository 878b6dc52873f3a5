import { expect, test } from "vitest";
import type { WorldEntry } from "../contract/library";
import { checkRules, matchedEntries, publicRules } from "./author-rules";

const entry = (id: string, more: Partial<WorldEntry> = {}): WorldEntry => ({
  id,
  name: id,
  text: `${id}的来历`,
  ...more,
});
const namesOf = (entries: { id: string }[]) => entries.map(one => one.id);

const wrongIdentity = "身份表单的标识、字段名或选项有误。";
const wrongNarration = "叙事设置格式有误，记忆预算应在 1 到 100 轮内。";
const assets = [
  { id: "sea", type: "image/png" },
  { id: "waves", type: "video/mp4" },
];

const cases: [name: string, fields: object, errors: string[]][] = [
  ["no rules", {}, []],
  ["scene art", { assets, sceneArt: "sea", sceneArtMobile: "sea", motionCover: "waves" }, []],
  ["a still as motion cover", { assets, motionCover: "sea" }, ["作品场景图或动态封面引用无效。"]],
  ["a flag label for a reserved key", { flagLabels: JSON.parse('{"__proto__":"原型"}') }, ["状态变量的显示名称无效。"]],
  [
    "entries as a record",
    { worldEntries: { id: "" }, openingMode: "random" },
    ["当前开场模式需要至少一个候选开场。", "worldEntries 的配置格式有误。"],
  ],
  [
    "two nameless entries of one id",
    { worldEntries: [entry("灯塔", { name: "" }), entry("灯塔", { name: "" })] },
    ["世界条目标识重复。", "世界条目需要标识、名称和正文。"],
  ],
  [
    "entry members",
    {
      worldEntries: [
        {
          ...entry("a"),
          keywords: "海",
          refs: ["b"],
          priority: "9",
          visibility: "all",
          hidden: 1,
          requires: { a: [] },
        },
      ],
    },
    [
      "世界条目关键词或别名格式有误。",
      "世界条目引用了缺失的条目。",
      "世界条目优先级须为数字。",
      "世界条目可见范围无效。",
      "世界条目隐藏信息格式有误。",
      "世界条目触发条件格式有误。",
    ],
  ],
  [
    "an opening without node",
    { nodes: [{ id: "a" }], openings: [{ nodeId: "b", label: "夜航" }] },
    ["多开场需要有效的名称与节点。"],
  ],
  ["a reserved identity field", { identityFields: [{ id: "constructor", label: "姓名" }] }, [wrongIdentity]],
  [
    "a panel row without label",
    { panels: [{ title: "状态", items: [{ key: "hp" }] }] },
    ["状态面板需要标题和有效的变量行。"],
  ],
  ["a source without title", { source: { id: "a", version: 2 } }, ["来源作品信息格式有误。"]],
  ["narration without mode", { narration: { style: "冷静" } }, [wrongNarration]],
  ["a memory of half a turn", { narration: { mode: "free", memoryBudget: 12.5 } }, [wrongNarration]],
  ["site configuration first", { theme: "dark", siteConfig: null }, ["网站创作配置格式有误。", "正文主题无效。"]],
];
for (const [name, fields, errors] of cases) test(`checks: ${name}`, () => expect(checkRules(fields)).toEqual(errors));

test("a published book keeps its public mods and the known fields only", () => {
  const mod = { id: "m", name: "夜色", content: "", css: "", is_public: 1 };
  const rules = publicRules({
    source: { id: "a", title: "原作", secret: 1 },
    publishedMods: [
      { ...mod, draft: "草稿" },
      { ...mod, is_public: 0 },
    ],
    worldEntries: [{ ...entry("灯塔"), editorNote: "待改" }],
    panels: [{ title: "状态" }],
    siteConfig: { connection: {} },
    theme: "night",
    draftNotes: "私人",
  });
  expect(rules).toEqual({
    theme: "night",
    siteConfig: {},
    publishedMods: [mod],
    worldEntries: [entry("灯塔")],
    panels: [{ title: "状态", items: [] }],
    source: { id: "a", title: "原作" },
  });
  expect(Object.keys(rules)[0]).toBe("theme");
});

test("entries match by keyword and flags, most important first", () => {
  const worldEntries = [
    entry("无关", { keywords: ["沙漠"], aliases: ["雾港"] }),
    entry("常在"),
    entry("港口", { keywords: ["Harbor"], priority: 5 }),
    entry("码头", { keywords: ["harbor"], priority: 5 }),
    entry("空词", { keywords: [" "] }),
    entry("船票", { requires: { ticket: true }, priority: 9 }),
    entry("原型", { requires: { constructor: true } as never }),
  ];
  expect(namesOf(matchedEntries({ worldEntries }, "雾港 HARBOR", { ticket: true }))).toEqual([
    "船票",
    "港口",
    "码头",
    "常在",
  ]);
  expect(namesOf(matchedEntries({ worldEntries }, "", { ticket: 1 }))).toEqual(["常在"]);
});

test("only the narrator's prompt sees hidden notes", () => {
  const worldEntries = [
    entry("a", { hidden: "真凶" }),
    entry("b", { visibility: "narrator" }),
    entry("c", { visibility: "private" }),
  ];
  expect(matchedEntries({ worldEntries }, "")).toEqual([{ id: "a", name: "a", text: "a的来历" }]);
  const told = matchedEntries({ worldEntries }, "", {}, { audience: "model" });
  expect(told.map(one => [one.id, one.hidden])).toEqual([
    ["a", "真凶"],
    ["b", undefined],
  ]);
});
