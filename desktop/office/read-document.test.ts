import { expect, test } from "vitest";
import { extract } from "./extract-text";
import { archive, word, words } from "./fixtures";
import { readDocument } from "./read-document";

const lettered = (look: string, text: string) => `<w:r><w:rPr>${look}</w:rPr><w:t>${text}</w:t></w:r>`;
const struck = (text: string) => lettered("<w:strike/>", text);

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
    `<w:p><w:pPr><w:tabs><w:tab w:pos="720"/></w:tabs></w:pPr><w:r><w:t>12</w:t><w:tab/><w:t>34</w:t><w:ptab/><w:t>5</w:t><w:br/><w:t>五</w:t></w:r></w:p>`,
    "12\t34\t5\n五",
  ],
  [
    "a table, with an empty cell, a cell of two paragraphs and a table within",
    `<w:p>${words("费用")}</w:p><w:tbl><w:tr><w:tc><w:p>${words("项")}</w:p></w:tc><w:tc><w:p/></w:tc><w:tc><w:p>${words("额")}</w:p><w:p>${words("（元）")}</w:p></w:tc></w:tr><w:tr><w:tc><w:tbl><w:tr><w:tc><w:p>${words("灯")}</w:p></w:tc><w:tc><w:p>${words("油")}</w:p></w:tc></w:tr></w:tbl><w:p/></w:tc><w:tc><w:p>${words("5")}</w:p></w:tc></w:tr></w:tbl><w:p>${words("完")}</w:p>`,
    "费用\n项\t\t额 （元）\n灯 油\t5\n完",
  ],
  [
    "a table whose cells are joined, long, or only a frame",
    `<w:tbl><w:tr><w:tc><w:tcPr><w:gridSpan w:val="2"/></w:tcPr><w:p>${words("合计")}</w:p></w:tc><w:tc><w:p>${words("5")}</w:p></w:tc></w:tr><w:tr><w:tc><w:p>${words("记录")}</w:p></w:tc><w:tc><w:p>${words("雾".repeat(200))}</w:p><w:p>${words("灯")}</w:p></w:tc><w:tc><w:p>${words("7")}</w:p></w:tc></w:tr><w:tr><w:tc><w:p>${words("一")}</w:p><w:p>${words("二")}</w:p></w:tc></w:tr><w:tr><w:trPr><w:gridBefore w:val="1"/></w:trPr><w:tc><w:p>${words("灯")}</w:p></w:tc><w:tc><w:p>${words("8")}</w:p></w:tc></w:tr></w:tbl>`,
    `合计\t\t5\n记录\t${"雾".repeat(200)}\t7\n灯\n一\n二\n\t灯\t8`,
  ],
  [
    "a table whose cells are joined with those above them",
    `<w:tbl>${[
      ["灯具部", "甲", ' w:val="restart"'],
      ["", "乙", ""],
      ["油料部", "丙", ' w:val="restart"'],
    ]
      .map(
        ([above = "", name = "", merge]) =>
          `<w:tr><w:tc><w:tcPr><w:vMerge${merge}/></w:tcPr><w:p>${words(above)}</w:p></w:tc><w:tc><w:p>${words(name)}</w:p></w:tc></w:tr>`,
      )
      .join("")}</w:tbl>`,
    "灯具部\t甲\n（与上格合并）\t乙\n油料部\t丙",
  ],
  [
    "signs that aren't letters, without which figures and answers would be others",
    `<w:p><w:r><w:t>3</w:t><w:noBreakHyphen/><w:t>5 天，20</w:t><w:sym w:font="Symbol" w:char="F0B1"/><w:t>2</w:t><w:sym w:font="宋体" w:char="2103"/></w:r></w:p><w:p><w:r><w:sym w:font="Wingdings 2" w:char="F052"/><w:t>是</w:t><w:sym w:font="Wingdings 2" w:char="F0A3"/><w:t>否</w:t><w:sym w:font="x" w:char="F0A3"/></w:r></w:p><w:p><w:r><w:fldChar><w:ffData><w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox></w:ffData></w:fldChar></w:r>${words("是")}<w:r><w:fldChar><w:ffData><w:checkBox><w:default w:val="0"/></w:checkBox></w:ffData></w:fldChar></w:r>${words("否")}</w:p>`,
    "3-5 天，20±2℃\n☑是☐否\n☑是☐否",
  ],
  [
    "a formula",
    `<w:p>${words("为 ")}<m:oMath><m:nary><m:naryPr><m:chr m:val="∑"/></m:naryPr></m:nary><m:f><m:num><m:r><m:t>1</m:t></m:r></m:num><m:den><m:r><m:t>2</m:t></m:r></m:den></m:f><m:sSup><m:e><m:r><m:t>x</m:t></m:r></m:e><m:sup><m:r><m:t>3</m:t></m:r></m:sup></m:sSup></m:oMath>${words("。")}</w:p>`,
    "为 ∑(1)/(2)x ^(3)。",
  ],
  [
    "an integral, an interval and an absolute value",
    `<w:p><m:nary><m:naryPr/><m:sub><m:t>0</m:t></m:sub><m:e><m:t>x</m:t></m:e></m:nary><m:d><m:dPr><m:begChr m:val="["/></m:dPr><m:e><m:t>0,1</m:t></m:e></m:d><m:d><m:dPr><m:begChr m:val="|"/><m:endChr m:val="|"/></m:dPr><m:e><m:d><m:e><m:t>-3</m:t></m:e></m:d></m:e></m:d></w:p>`,
    "∫_(0)x [0,1 )|(-3 ) |",
  ],
  [
    "a power of ten, and a price with a note",
    `<w:p>${words("10")}${lettered('<w:vertAlign w:val="superscript"/>', "-6")}${words(" 米 500")}${lettered('<w:vertAlign w:val="superscript"/>', "1)")}</w:p>`,
    "10⁻⁶ 米 500¹)",
  ],
  [
    "a price that was struck out by hand",
    `<w:p><w:r><w:rPr><w:strike/><w:dstrike w:val="0"/></w:rPr><w:t>100</w:t></w:r>${words("200 元")}</w:p>`,
    "~~100~~200 元",
  ],
  [
    "struck-out words that come in pieces, around deleted ones and before a text box",
    `<w:p>${struck("100")}<w:del>${words("5")}</w:del>${struck(" 元")}<w:r><w:txbxContent><w:p>${words("框")}</w:p></w:txbxContent></w:r>${words("200 元")}</w:p>`,
    "~~100 元~~200 元\n框",
  ],
  [
    "letters of typefaces that show signs, as people tick boxes",
    `<w:p>${lettered('<w:rFonts w:ascii="Wingdings 2"/>', "R")}${words("是")}${lettered('<w:rFonts w:ascii="Wingdings 2"/>', "£")}${words("否 R")}<w:r><w:sym w:font="Symbol" w:char="F073"/><w:sym w:font="宋体" w:char="00B0"/></w:r></w:p>`,
    "☑是☐否 Rσ°",
  ],
  [
    "hidden words",
    `<w:p>${words("问")}${lettered("<w:vanish/>", "答")}${lettered('<w:vanish w:val="0"/>', "？")}</w:p>`,
    "问？",
  ],
  [
    "drawn words, such as a watermark",
    `<w:p><w:r><w:pict><v:shape><v:textpath string="作废"/></v:shape></w:pict></w:r>${words("〔2027〕3 号")}</w:p>`,
    "作废〔2027〕3 号",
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

test("words are struck out by their style where a program has compared two contracts", async () => {
  const run = (style: string, text: string) => lettered(`<w:rStyle w:val="${style}"/>`, text);
  const contract = await archive({
    "word/styles.xml": `<w:style w:styleId="old"><w:rPr><w:strike/></w:rPr></w:style><w:style w:styleId="new"><w:rPr><w:u/></w:rPr></w:style>`,
    "word/document.xml": `<w:p>${run("old", "86,000")}${run("new", "79,800")}${words(" 元")}</w:p>`,
  });
  expect(await extract(contract, "a.docx")).toBe("~~86,000~~79,800 元");
});

test("a chapter's title that was deleted while changes were recorded makes no title of the text behind it", async () => {
  const title = `<w:p><w:pPr><w:pStyle w:val="1"/><w:rPr><w:del/></w:rPr></w:pPr></w:p>`;
  const manuscript = await archive({
    "word/styles.xml": `<w:style w:styleId="1"><w:name w:val="heading 1"/></w:style>`,
    "word/document.xml": `<w:body>${title}<w:p>${words("她推开门。")}</w:p></w:body>`,
  });
  expect(await readDocument(manuscript, true)).toBe("她推开门。");
});

test("a Word document's notes and remarks stand where they are referred to", async () => {
  const document = await archive({
    "word/footnotes.xml": `<w:footnotes><w:footnote w:id="-1"><w:p/></w:footnote><w:footnote w:id="2"><w:p>${struck("2")}${words(" 税 3")}<w:r><w:noBreakHyphen/></w:r>${words("5%")}</w:p></w:footnote></w:footnotes>`,
    "word/endnotes.xml": `<w:endnotes><w:endnote w:id="2"><w:p>${words("港务局")}</w:p></w:endnote></w:endnotes>`,
    "word/comments.xml": `<w:comments><w:comment w:id="2" w:author="李工"><w:p w14:paraId="A1">${words("改为 5%")}</w:p></w:comment><w:comment w:id="3"><w:p w14:paraId="A2">${words("改好了")}</w:p></w:comment></w:comments>`,
    "word/commentsExtended.xml": `<w15:commentsEx><w15:commentEx w15:paraId="A1" w15:done="0"/><w15:commentEx w15:paraId="A2" w15:done="1"/></w15:commentsEx>`,
    "word/document.xml": `<w:p>${words("2000")}<w:r><w:footnoteReference w:id="2"/></w:r>${words(" 元")}<w:r><w:endnoteReference w:id="2"/></w:r></w:p><w:p>${words("完")}<w:r><w:commentReference w:id="2"/><w:commentReference w:id="3"/></w:r></w:p>`,
  });
  expect(await extract(document, "a.docx")).toBe("2000（注：~~2~~ 税 3-5%） 元（注：港务局）\n完（李工批注：改为 5%）");
});

test("what stands on every page of a Word document is told once, without page numbers or what a template has left", async () => {
  const head = (text: string) => `<w:hdr><w:p>${words(text)}</w:p></w:hdr>`;
  const members = ["header1", "header2", "header3", "footer1", "footer2"];
  const section = members.map(
    (member, at) => `<w:${member.slice(0, -1)}Reference w:type="${at === 2 ? "first" : "default"}" r:id="${member}"/>`,
  );
  const parts = {
    "word/document.xml": `<w:body><w:p><w:pPr><w:sectPr>${section[0]}${section[4]}<w:titlePg/></w:sectPr></w:pPr>${words("甲方")}</w:p><w:sectPr>${section.slice(0, 4).join("")}</w:sectPr></w:body>`,
    "word/_rels/document.xml.rels": `<Relationships>${members.map(member => `<Relationship Id="${member}" Target="${member}.xml"/>`).join("")}</Relationships>`,
    "word/header1.xml": head("合同编号：HT-18"),
    "word/header2.xml": head("合同编号：HT-18"),
    "word/header3.xml": head("合同编号：HT-07"),
    "word/footer1.xml": `<w:ftr><w:p>${words("第 1 页 共 5 页")}</w:p></w:ftr>`,
    "word/footer2.xml": `<w:ftr><w:p>${words("一式两份")}</w:p></w:ftr>`,
  };
  const document = await archive(parts);
  expect(await extract(document, "a.docx")).toBe("甲方\n（页眉：合同编号：HT-18）\n（页脚：一式两份）");
  const body = parts["word/document.xml"].replace("</w:sectPr></w:body>", "<w:titlePg/>$&");
  const letter = await archive({ ...parts, "word/document.xml": body });
  expect(await extract(letter, "a.docx")).toBe(
    "甲方\n（页眉：合同编号：HT-18）\n（页脚：一式两份）\n（页眉：合同编号：HT-07）",
  );
  expect(await readDocument(document, true)).toBe("甲方");
});

test("a Word document that was saved on the web", async () => {
  const book = await archive({ "word/document2.xml": "<w:p><w:t>潮</w:t></w:p>" });
  expect(await extract(book, "a.docx")).toBe("潮");
});

test("a Word document that only holds a web page is refused, not taken for an empty one", async () => {
  const document = await word('<w:altChunk r:id="htmlChunk"/><w:sectPr/>');
  await expect(extract(document, "a.docx")).rejects.toThrow("请用 Word 打开它，另存后重试。");
});
