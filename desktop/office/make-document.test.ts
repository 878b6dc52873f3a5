import Archive from "jszip";
import { expect, test } from "vitest";
import { extract } from "./extract-text";
import { column, makeDocument, tableRows } from "./make-document";

const make = async (format: string, text: string) => Buffer.from(await makeDocument(format, text, "渡船报告"));
const member = async (bytes: Buffer, name: string) => (await Archive.loadAsync(bytes)).file(name)?.async("string");

test("rows come from pipe tables and tabs, and columns have letters", () => {
  expect(tableRows("| 船 | 数 |\n|:--|--:|\n| 渡船 | 2 |\n\n---\n a\tb \n")).toEqual([
    ["船", "数"],
    ["渡船", "2"],
    ["---"],
    [" a", "b "],
  ]);
  expect([0, 25, 26, 701, 702].map(column)).toEqual(["A", "Z", "AA", "ZZ", "AAA"]);
  const start = process.cpuUsage();
  tableRows(`${" |".repeat(100_000)}x`);
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000);
});

test("a table opened elsewhere runs no formula", async () => {
  expect((await make("csv", '=1+1\t say "hi"\n\t -2\n')).toString()).toBe(`\ufeff"'=1+1"," say ""hi"""\r\n"","' -2"`);
});

test("a document comes back as it was written, without the signs that Office refuses", async () => {
  const text = "# 一\n正文\u0001\uffff <&>\n\n#### 四\n";
  const bytes = await make("docx", text);
  expect(await extract(bytes, "a.docx")).toBe("一\n正文 <&>\n\n#### 四\n");
  expect(await member(bytes, "word/document.xml")).toContain("Heading1");
});

test("a workbook holds numbers as numbers and everything else as text", async () => {
  const bytes = await make("xlsx", "1.50\t007\t1e3\t1234567890123456\t-0\t<b>\u0002");
  const sheet = (await member(bytes, "xl/worksheets/sheet1.xml")) ?? "";
  expect(sheet.match(/<v>[^<]*<\/v>/g)).toEqual(["<v>1.50</v>", "<v>-0</v>"]);
  expect(sheet).toContain('<c r="F1" t="inlineStr"><is><t xml:space="preserve">&lt;b&gt;</t></is></c>');
  expect(await extract(bytes, "a.xlsx")).toContain("工作表 交付成果\nA1=1.50\tB1=007");
});

const decks: [what: string, text: string, slides: string[]][] = [
  ["text before the first heading", "开头\n# 一\n正文", ["渡船报告\n开头", "一\n正文"]],
  ["a heading alone", "# 一\n## 二\n正文", ["一\n一", "二\n正文"]],
  ["nothing but a heading", "# 一", ["一\n一"]],
  [
    "words and signs beyond the usual ones",
    `# 一\nLa marée monte jusqu'aux marches de l'observatoire.\n${"🌊".repeat(43)}`,
    [`一\nLa marée monte jusqu'aux marches de l'obse\nrvatoire.\n${"🌊".repeat(42)}\n🌊`],
  ],
  ["long lines", `# 一\n${"潮".repeat(42 * 8 + 1)}`, ["一\n潮", "一（续）\n潮"]],
];
test.each(decks)("slides for %s", async (_what, text, slides) => {
  const shown = (await extract(await make("pptx", text), "a.pptx")).split(/\n?第 \d+ 页\n/).slice(1);
  expect(shown.map(slide => slide.replace(/潮+(\n潮+)*/, "潮"))).toEqual(slides);
});

test("what no table or presentation can be made of holds nobody up", async () => {
  const stuck = `|${" ".repeat(199_000)}雾`;
  const started = process.cpuUsage();
  expect(tableRows(stuck)).toEqual([["雾"]]);
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(1000);
  await expect(makeDocument("pptx", "# 潮\n".repeat(40_000), "")).rejects.toThrow("请导出为 DOCX。");
});
