import type { Book, Save } from "../../contract/library";
import { html, type Markup } from "../../kit/markup";
import { worldStyle } from "../../kit/world-atmosphere";
import { hasLongTitle, lastTitle, titleOf, titleSlip } from "../../kit/world-titles";
import { bookArt, button, empty } from "../../kit/world-ui";
import { type ShelfCriteria, shelfScopes, shelfSorts } from "./shelf-searches";

/** How the shelf shows its books. */
export interface ShelfDisplay {
  density: "detailed" | "compact";
  showImages: boolean;
}

export const catalogue = (criteria: ShelfCriteria, tags: string[], density: ShelfDisplay["density"]): Markup => html`
  <div class="ui-section wr-catalogue-head">
    <h2>全部作品</h2>
    <span class="wr-count"></span>
    <div class="wr-tools">
      <input type="search" name="search" aria-label="搜索作品" placeholder="搜索书名、作者" value="${criteria.search}">
      ${picker("filter", "书架范围", shelfScopes, criteria.filter)}
      ${picker("tag", "题材", tags, criteria.tag)}
      ${picker("sort", "排序", shelfSorts, criteria.sort)}
      ${button("saved-searches", "我的搜索", "", "text")}
    </div>
    <div class="wr-pager"></div>
  </div>
  <div class="wr-catalogue ${density}"></div>
  <div class="wr-no-match" hidden>${empty(
    "没有匹配的作品",
    "可以更换关键词或题材。",
    button("clear-filters", "清除筛选"),
  )}</div>
  <div class="wr-more" hidden>${button("more-books", "下一页作品")}</div>`;

/** Scopes and sorts are ours and can be translated; tags are the authors'. */
function picker(name: keyof ShelfCriteria, label: string, options: readonly string[], current: string): Markup {
  return html`<select name="${name}" aria-label="${label}" title="${label}">${options.map(
    option => html`<option value="${option}" ${name === "tag" && option !== "全部" && "translate=no"}
      ${option === current && "selected"}>${option}</option>`,
  )}</select>`;
}

/** One book of the catalogue, with its latest save where there is one. */
export function card(book: Book, save: Save | undefined, { density, showImages }: ShelfDisplay): Markup {
  const title = titleOf(book);
  return html`
    <article class="wr-card ${hasLongTitle(book) && "long"}" data-key="${book.id}" style="${worldStyle(book)}">
      ${
        showImages
          ? html`<button type="button" class="wr-cover" data-act="detail" data-id="${book.id}" tabindex="-1"
              aria-label="查看${title}">${bookArt(book, true)}</button>`
          : density === "detailed" && html`<span class="wr-cover"><span class="wr-art wr-bound"><i></i></span></span>`
      }
      ${titleSlip(book, "detail", density === "compact")}
      <p class="wr-tags" translate="no">${book.tags?.slice(0, 2).join(" / ")}</p>
      ${density === "detailed" && html`<p class="wr-summary" translate="no">${book.summary}</p>`}
      <footer role="group" aria-label="${title}">
        <span translate="no">${save ? `读到 ${lastTitle(save)}` : book.author || "本地作品"}</span>
        ${save ? button("read", "继续", save.id, "text") : button("enter", "进入", book.id, "text")}
      </footer>
    </article>`;
}
