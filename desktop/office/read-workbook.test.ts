import Archive from "jszip";
import { expect, test, vi } from "vitest";
import { extract } from "./extract-text";
import { archive } from "./fixtures";

test("a sheet has its name, and cells without content cost their neighbours nothing", async () => {
  const book = await archive({
    "xl/sharedStrings.xml": `<sst><si><t>船</t><rPh><t>chuán</t></rPh></si><si><r><t>渡</t></r><r><t>口</t></r></si></sst>`,
    "xl/workbook.xml": `<workbook><sheets><sheet name="航次" r:id="rId7"/></sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="rId7" Target="/xl/worksheets/sheet3.xml"/></Relationships>`,
    "xl/worksheets/sheet3.xml": `<worksheet><sheetData><row><c r="A1" t="s"><v>1</v></c><c r="B1"/><c r="C1"><f>1+1</f><v>2</v></c></row><row><c r="A2" t="inlineStr"><is><t>雾</t></is></c><c r="B2" t="s"><v>9</v></c></row></sheetData></worksheet>`,
  });
  expect(await extract(book, "a.xlsx")).toBe("工作表 航次\nA1=渡口\tC1=2\nA2=雾\tB2=");
});

test("words of a cell that are struck out are marked", async () => {
  const price = "<is><r><rPr><strike/></rPr><t>100</t></r><r><rPr><b/></rPr><t>200</t></r></is>";
  const book = await archive({
    "xl/worksheets/sheet1.xml": `<worksheet><row><c r="A1" t="inlineStr">${price}</c></row></worksheet>`,
  });
  expect(await extract(book, "a.xlsx")).toBe("工作表 1\nA1=~~100~~200");
});

test("cells are read as their style looks, but for words with a look of their own", async () => {
  const text = (runs: string) => `<c s="1" t="inlineStr"><is>${runs}</is></c>`;
  const cells = [
    text("<t>装修</t>"),
    '<c s="1"><v>65</v></c>',
    text("<r><t>100</t></r><r><rPr><b/></rPr><t>200</t></r>"),
    '<c s="2" t="str"><v>R</v></c>',
    '<c s="2"><v>3</v></c>',
    '<c s="0"><v>7</v></c>',
  ];
  const book = await archive({
    "xl/styles.xml": `<styleSheet><fonts><font><name val="宋体"/></font><font><strike/></font><font><strike val="0"/><name val="Wingdings 2"/></font></fonts><cellXfs>${[0, 1, 2].map(id => `<xf fontId="${id}"/>`).join("")}</cellXfs></styleSheet>`,
    "xl/worksheets/sheet1.xml": `<worksheet><row>${cells.join("")}</row></worksheet>`,
  });
  expect(await extract(book, "a.xlsx")).toBe("工作表 1\nA1=~~装修~~\tB1=~~65~~\tC1=~~100~~200\tD1=☑\tE1=3\tF1=7");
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

test("a sheet's numbers are read as they are shown, with all their digits", async () => {
  const formats = ["0", "14", "10", "46", "170", "4"];
  const book = await archive({
    "xl/styles.xml": `<styleSheet><numFmts><numFmt numFmtId="170" formatCode="0!.0,&quot;万&quot;"/></numFmts><cellStyleXfs><xf numFmtId="14"/></cellStyleXfs><cellXfs>${formats.map(id => `<xf numFmtId="${id}"/>`).join("")}</cellXfs></styleSheet>`,
    "xl/worksheets/sheet1.xml": `<worksheet><row>${formats.map((_, at) => `<c s="${at}"><v>46378.60</v></c>`).join("")}<c s="1" t="str"><v>待定</v></c><c t="b"><v>0</v></c><c><v>37.799999999999997</v></c><c><v>110101199001011234</v></c><c s="5"><v>-5.6843418860808015E-14</v></c></row></worksheet>`,
  });
  const cells = [
    "A1=46378.60",
    "B1=2026-12-22 14:24",
    "C1=4637860%",
    "D1=1113086:24",
    "E1=4.63786万",
    "F1=46378.60",
    "G1=待定",
    "H1=FALSE",
    "I1=37.8",
    "J1=110101199001011234",
    "K1=0",
  ];
  expect(await extract(book, "a.xlsx")).toBe(`工作表 1\n${cells.join("\t")}`);
});

test("hidden sheets, rows and columns are named as such", async () => {
  const book = await archive({
    "xl/workbook.xml": `<workbook><sheets><sheet name="旧稿" state="hidden" r:id="R1"/></sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="R1" Target="worksheets/sheet1.xml"/></Relationships>`,
    "xl/worksheets/sheet1.xml": `<worksheet><cols><col min="1" max="1"/><col min="2" max="1e999" hidden="1"/></cols><row hidden="1"><c><v>7</v></c></row><row hidden="0"><c><v>8</v></c></row><row hidden="1"/></worksheet>`,
  });
  expect(await extract(book, "a.xlsx")).toBe("工作表 旧稿（隐藏）\n（隐藏）B:XFD 列\n（隐藏）\tA1=7\nA2=8\n");
});

test("joined cells have their whole place, and texts their own signs", async () => {
  const book = await archive({
    "xl/sharedStrings.xml": "<sst><si><t>小组_x000D_\n奖金 _x005F_x1_</t></si></sst>",
    "xl/worksheets/sheet1.xml": `<worksheet><row><c r="A1" t="s"><v>0</v></c></row><row><c r="A2"><v>600</v></c><c r="B2"/></row><row><c r="A3" s="1"/></row><mergeCells><mergeCell ref="A2:A4"/></mergeCells></worksheet>`,
  });
  expect(await extract(book, "a.xlsx")).toBe("工作表 1\nA1=小组\r\n奖金 _x1_\nA2:A4=600\n");
});

test("the boxes on a sheet and the remarks on its cells stand behind its rows", async () => {
  const sheet = "<worksheet><row><c><v>20</v></c></row></worksheet>";
  const book = await archive({
    "xl/worksheets/sheet1.xml": sheet,
    "xl/worksheets/sheet2.xml": sheet,
    "xl/worksheets/_rels/sheet1.xml.rels": `<Relationships><Relationship Id="R1" Target="../drawings/drawing1.xml"/><Relationship Id="R2" Target="../comments1.xml"/></Relationships>`,
    "xl/comments1.xml": `<comments><authors><author>王总</author></authors><commentList><comment ref="A1"><text><r><t>王总:\n</t></r><r><t>压到 15</t></r></text></comment><comment ref="A2"><text><t>[线程批注]\n\n你的版本可读取。了解详细信息: https://x.test/?linkid=870924\n\n注释:\n含税吗</t></text></comment></commentList></comments>`,
    "xl/drawings/drawing1.xml":
      "<xdr:wsDr><a:p><a:r><a:t>以上价格</a:t></a:r><a:r><a:t>不含税</a:t></a:r></a:p></xdr:wsDr>",
  });
  expect(await extract(book, "a.xlsx")).toBe(
    "工作表 1\nA1=20\n以上价格不含税\nA1 批注：王总: 压到 15\nA2 批注：注释: 含税吗\n工作表 2\nA1=20",
  );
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

test("a long text that thousands of cells cite isn't read for each, even where their typeface shows nothing of it", async () => {
  const row = `<row>${`<c r="A1" t="s"><v>0</v></c>`.repeat(2000)}</row>`;
  const sheets = [1, 2].map(number => [
    `xl/worksheets/sheet${number}.xml`,
    `<worksheet><sheetData>${row}</sheetData></worksheet>`,
  ]);
  const shared = {
    "xl/sharedStrings.xml": `<sst><si><t>${"a".repeat(10_000)}</t></si></sst>`,
    "xl/styles.xml": `<styleSheet><fonts><font><name val="Wingdings"/></font></fonts><cellXfs><xf fontId="0"/></cellXfs></styleSheet>`,
  };
  const book = await archive({ ...shared, ...Object.fromEntries(sheets) });
  await expect(extract(book, "a.xlsx")).rejects.toThrow("Office 内容过大或无效");
});

test("the windows are served while a small sheet cites a long text thousands of times", async () => {
  const text = "<r><t>a</t></r><r><rPr/><t>b</t></r>".repeat(2400);
  const book = await archive({
    "xl/sharedStrings.xml": `<sst><si>${text}</si></sst>`,
    "xl/worksheets/sheet1.xml": `<worksheet><row>${'<c t="s"><v>0</v></c>'.repeat(2400)}</row></worksheet>`,
  });
  const turns = vi.spyOn(globalThis, "setImmediate");
  await extract(book, "a.xlsx");
  expect(turns.mock.calls.length).toBeGreaterThan(15);
});
