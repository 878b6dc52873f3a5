import Archive from "jszip";
import { expect, test } from "vitest";
import { column } from "./column-letters";
import { extract } from "./extract-text";
import { makeDocument } from "./make-document";
import { tablesIn } from "./spreadsheet";

const make = async (format: string, text: string) => Buffer.from(await makeDocument(format, text, "渡船报告"));
const member = async (bytes: Buffer, name: string) => (await Archive.loadAsync(bytes)).file(name)?.async("string");

test("rows come from pipe tables and tabs, and columns have letters", () => {
  expect(tablesIn("| 船 | 数 |\n|:--|--:|\n| 渡\\|船 | 2 |\n\n---\n a\tb \n")).toEqual([
    [
      ["船", "数"],
      ["渡\\|船", "2"],
    ],
    [["---"]],
    [[" a", "b "]],
  ]);
  expect([0, 25, 26, 701, 702].map(column)).toEqual(["A", "Z", "AA", "ZZ", "AAA"]);
});

test("a table opened elsewhere runs no formula, and its amounts can be added up", async () => {
  expect((await make("csv", '=1+1\t say "hi"\n\t -2\n')).toString()).toBe(`\ufeff"'=1+1"," say ""hi"""\r\n"","' -2"`);
  const csv = await make(
    "csv",
    "| **¥-5,000.00** | 1.2万元 | -5+1 | $7 |\n| 5 [S1:L2]、[S1:L3] | 4（[S2:L1]） | 见 [S1:L9] |",
  );
  expect(csv.toString()).toBe(
    `\ufeff"-5000.00","12000","'-5+1","$7"\r\n"5","4","见 [S1:L9]","","[S1:L2]、[S1:L3] （[S2:L1]）"`,
  );
  // Excel would look for the amount in column US.
  const others = await make("csv", "-US$7\t+300\t-5%\t(2024)\t-\t--1");
  expect(others.toString()).toBe(`\ufeff"'-US$7","300","-5%","(2024)","-","'--1"`);
});

test("amounts with a decimal comma are added up as what they are", async () => {
  const csv = await make("csv", "| 12.500 | 1.234,50 | 3.5.2027 |\n| 2027 | 0,5 | a, b. |");
  expect(csv.toString()).toBe('\ufeff"12500","1234.50","3.5.2027"\r\n"2027","0.5","a, b."');
  // A comma that only ends a clause says nothing of the amounts in a table.
  const others = await make("csv", "In 2026,12% less.\n\n| 12,500 |");
  expect(others.toString()).toContain('"12500"');
});

test("a price that was struck out is no amount, and looks so in a workbook", async () => {
  const text = "| ~~5,000 **元**~~ 4,500 元 | ~~65~~ |";
  expect((await make("csv", text)).toString()).toBe(`\ufeff"~~5,000 元~~ 4,500 元","~~65~~"`);
  const book = await make("xlsx", text);
  expect(await extract(book, "a.xlsx")).toBe("工作表 交付成果\nA1=~~5,000 元~~ 4,500 元\tB1=~~65~~");
  expect(await member(book, "xl/worksheets/sheet1.xml")).not.toContain("~~");
});

test("an empty row keeps each table apart from what stands around it", async () => {
  const text = "\n# 费用\n\n各班\n| 班 | 额 |\n|---|--:|\n| 701 | 5 [S1:L2] |\n\n| 项 |\n|---|\n| 船 |\n\n说明\n\n完";
  const rows = ["费用", "各班", "", "班,额", "701,5,[S1:L2]", "", "项", "船", "", "说明", "完"];
  expect((await make("csv", text)).toString().slice(1).replaceAll('"', "").split("\r\n")).toEqual(rows);
  const cells = (await extract(await make("xlsx", text), "a.xlsx")).split("\n").slice(1);
  expect(cells.map(row => row.replace(/[A-Z]\d+=/g, "").replaceAll("\t", ","))).toEqual(rows);
  expect(cells.at(-1)).toBe("A11=完");
});

const documents: [text: string, words: string, look: RegExp][] = [
  ["# 一\n正文\u0001\uffff <&>\n\n#### 四\n", "一\n正文 <&>\n四", /"Heading1".*一.*正文.*"Heading4".*四/],
  [
    "**合计：**约 *三*~~四~~ `&lt;`",
    "合计：约 三~~四~~ &lt;",
    /<w:b\/>.*合计.*<w:i\/>.*三.*<w:strike\/>.*四.*Consolas/,
  ],
  ["一\n二<br>三  \n甲\t乙", "一\n二\n三\n甲\t乙", /一.*<w:br\/>.*二.*<w:br\/>.*三.*<w:br\/>.*甲.*<w:tab\/>/],
  [
    "- [x] 票\n- 灯\n  1. 船\n\n     港\n  2. [ ] 塔",
    "✓\t票\n灯\n1. 船\n港\n2. ☐ 塔",
    /"400".*票.*<w:ilvl w:val="0".*灯.*<w:ilvl w:val="1".*船.*"800".*港/,
  ],
  ["> 潮\n\n---", "潮\n", /<w:left .*潮.*<w:bottom /],
  [
    "| 项 | 额 |\n|---|--:|\n| 灯 | 4,560 |",
    "项\t额\n灯\t4,560\n",
    /<w:tblHeader\/>.*<w:b\/>.*项.*灯.*<w:jc w:val="right"\/>.*4,560/,
  ],
  [
    "**ضباب** كثيف.\n\n船\n\n| نقل |\n|---|",
    "ضباب كثيف.\n船\nنقل\n",
    /<w:bidi\/>.*<w:bCs\/><w:rtl\/>.*ضباب.*<w:pPr><\/w:pPr>.*船.*<w:bidiVisual\/>.*<w:bidi\/>.*نقل/,
  ],
  ["3 * 4 * 5 &lt;b&gt;&#1;&#xffff;\n>_< 好呀~1~3 天 [S1:L2]", "3 * 4 * 5 <b>\n>_< 好呀~1~3 天 [S1:L2]", /3 \* 4/],
  ["人数*单价*（1-税率）*12 元\n---\n潮", "人数*单价*（1-税率）*12 元\n\n潮", /^(?!.*Heading).*人数/],
  ["[潮汐](https://a.example) [闻舟](低声)", "潮汐 (https://a.example) [闻舟](低声)", /潮汐/],
];
test.each(documents)("a Word document of %j", async (text, words, look) => {
  const bytes = await make("docx", text);
  expect(await extract(bytes, "a.docx")).toBe(words);
  expect(await member(bytes, "word/document.xml")).toMatch(look);
});

const lists: [what: string, text: string][] = [
  ["that leave numbers out", "2. 船\n5. 灯\n7. 潮\n   1. 帆\n8. 港"],
  ["within each other", "1. 船\n   1. 帆\n   2. 桨\n      1. 柄\n2. 灯\n   1. 塔\n\n1. 潮\n   1. 汐"],
  ["of several kinds", "1. 船\n   1. 帆\n2. 灯\n   - 塔\n     1. 窗\n3. 潮\n   1. 汐\n   - 雾\n   2. 风\n- 港\n4. 岸"],
  ["with words between them", "1. 船\n   1. 帆\n\n      潮\n   2. 桨\n\n   雾\n\n   1. 灯\n\n岸\n\n2. 港\n\n   3. 塔"],
];
test.each(lists)("Word counts lists %s as they were written", async (_what, text) => {
  const bytes = await make("docx", text);
  const numbering = (await member(bytes, "word/numbering.xml")) ?? "";
  const levelsOf = (xml = "") =>
    [...xml.matchAll(/<w:lvl w:ilvl="(\d)"><w:start w:val="(\d+)"\/><w:numFmt w:val="(\w+)"/g)].map(
      ([, level, start, format]) => [level, { start: Number(start), format }] as const,
    );
  const counts = new Map<string, (number | undefined)[]>();
  const begun = new Set<string>();
  const written = [];
  const items = (await member(bytes, "word/document.xml"))?.matchAll(/<w:ilvl w:val="(\d)"\/><w:numId w:val="(\d+)"/g);
  for (const [, level = "", id] of items ?? []) {
    const [, root = "", own] =
      new RegExp(`<w:num w:numId="${id}"><w:abstractNumId w:val="(\\d+)"/>(.*?)</w:num>`).exec(numbering) ?? [];
    const [shared] = new RegExp(`<w:abstractNum w:abstractNumId="${root}">.*?</w:abstractNum>`).exec(numbering) ?? [];
    const { start, format } = new Map([...levelsOf(shared), ...levelsOf(own)]).get(level) ?? { start: 0 };
    // Lists with one root count together, and a list's own start holds from its first item on.
    const count = counts.get(root)?.slice(0, Number(level) + 1) ?? [];
    const isNew = own && !begun.has(`${id} ${level}`);
    begun.add(`${id} ${level}`);
    const last = isNew ? undefined : count[Number(level)];
    count[Number(level)] = last === undefined ? start : last + 1;
    counts.set(root, count);
    written.push(format === "bullet" ? "-" : `${count[Number(level)]}.`);
  }
  expect(written).toEqual(text.match(/^ *(?:-|\d+\.)(?= )/gm)?.map(sign => sign.trim()));
});

test("numbers that Word can't count to are typed", async () => {
  expect(await extract(await make("docx", "0. 港\n\n---\n\n99999. 塔"), "a.docx")).toBe("0.\t港\n\n99999.\t塔");
});

test("a workbook holds numbers as numbers and everything else as text", async () => {
  const bytes = await make("xlsx", "1.50\t007\t<b>\u0002\n| **98,600.00** | 5% | # **潮** |\n| 1 |");
  const sheet = (await member(bytes, "xl/worksheets/sheet1.xml")) ?? "";
  const styles = (await member(bytes, "xl/styles.xml")) ?? "";
  const formats = new Map(
    [...styles.matchAll(/numFmtId="(\d+)" formatCode="([^"]*)"/g)].map(([, id, code]) => [id, code]),
  );
  const looks = [...styles.matchAll(/<xf numFmtId="(\d+)"/g)].map(([, id]) => formats.get(id ?? ""));
  const numbers = [...sheet.matchAll(/s="(\d+)"><v>([^<]*)</g)].map(([, look, value]) => [value, looks[Number(look)]]);
  expect(numbers).toEqual([
    ["1.50", "0.00"],
    ["98600.00", "#,##0.00"],
    ["0.05", "0%"],
    ["1", "0"],
  ]);
  expect(await extract(bytes, "a.xlsx")).toBe(
    "工作表 交付成果\nA1=1.50\tB1=007\tC1=<b>\nA2=98600.00\tB2=5%\tC2=潮\nA3=1",
  );
});

test("amounts add up also where a workbook has no room for so many formats", async () => {
  const decimals = Array.from({ length: 14 }, (_, at) => `1.${"5".repeat(at + 1)}`);
  const signs = ["", "¥", "$", "€", "£", "US$", "HK$", "RMB", "CNY", "USD", "EUR", "HKD"];
  const amounts = signs.flatMap(sign => decimals.flatMap(amount => [`${sign}${amount}`, `${sign}${amount} 元`]));
  const sheet = await member(await make("xlsx", [...amounts, "1.5"].join("\n")), "xl/worksheets/sheet1.xml");
  expect(sheet?.match(/<v>1\.5+</g)).toHaveLength(amounts.length + 1);
});

const decks: [what: string, text: string, slides: string[]][] = [
  ["text before the first heading", "开头\n# 一\n正文", ["渡船报告\n开头", "一\n正文"]],
  ["a heading alone", "# 一\n## 二\n正文", ["一", "二\n正文"]],
  ["nothing but a heading", "# 一", ["一"]],
  ["nothing but a line", "---", ["渡船报告"]],
  [
    "lines that PowerPoint wraps",
    `# 一\nLa marée monte jusqu'aux marches de l'observatoire.\n${"🌊".repeat(43)}`,
    [`一\nLa marée monte jusqu'aux marches de l'observatoire.\n${"🌊".repeat(43)}`],
  ],
  [
    "a total that still fits",
    `# 一\n单位：元\n\n| 额 |\n|---|\n${"| 5 |\n".repeat(9)}| 45 |`,
    [`一\n单位：元\n额\n${"5\n".repeat(9)}45`],
  ],
  [
    "more than a slide holds",
    `# 一\n${"潮水。".repeat(14 * 10)}灯`,
    [`一\n${"潮水。".repeat(14 * 8)}`, `一（续）\n${"潮水。".repeat(14 * 2)}灯`],
  ],
  [
    "a paragraph that fits on the next slide",
    `# 一\n${"潮".repeat(42 * 6)}\n\n${"灯".repeat(42 * 6)}`,
    [`一\n${"潮".repeat(42 * 6)}`, `一（续）\n${"灯".repeat(42 * 6)}`],
  ],
  [
    "an amount where a slide ends",
    `# 一\n${"潮".repeat(80 * 4 + 13)} 4,560 元\n\n灯\n\n塔`,
    [`一\n${"潮".repeat(80 * 4)}`, `一（续）\n${"潮".repeat(13)} 4,560 元\n灯\n塔`],
  ],
  [
    "Markdown",
    "## **一**\n- *甲*\n  1. `乙`\n  0. 丁\n- [ ] 丙\n\n| 项 | 额 |\n|---|---|\n| 灯<br>塔 | 4,560 |\n\n---\n> 若 a &lt; b",
    ["一\n甲\n乙\n0.\t丁\n☐\t丙\n项\t额\n灯 塔\t4,560\n若 a < b"],
  ],
];
test.each(decks)("slides for %s", async (_what, text, slides) => {
  const shown = (await extract(await make("pptx", text), "a.pptx")).split(/\n?第 \d+ 页\n/).slice(1);
  expect(shown).toEqual(slides);
});

test("lists on slides have real signs and numbers, and bold words are bold", async () => {
  const slide = await member(
    await make("pptx", "- 灯**塔**\n\n  5. 船\n\n| 项 |\n|---|\n| **额** |"),
    "ppt/slides/slide1.xml",
  );
  const paragraphs = slide?.split("<a:p>").slice(2) ?? [];
  expect(paragraphs).toEqual([
    expect.stringMatching(/lvl="1".*buChar.*(?<! b="1")>.*灯.* b="1".*塔/),
    expect.stringMatching(/lvl="2".*startAt="5".*船/),
    expect.stringMatching(/ b="1".*项/),
    expect.stringMatching(/ b="1".*额/),
  ]);
});

test("a slide in Arabic runs from right to left", async () => {
  const slide = await member(await make("pptx", "# ضباب\n\nموج.\n\n船\n\n| نقل |\n|---|"), "ppt/slides/slide1.xml");
  const towards = slide
    ?.split("<a:p>")
    .slice(1)
    .map(line => [/<a:t>(.*?)</.exec(line)?.[1], /^<a:pPr[^>]*rtl=/.test(line)]);
  expect(towards).toEqual([
    ["ضباب", true],
    ["موج.", true],
    ["船", false],
    ["نقل", true],
  ]);
});

test("a list on a slide begins with its own number below another one", async () => {
  const text = "1. 船\n2. 帆\n   1. 桨\n3. 灯\n   1. 塔\n\n劣势：\n\n1. 潮\n2. 雾\n\n- 港\n\n1. 岸";
  const slide = await member(await make("pptx", text), "ppt/slides/slide1.xml");
  const numbers = slide?.match(/(?<=startAt=")\d+|\d+\.\t/g);
  expect(numbers).toEqual(["1", "2", "1", "3", "1", "1.\t", "2.\t", "1"]);
});

test("a table's amounts stay in their column, also on its further slides", async () => {
  const bytes = await make(
    "pptx",
    `| 项 | 预算 | 支出 |\n|---|--:|--:|\n${"| 灯 | 1 | 2 |\n".repeat(12)}| 合计 | | 24 |`,
  );
  const rows = ((await member(bytes, "ppt/slides/slide2.xml")) ?? "").split("<a:tr ").slice(1);
  const cells = rows.map(row => row.split("<a:tc>").slice(1));
  expect(cells.map(row => row.map(cell => /<a:t>(.*?)</.exec(cell)?.[1] ?? ""))).toEqual([
    ["项", "预算", "支出"],
    ...Array(3).fill(["灯", "1", "2"]),
    ["合计", "", "24"],
  ]);
  expect(cells.at(-1)?.map(cell => cell.includes('algn="r"'))).toEqual([false, true, true]);
});

test("rows whose dates and numbers just fit take one line each of a slide", async () => {
  const row = (what: string) => `| 2026-12-11 | ${what} | 云集生豆贸易 | 18500.00 | 周倩 | 0012736481 |`;
  const rows = ["耶加雪菲生豆 600 公斤，两批一起到货", ...Array(9).fill("生豆")].map(row);
  const text = ["| 日期 | 摘要 | 供应商 | 金额（元） | 经手人 | 发票号 |", `|${"---|".repeat(6)}`, ...rows].join("\n");
  const bytes = await make("pptx", text);
  expect(await member(bytes, "ppt/slides/slide2.xml")).toBeUndefined();
});

test("words below a table on a slide stand clear of it, also where long words leave lines half empty", async () => {
  const word = "considerations";
  const cells = [`${word} `.repeat(8), ...Array(5).fill(word)];
  const slide = await member(
    await make("pptx", `| a | b | c | d | e | f |\n|${"---|".repeat(6)}\n| ${cells.join(" | ")} |\n\n潮`),
    "ppt/slides/slide1.xml",
  );
  const [, table = 0, text = 0] = [...(slide ?? "").matchAll(/<a:off x="\d+" y="(\d+)"/g)].map(([, y]) => Number(y));
  // In inches, the header and 8 lines.
  const height = (text - table) / 914_400;
  expect(height).toBeGreaterThan(9 * 0.3);
  expect(height).toBeLessThan(11 * 0.3);
  // The table is drawn as high as the words below it expect, so that no program needs the same lines.
  const rows = [...(slide ?? "").matchAll(/<a:tr h="(\d+)"/g)].reduce((sum, [, row]) => sum + Number(row), 0);
  expect(height - rows / 914_400).toBeCloseTo(0.15);
});

test("amounts stand in one piece, however long the cells beside them are", async () => {
  const widths = async (total: string) => {
    const bytes = await make("docx", `| 项 | 说明 | 额 |\n|---|---|---|\n| 灯 | ${"潮水".repeat(99)} | ${total} |`);
    const grid = (await member(bytes, "word/document.xml"))?.matchAll(/<w:gridCol w:w="(\d+)"/g) ?? [];
    return [...grid].map(([, width]) => Number(width));
  };
  const [item = 0, note = 0, amount = 0] = await widths("1,234,567.00");
  expect((await widths("**1,234,567.00**"))[2]).toBeGreaterThan(amount);
  // In twentieths of a point, 12 signs of about 6 points.
  expect(amount).toBeGreaterThan(12 * 6 * 20);
  expect(note).toBeGreaterThan(2 * amount);
  expect(item).toBeLessThan(amount);
});

test("Office programs open what is far too long for them", async () => {
  const cell = "！".repeat(199_000);
  const slide = await member(await make("pptx", `| 项 | 注 |\n|---|---|\n| 灯 | ${cell} |`), "ppt/slides/slide1.xml");
  const text = await member(await make("pptx", cell), "ppt/slides/slide1.xml");
  const sizes = [...`${slide}${text}`.matchAll(/ (?:sz|cy)="(\d+)"/g)].map(([, size]) => Number(size));
  expect(Math.min(...sizes)).toBeGreaterThanOrEqual(100);
  expect(Math.max(...sizes)).toBeLessThan(2 ** 31);
  await expect(make("xlsx", cell)).rejects.toThrow("一格最多 32767 字");
  await expect(make("xlsx", "|1".repeat(16_385))).rejects.toThrow("一行最多 16384 格");
  const lists = await member(await make("docx", "1. 船\n\n灯\n\n".repeat(2100)), "word/document.xml");
  expect(lists?.match(/<w:numId w:val="\d+"/g)?.at(-1)).toBe('<w:numId w:val="2046"');
  expect(lists?.match(/>1\.<\/w:t><w:tab/g)).toHaveLength(2100 - 2046);
});

test("an amount in 亿 has room for all its figures", async () => {
  const sheet = await member(await make("xlsx", "| 项 | 额 |\n| 灯 | 12亿元 |"), "xl/worksheets/sheet1.xml");
  const [, amount] = [...(sheet ?? "").matchAll(/ width="(\d+)"/g)].map(([, width]) => Number(width));
  expect(amount).toBeGreaterThan("1,200,000,000元".length);
});

test("what no table or presentation can be made of holds nobody up", async () => {
  const stuck = `|${" ".repeat(199_000)}雾`;
  const started = process.cpuUsage();
  expect(tablesIn(stuck)).toEqual([[["雾"]]]);
  tablesIn(`${" |".repeat(100_000)}x`);
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(1000);
  await expect(makeDocument("pptx", "# 潮\n".repeat(40_000), "")).rejects.toThrow("请导出为 DOCX。");
  const nested = `${"- ".repeat(5000)}雾`;
  expect(await extract(await make("docx", nested), "a.docx")).toBe(nested);
  expect(await extract(await make("pptx", nested), "a.pptx")).toContain("雾");
});
