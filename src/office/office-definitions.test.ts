import { expect, test } from "vitest";
import type { Office } from "../../contract/office";
import { botDefinition, pluginDefinition, portablePlugin } from "./office-definitions";
import { officeStore, pluginEnabled } from "./office-store";

const plugin = {
  type: "lt-office-plugin",
  version: 1,
  kind: "keywords",
  name: " 找风险 ",
  permission: "selected-material",
  keywords: [" 风险 "],
  packageId: "my-risk_1",
};

const refusedPlugins: [change: object, error: string][] = [
  [{ version: 2 }, "需要 v1 声明式插件，权限为 selected-material"],
  [{ permission: "all" }, "需要 v1 声明式插件，权限为 selected-material"],
  [{ kind: "toString" }, "需要 v1 声明式插件，权限为 selected-material"],
  [{ author: "我" }, "插件包含未支持的字段"],
  [{ keywords: ["长".repeat(65)] }, "关键词格式不正确"],
  [{ keywords: [] }, "关键词检索插件需要至少一个关键词"],
  [{ packageId: "__proto__" }, "插件包 ID 无效"],
  [{ packageId: "a".repeat(65) }, "插件包 ID 无效"],
  [{ release: 1.5 }, "版本号需要为正整数"],
  [{ release: 0 }, "版本号需要为正整数"],
  [{ release: 100_000 }, "版本号需要为正整数"],
  [{ kind: "csvsum", groupBy: " " }, "分组表头为空或超过 64 字"],
  [{ example: "一" }, "自测需要同时指定示例与预期片段"],
  [{ name: "长".repeat(61) }, "插件名称为空或超过 60 字"],
];
test.each(refusedPlugins)("a plugin with %o is refused", (change, error) => {
  expect(() => pluginDefinition({ ...plugin, ...change })).toThrow(error);
});

test("a plugin's definition has one form, and every installed plugin travels in it", () => {
  const tidy = { ...plugin, name: "找风险", keywords: ["风险"], release: 1 };
  expect(pluginDefinition({ ...plugin, groupBy: "部门", example: "", expects: "" })).toEqual(tidy);
  expect(pluginDefinition({ ...plugin, kind: "csvsum" })).toEqual({
    ...tidy,
    kind: "csvsum",
    groupBy: "部门",
    sumBy: "金额",
  });
  for (const one of officeStore({ office: {} }).plugins)
    expect(portablePlugin(one)).toMatchObject({ packageId: one.id, name: one.name, keywords: one.keywords });
});

test("a bot comes without plugins that aren't installed", () => {
  const { plugins } = officeStore({ office: {} });
  const bot = { type: "lt-office-bot", version: 1, name: "核对", role: "核对数字", plugins: ["gone", "stats"] };
  expect(botDefinition(bot, plugins)).toMatchObject({ plugins: ["stats"], example: "", enabled: true });
  expect(() => botDefinition({ ...bot, plugins: Array(31).fill("stats") }, plugins)).toThrow("Bot 配置格式不正确");
  expect(() => botDefinition({ ...bot, role: " " }, plugins)).toThrow("Bot 职责为空或超过 4000 字");
});

test("an office is completed once, and a list that was emptied stays empty", () => {
  const db = { office: { bots: [] } };
  const store = officeStore(db);
  expect(store.plugins.map(one => one.kind)).toEqual([
    ...["outline", "numbers", "keywords", "stats", "csvsum", "csvcompare"],
  ]);
  expect(store).toMatchObject({ bots: [], spaces: [], workspaceId: "" });
  expect(officeStore({ office: {} }).bots).toHaveLength(3);
});

test("a workspace may switch a plugin for itself", () => {
  const store: Office = officeStore({ office: { pluginScopes: { _: { stats: false, gone: true } } } });
  const states = ["stats", "outline", "gone"].map(id => [pluginEnabled(store, id, ""), pluginEnabled(store, id, "a")]);
  expect(states).toEqual([
    [false, true],
    [true, true],
    [false, false],
  ]);
});
