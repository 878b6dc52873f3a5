import type { Book, Save, Turn } from "../../contract/library";
import type { WorkConfig } from "../../contract/site-config";
import { latestFirst } from "../../kit/dates";
import { followScroll } from "../../kit/follow-scroll";
import { type Acts, html, type Markup, nothing } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { type FormattedReply, formatReply, plainProse, soFar, takeStates } from "../../kit/reply-text";
import { button, when } from "../../kit/world-ui";
import { truncationOf } from "../../service/replica-play-data";
import { isCharacterCard } from "../../story/book-kind";
import { siteConfig, siteDisplay, siteDisplayAsync } from "../../story/site-story";
import { latestTurn } from "../../story/world-scene";
import { openSave, TURNS_AT_FIRST } from "./open-save";
import { fullscreenButton, watchFullscreen } from "./reader-fullscreen";
import { keepWhileResized, newestTurn, showNewest } from "./reader-scroll";
import { turnNumber } from "./world-timelines";

/** What the reader puts into the layout. */
export interface SessionPieces {
  /** The picture at the head of the story. */
  art: Markup;
  /** Choices, free action, or the end. */
  actions: Markup;
  /** Pictures and sounds of the current scene. */
  media: Markup;
  meetings: Markup;
  /** What stands below the list of sessions. */
  side: Markup;
  /** The reply that is arriving, or one that was never finished. */
  stream: Markup;
  hasEnded: boolean;
  mayEdit: boolean;
}

/** A reply with the state texts that its author keeps in it. */
interface OrdinaryReply extends FormattedReply {
  states: string[];
}

interface Shown {
  book: Book;
  raw: string;
  /** After the author's display rules. */
  display: string;
  reply: OrdinaryReply;
  /** The slow rules have been applied too. */
  isComplete: boolean;
}

/** Replies are worked out once, for as long as their text and their book stay the same. */
const shownReplies = new WeakMap<Turn, Shown>();

/** A save as an exchange of the player's actions and the story's replies, beside the other saves of its book. */
export function ordinarySession(ctx: PageContext, save: Save, pieces: SessionPieces): Markup {
  const { art, actions, side, stream } = pieces;
  const { book, turns } = save;
  const screen = watchFullscreen(ctx);
  const { hasOpenSide: isOpen, visibleTurns } = openSave(save);
  const first = Math.max(0, turns.length - visibleTurns);
  return html`
    <div class="ordinary ${screen.isFull && "immersive"}">
      <aside class="ordinary-conversations ${isOpen && "open"}" id="wr-sessions">
        <header><h2>会话列表</h2>${button("newSession", "新对话", "", "text", "plus")}</header>
        <nav aria-label="会话列表">${sessionsOf(ctx, save).map(one => sessionEntry(one, one === save))}</nav>
        ${side}
      </aside>
      <div class="ordinary-main">
        ${book.source && html`<div class="ordinary-backdrop" data-art aria-hidden="true"></div>`}
        <div class="ordinary-context">
          <button type="button" class="wr-btn text wr-side-toggle" data-act="side" aria-controls="wr-sessions" aria-expanded="${isOpen}"><span>会话列表</span></button>
          <b translate="no">${book.title}</b>
          ${button("detail", "作品详情", book.id, "text")}
          ${fullscreenButton(screen.isFull)}
        </div>
        <div class="ordinary-record" tabindex="0" role="region" aria-label="故事记录">
          ${first > 0 ? html`<p class="wr-older">${button("older", "查看更早的回合", "", "text")}</p>` : art}
          ${turns.slice(first).map((turn, index) => exchange(save, turn, first + index, pieces))}
          ${stream}
        </div>
        <div class="ordinary-compose">${openings(save, pieces)}${actions}</div>
      </div>
    </div>`;
}

/** The most recently played first. */
const sessionsOf = (ctx: PageContext, save: Save): Save[] =>
  ctx.db.saves
    .filter(one => one === save || (one.bookId === save.bookId && !one.archived && !one.replicaDeleted))
    .sort(latestFirst);

const sessionEntry = (save: Save, isCurrent: boolean): Markup => html`
  <button type="button" class="wr-session" data-key="${save.id}" data-act="conversation" data-id="${save.id}" aria-pressed="${isCurrent}" translate="no">
    <b>${save.name}</b><small><span>${save.turns.at(-1)?.title}</span><span>&nbsp;· ${when(save.updatedAt)}</span></small>
  </button>`;

function exchange(save: Save, turn: Turn, index: number, { media, meetings }: SessionPieces): Markup {
  const { book, turns } = save;
  const isLast = index === turns.length - 1;
  const isChapter = index === 0 || turns[index - 1]?.nodeId !== turn.nodeId;
  const { widgets } = parseOrdinaryReply(book, turn);
  return html`
    <article class="wr-turn ${isLast && openSave(save).arrived === turn && "arrived"}" data-key="${turn.id}" data-session-turn="${turn.id}" tabindex="-1" aria-labelledby="turn-${index + 1}">
      ${turn.action && actionBlock(turn.action)}
      ${turnHead(book, index + 1)}
      ${isChapter && (isLast ? html`<h2 class="wr-chapter" translate="no">${turn.title}</h2>` : html`<h3 class="wr-chapter" translate="no">${turn.title}</h3>`)}
      ${told(book, turn)}
      ${isLast && media}
      <div class="wr-tools-line">
        ${cutMark(turn)}
        ${widgets.length > 0 && button("replyWidget", "互动组件", `${turn.id}:0`, "text small")}
        ${isLast && meetings}
        ${button("copyReply", "复制", turn.id, "text small")}${button("branch", "从此分支", turn.id, "text small")}
      </div>
    </article>`;
}

/** What a turn tells, wherever it is read. The text of a character card has no marks in it. */
export function told(book: Book, turn: Turn): Markup {
  if (isCharacterCard(book)) return html`<div class="wr-prose">${plainProse(turn.text)}</div>`;
  const { markup, states } = parseOrdinaryReply(book, turn);
  return html`<div class="wr-prose">${markup}</div>${states.length > 0 && stateBar(states)}`;
}

/** A notice is gone before whoever has left a slow model to itself comes back. */
export const cutMark = (turn: Turn): Markup =>
  truncationOf(turn) ? html`<span class="rt-caption">已截断</span>` : nothing;

export const actionBlock = (action: string): Markup => html`
  <div class="wr-hand passage-opening"><small>你的行动</small><span translate="no">${action}</span></div>`;

/** The number of a turn, where a book keeps its notes. */
export const turnHead = (book: Book, number: number): Markup => html`
  <div class="wr-turn-no passage-opening"><b id="turn-${number}">${turnNumber(number)}</b><span translate="no">${book.title}</span></div>`;

/** Named values side by side, like an entry in a log. */
function stateBar(states: string[]): Markup {
  const items = states.flatMap(state => state.split(/[|｜\n]/)).map(item => item.trim());
  return html`
    <details class="wr-state" open>
      <summary>状态栏</summary>
      <dl>${items.filter(Boolean).map(item => {
        const [, label, value] = /^([^：:]{1,28})[：:]\s*([\s\S]+)$/.exec(item) ?? [];
        return label
          ? html`<div translate="no"><dt>${label}</dt><dd>${value}</dd></div>`
          : html`<div><dt class="ui-hidden">状态</dt><dd translate="no">${item}</dd></div>`;
      })}</dl>
    </details>`;
}

/** Ready-made words: the first lines of a story, and the author's commands. */
function openings(save: Save, { hasEnded, mayEdit }: SessionPieces): Markup {
  if (hasEnded || !mayEdit) return nothing;
  const { config, presets, commands } = sessionSettings(save.book);
  const words = (act: string, index: number, text: string) =>
    html`<button type="button" data-act="${act}" data-id="${index}" translate="no">${text}</button>`;
  return html`${
    save.turns.length === 1 &&
    presets.length > 0 &&
    html`<details class="wr-fold"><summary>选择一段开场白</summary>
      <div class="wr-suggest">${
        config.preset_type === 2
          ? button("preset", "随机开场", "random", "small")
          : presets.map((text, index) => words("preset", index, text))
      }</div></details>`
  }${
    commands.length > 0 &&
    html`<div><div class="wr-suggest">${commands.map(({ command }, index) => words("command", index, command))}</div></div>`
  }`;
}

interface SessionSettings {
  config: WorkConfig;
  /** Lines with which a story may begin. */
  presets: string[];
  commands: { command: string; content: string }[];
}

export function sessionSettings(book: Book): SessionSettings {
  const config = siteConfig(book) ?? {};
  const { preset_chats = [], quick_commands = [] } = config;
  return {
    config,
    presets: preset_chats.filter(text => text.trim()),
    commands: quick_commands.flatMap(({ command, content }) =>
      command !== undefined && content?.trim() ? { command, content } : [],
    ),
  };
}

export function sessionActions(ctx: PageContext, save: Save, redraw: () => void): Acts {
  return {
    immersive: () => ctx.api.fullscreen(!watchFullscreen(ctx).isFull),
    side() {
      const open = openSave(save);
      open.hasOpenSide = !open.hasOpenSide;
      redraw();
    },
    older() {
      openSave(save).visibleTurns += TURNS_AT_FIRST;
      redraw();
    },
  };
}

export function parseOrdinaryReply(book: Book, turn: Turn): OrdinaryReply {
  const known = shownReplies.get(turn);
  if (known?.raw === turn.text && known.book === book) return known.reply;
  const { text, states } = takeStates(turn.text);
  const display = siteDisplay(book, text);
  const reply = { ...formatReply(display), states };
  shownReplies.set(turn, { book, raw: turn.text, display, reply, isComplete: false });
  return reply;
}

/** A reply that is still arriving, as far as it can be shown. */
export const arrivingReply = (book: Book, text: string): Markup =>
  formatReply(siteDisplay(book, takeStates(soFar(text)).text), true).markup;

/** Applies the author's slow display rules to the replies on the page, and draws again once when one has changed. */
export async function prepareDisplay(save: Save, host: Element, redraw: () => void): Promise<void> {
  const { book } = save;
  if (!siteConfig(book)?.regex_replaces?.some(rule => rule.display_only)) return;
  let hasChanged = false;
  for (const turn of save.turns.slice(-openSave(save).visibleTurns)) {
    const shown = shownReplies.get(turn);
    if (!shown || shown.isComplete) continue;
    shown.isComplete = true;
    // A rule that fails or takes too long leaves what the quick ones made.
    const display = await siteDisplayAsync(book, takeStates(turn.text).text).catch(() => shown.display);
    if (display !== shown.display) {
      shown.display = display;
      shown.reply = { ...formatReply(display), states: shown.reply.states };
      hasChanged = true;
    }
    // The rest is done with the next drawing. What has changed may be in sight again already.
    if (!host.isConnected) break;
  }
  if (hasChanged) redraw();
}

/** Goes to where the save was left; after a new turn to that turn, its beginning first when it is long. */
export function rememberReadingPosition(save: Save, area: HTMLElement): void {
  const turn = latestTurn(save);
  const open = openSave(save);
  const record = () => {
    open.position = { turnId: latestTurn(save).id, offset: area.scrollTop };
  };
  const isNew = followScroll(area, record);
  if (open.position?.turnId === turn.id) {
    if (isNew) area.scrollTop = open.position.offset;
  } else if (save.turns.length > 1) showNewest(area);
  record();
  if (isNew) keepWhileResized(area);
}

/** Draws the newest turn where it was read as it arrived, whatever has changed above it. */
export function keepReading(save: Save, area: HTMLElement, draw: () => void): void {
  const turn = latestTurn(save);
  Object.assign(openSave(save), { arrived: turn, position: { turnId: turn.id, offset: area.scrollTop } });
  const textTop = () => newestTurn(area)?.querySelector(".wr-prose")?.getBoundingClientRect().top ?? 0;
  const textEnd = () => newestTurn(area)?.querySelector(".wr-prose")?.getBoundingClientRect().bottom ?? 0;
  const foot = area.parentElement?.querySelector(".ordinary-compose");
  const footTop = () => foot?.getBoundingClientRect().top ?? 0;
  const before = textTop();
  const seenTo = footTop();
  draw();
  area.scrollTop += textTop() - before;
  // The choices would unfold over lines that are being read. They wait behind the draft, which takes no more room than before.
  if (Math.min(textEnd(), seenTo) > footTop() + 1) foot?.querySelector(".wr-free")?.setAttribute("open", "");
  const sunk = textTop() - before;
  const newest = newestTurn(area);
  if (!newest || sunk <= 0) return;
  // The draft has folded, and the end of a short text would follow it down.
  newest.style.setProperty("--wr-held", `${newest.offsetHeight + sunk}px`);
  area.scrollTop += sunk;
}
