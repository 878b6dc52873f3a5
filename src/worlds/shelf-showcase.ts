import type { Book, Save } from "../../contract/library";
import { html, type Markup } from "../../kit/markup";
import { worldStyle } from "../../kit/world-atmosphere";
import { lastTitle, titleClass, titleColumns, titleOf, verticalTitle } from "../../kit/world-titles";
import { bookArt, button, dotted } from "../../kit/world-ui";
import { isWrittenStory, type ShelfLists } from "./shelf-lists";
import type { ShelfCriteria } from "./shelf-searches";

interface Showcase {
  /** The books on show, at most five. */
  picks: Book[];
  hero: Book;
  /** Position of the hero among the picks. */
  place: number;
  /** The hero's latest save. */
  save?: Save;
  /** Nothing has been played yet, and the hero can be played at once. */
  isFirstPlay: boolean;
  /** The hero is what was played last. */
  isResume: boolean;
}

/** The worlds at the head of the shelf: what was played last leads, as long as the shelf isn't narrowed down. */
export function showcaseOf(
  lists: ShelfLists,
  inScope: Book[],
  { filter, sort }: Pick<ShelfCriteria, "filter" | "sort">,
  featured: number,
): Showcase | null {
  const isWelcome = filter === "全部" && sort === "推荐顺序";
  const inScopeById = new Map(inScope.map(book => [book.id, book]));
  const previous = [...lists.latestSaves.values()].find(save => inScopeById.has(save.bookId));
  const lead = isWelcome ? inScopeById.get(previous?.bookId ?? "mist-harbor") : undefined;
  const picks = (lead ? [lead, ...inScope.filter(book => book !== lead)] : inScope).slice(0, 5);
  const place = featured % picks.length;
  const hero = picks[place];
  if (!hero) return null;
  const save = lists.latestSaves.get(hero.id);
  return {
    picks,
    hero,
    place,
    save,
    isFirstPlay: hero === lead && lists.saves.length === 0 && isWrittenStory(hero),
    isResume: hero === lead && !!save && save === previous,
  };
}

/** The open book and the spines beside it. */
export function showcase({ picks, hero, place, save, isFirstPlay, isResume }: Showcase, showImages: boolean): Markup {
  const title = titleOf(hero);
  const count = (value: number) => String(value).padStart(2, "0");
  return html`
    <div class="wr-open ${!showImages && "plain"}" style="${worldStyle(hero)}">
      <div class="wr-feature-copy">
        <h2 translate="no" class="${titleClass(title)}">${titleColumns(title, 7).markup}</h2>
        <div class="wr-caption">
          ${caption(hero, isFirstPlay, isResume)}
          ${picks.length > 1 && html`<span dir="ltr">${count(place + 1)} / ${count(picks.length)}</span>`}
        </div>
        <p translate="no">${isResume && save ? dotted(save.name, lastTitle(save)) : hero.summary}</p>
        <div class="ui-actions">${showcaseButtons(hero, save, isFirstPlay)}</div>
      </div>
      ${showImages && bookArt(hero)}
    </div>
    ${
      picks.length > 1 &&
      html`<div class="wr-spines">${picks.map((book, index) => spine(book, index, index === place, showImages))}</div>`
    }`;
}

function caption(hero: Book, isFirstPlay: boolean, isResume: boolean): Markup {
  if (isFirstPlay) return html`<span>第一次轮回 · 离线剧情</span>`;
  if (isResume) return html`<span>继续上次的世界</span>`;
  return html`<span translate="no">${hero.tags?.slice(0, 3).join("  /  ") || hero.author}</span>`;
}

function showcaseButtons({ id }: Book, save: Save | undefined, isFirstPlay: boolean): Markup {
  if (isFirstPlay)
    return html`${button("enter", "开始第一次轮回", id, "primary")}${button("browse-all", "浏览全部作品", "", "text")}`;
  if (save) return html`${button("read", "继续上次游玩", save.id, "primary")}${button("detail", "查看作品", id)}`;
  return button("detail", "查看作品", id, "primary");
}

const spine = (book: Book, index: number, isCurrent: boolean, showImages: boolean): Markup => html`
  <button type="button" class="wr-spine" data-key="${book.id}" data-act="feature" data-id="${index}"
    style="${worldStyle(book)}" aria-label="展示${titleOf(book)}" aria-pressed="${isCurrent}">
    ${showImages ? bookArt(book, true) : html`<span class="wr-art"></span>`}
    ${
      showImages
        ? html`<b aria-hidden="true" translate="no">${verticalTitle(titleOf(book))}</b>`
        : html`<b aria-hidden="true" class="number">${index + 1}</b>`
    }
  </button>`;
