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
  expect((await make("csv", "| **-5,000.00** | -5+1 |")).toString()).toBe(`\ufeff"-5,000.00","'-5+1"`);
});

const documents: [text: string, words: string, look: RegExp][] = [
  ["# 一\n正文\u0001\uffff <&>\n\n#### 四\n", "一\n正文 <&>\n四", /"Heading1".*一.*正文.*<w:b\/>.*四/],
  ["**合计：**约 *三*~~四~~ `&lt;`", "合计：约 三四 &lt;", /<w:b\/>.*合计.*<w:i\/>.*三.*<w:strike\/>.*四.*Consolas/],
  ["一\n二<br>三  \n甲\t乙", "一\n二\n三\n甲\t乙", /一.*<w:br\/>.*二.*<w:br\/>.*三.*<w:br\/>.*甲.*<w:tab\/>/],
  ["- [x] 票\n- 灯\n  1. 船\n\n     港", "☑\t票\n灯\n船\n港", /票.*<w:numPr>.*"400".*灯.*"800".*船.*"800".*港/],
  ["> 潮\n\n---", "潮\n", /<w:left .*潮.*<w:bottom /],
  [
    "| 项 | 额 |\n|---|--:|\n| 灯 | 4,560 |",
    "项\n额\n灯\n4,560\n",
    /<w:tblHeader\/>.*<w:b\/>.*项.*灯.*<w:jc w:val="right"\/>.*4,560/,
  ],
  ["3 * 4 * 5 &lt;b&gt;&#1;&#xffff;\n>_< 好呀~1~3 天 [S1:L2]", "3 * 4 * 5 <b>\n>_< 好呀~1~3 天 [S1:L2]", /3 \* 4/],
  ["人数*单价*12 元\n---\n潮", "人数*单价*12 元\n\n潮", /^(?!.*Heading).*人数/],
  ["[潮汐](https://a.example) [闻舟](低声)", "潮汐 (https://a.example) [闻舟](低声)", /潮汐/],
];
test.each(documents)("a Word document of %j", async (text, words, look) => {
  const bytes = await make("docx", text);
  expect(await extract(bytes, "a.docx")).toBe(words);
  expect(await member(bytes, "word/document.xml")).toMatch(look);
});

test("the lists of a Word document have the numbers that were written", async () => {
  const numbering = await member(await make("docx", "0. 船\n1. 灯\n4. 潮\n\n雾\n\n7. 港"), "word/numbering.xml");
  expect(numbering?.match(/<w:start w:val="[^1]"\/>/g)).toEqual([0, 4, 7].map(start => `<w:start w:val="${start}"/>`));
});

test("a workbook holds numbers as numbers and everything else as text", async () => {
  const bytes = await make(
    "xlsx",
    "1.50\t007\t1e3\t1234567890123456\t-0\t<b>\u0002\n| **98,600.00** | ¥-7,210.5 | 12,34 | $7 | 1,2345 | # **潮** | −7,680.00元 |",
  );
  const sheet = (await member(bytes, "xl/worksheets/sheet1.xml")) ?? "";
  const styles = (await member(bytes, "xl/styles.xml")) ?? "";
  const formats = [...styles.matchAll(/formatCode="([^"]*)"/g)].map(([, code = ""]) => code.replaceAll("&quot;", ""));
  const numbers = [...sheet.matchAll(/s="(\d+)"><v>([^<]*)</g)].map(([, style, value]) => [
    value,
    formats[Number(style)],
  ]);
  expect(numbers).toEqual([
    ["1.50", "0.00"],
    ["-0", "General"],
    ["98600.00", "#,##0.00"],
    ["-7210.5", "¥#,##0.0;¥-#,##0.0"],
    ["7", "$0"],
    ["-7680.00", "#,##0.00元;−#,##0.00元"],
  ]);
  expect(sheet).toContain(">潮</t>");
  expect(sheet).toContain('<c r="F1" t="inlineStr"><is><t xml:space="preserve">&lt;b&gt;</t></is></c>');
  expect(await extract(bytes, "a.xlsx")).toContain("工作表 交付成果\nA1=1.50\tB1=007");
});

const decks: [what: string, text: string, slides: string[]][] = [
  ["text before the first heading", "开头\n# 一\n正文", ["渡船报告\n开头", "一\n正文"]],
  ["a heading alone", "# 一\n## 二\n正文", ["一\n一", "二\n正文"]],
  ["nothing but a heading", "# 一", ["一\n一"]],
  [
    "lines that PowerPoint wraps",
    `# 一\nLa marée monte jusqu'aux marches de l'observatoire.\n${"🌊".repeat(43)}`,
    [`一\nLa marée monte jusqu'aux marches de l'observatoire.\n${"🌊".repeat(43)}`],
  ],
  ["more than a slide holds", `# 一\n${"潮".repeat(42 * 8 + 1)}`, ["一\n潮", "一（续）\n潮"]],
  ["an amount where a slide ends", `# 一\n${"潮".repeat(42 * 8 - 3)}4,560 元`, ["一\n潮", "一（续）\n4,560 元"]],
  [
    "Markdown",
    "## **一**\n- *甲*\n  2. `乙`\n  5. 丁\n- [ ] 丙\n\n| 项 | 额 |\n|---|---|\n| 灯<br>塔 | 4,560 |\n\n---\n> 若 a &lt; b",
    ["一\n• 甲\n　2. 乙\n　5. 丁\n☐ 丙", "一（续）\n项\n额\n灯\n塔\n4,560", "一（续）\n若 a < b"],
  ],
];
test.each(decks)("slides for %s", async (_what, text, slides) => {
  const shown = (await extract(await make("pptx", text), "a.pptx")).split(/\n?第 \d+ 页\n/).slice(1);
  expect(shown.map(slide => slide.replace(/潮+(\n潮+)*/, "潮"))).toEqual(slides);
});

test("a table's amounts stay in their column, also on its further slides", async () => {
  const bytes = await make(
    "pptx",
    `| 项 | 预算 | 支出 |\n|---|--:|--:|\n${"| 灯 | 1 | 2 |\n".repeat(8)}| 合计 | | 16 |`,
  );
  const rows = ((await member(bytes, "ppt/slides/slide2.xml")) ?? "").split("<a:tr ").slice(1);
  const cells = rows.map(row => row.split("<a:tc>").slice(1));
  expect(cells.map(row => row.map(cell => /<a:t>(.*?)</.exec(cell)?.[1] ?? ""))).toEqual([
    ["项", "预算", "支出"],
    ["合计", "", "16"],
  ]);
  expect(cells[1]?.map(cell => cell.includes('algn="r"'))).toEqual([false, true, true]);
});

test("what no table or presentation can be made of holds nobody up", async () => {
  const stuck = `|${" ".repeat(199_000)}雾`;
  const started = process.cpuUsage();
  expect(tableRows(stuck)).toEqual([["雾"]]);
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(1000);
  await expect(makeDocument("pptx", "# 潮\n".repeat(40_000), "")).rejects.toThrow("请导出为 DOCX。");
  const nested = `${"- ".repeat(5000)}雾`;
  expect(await extract(await make("docx", nested), "a.docx")).toBe(nested);
  expect(await extract(await make("pptx", nested), "a.pptx")).toContain("雾");
});
