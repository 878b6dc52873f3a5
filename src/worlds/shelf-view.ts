import type { Book, Save } from "../../contract/library";
import { html, type Markup, nothing } from "../shell/markup";
import type { PageContext } from "../shell/page-context";
import { latestTurn } from "../story/world-scene";
import type { Showcase } from "./shelf-lists";
import { type ShelfCriteria, shelfScopes, shelfSorts } from "./shelf-searches";
import { worldStyle } from "./world-atmosphere";
import { turnNumber } from "./world-timelines";
import { bookArt, button, dotted, empty, icon } from "./world-ui";

/** How the shelf shows its books. */
export interface ShelfDisplay {
  density: "detailed" | "compact";
  showImages: boolean;
}

/** A book from elsewhere may have no title, and still has to be found and opened. */
export const titleOf = (book: Pick<Book, "title">): string => book.title.trim() || "未命名世界";

export const lastTitle = (save: Save): string => latestTurn(save).title;

export function masthead(ctx: PageContext, tab: "books" | "saves"): Markup {
  return html`
    <header class="ui-head">
      <h1>汐屿轮回</h1>
      <div class="wr-tabs">
        <button type="button" data-act="books-tab" aria-pressed="${tab === "books"}">作品书架</button>
        <button type="button" data-act="saves-tab" aria-pressed="${tab === "saves"}">我的存档</button>
      </div>
      <div class="ui-actions">
        ${tab === "books" && button("shelf-display", "书架显示", "", "text")}
        ${button("import", "导入作品", "", "small", "download", ctx)}
      </div>
    </header>`;
}

// ---- the open book and the spines beside it ----

export function showcase({ picks, hero, place, save, isFirstPlay, isResume }: Showcase, showImages: boolean): Markup {
  const title = titleOf(hero);
  const count = (value: number) => String(value).padStart(2, "0");
  return html`
    <div class="wr-open ${!showImages && "plain"}" style="${worldStyle(hero)}">
      <div class="wr-feature-copy">
        <h2 translate="no" class="${titleClass(title)}">${verticalTitle(title)}</h2>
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

/** From the top down, a number or a letter or two stand upright in the room of one sign. */
const verticalTitle = (title: string): Markup =>
  html`${title
    .split(/(?<![\w.])(\w{1,2})(?![\w.])/)
    .map((part, at) => (at % 2 ? html`<span class="wr-upright">${part}</span>` : part))}`;

/** How a title is set: long ones smaller, and what has no Chinese in it lies flat. */
export function titleClass(title: string): string {
  if (!/\p{Script=Han}/u.test(title)) return title.length > 24 ? "flat long" : "flat";
  return title.length > 14 ? "longest" : title.length > 5 ? "long" : "";
}

// ---- the saves to go on with ----

export function resumeRow(ctx: PageContext, saves: Save[], showImages: boolean): Markup {
  if (saves.length === 0) return nothing;
  return html`<section class="wr-resume" aria-label="继续游玩">${saves.map(
    save => html`
      <button type="button" data-act="read" data-id="${save.id}" style="${worldStyle(save.book)}"
        aria-label="继续游玩${save.name}">
        ${showImages && bookArt(save.book, true)}
        <b translate="no">${titleOf(save.book)}</b>
        <small>${dotted(html`<span translate="no">${lastTitle(save)}</span>`, turnNumber(save.turns.length))}</small>
        ${icon(ctx, "arrow-right", 18)}
      </button>`,
  )}</section>`;
}

// ---- the catalogue ----

export const catalogue = (criteria: ShelfCriteria, tags: string[], density: ShelfDisplay["density"]): Markup => html`
  <div class="ui-section wr-catalogue-head">
    <h2>全部作品</h2>
    <span role="status"><span class="ui-hidden">全部作品</span> <span class="wr-count"></span></span>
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
  return html`<select name="${name}" aria-label="${label}">${options.map(
    option => html`<option value="${option}" ${name === "tag" && option !== "全部" && "translate=no"}
      ${option === current && "selected"}>${name === "tag" && option === "全部" ? "全部题材" : option}</option>`,
  )}</select>`;
}

/** One book of the catalogue, with its latest save where there is one. */
export function card(book: Book, save: Save | undefined, { density, showImages }: ShelfDisplay): Markup {
  const title = titleOf(book);
  const isFlat = !/\p{Script=Han}/u.test(title);
  const isLong = title.length > 22;
  return html`
    <article class="wr-card ${isLong && "long"}" data-key="${book.id}" style="${worldStyle(book)}">
      ${
        showImages
          ? html`<button type="button" class="wr-cover" data-act="detail" data-id="${book.id}" tabindex="-1"
              aria-label="查看${title}">${bookArt(book, true)}</button>`
          : density === "detailed" && html`<span class="wr-cover"><span class="wr-art wr-bound"><i></i></span></span>`
      }
      <h3 class="wr-slip ${isFlat && "flat"}" translate="no">
        <button type="button" data-act="detail" data-id="${book.id}">${verticalTitle(title)}</button>
      </h3>
      <p class="wr-tags" translate="no">${book.tags?.slice(0, 2).join(" / ")}</p>
      ${density === "detailed" && html`<p class="wr-summary" translate="no">${book.summary}</p>`}
      <footer role="group" aria-label="${title}">
        <span translate="no">${save ? `读到 ${lastTitle(save)}` : book.author || "本地作品"}</span>
        ${save ? button("read", "继续", save.id, "text") : button("enter", "进入", book.id, "text")}
      </footer>
    </article>`;
}

export const emptyScope = empty(
  "此范围暂无作品",
  "可以切换书架范围，继续浏览其他作品。",
  button("clear-filters", "查看全部作品"),
);

/** The workshop is offered where there is one. */
export const emptyShelf = (ctx: PageContext): Markup =>
  ctx.openReplica
    ? empty(
        "书架还是空的",
        "导入作品文件，或从创作工坊发布第一部作品。",
        button("create", "打开创作工坊", "", "primary"),
      )
    : empty("书架还是空的", "导入作品文件，便可以开始第一段故事。", button("import", "导入作品", "", "primary"));

export const displayFields = ({ density, showImages }: ShelfDisplay): Markup => html`
  <div class="wr-fields">
    <label class="ui-field"><span>作品列表</span>
      <select name="density">
        <option value="detailed">详细卡片</option>
        <option value="compact" ${density === "compact" && "selected"}>简略列表</option>
      </select>
    </label>
    <label class="s-tick"><input type="checkbox" name="hideImages" ${!showImages && "checked"}><span>隐藏作品图片</span></label>
  </div>`;
