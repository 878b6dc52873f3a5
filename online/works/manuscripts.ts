import { Lexer, Marked, type Token } from "marked";
import { type Fields, textOf } from "../../contract/loose-values";
import { markdownRules } from "../../contract/markdown-rules";
import { unescaped } from "../../contract/sign-names";
import { decodeText, hasWideMark } from "../../contract/text-encoding";
import {
  type Chapter,
  type ImportPreview,
  MAX_IMPORT_BYTES,
  MOST_CHAPTERS,
  MOST_TITLE_LETTERS,
} from "../../contract/works";
import { hasNotes, readDocument } from "../../desktop/office/read-document";
import { ServiceRefusal } from "../../service/service-request";
import { fileName, isLineByLine, startOf } from "../../story/plain-text";

/** Brings a manuscript in: a text, Markdown or Word file becomes chapters. Nothing is stored. */
export async function readManuscript({ filename, data_base64, encoding }: Fields): Promise<{ preview: ImportPreview }> {
  const name = textOf(filename);
  const [, title = "", format = ""] = /^(.*)\.(txt|md|docx)$/is.exec(name) ?? [];
  if (!format) throw new ServiceRefusal("请选择 TXT、.md 或 DOCX 文件。", 415);
  const data = textOf(data_base64);
  if (!/^[A-Za-z0-9+/]+={0,2}$/.test(data) || data.length % 4 !== 0) throw new Error("文件内容不完整，请重新选择。");
  const bytes = Buffer.from(data, "base64");
  if (bytes.length > MAX_IMPORT_BYTES) throw tooLarge();
  const warnings: string[] = [];
  const isWord = format.toLowerCase() === "docx";
  const text = isWord ? await readDocument(bytes, true) : decode(bytes, encoding);
  if (isWord && (await hasNotes(bytes))) warnings.push("脚注和尾注没有导入，请自行补上。");
  if (text.includes("\ufffd")) warnings.push("有些字无法识别，请检查文本编码。");
  const { ownTitle, chapters } = readBook(text, title, format.toLowerCase());
  if (chapters.length > MOST_CHAPTERS) throw tooLarge();
  if (!chapters.some(chapter => chapter.text)) throw new Error("文件里没有可以导入的正文。");
  if (chapters.length === 1 && !chapters[0]?.title) warnings.push("没有找到章节标题，全文作为一章导入。");
  const characters = chapters.reduce((sum, chapter) => sum + [...chapter.text].length, 0);
  return {
    preview: { filename: name, title: ownTitle || title, content: { chapters }, stats: { characters }, warnings },
  };
}

const tooLarge = () => new ServiceRefusal("文件或解析后的正文超过限制，请拆分后再导入。单个文件最大 2 MiB。", 413);

/** What the author says of an older file counts, unless the file itself says more. */
function decode(bytes: Buffer, encoding: unknown): string {
  if (hasWideMark(bytes)) return decodeText(bytes);
  if (bytes.includes(0)) throw new Error("这个文件不是文本，请另选一个。");
  return encoding === "gb18030" || encoding === "utf-8" ? new TextDecoder(encoding).decode(bytes) : decodeText(bytes);
}

const LONGEST_HEADING = 40;
/** Where a title stands apart from its number: "CHAPTER IV. The Rabbit Sends in a Little Bill". */
const LONGEST_SET_APART = 100;
const SET_APART = /^(?:第[^\s]{1,10}[章回节節幕话話]\s|\p{L}+\s+[^\s:.]+\s*[:.—–-]\s)/u;
const LONGEST_MARKED = 500;
const NUMBER = "[\\d０-９零〇一二三四五六七八九十百千两廿卅壹贰叁肆伍陆柒捌玖拾]+";
const WESTERN_NUMBER =
  "(?:\\d+|[ivxlc]+|(?:one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|\\w+teen|\\w+ty)(?:-\\w+)?)(?:\\.?$|[:.—–-]|\\s(?!.*[.,;]$))";
/** Volumes hold chapters. What isn't parted from the number may be a sentence: "第一节课". */
const headings: [level: number, line: RegExp][] = [
  [1, new RegExp(`^第\\s*${NUMBER}\\s*[卷部篇集](?:$|[\\s　:：、.·—-])`)],
  [
    2,
    new RegExp(
      `^第\\s*${NUMBER}\\s*(?:[章回节節幕话話](?:$|[\\s　:：、.·—「-])|章(?!.*[。．，；]$)|回(?!.*[。．，！？；]$))`,
    ),
  ],
  // The name of the book or of its volume may stand before it.
  [
    2,
    new RegExp(
      `^(?:(?:[《》\\p{L}\\d]{1,12}\\s+|☆、)第\\s*${NUMBER}\\s*[章回](?:$|[\\s:：])|【第\\s*${NUMBER}\\s*[章回]】)`,
      "u",
    ),
  ],
  [1, new RegExp(`^卷\\s*${NUMBER}(?:$|[\\s　:：、.·—-])(?!.*[。，；！？]$)`)],
  [
    2,
    /^(?:序章|序幕|序言|序|楔子|引子|前言|尾[声聲]|[终終]章|[后後][记記]|番外篇?|プロローグ|幕間|エピローグ|あとがき)(?:$|[\s　:：、.·—-]|[（(]?[一二三四五六七八九十\d]+(?:$|[）)\s　:：]))/,
  ],
  [1, new RegExp(`^(?:part|book|volume)\\s+${WESTERN_NUMBER}`, "i")],
  [2, /^제\s*\d+\s*[장화회](?:$|[\s:.—–-])/],
  [2, /^(?:الفصل|باب|अध्याय)\s+[\d٠-٩۰-۹०-९]+(?:$|[\s:.—–-])/],
  // الفصل الأول, Глава двадцать первая, Erstes Kapitel, Chapitre premier
  [
    2,
    /^(?:الفصل\s+ال[\p{L}\p{M}]+(?:\s[\p{L}\p{M}]+)?|глава\s+(?:\p{L}+\s)?\p{L}+[аь]я|\p{L}+tes\s+kapitel|(?:chapitre|cap[ií]tulo)\s+\p{L}+)(?:$|\s*[:.—–-])/iu,
  ],
  [2, new RegExp(`^(?:(?:chapter|chapitre|cap[ií]tulo|kapitel|глава)\\s+${WESTERN_NUMBER}|prologue$|epilogue$)`, "i")],
];

function headingOf(line: string): { level: number; title: string } | undefined {
  const marked = line.length <= LONGEST_MARKED && /^(#{1,6})\s+(.+?)\s*#*$/.exec(line);
  if (marked) return { level: marked[1]?.length ?? 1, title: marked[2] ?? "" };
  if (line.length > LONGEST_SET_APART) return undefined;
  const title = line
    .replace(/^(?:\*\*|__)(.+)(?:\*\*|__)$/, "$1")
    .replace(/^正文\s+(?=第)/, "")
    .replace(/^【([^】]+)】$/, "$1");
  if (title.length > LONGEST_HEADING && !SET_APART.test(title)) return undefined;
  const level = levelOf(title);
  return level ? { level, title } : undefined;
}

const levelOf = (title: string): number | undefined => headings.find(([, pattern]) => pattern.test(title))?.[0];

interface Section {
  level: number;
  title: string;
  lines: string[];
}

/** A table of contents names every chapter once more, and volumes hold them. Beyond that it is no manuscript. */
const MOST_SECTIONS = 10 * MOST_CHAPTERS;
/** Nobody writes two letters a line, and everybody would wait while millions of them are read. */
const MOST_LINES = 300_000;

interface ReadBook {
  /** The work's, where the file begins with it. */
  ownTitle: string;
  chapters: Chapter[];
}

function readBook(text: string, fileTitle: string, format: string): ReadBook {
  const isMarkdown = format === "md";
  const sections: Section[] = [{ level: 0, title: "", lines: [] }];
  // How many blank lines there are says nothing, and a file can be made of them.
  const written = text.replace(/\r\n?|[\u2028\u2029]/g, "\n").replace(/\n{3,}/g, "\n\n");
  const rows = written.split("\n", MOST_LINES + 1);
  if (rows.length > MOST_LINES) throw tooLarge();
  for (const raw of rows) {
    const line = raw.trim();
    const heading = line && headingOf(line);
    if (!heading) sections.at(-1)?.lines.push(raw);
    else if (sections.length > MOST_SECTIONS) throw tooLarge();
    else sections.push({ ...heading, title: isMarkdown ? withoutMarks(heading.title) : heading.title, lines: [] });
  }
  const chapters: Chapter[] = [];
  let volume = "";
  const kept = withoutContents(sections);
  let ownTitle = takeTitlePage(kept, fileTitle);
  for (const [place, { level, title, lines }] of kept.entries()) {
    const body = paragraphs(lines, format);
    const isHead = !ownTitle && !volume && chapters.length === 0 && /^#/.test(text.trimStart()) && !levelOf(title);
    const isOnlySigned = isHead && body.split(/\n+/).every(line => AUTHOR.test(line));
    const holdsNext = (!body || isOnlySigned) && (kept[place + 1]?.level ?? 0) > level;
    // The head of the file is the work's own title; later ones go with the first chapter below them.
    if (holdsNext && isHead) ownTitle = title;
    else if (holdsNext) volume = title;
    else {
      chapters.push({ title: [volume, title].filter(Boolean).join(" · "), text: body });
      volume = "";
    }
  }
  return {
    ownTitle: startOf(ownTitle, MOST_TITLE_LETTERS),
    chapters: chapters.filter(({ title, text }) => title || text),
  };
}

const LONGEST_TITLE_PAGE = 20;
/** No note of theirs, nor a sentence, which belongs to the text. */
const AUTHOR =
  /^(?:(?:作\s*者|著\s*者)[\s：:/／]|文\s*[：:/／]|(?:[Bb]y|BY)\s+(?=[^\s\p{Ll}]))(?!.*[。！？….!?]$)|\s著$/u;

/** What stands before the first chapter can be the work's title and who has written it, which is no chapter. */
function takeTitlePage([front, next]: Section[], fileTitle: string): string {
  if (!front || !next || front.lines.length > LONGEST_TITLE_PAGE) return "";
  const [first = "", ...others] = front.lines.map(line => line.trim()).filter(Boolean);
  const title = /^《(.+)》$/.exec(first)?.[1] ?? first;
  const isNamed = others.length > 0 || title !== first || fileTitle.includes(fileName(title));
  const isTitlePage = isNamed && title.length <= LONGEST_HEADING && others.every(line => AUTHOR.test(line));
  if (!isTitlePage) return "";
  front.lines = [];
  return title;
}

/** A table of contents names chapters that come later, perhaps with their pages. Its own heading goes with it. */
function withoutContents(sections: Section[]): Section[] {
  // Where a word processor has numbered the chapters, it puts a tab behind each number there.
  const nameOf = (title: string) => title.replace(/\s+/g, "");
  const last = new Map(sections.map(({ title }, place) => [nameOf(title), place]));
  const kept = sections.filter(({ title, lines }, place) => {
    const named = Math.max(last.get(nameOf(title)) ?? 0, last.get(nameOf(title.replace(/[\s.…·]+\d+$/, ""))) ?? 0);
    return named <= place || lines.some(line => line.trim());
  });
  if (kept.length === sections.length) return kept;
  return kept.map(section => ({ ...section, lines: section.lines.filter(line => !CONTENTS.test(line.trim())) }));
}

const CONTENTS = /^(?:目\s*[录錄次]|(?:table of )?contents)$/i;

/**
 * Parted by blank lines, as pages read them. Every line is a paragraph in a Word file, and where there are no blank lines.
 */
function paragraphs(lines: string[], format: string): string {
  const written = lines.map(line => (format === "md" ? withoutMarks(line) : line.trim()));
  const body = written.join("\n").trim();
  const areParagraphs = format === "docx" || !/\n\n/.test(body) || isLineByLine(lines);
  return body.replace(areParagraphs ? /\n+/g : /\n{3,}/g, "\n\n");
}

const markdown = new Marked({ tokenizer: markdownRules });

/** The end of each is looked for among all the others, and a file can be a single line. */
const MARK = /[*_~`[\\<@]/;
const MOST_MARKS = 500;

function withoutMarks(written: string): string {
  // Writers indent by "&emsp;", and editors break lines by "<br>" or a stroke at their end.
  const line = unescaped(written.replace(/<br\s*\/?>|(?<!\\)\\$/gi, "\n"))
    .trim()
    .replace(/^(?:>\s?)+/, "")
    .replace(/^(?:[-*_]\s*){3,}$/, "＊　＊　＊")
    .replace(/!\[[^[\]]*\]\([^)[]*\)/g, "");
  const { length } = line.split(MARK, MOST_MARKS);
  return length > 1 && length < MOST_MARKS ? wordsIn(Lexer.lexInline(line, markdown.defaults)) : line;
}

const wordsIn = (tokens: Token[]): string =>
  tokens
    .map(token =>
      "tokens" in token && token.tokens ? wordsIn(token.tokens) : "text" in token ? token.text : token.raw,
    )
    .join("");
