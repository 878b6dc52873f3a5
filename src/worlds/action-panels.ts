import type { Choice, Save } from "../../contract/library";
import { icon } from "../../kit/icons";
import { html, type Markup, nothing } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { button } from "../../kit/world-ui";
import { isCharacterCard } from "../../story/book-kind";
import { availableChoices, nodeAt } from "../../story/world-engine";
import { hasFreeAction, latestTurn, sceneEnded, sceneMode } from "../../story/world-scene";
import { displayLabel } from "../languages/localize";
import { canModel, continuationOf, lastFailure, unfinishedReply } from "./continuation";
import { sessionSettings } from "./ordinary-session";
import { choiceReason, prefs } from "./world-options";

export const draftLimit = 8000;

/** What the player can do next: the author's choices, a free action, or to leave a story that has ended. */
export function actionPanels(ctx: PageContext, save: Save): Markup {
  const { book } = save;
  const node = nodeAt(save);
  if (sceneEnded(node))
    return html`
      <div class="wr-ended">
        <p class="rt-caption">本篇已完结</p>
        <div class="ui-actions">${button("tab", "回顾这一程", "history")}${button("shelf", "返回书架")}</div>
      </div>`;
  const hasChoices = (node.choices ?? []).length > 0 && sceneMode(book, node) !== "free";
  const isFree = hasFreeAction(book, node);
  // Of the two only one is open, or little of the story would be left to see.
  const isWriting = isFree && (!hasChoices || !!continuationOf(save) || !!save.input || !!unfinishedReply(save));
  return html`${hasChoices && choicePanel(ctx, save, node.choices, isWriting)}${isFree && freePanel(ctx, save, isWriting)}`;
}

/** The browser opens one fold of a name. New choices would stay closed beside the draft that was just played. */
const foldsOf = (save: Save): string => `next-${latestTurn(save).id}`;

function choicePanel(ctx: PageContext, save: Save, choices: Choice[], isWriting: boolean): Markup {
  const { id, flags, kind } = latestTurn(save);
  const isRunning = !!continuationOf(save);
  const open = availableChoices(save);
  const closed = choices.filter(choice => !open.includes(choice));
  const isFolded = isWriting || prefs(ctx, save.bookId).hideChoices;
  return html`
    <details class="wr-fold wr-choices ${kind === "model" && "replied"}" name="${foldsOf(save)}" data-key="${id}" ${!isFolded && "open"}>
      <summary>下一步行动</summary>
      ${open.map(
        ({ label }, index) =>
          html`<button type="button" data-act="choose" data-id="${index}" ${isRunning && "disabled"}><span translate="no">${label}</span>${icon("arrow-right", 17)}</button>`,
      )}
      ${closed.map(
        choice =>
          html`<button type="button" disabled><span translate="no">${choice.label}</span><small translate="no">${choiceReason(choice, flags, save.book.flagLabels)}</small></button>`,
      )}
      ${open.length === 0 && html`<p class="rt-caption">当前条件下没有可选行动，可从之前的回合建立分支。</p>`}
    </details>`;
}

function freePanel(ctx: PageContext, save: Save, isWriting: boolean): Markup {
  const { book } = save;
  const isRunning = !!continuationOf(save);
  const failure = lastFailure(save);
  const sendsByEnter = !isCharacterCard(book) && book.source && canModel(ctx);
  const label = !canModel(ctx) ? "连接模型" : !isCharacterCard(book) && book.source ? "发送" : "由模型续写";
  return html`
    <details class="wr-fold wr-free" name="${foldsOf(save)}" data-key="free" ${isWriting && "open"}>
      <summary>自由行动与手写续章</summary>
      ${suggestions(ctx, save)}
      <div class="wr-draft ${isRunning && "running"}">
        ${failure && html`<p class="ui-error" data-key="failure">${failure}</p>`}
        <textarea rows="2" maxlength="${draftLimit}" aria-label="${displayLabel("自由行动")}" placeholder="${displayLabel("写下你想尝试的行动")}…" data-submit="generate" aria-describedby="action-keys" ${isRunning && "readonly"}></textarea>
        ${
          isRunning
            ? html`<div class="ui-tide" data-key="running"></div>
              <footer data-key="running"><span role="status" aria-live="off">正在续写</span>${button("stop", "停止生成")}</footer>`
            : html`<footer data-key="idle"><span id="action-keys" dir="ltr">${canModel(ctx) && (sendsByEnter ? html`Enter <span class="la-fixed">发送</span>` : "Ctrl Enter 续写")}</span>
                ${button("generate", label, "", "primary")}${button("hand", "手写结果", "", "text")}</footer>`
        }
      </div>
    </details>`;
}

function suggestions(ctx: PageContext, save: Save): Markup {
  const { book } = save;
  const isOver = !isCharacterCard(book) && save.turns.length > 1 && book.source;
  const texts =
    isOver && !sessionSettings(book).config.suggest_after_answer ? [] : (book.suggestedActions ?? []).filter(Boolean);
  if (!texts.length || continuationOf(save) || prefs(ctx, save.bookId).hideChoices) return nothing;
  return html`<div class="wr-suggest" role="group" aria-label="建议行动">${texts.map(
    (text, index) => html`<button type="button" data-act="suggest" data-id="${index}" translate="no">${text}</button>`,
  )}</div>`;
}
