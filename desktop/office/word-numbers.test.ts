import { expect, test } from "vitest";
import { extract } from "./extract-text";
import { archive, words } from "./fixtures";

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
  ["none", "附%1", "附 附 附 附"],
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
    "word/numbering.xml": `<w:numbering><w:abstractNum w:abstractNumId="0"><w:numStyleLink w:val="条款"/></w:abstractNum><w:abstractNum w:abstractNumId="1"><w:styleLink w:val="条款"/>${level(0, "chineseCounting", "第%1条")}${level(1, "decimal", "%2.")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="1"/><w:lvlOverride w:ilvl="1">${level(1, "lowerLetter", "(%2)")}</w:lvlOverride><w:lvlOverride w:ilvl="3">${level(3, "decimal", "%4")}</w:lvlOverride></w:num></w:numbering>`,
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
