import { Marked, type MarkedToken, type Token, type Tokens } from "marked";
import { numbersOf, reportRules } from "../../contract/markdown-rules";
import type { TaskSource } from "../../contract/office";
import { unescaped } from "../../contract/sign-names";
import { html, type Markup } from "../../kit/markup";
import { linesOf } from "./office-store";

/** Escapes a text and turns the citations that lead somewhere into buttons. */
type Cite = (text: string) => Markup;

export function citationsOf(sources: Pick<TaskSource, "text">[]): Cite {
  const lineCounts = sources.map(({ text }) => linesOf(text).length);
  const leadsTo = (source: number, line: number) => line >= 1 && line <= (lineCounts[source - 1] ?? 0);
  return text =>
    html`${text.split(/(\[S\d+:L\d+\][\p{Pe}\p{Pf}\p{Po}]{0,3})/u).map((piece, at) => {
      const [, name, source, line, end] = (at % 2 === 1 && /^(\[S(\d+):L(\d+)\])(.*)$/.exec(piece)) || [];
      return leadsTo(Number(source), Number(line))
        ? html`<span class="of-cited"><button type="button" class="of-cite" data-act="cite" data-id="${Number(source)},${Number(line)}">${name}</button>${end}</span>`
        : piece;
    })}`;
}

/** Models also write several lines, or a stretch of them, into one. */
const CITATION = String.raw`\[S\d[\dSL:,，、;；~～–\- ]*\]`;
const CITATIONS = `${CITATION}(?:(?: and |[ ,，、;；~～–—至到和与及-]*)${CITATION})*`;
const CITED = new RegExp(
  `(?<![ \\t])([ \\t]*)(?:[（(【] *${CITATIONS} *[)）】]|(${CITATIONS})(?: (?=\\p{sc=Han}))?)`,
  "gu",
);
/** At its beginning, behind a pause, or behind a word that wants another one, a sentence speaks of the source itself. */
const SPOKEN_OF =
  /(?:(?:^|\n)(?:[-*>#]+ |\d+\. )*|[|：:，,、（(]|[根依]据|[按参对依]照|[来出]自|例如|以|按|和|(?<!参)与|(?<!\p{L})[如据]|(?<![意可常少罕看听会预偏成主远高创再碰遇接引起多不未所想灼己]|而易|闻乐|(?<!漏)洞)见|\b(?:to|in|see|per|from|by|under|with|and))[*_]* *$/iu;

/** A deliverable for others, who have none of its sources. Those of which its sentences speak are named. */
export function withoutCitations(text: string, sources: Pick<TaskSource, "name">[]): string {
  const [open, close, comma] = /\p{sc=Han}/u.test(text) ? "《》、" : ["“", "”", ", "];
  return text.replace(CITED, (_all, blank: string, cited: string | undefined, at: number) => {
    const before = text.slice(Math.max(0, at - 30), at + blank.length);
    if (!cited || !SPOKEN_OF.test(before)) return "";
    const numbers = new Set(cited.match(/(?<=S)\d+/g));
    const names = [...numbers].map(number => sources[Number(number) - 1]?.name.replace(/\.[a-z]+$/i, "") ?? "资料");
    return (/\p{sc=Han} *$/u.test(before) ? "" : blank) + names.map(name => open + name + close).join(comma);
  });
}

const markdown = new Marked({ tokenizer: reportRules });

/** A deliverable as a typeset document. Markup in it is shown, never run. */
export function documentMarkup(text: string, cite: Cite): Markup {
  try {
    return blocks(markdown.lexer(text), cite);
  } catch {
    // Nested without end; the words are what matters.
    return html`<p>${cite(text)}</p>`;
  }
}

const blocks = (tokens: Token[], cite: Cite): Markup => html`${tokens.map(token => block(token as MarkedToken, cite))}`;

function block(token: MarkedToken, cite: Cite): Markup | false {
  switch (token.type) {
    case "space":
      return false;
    case "heading": {
      const words = spans(token.tokens, cite);
      if (token.depth === 1) return html`<h2>${words}</h2>`;
      return token.depth === 2 ? html`<h3>${words}</h3>` : html`<h4>${words}</h4>`;
    }
    case "hr":
      return html`<hr>`;
    case "code":
      return html`<pre>${token.text}</pre>`;
    case "blockquote":
      return html`<blockquote>${blocks(token.tokens, cite)}</blockquote>`;
    case "list": {
      if (!token.ordered) return html`<ul>${token.items.map(item => html`<li>${blocks(item.tokens, cite)}</li>`)}</ul>`;
      const numbers = numbersOf(token);
      const items = token.items.map((item, at) => html`<li value="${numbers[at]}">${blocks(item.tokens, cite)}</li>`);
      return html`<ol>${items}</ol>`;
    }
    case "table":
      return table(token, cite);
    case "paragraph":
      return html`<p>${spans(token.tokens, cite)}</p>`;
    case "checkbox":
      return span(token, cite);
    case "text":
      return html`<span>${token.tokens ? spans(token.tokens, cite) : cite(unescaped(token.text))}</span>`;
    default:
      return html`<p>${cite(token.raw)}</p>`;
  }
}

/** Numbers, dates and names of so many signs stand in one piece, however many columns there are. */
const LONGEST_WHOLE = 12;
const MARKS = /\*|\[S\d+:L\d+\]/g;

function table({ header, rows }: Tokens.Table, cite: Cite): Markup {
  const look = ({ text, align }: Tokens.TableCell) =>
    html`data-align="${align}" class="${text.replace(MARKS, "").length <= LONGEST_WHOLE && "whole"}"`;
  return html`<table><thead><tr>${header.map(cell => html`<th ${look(cell)}>${spans(cell.tokens, cite)}</th>`)}</tr></thead>
    <tbody>${rows.map(cells => html`<tr>${cells.map(cell => html`<td ${look(cell)}>${spans(cell.tokens, cite)}</td>`)}</tr>`)}</tbody></table>`;
}

const spans = (tokens: Token[], cite: Cite): Markup => html`${tokens.map(token => span(token as MarkedToken, cite))}`;

function span(token: MarkedToken, cite: Cite): Markup {
  switch (token.type) {
    case "strong":
      return html`<strong>${spans(token.tokens, cite)}</strong>`;
    case "em":
      return html`<em>${spans(token.tokens, cite)}</em>`;
    case "del":
      return html`<del>${spans(token.tokens, cite)}</del>`;
    case "codespan":
      return html`<code>${token.text}</code>`;
    case "br":
      return html`<br>`;
    case "checkbox":
      return html`${token.checked ? "☑" : "☐"} `;
    case "text":
      return cite(unescaped(token.text));
    case "escape":
      return cite(token.text);
    case "html":
      return /^<br\s*\/?>$/i.test(token.raw) ? html`<br>` : cite(token.raw);
    // The page has no way out: links and pictures stand as they were written.
    default:
      return cite(token.raw);
  }
}
