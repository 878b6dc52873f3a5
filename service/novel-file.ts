import type { NovelChapter } from "../contract/novel";
import { html, trusted } from "../kit/markup";
import { emphasised, withoutEmphasis } from "../kit/reply-text";
import { languageOf } from "../kit/text-language";
import { withoutNumber } from "../story/plain-text";

/** A novel as its readers get it. */
interface BoundNovel {
  title: string;
  chapters: (Pick<NovelChapter, "title" | "text"> & { pictures: { url: string; name: string }[] })[];
}

export function novelText({ title, chapters }: BoundNovel): string {
  const headings = headingsOf(chapters);
  const bound = chapters.map(({ text }, at) => `${headings[at]}\n\n${inPrint(text)}`);
  return [title, ...bound].join("\n\n\n");
}

/** A chapter for readers who get letters alone. */
export const inPrint = (text: string): string => withoutEmphasis(plainLines(text));

/** Models begin quotations and headings with signs that no book has. */
const plainLines = (text: string): string => text.replace(/^([^\S\n]*)(?:>+(?: +|$)|#{1,4} +)+/gm, "$1");

/** One file that opens in any browser, with its pictures in it and nothing from elsewhere. */
export function novelPage({ title, chapters }: BoundNovel): string {
  const headings = headingsOf(chapters);
  return html`<!doctype html>
<html lang="${writtenIn(chapters)}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'; base-uri 'none'">
<title>${title}</title>
<style>${pageStyle}</style>
</head>
<body>
<main>
<h1 dir="auto">${title}</h1>
<nav id="contents">
<h2>目录</h2>
<ol>
${headings.map((heading, at) => html`<li><a href="#ch-${at}">${heading}</a></li>\n`)}</ol>
</nav>
${chapters.map(
  (chapter, at) => html`<section id="ch-${at}">
<h2>${headings[at]}</h2>
${paragraphs(chapter.text).map(text => html`<p dir="auto">${brokenLines(text)}</p>\n`)}${chapter.pictures.map(
  ({ url, name }) => html`<figure><img src="${url}" alt="${name}"></figure>\n`,
)}<a class="back" href="#contents">返回目录</a>
</section>
`,
)}</main>
</body>
</html>
`.toString();
}

/** As writers number chapters themselves, or tell that one has no number. */
const isNumbered = (title: string): boolean =>
  withoutNumber(title) !== title.trim() ||
  /^\s*(?:第\s*[\d零〇一二三四五六七八九十百千两]+\s*[章回]|序章|楔子|尾[声聲]|番外|[后後][记記]|prologue|epilogue)/i.test(
    title,
  );

/**
 * A second number would contradict the writer's as soon as there is a prologue. A scene that was played for long makes several
 * chapters of one title, which nothing else would tell apart.
 */
function headingsOf(chapters: BoundNovel["chapters"]): string[] {
  const isForeign = writtenIn(chapters) === "und";
  return chapters.map(({ title }, index) => {
    const isAlone = chapters.every((other, at) => at === index || other.title !== title);
    if (isAlone && isNumbered(title)) return title;
    return isForeign ? `${index + 1}. ${title}` : `第 ${index + 1} 章　${title}`;
  });
}

const writtenIn = (chapters: BoundNovel["chapters"]): string =>
  languageOf(chapters.map(({ text }) => text).join("\n")) ?? "zh-CN";

/** The page indents by itself, so the blanks that a text begins its lines with would push them in twice. */
const paragraphs = (text: string): string[] =>
  plainLines(text)
    .split(/\n\s*\n/)
    .filter(block => block.trim())
    .map(block => block.replace(/^[^\S\n]+/gm, ""));

/** Word processors take a line break in the source for a blank, and would run a whole dialogue together. */
const brokenLines = (text: string): unknown[] =>
  text.split("\n").map((line, at) => (at ? html`<br>${emphasised(line)}` : emphasised(line)));

/** With `text-autospace` on the body, word processors underline the whole book. */
const pageStyle = trusted(`
:root { color-scheme: light; }
body { margin: 0; background: #f5f0e4; color: #2b261d; font: 1.125rem/1.9 "Noto Serif SC", "Source Han Serif SC", "Songti SC", SimSun, serif; }
main { max-width: 42rem; margin: 0 auto; padding: 12vh 1.5rem 6rem; line-break: strict; text-autospace: normal; text-spacing-trim: trim-start; }
h1, h2 { line-height: 1.5; text-wrap: balance; }
h1 { margin: 0 0 12vh; text-align: center; font-size: 2.25rem; }
h2 { margin: 0 0 1.5em; font-size: 1.5rem; }
nav h2 { margin: 0 0 .75em; font-size: 1.125rem; }
ol { margin: 0; padding: 0; list-style: none; }
a { color: #6b4a1c; text-decoration: none; }
a:hover { text-decoration: underline; text-underline-offset: .3em; }
section { padding-top: 6rem; }
p { margin: 0 0 .45em; text-align: justify; text-indent: 2em; text-indent: 2em each-line; overflow-wrap: anywhere; }
figure { margin: 2.5rem 0; text-align: center; }
img { max-width: 100%; max-height: 90vh; }
.back { display: block; margin-top: 2.5rem; font-size: .875rem; text-align: center; }
@media print {
  body { background: none; }
  nav, .back { display: none; }
  section { break-before: page; padding-top: 0; }
  figure { break-inside: avoid; }
}
`);
