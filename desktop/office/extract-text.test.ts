import Archive from "jszip";
import { describe, expect, test } from "vitest";
import { extract } from "./extract-text";

async function archive(members: Record<string, string>, comment = ""): Promise<Buffer> {
  const zip = new Archive();
  for (const [name, text] of Object.entries(members)) zip.file(name, text, { createFolders: false });
  return zip.generateAsync({ type: "nodebuffer", compression: "DEFLATE", comment });
}

const word = (body: string) => archive({ "word/document.xml": `<w:document><w:body>${body}</w:body></w:document>` });
const words = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;

const documents: [what: string, body: string, text: string][] = [
  [
    "runs, references and an empty paragraph",
    `<w:p>${words("潮 &amp; ")}${words("&#x4e2d;")}</w:p><w:p/><w:p>${words("二")}</w:p>`,
    "潮 & 中\n\n二",
  ],
  [
    "words around a text box, which is written down twice",
    `<w:p>${words("前")}<mc:AlternateContent><mc:Choice><w:p>${words("框")}</w:p></mc:Choice><mc:Fallback><w:p>${words("框")}</w:p></mc:Fallback></mc:AlternateContent>${words("后")}</w:p>`,
    "前后\n框",
  ],
  [
    "a phonetic guide",
    `<w:p><w:r><w:ruby><w:rt>${words("wù")}</w:rt><w:rubyBase>${words("雾")}</w:rubyBase></w:ruby></w:r>${words("港")}</w:p>`,
    "雾港",
  ],
  [
    "a tab and a line break",
    `<w:p><w:pPr><w:tabs><w:tab w:pos="720"/></w:tabs></w:pPr><w:r><w:t>12</w:t><w:tab/><w:t>34</w:t><w:br/><w:t>五</w:t></w:r></w:p>`,
    "12\t34\n五",
  ],
  ["a hyphen that ends no line", "<w:p><w:r><w:t>HT</w:t><w:noBreakHyphen/><w:t>2026</w:t></w:r></w:p>", "HT-2026"],
  [
    "a table, with an empty cell, a cell of two paragraphs and a table within",
    `<w:p>${words("费用")}</w:p><w:tbl><w:tr><w:tc><w:p>${words("项")}</w:p></w:tc><w:tc><w:p/></w:tc><w:tc><w:p>${words("额")}</w:p><w:p>${words("（元）")}</w:p></w:tc></w:tr><w:tr><w:tc><w:tbl><w:tr><w:tc><w:p>${words("灯")}</w:p></w:tc><w:tc><w:p>${words("油")}</w:p></w:tc></w:tr></w:tbl><w:p/></w:tc><w:tc><w:p>${words("5")}</w:p></w:tc></w:tr></w:tbl><w:p>${words("完")}</w:p>`,
    "费用\n项\t\t额 （元）\n灯 油\t5\n完",
  ],
  [
    "a table whose cells are joined, long, or only a frame",
    `<w:tbl><w:tr><w:tc><w:tcPr><w:gridSpan w:val="2"/></w:tcPr><w:p>${words("合计")}</w:p></w:tc><w:tc><w:p>${words("5")}</w:p></w:tc></w:tr><w:tr><w:tc><w:p>${words("记录")}</w:p></w:tc><w:tc><w:p>${words("雾".repeat(200))}</w:p><w:p>${words("灯")}</w:p></w:tc><w:tc><w:p>${words("7")}</w:p></w:tc></w:tr><w:tr><w:tc><w:p>${words("一")}</w:p><w:p>${words("二")}</w:p></w:tc></w:tr></w:tbl>`,
    `合计\t\t5\n记录\t${"雾".repeat(200)}\t7\n灯\n一\n二`,
  ],
  [
    "signs that aren't letters, without which figures and answers would be others",
    `<w:p><w:r><w:t>3</w:t><w:noBreakHyphen/><w:t>5 天，20</w:t><w:sym w:font="Symbol" w:char="F0B1"/><w:t>2</w:t></w:r></w:p><w:p><w:r><w:sym w:font="Wingdings 2" w:char="F052"/><w:t>是</w:t><w:sym w:font="Wingdings 2" w:char="F0A3"/><w:t>否</w:t><w:sym w:font="x" w:char="F0A3"/></w:r></w:p><w:p><w:r><w:fldChar><w:ffData><w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox></w:ffData></w:fldChar></w:r>${words("是")}<w:r><w:fldChar><w:ffData><w:checkBox><w:default w:val="0"/></w:checkBox></w:ffData></w:fldChar></w:r>${words("否")}</w:p>`,
    "3-5 天，20±2\n☑是□否\n☑是☐否",
  ],
  [
    "a formula",
    `<w:p>${words("为 ")}<m:oMath><m:nary><m:naryPr><m:chr m:val="∑"/></m:naryPr></m:nary><m:f><m:num><m:r><m:t>1</m:t></m:r></m:num><m:den><m:r><m:t>2</m:t></m:r></m:den></m:f><m:sSup><m:e><m:r><m:t>x</m:t></m:r></m:e><m:sup><m:r><m:t>3</m:t></m:r></m:sup></m:sSup></m:oMath>${words("。")}</w:p>`,
    "为 ∑(1)/(2)x ^(3)。",
  ],
  [
    "words that were moved while changes were recorded",
    `<w:p><w:moveFrom>${words("灯")}</w:moveFrom>${words("雾")}<w:moveTo>${words("灯")}</w:moveTo></w:p>`,
    "雾灯",
  ],
];
test.each(documents)("a Word document with %s", async (_what, body, text) => {
  expect(await extract(await word(body), "/x/稿.DOCX")).toBe(text);
});

test("slides follow their numbers", async () => {
  const slide = (text: string) => `<p:sld><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:sld>`;
  const deck = await archive({
    "ppt/slides/slide10.xml": slide(
      "十</a:t></a:r></a:p><a:p/><a:p><a:r><a:t>潮位 </a:t></a:r><a:r><a:t>213</a:t></a:r><a:br/><a:r><a:t>厘米",
    ),
    "ppt/slides/slide2.xml": slide("二"),
    "x.xml": "",
  });
  expect(await extract(deck, "a.pptx")).toBe("第 2 页\n二\n第 10 页\n十\n潮位 213 厘米");
});

test("paragraphs have the numbers that Word writes before them", async () => {
  const level = (at: number, format: string, text: string, more = "") =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/>${more}<w:lvlText w:val="${text}"/></w:lvl>`;
  const paragraph = (text: string, look: string) => `<w:p><w:pPr>${look}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
  const inList = (list: number, at = 0) => `<w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="${list}"/></w:numPr>`;
  const [clause, part] = ['<w:pStyle w:val="条"/>', '<w:pStyle w:val="款"/>'];
  const contract = await archive({
    "word/numbering.xml": `<w:numbering><w:abstractNum w:abstractNumId="7">${level(0, "chineseCounting", "第%1条", clause)}${level(1, "decimal", "%1.%2", `${part}<w:isLgl/>`)}</w:abstractNum><w:abstractNum w:abstractNumId="8">${level(0, "decimal", "%1)")}${level(1, "bullet", "•")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="7"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="8"/></w:num><w:num w:numId="3"><w:abstractNumId w:val="8"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride></w:num></w:numbering>`,
    "word/styles.xml": `<w:styles><w:style w:styleId="条"><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style><w:style w:styleId="款"><w:basedOn w:val="条"/></w:style></w:styles>`,
    "word/document.xml": `<w:body>${[
      ...Array.from({ length: 11 }, () => paragraph("标的", clause)),
      ...[paragraph("付款", clause), paragraph("预付", part), paragraph("尾款", part), paragraph("附则", clause)],
      paragraph("无号", `${clause}${inList(0)}`),
      ...[
        paragraph("甲", inList(2)),
        paragraph("点", inList(2, 1)),
        paragraph("乙", inList(2)),
        paragraph("丙", inList(3)),
      ],
    ].join("")}</w:body>`,
  });
  const lines = (await extract(contract, "a.docx")).split("\n").slice(9);
  expect(lines).toEqual([
    ...["第十条 标的", "第十一条 标的", "第十二条 付款", "12.1 预付", "12.2 尾款", "第十三条 附则"],
    ...["无号", "1) 甲", "点", "2) 乙", "1) 丙"],
  ]);
});

const signs: [format: string, text: string, numbers: string, start?: number][] = [
  ["upperRoman", "%1.", "I. II. III. IV."],
  ["lowerRoman", "(%1)", "(i) (ii) (iii) (iv)"],
  ["upperLetter", "%1.", "A. B. C. D."],
  ["ideographTraditional", "%1、", "甲、 乙、 丙、 丁、"],
  ["chineseLegalSimplified", "%1、", "壹、 贰、 叁、 肆、"],
  ["decimalEnclosedCircleChinese", "%1", "① ② ③ ④"],
  ["lowerLetter", "(%1)", "(z) (aa) (bb) (cc)", 26],
  ["upperRoman", "%1.", "XIX. XX. XXI. XXII.", 19],
  ["chineseLegalSimplified", "%1、", "玖、 壹拾、 壹拾壹、 壹拾贰、", 9],
  // A small file can hold a number that would fill the memory.
  ["decimal", "%1".repeat(100_000), ["1", "2", "3", "4"].map(sign => sign.repeat(50)).join(" ")],
];
test.each(signs)("a list that counts in %s", async (format, text, numbers, start = 1) => {
  const item = `<w:p><w:pPr><w:numPr><w:ilvl w:val="0.5"/><w:numId w:val="1"/></w:numPr></w:pPr>${words("灯")}</w:p>`;
  const list = await archive({
    "word/numbering.xml": `<w:numbering><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="${start}"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
    "word/document.xml": `<w:body>${item.repeat(4)}</w:body>`,
  });
  expect((await extract(list, "a.docx")).replaceAll(" 灯\n", " ").replace(/ 灯$/, "")).toBe(numbers);
});

test("clauses that count on from chapter to chapter keep their numbers", async () => {
  const level = (at: number, text: string, more = "") =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="chineseCounting"/>${more}<w:lvlText w:val="${text}"/></w:lvl>`;
  const levels = [level(0, "第%1章"), level(1, "第%2条", '<w:lvlRestart w:val="0"/>'), level(2, "（%3）")];
  const paragraph = (at: number) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="1"/></w:numPr></w:pPr></w:p>`;
  const rules = await archive({
    "word/numbering.xml": `<w:numbering><w:abstractNum w:abstractNumId="0">${levels.join("")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
    "word/document.xml": `<w:body>${[0, 1, 2, 1, 2, 0, 1].map(paragraph).join("")}</w:body>`,
  });
  expect((await extract(rules, "a.docx")).split(/\s+/).filter(Boolean)).toEqual(
    "第一章 第一条 （一） 第二条 （一） 第二章 第三条".split(" "),
  );
});

test("lists that a list style describes, and one that looks otherwise than the rest of its kind", async () => {
  const level = (at: number, format: string, text: string) =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl>`;
  const paragraph = (list: number, at: number) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="${list}"/></w:numPr></w:pPr></w:p>`;
  const rules = await archive({
    "word/numbering.xml": `<w:numbering><w:abstractNum w:abstractNumId="0"><w:numStyleLink w:val="条款"/></w:abstractNum><w:abstractNum w:abstractNumId="1"><w:styleLink w:val="条款"/>${level(0, "chineseCounting", "第%1条")}${level(1, "decimal", "%2.")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="1"/><w:lvlOverride w:ilvl="1">${level(1, "lowerLetter", "(%2)")}</w:lvlOverride></w:num></w:numbering>`,
    "word/document.xml": `<w:body>${[paragraph(1, 0), paragraph(1, 1), paragraph(2, 0), paragraph(2, 1)].join("")}</w:body>`,
  });
  expect((await extract(rules, "a.docx")).split(/\s+/).filter(Boolean)).toEqual(["第一条", "1.", "第二条", "(a)"]);
});

test("a level that a list leaves out counts all the same, and one without a start begins at 0", async () => {
  const levels = ["%1.", "%1.%2", "%1.%2.%3"].map(
    (text, at) =>
      `<w:lvl w:ilvl="${at}">${at < 2 ? '<w:start w:val="1"/>' : ""}<w:numFmt w:val="decimal"/><w:lvlText w:val="${text}"/></w:lvl>`,
  );
  const paragraph = (at: number) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="1"/></w:numPr></w:pPr></w:p>`;
  const rules = await archive({
    "word/numbering.xml": `<w:numbering><w:abstractNum w:abstractNumId="0">${levels.join("")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
    "word/document.xml": `<w:body>${[1, 0, 2, 1].map(paragraph).join("")}</w:body>`,
  });
  expect((await extract(rules, "a.docx")).split(/\s+/).filter(Boolean)).toEqual(["1.1", "2.", "2.1.0", "2.2"]);
});

test("charts and diagrams are told where they stand, on a slide and in a Word document", async () => {
  const points = (...texts: string[]) =>
    texts.map((text, at) => (text ? `<c:pt idx="${at}"><c:v>${text}</c:v></c:pt>` : "")).join("");
  const chart = `<c:chart><c:title><a:p><a:t>渡船</a:t></a:p></c:title><c:ser><c:tx>${points("乘客")}</c:tx><c:cat><c:formatCode>yyyy/m</c:formatCode>${points("46378", "46409", "46440")}</c:cat><c:val><c:formatCode>General</c:formatCode>${points("82", "", "31")}</c:val></c:ser></c:chart>`;
  const diagram = `<dgm:pt><a:p><a:t>船</a:t></a:p></dgm:pt><dgm:pt><a:p><a:t>港</a:t></a:p></dgm:pt>`;
  const targets = (folder: string) =>
    `<Relationships><Relationship Id="rId1" Target="${folder}charts/chart1.xml"/><Relationship Id="rId2" Target="${folder}diagrams/data1.xml"/></Relationships>`;
  const drawings = '<c:chart r:id="rId1"/><dgm:relIds r:dm="rId2"/>';
  const lines = ["渡船", "乘客\t2026-12-22=82\t2027-02-22=31", "船", "港"];
  const deck = await archive({
    "ppt/slides/slide1.xml": `<p:sld><a:p><a:t>前</a:t></a:p>${drawings}<a:p><a:t>后</a:t></a:p></p:sld>`,
    "ppt/slides/_rels/slide1.xml.rels": targets("../"),
    "ppt/charts/chart1.xml": chart,
    "ppt/diagrams/data1.xml": diagram,
  });
  expect((await extract(deck, "a.pptx")).split("\n")).toEqual(["第 1 页", "前", ...lines, "后"]);
  const document = await archive({
    "word/document.xml": `<w:body><w:p>${words("前")}${drawings}</w:p><w:p>${words("后")}</w:p></w:body>`,
    "word/_rels/document.xml.rels": targets(""),
    "word/charts/chart1.xml": chart,
    "word/diagrams/data1.xml": diagram,
  });
  expect((await extract(document, "a.docx")).split("\n")).toEqual(["前", ...lines, "后"]);
});

test("clauses that were deleted or moved away while changes were recorded have no number, and leave none out", async () => {
  const clause = (text: string, change = "") =>
    `<w:p><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr><w:rPr>${change}</w:rPr></w:pPr>${text}</w:p>`;
  const contract = await archive({
    "word/numbering.xml": `<w:numbering><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:lvlText w:val="%1."/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
    "word/document.xml": `<w:body>${[
      clause(words("标的")),
      clause("<w:del><w:r><w:delText>押金 20</w:delText><w:noBreakHyphen/></w:r></w:del>", "<w:del/>"),
      clause(`<w:moveFrom><w:del/>${words("违约")}</w:moveFrom>`, "<w:moveFrom/>"),
      clause(words("付款"), "<w:del/>"),
      clause(words("期限")),
      clause(`<w:moveTo>${words("违约")}</w:moveTo>`, "<w:moveTo/>"),
    ].join("")}<w:tr><w:tc>${clause("", "<w:del/>")}</w:tc><w:tc>${clause(words("甲"))}</w:tc></w:tr></w:body>`,
  });
  expect(await extract(contract, "a.docx")).toBe("1. 标的\n2. 付款期限\n3. 违约\n\t4. 甲");
});

test("a table's row on a slide is one line, with its empty cells", async () => {
  const cell = (...texts: string[]) => `<a:tc>${texts.map(text => `<a:p><a:t>${text}</a:t></a:p>`).join("")}</a:tc>`;
  const rows = [cell("项") + cell("预算") + cell("支出", "（元）"), cell("合计") + cell("") + cell("18")];
  const table = `<a:tbl>${rows.map(row => `<a:tr>${row}</a:tr>`).join("")}</a:tbl>`;
  const deck = await archive({ "ppt/slides/slide1.xml": `<p:sld><a:p><a:t>灯</a:t></a:p>${table}</p:sld>` });
  expect(await extract(deck, "a.pptx")).toBe("第 1 页\n灯\n项\t预算\t支出 （元）\n合计\t\t18");
});

test("a sheet has its name, and cells without content cost their neighbours nothing", async () => {
  const book = await archive({
    "xl/sharedStrings.xml": `<sst><si><t>船</t><rPh><t>chuán</t></rPh></si><si><r><t>渡</t></r><r><t>口</t></r></si></sst>`,
    "xl/workbook.xml": `<workbook><sheets><sheet name="航次" r:id="rId7"/></sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="rId7" Target="/xl/worksheets/sheet3.xml"/></Relationships>`,
    "xl/worksheets/sheet3.xml": `<worksheet><sheetData><row><c r="A1" t="s"><v>1</v></c><c r="B1"/><c r="C1"><f>1+1</f><v>2</v></c></row><row><c r="A2" t="inlineStr"><is><t>雾</t></is></c><c r="B2" t="s"><v>9</v></c></row></sheetData></worksheet>`,
  });
  expect(await extract(book, "a.xlsx")).toBe("工作表 航次\nA1=渡口\tC1=2\nA2=雾\tB2=");
});

test("cells whose program doesn't say where they stand keep their columns", async () => {
  const cell = (text: string) => `<c t="str"><v>${text}</v></c>`;
  const book = await archive({
    "xl/worksheets/sheet1.xml": `<worksheet><row><c/>${cell("预算")}${cell("支出")}</row><row r="5"><c r="Z5"/>${cell("灯")}</row><row>${cell("油")}</row></worksheet>`,
  });
  expect(await extract(book, "a.xlsx")).toBe("工作表 1\nB1=预算\tC1=支出\nAA5=灯\nA6=油");
});

test("a formula stands where no program has counted yet, and no 0", async () => {
  const sum = (value: string, type = "n") => `<c t="${type}"><f>SUM(A1:A2)</f><v>${value}</v></c>`;
  const sheet = `<worksheet><row>${sum("")}${sum("0")}${sum("7")}${sum("", "str")}</row></worksheet>`;
  const book = (more: string) =>
    archive({ "xl/workbook.xml": `<workbook><calcPr ${more}/></workbook>`, "xl/worksheets/sheet1.xml": sheet });
  expect(await extract(await book('fullCalcOnLoad="1"'), "a.xlsx")).toBe(
    "工作表 1\nA1==SUM(A1:A2)\tB1==SUM(A1:A2)\tC1=7\tD1=",
  );
  expect(await extract(await book(""), "a.xlsx")).toContain("\tB1=0\t");
});

test("a sheet's dates and times are read as they are shown, and other numbers as they are stored", async () => {
  const formats = ["14", "0", "170", "171", "172", "57", "20"];
  const book = await archive({
    "xl/styles.xml": `<styleSheet><numFmts><numFmt numFmtId="170" formatCode="yyyy&quot;年&quot;m&quot;月&quot;d&quot;日&quot;\\ hh:mm"/><numFmt numFmtId="171" formatCode="[Red]0.0&quot;days&quot;"/><numFmt numFmtId="172" formatCode="[h]:mm"/><numFmt numFmtId="173" formatCode="${"[".repeat(1_000_000)}"/></numFmts><cellStyleXfs><xf numFmtId="14"/></cellStyleXfs><cellXfs>${formats.map(id => `<xf numFmtId="${id}"/>`).join("")}</cellXfs></styleSheet>`,
    "xl/worksheets/sheet1.xml": `<worksheet><row>${formats.map((_, at) => `<c r="${at}" s="${at}"><v>${at === 6 ? "1.5" : "46378.604166666664"}</v></c>`).join("")}<c r="7" s="0" t="str"><v>待定</v></c><c r="8" t="b"><v>0</v></c><c r="9" s="0"><v>31</v></c></row></worksheet>`,
  });
  const stored = "46378.604166666664";
  const moment = "2026-12-22 14:30";
  const cells = [moment, stored, moment, stored, "1113086:30", moment, "36:00", "待定", "FALSE", "31"];
  expect(await extract(book, "a.xlsx")).toBe(`工作表 1\n${cells.map((text, at) => `${at}=${text}`).join("\t")}`);
});

test("a Word document's notes stand where they are referred to", async () => {
  const document = await archive({
    "word/footnotes.xml": `<w:footnotes><w:footnote w:id="-1"><w:p/></w:footnote><w:footnote w:id="2"><w:p>${words(" 不含税")}</w:p></w:footnote></w:footnotes>`,
    "word/endnotes.xml": `<w:endnotes><w:endnote w:id="2"><w:p>${words("港务局")}</w:p></w:endnote></w:endnotes>`,
    "word/document.xml": `<w:p>${words("2000")}<w:r><w:footnoteReference w:id="2"/></w:r>${words(" 元")}<w:r><w:endnoteReference w:id="2"/></w:r></w:p><w:p>${words("完")}</w:p>`,
  });
  expect(await extract(document, "a.docx")).toBe("2000（注：不含税） 元（注：港务局）\n完");
});

test("a Word document that was saved on the web", async () => {
  const book = await archive({ "word/document2.xml": "<w:p><w:t>潮</w:t></w:p>" });
  expect(await extract(book, "a.docx")).toBe("潮");
});

test("a workbook in UTF-16", async () => {
  const zip = new Archive();
  zip.file("xl/worksheets/sheet1.xml", Buffer.from('\ufeff<row><c r="A1"><v>5</v></c></row>', "utf16le"));
  expect(await extract(await zip.generateAsync({ type: "nodebuffer" }), "a.xlsx")).toBe("工作表 1\nA1=5");
});

test("a workbook whose program names its sheets and elements in its own way", async () => {
  const sheet = `<x:worksheet><x:sheetData><x:row><x:c r="A1" t="str"><x:v>潮位</x:v></x:c></x:row></x:sheetData></x:worksheet>`;
  const book = await archive({
    "xl/workbook.xml": `<x:workbook><x:sheets><x:sheet name="港" r:id="R1"/></x:sheets></x:workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="R1" Target="/xl/worksheets/sheet.xml"/></Relationships>`,
    "xl/worksheets/sheet.xml": sheet,
  });
  expect(await extract(book, "a.xlsx")).toBe("工作表 港\nA1=潮位");
});

test("a long text that thousands of cells cite isn't written out for each", async () => {
  const row = `<row>${`<c r="A1" t="s"><v>0</v></c>`.repeat(2000)}</row>`;
  const sheets = [1, 2].map(number => [
    `xl/worksheets/sheet${number}.xml`,
    `<worksheet><sheetData>${row}</sheetData></worksheet>`,
  ]);
  const shared = { "xl/sharedStrings.xml": `<sst><si><t>${"潮".repeat(10_000)}</t></si></sst>` };
  const book = await archive({ ...shared, ...Object.fromEntries(sheets) });
  await expect(extract(book, "a.xlsx")).rejects.toThrow("Office 内容过大或无效");
});

const plain: [what: string, bytes: Buffer, name: string, text: string | RegExp][] = [
  ["UTF-16 with its mark", Buffer.from("\ufeff潮", "utf16le"), "a.TXT", "潮"],
  ["UTF-8 with its mark", Buffer.from("\ufeff潮"), "a.md", "潮"],
  ["a picture by another name", Buffer.from([0x89, 0x50, 0]), "a.txt", /检测到二进制内容/],
  ["an older Chinese encoding", Buffer.from([0xb3, 0xb1]), "a.txt", "潮"],
  ["a Western one", Buffer.from("près", "latin1"), "a.txt", /另存为 UTF-8/],
  ["an unknown format", Buffer.from("潮"), "a.pdf", "不支持此文件格式"],
  ["no archive", Buffer.from("潮".repeat(30)), "a.docx", "Office 文件缺少有效 ZIP 索引"],
  ["a password, or an older program", Buffer.from("d0cf11e0a1b11ae1", "hex"), "a.docx", /没有密码的 DOCX/],
];
test.each(plain)("%s", async (_what, bytes, name, text) => {
  expect(await extract(bytes, name).catch(error => error.message)).toEqual(
    text instanceof RegExp ? expect.stringMatching(text) : text,
  );
});

describe("a forged archive", () => {
  const size = (bytes: Buffer, value: number) => {
    const header = bytes.indexOf(Buffer.from([0x50, 0x4b, 1, 2]));
    bytes.writeUInt32LE(value, header + 24);
    return bytes;
  };
  test("that understates a member is refused before it is inflated whole", async () => {
    const bomb = await archive({ "word/document.xml": "a".repeat(9 * 1024 * 1024) });
    await expect(extract(size(bomb, 10), "a.docx")).rejects.toThrow("Office 内容过大或已损坏");
    await expect(extract(size(await word(""), 10), "a.docx")).rejects.toThrow("Office 内容长度与索引不一致");
  });
  test("with a member that is too large is refused at once, one that nobody wants is not looked at", async () => {
    await expect(extract(size(await word(""), 9e6), "a.docx")).rejects.toThrow("Office 内容过大或无效");
    const other = await archive(
      { "media/film.xml": "", "word/document.xml": "<w:p><w:t>潮</w:t></w:p>" },
      "注".repeat(20_000),
    );
    expect(await extract(size(other, 9e8), "a.docx")).toBe("潮");
  });
});
