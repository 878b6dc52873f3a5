import { expect, test } from "vitest";
import { extract } from "./extract-text";
import { archive } from "./fixtures";

test("slides follow their numbers, and hidden ones are named as such", async () => {
  const slide = (text: string) => `<p:sld><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:sld>`;
  const deck = await archive({
    "ppt/slides/slide10.xml": slide(
      "十</a:t></a:r></a:p><a:p/><a:p><a:r><a:t>潮位 </a:t></a:r><a:r><a:t>213</a:t></a:r><a:br/><a:r><a:t>厘米",
    ),
    "ppt/slides/slide2.xml": slide("二"),
    "ppt/slides/slide3.xml": '<p:sld xmlns:p="x" show="0"/>',
    "x.xml": "",
  });
  expect(await extract(deck, "a.pptx")).toBe("第 2 页\n二\n第 3 页（隐藏）\n第 10 页\n十\n潮位 213 厘米");
});

test("slides that were moved or taken out of a deck are numbered as it shows them", async () => {
  const slide = (text: string) => `<p:sld><a:p><a:t>${text}</a:t></a:p></p:sld>`;
  const link = (number: number) => `<Relationship Id="R${number}" Target="slides/slide${number}.xml"/>`;
  const deck = await archive({
    "ppt/presentation.xml": `<p:presentation><p:sldIdLst><p:sldId id="258" r:id="R3"/><p:sldId id="256" r:id="R1"/></p:sldIdLst></p:presentation>`,
    "ppt/_rels/presentation.xml.rels": `<Relationships>${[1, 2, 3].map(link).join("")}</Relationships>`,
    "ppt/slides/slide1.xml": slide("报价"),
    "ppt/slides/slide2.xml": slide("旧报价"),
    "ppt/slides/slide3.xml": slide("摘要"),
  });
  expect(await extract(deck, "a.pptx")).toBe("第 1 页\n摘要\n第 2 页\n报价");
});

test("a table's row on a slide is one line, with its empty cells", async () => {
  const cell = (...texts: string[]) => `<a:tc>${texts.map(text => `<a:p><a:t>${text}</a:t></a:p>`).join("")}</a:tc>`;
  const rows = [
    cell("项") + cell("预算") + cell("支出", "（元）"),
    cell("灯") + cell("9") + cell("7"),
    cell("油") + cell("").replace("a:tc", 'a:tc vMerge="1"') + cell("2"),
    cell("合计") + cell("") + cell("18"),
  ];
  const table = `<a:tbl>${rows.map(row => `<a:tr>${row}</a:tr>`).join("")}</a:tbl>`;
  const deck = await archive({ "ppt/slides/slide1.xml": `<p:sld><a:p><a:t>灯</a:t></a:p>${table}</p:sld>` });
  expect(await extract(deck, "a.pptx")).toBe(
    "第 1 页\n灯\n项\t预算\t支出 （元）\n灯\t9\t7\n油\t（与上格合并）\t2\n合计\t\t18",
  );
});

test("a slide's words are read as they look, and its formulas in one line", async () => {
  const words = (look: string, text: string) => `<a:r>${look}<a:t>${text}</a:t></a:r>`;
  const paragraphs = [
    words('<a:rPr strike="sngStrike"/>', "100") + words('<a:rPr strike="noStrike"/>', "200 元"),
    words('<a:rPr><a:latin typeface="Wingdings"/></a:rPr>', "ü") + words("", "防水 \uf0e0 灯"),
    words('<a:rPr><a:sym typeface="Symbol"/></a:rPr>', "20\uf0b12 mm") + words("", "，成本 \uf0f25%"),
    `<mc:AlternateContent><mc:Choice><m:f><m:num><m:r><m:t>1</m:t></m:r></m:num><m:den><m:r><m:t>2</m:t></m:r></m:den></m:f></mc:Choice><mc:Fallback>${words("", " ")}</mc:Fallback></mc:AlternateContent>`,
  ];
  const deck = await archive({
    "ppt/slides/slide1.xml": `<p:sld>${paragraphs.map(text => `<a:p>${text}</a:p>`).join("")}</p:sld>`,
  });
  expect(await extract(deck, "a.pptx")).toBe("第 1 页\n~~100~~200 元\n✓防水 → 灯\n20±2 mm，成本 ↓5%\n(1)/(2)");
});

test("what a speaker has noted follows the slide, without its number", async () => {
  const number = '<a:p><a:fld type="slidenum"><a:t>1</a:t></a:fld></a:p>';
  const deck = await archive({
    "ppt/slides/slide1.xml": `<p:sld><a:p><a:t>潮位</a:t></a:p>${number}</p:sld>`,
    "ppt/slides/_rels/slide1.xml.rels": `<Relationships><Relationship Id="R1" Target="../notesSlides/notesSlide1.xml"/></Relationships>`,
    "ppt/notesSlides/notesSlide1.xml": `<p:notes><a:p><a:t>先说夜班。</a:t></a:p>${number}</p:notes>`,
  });
  expect(await extract(deck, "a.pptx")).toBe("第 1 页\n潮位\n备注：\n先说夜班。");
});
