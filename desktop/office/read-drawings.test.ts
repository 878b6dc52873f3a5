import { expect, test } from "vitest";
import { extract } from "./extract-text";
import { archive, words } from "./fixtures";

test("charts and diagrams are told where they stand, on a slide and in a Word document", async () => {
  const points = (...texts: string[]) =>
    texts.map((text, at) => (text ? `<c:pt idx="${at}"><c:v>${text}</c:v></c:pt>` : "")).join("");
  const chart = `<c:chart><c:title><a:p><a:t>渡船</a:t></a:p></c:title><c:ser><c:tx>${points("乘客")}</c:tx><c:cat><c:formatCode>yyyy/m</c:formatCode>${points("46378", "46409", "46440")}</c:cat><c:val><c:formatCode>General</c:formatCode>${points("82", "", "31")}</c:val></c:ser><c:title><a:p/><a:p><a:t>10 人</a:t></a:p></c:title></c:chart>`;
  const diagram = `<dgm:pt><a:p><a:t>船</a:t></a:p></dgm:pt><dgm:pt><a:p><a:t>港</a:t></a:p></dgm:pt>`;
  const targets = (folder: string) =>
    `<Relationships><Relationship Id="rId1" Target="${folder}charts/chart1.xml"/><Relationship Id="rId2" Target="${folder}diagrams/data1.xml"/></Relationships>`;
  const drawings = '<c:chart r:id="rId1"/><dgm:relIds r:dm="rId2"/>';
  const lines = ["渡船\t10 人", "乘客\t2026-12-22=82\t2027-02-22=31", "船", "港"];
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
