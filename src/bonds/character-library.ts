import type { Book, Save } from "../../contract/library";
import { latestFirst } from "../../kit/dates";
import { html, type Markup, nothing, onSearch, showMatches, stage } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { worldStyle } from "../../kit/world-atmosphere";
import { redraw } from "../../kit/world-redraw";
import { hasLongTitle, titleOf, titleSlip } from "../../kit/world-titles";
import { bookArt, button, when } from "../../kit/world-ui";
import { isCharacterCard } from "../../story/book-kind";
import { latestBooks } from "../../story/world-engine";
import type { CardShelf } from "./bonds-page";

/** Draws the published cards, and the meetings that were begun with them. A search that is being typed stays. */
export function characterLibrary(
  ctx: PageContext,
  cards: Book[],
  shelf: CardShelf,
  refresh: () => void,
  leave: () => void,
): void {
  const saves = ctx.db.saves.filter(save => isCharacterCard(save.book) && !save.archived);
  const read = (saveId: string) => {
    shelf.saveId = saveId;
    refresh();
  };
  const reading = saves.find(({ id }) => id === shelf.saveId);
  if (reading) {
    const back = () => {
      read("");
      // The keyboard goes on from where it left.
      ctx.root.querySelector<HTMLElement>(`[data-act=read][data-id="${CSS.escape(reading.id)}"]`)?.focus();
    };
    ctx.showReader(ctx, reading, { shelf: back, detail: back, read, redraw: refresh });
    return;
  }
  const section = ctx.root.querySelector<HTMLElement>(":scope > .bd-cards") ?? openLibrary(ctx, shelf, read, leave);
  redraw(
    section,
    html`
      <header class="ui-head"><h1>角色卡库</h1><div class="ui-actions">${button("leave", "返回联系人")}</div></header>
      ${
        saves.length > 0 &&
        html`<div class="ui-section"><h2>我的相遇存档</h2></div>
          <div class="bd-saves">${saves.sort(latestFirst).map(saveRow)}</div>`
      }
      <div class="ui-section" data-key="cards">
        <h2>角色作品</h2><span>${cards.length}</span>
        <input type="search" aria-label="搜索角色卡" placeholder="搜索角色卡" value="${shelf.query}">
      </div>
      <div class="wr-catalogue detailed bd-shelf">${cards.map(cardMarkup)}</div>
      <p class="l-muted bd-none" hidden>没有匹配的角色卡。</p>`,
  );
  filter(section, shelf.query);
}

function openLibrary(
  ctx: PageContext,
  shelf: CardShelf,
  read: (saveId: string) => void,
  leave: () => void,
): HTMLElement {
  const section = stage(ctx, nothing, {
    leave,
    read,
    start(id) {
      const card = latestBooks(ctx.db.books).find(book => book.id === id);
      if (card) ctx.startPlaythrough(ctx, card, read);
    },
  });
  onSearch(section, ({ value }) => {
    shelf.query = value;
    filter(section, value);
  });
  section.classList.add("bd-cards");
  return section;
}

function filter(section: HTMLElement, query: string): void {
  (section.querySelector(".bd-none") as HTMLElement).hidden = showMatches(section, query) > 0;
}

const saveRow = ({ id, book, name, updatedAt }: Save): Markup => html`
  <button type="button" data-key="${id}" data-act="read" data-id="${id}">
    ${bookArt(book)}<b translate="no">${name}</b><small>${when(updatedAt)}</small>
  </button>`;

const cardMarkup = (book: Book): Markup => html`
  <article class="wr-card ${hasLongTitle(book) && "long"}" data-key="${book.id}" data-search="${[book.title, book.author, ...(book.tags ?? [])].join("\n")}" style="${worldStyle(book)}">
    <button type="button" class="wr-cover" data-act="start" data-id="${book.id}" tabindex="-1" aria-label="进入${titleOf(book)}">${bookArt(book, true)}</button>
    ${titleSlip(book, "start")}
    <p class="wr-summary" translate="no">${book.summary}</p>
    <footer><span translate="no">${book.author}</span>${button("start", "进入开场", book.id, "text")}</footer>
  </article>`;
