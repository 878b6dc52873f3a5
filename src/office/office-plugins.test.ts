import { expect, test } from "vitest";
import type { MaterialPlugin, PluginDefinition } from "../../contract/office";
import { pluginDefinition, portablePlugin } from "./office-definitions";
import { draftPlugin, installPlugin } from "./office-plugins";
import { officeStore } from "./office-store";

const definition = (release: number, more: object = {}): PluginDefinition =>
  pluginDefinition({
    type: "lt-office-plugin",
    version: 1,
    kind: "numbers",
    name: `第 ${release} 版`,
    permission: "selected-material",
    packageId: "mine",
    release,
    ...more,
  });

test("a higher release takes the place of the old one, and leaves nothing of it but its history", () => {
  const { plugins } = officeStore({ office: {} });
  const first = { example: "预算 7", expects: "7", kind: "csvsum", name: "旧" };
  let installed = installPlugin(plugins, definition(1, { ...first, example: "部门,金额\n财务,7", expects: "财务：7" }));
  installed = installed.map(plugin => (plugin.id === "mine" ? { ...plugin, enabled: false } : plugin));
  for (let release = 2; release <= 10; release++) installed = installPlugin(installed, definition(release));
  const mine = installed.at(-1) as MaterialPlugin;
  expect(mine).toMatchObject({ id: "mine", enabled: false, release: 10, name: "第 10 版" });
  for (const gone of ["groupBy", "sumBy", "example", "expects"]) expect(mine).not.toHaveProperty(gone);
  expect(mine.history?.map(one => one.release)).toEqual([2, 3, 4, 5, 6, 7, 8, 9]);
  expect(portablePlugin(mine)).toEqual(definition(10));
  expect(() => installPlugin(installed, definition(10))).toThrow("已安装相同或更高版本");
  expect(() => installPlugin(installed, definition(11, { example: "甲", expects: "乙" }))).toThrow(
    "新版自测未通过，已保留现有版本。预期片段：乙",
  );
});

const wishes: [wish: string, kind: string][] = [
  ["按部门汇总 CSV 金额", "csvsum"],
  ["核对两张表的金额", "csvcompare"],
  ["找出日期", "numbers"],
  ["每份有多少行数", "stats"],
  ["查找风险", "keywords"],
  ["首行", "outline"],
];
test.each(wishes)("%s makes a plugin of the kind %s that works", (wish, kind) => {
  const draft = draftPlugin(wish);
  expect(draft.kind).toBe(kind);
  expect(installPlugin([], pluginDefinition(draft))).toHaveLength(1);
});

test("a wish that nothing fits is refused", () => {
  expect(() => draftPlugin("写诗")).toThrow(/^可用模板包括/);
});
