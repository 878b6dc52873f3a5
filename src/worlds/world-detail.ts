import type { Book, Save, StoryNode } from "../../contract/library";
import { html, type Markup } from "../../kit/markup";
import { passageOf } from "../../kit/reply-text";
import { worldStyle } from "../../kit/world-atmosphere";
import { lastTitle, titleClass, titleOf } from "../../kit/world-titles";
import { bookArt, button, dotted, versionLabel, when } from "../../kit/world-ui";
import { narration } from "../../service/novel-chapters";
import { readableOpening } from "../../story/placeholders";
import { openingOf } from "../../story/world-engine";
import { isWrittenStory } from "./shelf-lists";
import { turnNumber } from "./world-timelines";

/** The page of one world. Its timelines come newest first, without the archived ones. */
export function worldDetail(book: Book, timelines: Save[]): Markup {
  const [first, second, third, ...others] = timelines;
  const shown = [first, second, third].filter(save => save !== undefined);
  return html`
    <div class="wr-shelf wr-world" style="${worldStyle(book)}">
      <header class="ui-head">
        ${button("shelf", "返回书架", "", "text", "arrow-left")}
        <div class="ui-actions">
          ${button("edit-book", "编辑作品", book.id, "text")}
          ${button("book-manage", "管理作品", book.id, "text")}
        </div>
      </header>
      <div class="wr-world-side">
        ${bookArt(book)}
        ${gate(book, first)}
      </div>
      <div class="wr-world-page">
        <header>
          <p class="wr-caption" translate="no">${dotted(book.author || "本地作品", versionLabel(book.version))}</p>
          <h1 translate="no" class="${titleClass(titleOf(book))}">${titleOf(book)}</h1>
          <p class="wr-world-summary" translate="no">${book.summary}</p>
          <p class="wr-tags" translate="no">${book.tags?.join(" / ")}</p>
          ${book.motionCover && button("play-cover", "播放动态封面", book.id, "small", "play")}
        </header>
        ${prologue(book)}
        <section>
          <div class="ui-section">
            <h2>我的时间线</h2><span>${timelines.length}</span>
            ${timelines.length > 1 && button("compare-book", "周目对照", book.id, "text")}
          </div>
          ${shown.map(timelineRow)}
          ${shown.length === 0 && html`<p class="l-muted">新开存档后，这里会记录你的身份、回合和故事分支。</p>`}
          ${
            others.length > 0 &&
            html`<details><summary><span><span>其余时间线</span>（${others.length}）</span></summary>${others.map(timelineRow)}</details>`
          }
        </section>
      </div>
    </div>`;
}

/** The way into the story: on from where it stopped, or in for the first time. */
function gate(book: Book, latest: Save | undefined): Markup {
  const isWritten = isWrittenStory(book);
  return html`
    <section class="wr-gate">
      ${
        latest
          ? html`<h2>上次停在</h2>
              <p class="wr-gate-place" translate="no">${lastTitle(latest)}</p>
              <p class="l-muted">${dotted(html`<span translate="no">${latest.name}</span>`, turnNumber(latest.turns.length))}</p>
              ${button("read", "继续上次游玩", latest.id, "primary")}`
          : html`<h2>开启新轮回</h2>
              <p class="l-muted">${dotted(
                book.playerIdentity && html`<span translate="no">${book.playerIdentity}</span>`,
                openingLabel(book),
                isWritten && html`<span>手写剧情可离线游玩</span>`,
              )}</p>
              ${button("enter", isWritten ? "开始手写剧情" : "进入作品", book.id, "primary")}`
      }
      ${isWritten && button("enterChat", "对话游玩", book.id)}
      ${button("newGame", "自定义分支开局", book.id)}
    </section>`;
}

const openingLabels = { random: "随机开场", select: "选择开场", fixed: "固定开场" };

const openingLabel = ({ openingMode = "fixed" }: Book): Markup =>
  html`<span>${openingLabels[openingMode] ?? openingLabels.fixed}</span>`;

function prologue(book: Book): Markup {
  const opening = openingOf(book);
  return html`
    <section class="wr-prologue">
      <div class="ui-section">
        <h2>卷首</h2>
        <p class="l-muted">${dotted(html`<span>${book.language || "简体中文"}</span>`, openingLabel(book))}</p>
      </div>
      <h3 translate="no">${opening?.title}</h3>
      <div class="wr-prose" translate="no">${passageOf(firstParagraph(book, opening))}</div>
      ${
        book.instructions &&
        html`<details><summary>作品说明</summary><p class="wr-instructions" translate="no">${book.instructions}</p></details>`
      }
    </section>`;
}

const firstParagraph = (book: Book, opening: StoryNode | undefined): string =>
  narration(readableOpening(opening?.text ?? "", book)).split(/\n\s*\n/, 1)[0] ?? "";

const timelineRow = (save: Save): Markup => html`
  <div class="ui-line">
    <div>
      ${saveName(save)}
      <small translate="no">${lastTitle(save)}</small>
      <small class="l-muted">${dotted(
        save.identity && html`<span translate="no">${save.identity}</span>`,
        turnNumber(save.turns.length),
        when(save.updatedAt),
        branchedFrom(save),
      )}</small>
    </div>
    <div class="ui-actions" role="group" aria-label="${save.name}">
      ${button("read", "继续", save.id, "text")}${button("readLocal", "时间线", save.id, "text")}
    </div>
  </div>`;

/** It goes on with the save, as the button at the row's end does. */
export const saveName = ({ id, name }: Save): Markup =>
  html`<b translate="no"><button type="button" data-act="read" data-id="${id}" tabindex="-1">${name}</button></b>`;

export const branchedFrom = ({ parent }: Save): Markup | undefined =>
  parent && html`<span class="l-muted">分自</span> <span translate="no">${parent.name}</span>`;
