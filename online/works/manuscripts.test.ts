import Archive from "jszip";
import { expect, test } from "vitest";
import { makeDocument } from "../../desktop/office/make-document";
import { readManuscript } from "./manuscripts";

async function read(filename: string, data: string | Buffer, encoding = "auto") {
  const data_base64 = Buffer.from(data).toString("base64");
  return (await readManuscript({ filename, data_base64, encoding })).preview;
}
const titles = async (text: string, filename = "盐.txt") =>
  (await read(filename, text)).content.chapters.map(({ title }) => title);

const manuscripts: [what: string, text: string, chapters: string[], filename?: string][] = [
  [
    "numbered chapters, and what stands before them",
    "给你。\n第一章 归航\n他回来了。\n第2章\n灯亮着。",
    ["", "第一章 归航", "第2章"],
  ],
  [
    "sentences that only sound like headings",
    "第一章\n第二回他没有来。\n第四回中既将母子等事略已表明，此回则暂不能写矣．\n第一节课讲的是潮水\n序言里说过。",
    ["第一章"],
  ],
  [
    "titles that follow their number closely, are long, or stand behind the name of the volume",
    "第一章你是谁？\n雾。\n卷一 第二章 灯\n亮。\n**第三章 潮**\n退。\nCHAPTER IV. The Rabbit Sends in a Little Bill\nFog.",
    ["第一章你是谁？", "卷一 第二章 灯", "第三章 潮", "CHAPTER IV. The Rabbit Sends in a Little Bill"],
  ],
  [
    "titles that end like sentences, and no chapter twice for a table of contents",
    "目录\n第一章 出发！\t1\n第二章\t你是谁？\t9\n第一章 出发！\n走。\n第二章 你是谁？\n我。",
    ["第一章 出发！", "第二章 你是谁？"],
  ],
  [
    "volumes, which go with their first chapter",
    "序章\n雾。\n第一卷 潮\n第一章 甲\n一。\n第二章 乙\n二。",
    ["序章", "第一卷 潮 · 第一章 甲", "第二章 乙"],
  ],
  [
    "volumes and extras whose numbers stand behind or in brackets",
    "卷一\n第一章 甲\n一。\n卷二 北岸\n第二章 乙\n二。\n卷三 他翻到了这里。\n番外（一）信\n三。\n番外篇\n四。",
    ["卷一 · 第一章 甲", "卷二 北岸 · 第二章 乙", "番外（一）信", "番外篇"],
  ],
  [
    "Markdown under the work's own title",
    "# 盐\n\n## **最后**一班船\n\n盐。\n\n## 面粉袋\n\n袋。",
    ["最后一班船", "面粉袋"],
    "盐.md",
  ],
  [
    "chapters in English",
    "Prologue\nFog.\nChapter One\nShe rowed.\nChapter and verse, he said.",
    ["Prologue", "Chapter One"],
  ],
  [
    "chapters in brackets, behind a mark, and in other languages",
    "【第一章 归航】\n雾。\n正文 第二章 灯\n亮。\nKapitel 3\nNebel.\nГлава 4\nТуман.\nエピローグ\n霧。",
    ["第一章 归航", "第二章 灯", "Kapitel 3", "Глава 4", "エピローグ"],
  ],
  [
    "chapters whose numbers are words in other languages",
    "الفصل الأوّل\nضباب.\nالفصل الثاني: البحر\nموج.\nГлава третья\nТуман.\nГлава семьи ушёл.\nViertes Kapitel\nNebel.\nCapítulo quinto\nNiebla.\n제6장 안개\n안개.\n後記\n霧。",
    ["الفصل الأوّل", "الفصل الثاني: البحر", "Глава третья", "Viertes Kapitel", "Capítulo quinto", "제6장 안개", "後記"],
  ],
];
test.each(manuscripts)("finds %s", async (_, text, chapters, filename) => {
  expect(await titles(text, filename)).toEqual(chapters);
});

const titlePages: [text: string, title: string, first: string, filename?: string][] = [
  ["盐\n\n第一章\n雾。", "盐", "第一章"],
  ["盐\n\n第一章\n雾。", "盐", "第一章", "盐 (1).txt"],
  ["灯亮着?\n\n第一章\n雾。", "灯亮着?", "第一章", "灯亮着_.txt"],
  ["《潮汐》\n作者：林晚\n\n第一章\n雾。", "潮汐", "第一章"],
  ["潮汐\r\n林晚　著\r\n第一章\r\n雾。", "潮汐", "第一章"],
  ["给母亲\n第一章\n雾。", "盐", ""],
  ["潮汐\n第一版，2024 年\n第一章\n雾。", "盐", ""],
  ["潮汐\n作者按：写于三年前，献给等船的人。\n第一章\n雾。", "盐", ""],
  ["The Tide\nBy the time the ship came, he was gone.\nChapter 1\nFog.", "盐", ""],
  ["The tide comes in\nby night and by day\nChapter 1\nFog.", "盐", ""],
  [`${"灯塔上的人每天傍晚都去点灯。".repeat(4)}\n作者：林晚\n第一章\n雾。`, "盐", ""],
  ["# 潮汐\n## 第一卷\n### 甲\n雾。", "潮汐", "第一卷 · 甲", "盐.md"],
  ["# 第一卷\n## 甲\n雾。", "盐", "第一卷 · 甲", "盐.md"],
  ["# 潮汐\n*作者：林晚*\n## 甲\n雾。", "潮汐", "甲", "盐.md"],
  ["# 潮汐\n给母亲\n## 甲\n雾。", "盐", "潮汐", "盐.md"],
];
test.each(titlePages)(
  "takes a title from its page, and makes no chapter of it: %j",
  async (text, title, first, name) => {
    const preview = await read(name ?? "盐.txt", text);
    expect([preview.title, preview.content.chapters[0]?.title]).toEqual([title, first]);
  },
);

const bodies: [what: string, text: string, body: string][] = [
  ["lines without blank ones between them", "　　一。\n　　二。", "一。\n\n二。"],
  ["indented lines in spite of blank ones", "　　一。\n　　二。\n\n　　三。", "一。\n\n二。\n\n三。"],
  ["sentences whose blank lines only part scenes", "一。\n二。\n三。\n\n四。", "一。\n\n二。\n\n三。\n\n四。"],
  ["verses between blank lines", "潮来，\n潮去。\n\n灯亮。", "潮来，\n潮去。\n\n灯亮。"],
];
test.each(bodies)("makes paragraphs of %s", async (_, text, body) => {
  expect((await read("a.txt", text)).content.chapters[0]?.text).toBe(body);
});

test("reads older Chinese files, Word files, and Markdown without its marks", async () => {
  const word = Buffer.from(await makeDocument("docx", "第一章 归航\n他回来了。", "盐"));
  expect((await read("a.docx", word)).content.chapters.at(-1)).toMatchObject({ title: "第一章 归航" });
  const styled = Buffer.from(await makeDocument("docx", "# 潮\n## 归航\n他回来了。\n## 灯\n亮着。", "盐"));
  const { chapters } = (await read("a.docx", styled)).content;
  expect(chapters.map(({ title }) => title)).toEqual(["归航", "灯"]);
  const old = Buffer.from([0xb3, 0xb1, 0xcb, 0xae]);
  expect((await read("a.txt", old)).content.chapters[0]?.text).toBe("潮水");
  const marked = "> 他说：**不**要 ***回头***。A**好** *了* \n\n&emsp;&emsp;[灯](http://a.example/) ![塔](t.png)";
  expect((await read("a.md", marked)).content.chapters[0]?.text).toBe("他说：不要 回头。A好 了\n\n灯");
  expect((await read("a.md", "雾。\n\n灯<br />塔\\\n船")).content.chapters[0]?.text).toBe("雾。\n\n灯\n塔\n船");
  const unmarked =
    "snow_white_07 138****8000 139****8001 3*4*5 (*￣▽￣*) ^_^ >_< *_* \\(^o^)/ _(:з」∠)_ (´・ω・`) ____年";
  expect((await read("a.md", unmarked)).content.chapters[0]?.text).toBe(unmarked);
});

test("finds the chapters that a word processor has numbered by itself", async () => {
  const heading = '<w:p><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:p>';
  const word = new Archive()
    .file(
      "word/document.xml",
      `<w:body>${heading}<w:p><w:t>雾。</w:t></w:p>${heading}<w:p><w:t>灯。</w:t></w:p></w:body>`,
    )
    .file(
      "word/numbering.xml",
      '<w:numbering><w:abstractNum w:abstractNumId="1"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:lvlText w:val="第%1章"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num></w:numbering>',
    );
  const { chapters } = (await read("a.docx", await word.generateAsync({ type: "nodebuffer" }))).content;
  expect(chapters.map(({ title }) => title)).toEqual(["第1章", "第2章"]);
});

test("says so when a Word file has footnotes, which don't come in", async () => {
  const word = new Archive().file("word/document.xml", "<w:p><w:t>雾</w:t><w:footnoteReference/></w:p>");
  const { warnings } = await read("a.docx", await word.generateAsync({ type: "nodebuffer" }));
  expect(warnings).toContain("脚注和尾注没有导入，请自行补上。");
});

test("a file that is one long line keeps nobody waiting", async () => {
  const length = 200_000;
  for (const text of [
    `# a${" ".repeat(length)}b`,
    "_a ".repeat(length / 3),
    "[".repeat(length),
    "a@".repeat(length),
    "www.".repeat(length),
  ])
    expect((await read("a.md", text)).content.chapters).toHaveLength(1);
}, 5000);

const refused: [what: string, name: string, data: Buffer, status: number | undefined][] = [
  ["another kind of file", "a.rtf", Buffer.from("x"), 415],
  ["a file that is too large", "a.txt", Buffer.alloc(2 * 1024 * 1024 + 1, "a"), 413],
  ["too many chapters", "a.txt", Buffer.from("第1章\n字\n".repeat(501)), 413],
  ["nothing but headings", "a.txt", Buffer.from("第一章\n第二章"), undefined],
  ["headings without end", "a.txt", Buffer.from("第一章\n".repeat(200_000)), 413],
  ["lines without end", "a.txt", Buffer.from("a\n".repeat(1_000_000)), 413],
  ["a Word file that is none", "a.docx", Buffer.from("PK no archive"), undefined],
];
test.each(refused)("refuses %s", async (_, name, data, status) => {
  await expect(read(name, data)).rejects.toMatchObject(status ? { status } : { message: expect.any(String) });
});
