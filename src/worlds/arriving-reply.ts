import type { Save } from "../../contract/library";
import { html, type Markup } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { plainProse, showTexts } from "../../kit/reply-text";
import { redraw } from "../../kit/world-redraw";
import { button } from "../../kit/world-ui";
import { isCharacterCard } from "../../story/book-kind";
import { continuationOf, unfinishedReply } from "./continuation";
import { actionBlock, arrivingReply, turnHead } from "./ordinary-session";
import { prefs } from "./world-options";

/** A reply that is arriving, where its turn will stand, so that nothing moves when it is complete. */
export function streamArea(save: Save): Markup {
  const running = continuationOf(save);
  const draft = running ?? unfinishedReply(save);
  return html`
    <article class="wr-turn wr-stream ${running && "running"}" data-key="stream" tabindex="-1" aria-live="off" ${!draft && "hidden"}>
      ${draft && actionBlock(draft.action)}
      ${draft && turnHead(save.book, save.turns.length + 1)}
      <div class="wr-prose"></div>
      ${
        draft &&
        !running &&
        html`<div class="wr-tools-line"><span class="rt-caption">上次未完成的模型草稿</span>${button("discard", "清除草稿", "", "text small")}</div>`
      }
    </article>`;
}

export function showStream(ctx: PageContext, save: Save, section: HTMLElement): void {
  const target = section.querySelector(".wr-stream > .wr-prose");
  const running = continuationOf(save);
  const isHidden = running && prefs(ctx, save.bookId).stream === "complete";
  const text = !isHidden && (running ?? unfinishedReply(save))?.text;
  if (!target) return;
  if (text) redraw(target, isCharacterCard(save.book) ? plainProse(text, true) : arrivingReply(save.book, text));
  else redraw(target, html`${running && html`<p class="wr-waiting">正在等待模型…</p>`}`);
  showTexts(section);
}
