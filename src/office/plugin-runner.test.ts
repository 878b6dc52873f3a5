import { expect, test } from "vitest";
import type { MaterialPlugin, PluginKind } from "../../contract/office";
import { officeStore } from "./office-store";
import { csvRecords, type Material, runPlugin, selftestPlugin } from "./plugin-runner";

const { plugins } = officeStore({ office: {} });
const pluginOf = (kind: PluginKind) => plugins.find(plugin => plugin.kind === kind) as MaterialPlugin;

const table = "部门,金额\n财务,11\n财务,7";
const runs: [kind: PluginKind, materials: [name: string, text: string][], output: string][] = [
  ["outline", [["甲", "\n一\r\n \n二\n三\n四"]], "[S1:L2] 一\n[S1:L4] 二\n[S1:L5] 三"],
  ["outline", [["甲", ""]], "未找到匹配行。"],
  ["numbers", [["甲", "四\n４\n4"]], "[S1:L3] 4"],
  [
    "numbers",
    [["甲", "4\n".repeat(14)]],
    `${Array.from({ length: 12 }, (_, at) => `[S1:L${at + 1}] 4\n`).join("")}[S1] 另有 2 行没有列出`,
  ],
  [
    "keywords",
    [
      ["甲", "无"],
      ["乙", "风险：高"],
    ],
    "[S2:L1] 风险：高",
  ],
  ["stats", [["甲", "一\n"]], "[S1] 甲：2 字符，2 行"],
  ["stats", [], ""],
  ["csvsum", [["甲", table]], "财务：18 [S1:L2] [S1:L3]"],
  ["csvsum", [["信.docx", 'Dear Sir,\nthe 5" pipe']], "没有匹配表头的 CSV 材料。"],
  ["csvsum", [["甲.CSV", "金额 ,部门\n1,财务"]], "没有匹配表头的 CSV 材料。"],
  [
    "csvsum",
    [["甲", '部门,金额\n财务,0.1\n财务,0.2\n"行\n政",1.2e3\n财务,"1,200"\n, \n财务']],
    "财务：0.3 [S1:L2] [S1:L3]\n行\n政：1200 [S1:L4]\n待确认 [S1:L6] 缺少分组或数值\n待确认 [S1:L8] 缺少分组或数值",
  ],
  [
    "csvsum",
    [["甲", `部门,金额\n${"财务\n".repeat(22)}`]],
    `${Array.from({ length: 20 }, (_, at) => `待确认 [S1:L${at + 2}] 缺少分组或数值\n`).join("")}待确认 另有 2 行没有列出`,
  ],
  ["csvcompare", [["甲", table]], "多表核对需要两份含相同分组和数值表头的 CSV 材料。"],
  [
    "csvcompare",
    [
      ["甲", `${table}\n行政,1`],
      ["乙", "金额,部门\r\n18,财务\r\n"],
      ["丙", "随笔，没有表"],
    ],
    "一致 · 财务：甲 18 [S1:L2] [S1:L3] / 乙 18 [S2:L2]\n待确认差异 · 行政：甲 1 [S1:L4] / 乙 缺少分组",
  ],
];
test.each(runs)("%s over %j", (kind, materials, output) => {
  expect(
    runPlugin(
      pluginOf(kind),
      materials.map(([name, text]): Material => ({ name, text })),
    ),
  ).toBe(output);
});

test("a keyword is found in capitals too, and citations keep the task's numbers", () => {
  const plugin = { ...pluginOf("keywords"), keywords: ["ToDo"] };
  expect(runPlugin(plugin, [{ name: "甲", text: "TODO", sourceIndex: 4 }])).toBe("[S5:L1] TODO");
  expect(() => runPlugin({ ...plugin, permission: "all" as "selected-material" }, [])).toThrow("插件不具备运行权限");
});

test("records of a table keep their lines, quotes and blanks", () => {
  expect(csvRecords('甲,"他说""好""\n再见",\r\n乙\n')).toEqual([
    { line: 1, values: ["甲", '他说"好"\n再见', ""] },
    { line: 3, values: ["乙"] },
    { line: 4, values: [""] },
  ]);
  expect(() => csvRecords('甲,"乙')).toThrow("CSV 引号未闭合");
});

test("every kind passes its own test", () => {
  for (const plugin of plugins) expect(selftestPlugin(plugin)).toMatchObject({ ok: true });
  expect(selftestPlugin({ ...pluginOf("stats"), example: "一", expects: "9 行" })).toMatchObject({
    ok: false,
    output: "[S1] 自测样例：1 字符，1 行",
  });
});
