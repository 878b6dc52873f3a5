import { Marked, type MarkedToken, type Token, type Tokens } from "marked";
import { numbersOf, reportRules } from "../../contract/markdown-rules";
import { unescaped } from "../../contract/sign-names";
import { html, type Markup } from "../../kit/markup";
import { uncited } from "./citations";

/** Escapes a text. In a task, it turns the citations that lead somewhere into buttons. */
type Cite = (text: string) => Markup;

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

function table({ header, rows }: Tokens.Table, cite: Cite): Markup {
  const look = ({ text, align }: Tokens.TableCell) =>
    html`data-align="${align}" class="${uncited(text).replaceAll("*", "").length <= LONGEST_WHOLE && "whole"}"`;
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
