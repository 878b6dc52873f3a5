import { directionOf } from "../../contract/languages";
import type { Bond, BondMessage } from "../../contract/library";
import { followScroll } from "../../kit/follow-scroll";
import { html, type Markup } from "../../kit/markup";
import { letterProse, plainProse, showTexts, withoutEmphasis } from "../../kit/reply-text";
import { controls, type PageResult, type PageState, pageState, paginate } from "../../kit/world-pagination";
import { redraw } from "../../kit/world-redraw";
import { when } from "../../kit/world-ui";
import { isPromise } from "./bond-memories";
import { replyTo } from "./bond-replies";
import { workOf } from "./bonds-page";

const LETTERS = 50;
/** Within so many pixels of its end, the thread follows what arrives. */
const NEAR_END = 3;

const kindLabels: Partial<Record<NonNullable<BondMessage["kind"]>, string>> = {
  handwritten: "手写",
  authored: "作者编写 · 剧情回忆",
  letter: "来信",
};

export const threadState = (bond: Bond): PageState => pageState(bond, true);

/** After a new letter the thread stands at its end again, without a search. */
export function followThread(bond: Bond): void {
  Object.assign(threadState(bond), { page: Number.POSITIVE_INFINITY, query: "", scroll: undefined });
}

export function lettersOn(bond: Bond): PageResult<BondMessage> {
  const state = threadState(bond);
  const name = bond.character.name.toLocaleLowerCase();
  const hasTime = /[\d月日:]/.test(state.query);
  const matches = (message: BondMessage, term: string) => {
    const speaker = message.role === "user" ? "你" : name;
    const label = message.kind ? (kindLabels[message.kind] ?? "") : "";
    return (
      [message.text, withoutEmphasis(message.text)].some(text => text.toLocaleLowerCase().includes(term)) ||
      [speaker, label].some(text => text.includes(term)) ||
      (hasTime && when(message.at).includes(term))
    );
  };
  return paginate(bond.messages, state, matches, LETTERS);
}

/** Shows the letters of the page that the reader is on, changing only what differs. */
export function drawThread(area: HTMLElement, bond: Bond): void {
  const state = threadState(bond);
  const found = lettersOn(bond);
  const remembered = new Set(bond.memories.map(({ messageId }) => messageId));
  const reply = !state.query.trim() && found.page === found.last ? replyTo(bond) : undefined;
  const letters = found.items.map(message => letter(bond, message, remembered.has(message.id)));
  const isEmpty = letters.length === 0 && !reply;
  const isDone = !reply && arrivedAs(area, bond);
  redraw(
    area,
    html`${controls("chat", found)}${letters}${reply && arriving(reply.text)}${
      isEmpty && (state.query.trim() ? html`<p class="l-muted bd-none">没有匹配的记录。</p>` : firstMeeting(bond))
    }`,
  );
  const toPlace = () => {
    area.scrollTop = state.scroll ?? area.scrollHeight;
  };
  // Of long letters, those in sight get their real height only then.
  if (area.querySelector(".wr-piece")) toPlace();
  showTexts(area);
  toPlace();
  if (isDone && state.scroll !== undefined) area.scrollTop += isDone();
  showUnread(area, bond);
  keepAtEnd(area, bond);
}

/** A long letter that came while its reader was elsewhere is read from its beginning, which the end of the thread would hide. */
function showUnread(area: HTMLElement, bond: Bond): void {
  // Behind another page nobody has seen anything yet.
  if (!area.clientHeight) return;
  const work = workOf(bond);
  const newest = bond.messages.at(-1)?.id;
  const letter = area.querySelector(`[data-key="${CSS.escape(newest ?? "")}"]`);
  const hidden = letter ? area.getBoundingClientRect().top - letter.getBoundingClientRect().top : 0;
  const state = threadState(bond);
  if (work.seen && work.seen !== newest && state.scroll === undefined && hidden > 0)
    state.scroll = area.scrollTop -= hidden;
  work.seen = newest;
}

/** How far a reply has moved that is being read while it becomes a letter, with the one that it answers before it. */
function arrivedAs(area: HTMLElement, { messages }: Bond): (() => number) | undefined {
  const arriving = area.querySelector(".arriving");
  const place = `[data-key="${CSS.escape(messages.at(-1)?.id ?? "")}"]`;
  if (!arriving || area.querySelector(place)) return undefined;
  const { top } = arriving.getBoundingClientRect();
  // Somebody reads older letters, which stay where they are.
  if (top >= area.getBoundingClientRect().bottom) return undefined;
  return () => (area.querySelector(place)?.getBoundingClientRect().top ?? top) - top;
}

/** The size for which each thread has been put into its place. */
const placed = new WeakMap<Element, string>();
const sizeOf = ({ clientWidth, clientHeight }: Element): string => `${clientWidth} ${clientHeight}`;

/** Whoever stands at the end stays there while the draft grows or the window gets another size. */
function keepAtEnd(area: HTMLElement, bond: Bond): void {
  const state = threadState(bond);
  if (!followScroll(area, () => rememberScroll(area, bond))) return;
  placed.set(area, sizeOf(area));
  new ResizeObserver(() => {
    placed.set(area, sizeOf(area));
    if (state.scroll === undefined) area.scrollTop = area.scrollHeight;
  }).observe(area);
}

/** Remembers where the reader is; at the end nothing, so that new letters keep it there. */
function rememberScroll(area: HTMLElement, bond: Bond): void {
  // With a new size the browser moves the words before anybody else can.
  if (placed.get(area) !== sizeOf(area)) return;
  const isAtEnd = area.scrollHeight - area.clientHeight - area.scrollTop <= NEAR_END;
  threadState(bond).scroll = isAtEnd ? undefined : area.scrollTop;
}

/**
 * Puts what has come of a reply where it will stand, without a look at the rest. The thread follows until the first line
 * is at its top: from there on somebody reads.
 */
export function showArriving(area: HTMLElement, bond: Bond, text: string): void {
  const reply = area.querySelector(".arriving");
  const prose = reply?.querySelector(".wr-prose");
  if (!reply || !prose) return;
  const isAtEnd = area.scrollHeight - area.clientHeight - area.scrollTop <= NEAR_END;
  redraw(prose, letterProse(text, true));
  showTexts(area);
  if (!isAtEnd) return;
  const firstLine = area.scrollTop + reply.getBoundingClientRect().top - area.getBoundingClientRect().top;
  area.scrollTop = Math.min(area.scrollHeight, firstLine);
  rememberScroll(area, bond);
}

function letter({ character }: Bond, message: BondMessage, isKept: boolean): Markup {
  const { id, role, text, at, kind } = message;
  const isOwn = role === "user";
  const label = kind && kindLabels[kind];
  const dot = html`<i> · </i>`;
  const keep = isKept
    ? html`<span class="bd-kept">已存为共同记忆</span>`
    : isPromise(message)
      ? html`<button type="button" class="wr-btn text bd-promise" data-act="keepmsg" data-id="${id}">记住这次约定</button>`
      : html`<button type="button" class="wr-btn text" data-act="keepmsg" data-id="${id}">记为共同记忆</button>`;
  return html`
    <article class="bd-letter ${isOwn && "own"} ${kind === "letter" && "mail"}" dir="${directionOf(text)}" data-key="${id}">
      <header>${isOwn ? html`<b>你</b>` : html`<b translate="no">${character.name}</b>`}${at && html`${dot}<time>${when(at)}</time>`}${
        label && html`${dot}<span>${label}</span>`
      }</header>
      ${
        isOwn
          ? html`<div class="wr-hand" translate="no">${text}</div>`
          : html`<div class="wr-prose" translate="no">${letterProse(text)}</div>`
      }
      <div class="bd-tools">${keep}${
        "speechSynthesis" in globalThis &&
        html`<button type="button" class="wr-btn text" data-key="speak" data-act="speak" data-id="${id}">朗读</button>`
      }</div>
    </article>`;
}

const arriving = (text: string): Markup => html`
  <article class="bd-letter arriving" dir="${directionOf(text)}" data-key="arriving">
    <header><span>正在回复</span></header>
    <div class="wr-prose" translate="no">${text ? letterProse(text) : html`<p>正在等待回复…</p>`}</div>
  </article>`;

const firstMeeting = ({ origin }: Bond): Markup => html`
  <div class="bd-letter">
    <header><span>首次相遇</span><i> · </i><span translate="no">${origin.title}</span></header>
    <div class="wr-prose" translate="no">${plainProse(origin.encounter || origin.excerpt || "")}</div>
    <div class="bd-tools"><button type="button" class="wr-btn text" data-act="source">回看初遇</button></div>
  </div>`;
