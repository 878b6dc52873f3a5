import type { Choice, Save, Turn } from "../../contract/library";
import { displayLabel } from "../shell/localize";
import { fill, html, type Markup, nothing } from "../shell/markup";
import type { PageContext } from "../shell/page-context";
import type { Meeting } from "../story/replica-relationships";
import { advance, availableChoices, encountersIn, nodeAt } from "../story/world-engine";
import { hasFreeAction, latestTurn, sceneEnded, sceneMode } from "../story/world-scene";
import { continuationOf, continueStory } from "./continuation";
import {
  actionBlock,
  arrivingReply,
  hasArrived,
  hasOpenSide,
  keepInView,
  keepReading,
  newestTurn,
  ordinarySession,
  parseOrdinaryReply,
  prepareDisplay,
  rememberReadingPosition,
  type SessionPieces,
  sessionActions,
  sessionSettings,
  showNewest,
  turnHead,
} from "./ordinary-session";
import { applyOrdinaryTheme } from "./ordinary-theme";
import { pictureAddress } from "./picture-address";
import {
  branchHere,
  identifyPerson,
  inviteCharacter,
  type ReaderNav,
  type ReaderPlace,
  replayTurn,
  reviewTurn,
  setCheckpoint,
  writeTurn,
} from "./reader-dialogs";
import { plainProse } from "./reply-text";
import { sceneArtwork } from "./site-media";
import { openSiteWidget } from "./site-widget";
import { worldStyle } from "./world-atmosphere";
import { choiceReason, describeFlag, prefs, readOptions, startDialog, statePanels } from "./world-options";
import { controls, type PageResult, pageActions, pageState, paginate } from "./world-pagination";
import { redraw } from "./world-redraw";
import {
  type ButtonMaker,
  type Timelines,
  type TurnRecord,
  timelineRail,
  turnRow,
  worldTimelines,
} from "./world-timelines";
import {
  type Acts,
  avatar,
  bookArt,
  button,
  empty,
  icon,
  mediaUrl,
  saveDraft,
  stage,
  versionLabel,
  when,
} from "./world-ui";

export type { ReaderNav };

declare global {
  interface Document {
    /** Speaks to those who listen to the page. Younger than the oldest browser that opens our windows. */
    ariaNotify?(words: string): void;
  }
}

type Tab = "story" | "history" | "people";

/** What stands on a page: it is drawn once and then kept up to date. */
interface Reader extends ReaderPlace {
  section: HTMLElement;
  /** The newest turn when the story was last drawn. */
  newest?: Turn;
  /** As it was drawn last. */
  history?: History;
}

interface History {
  timelines: Timelines;
  rows: TurnRecord[];
  page: PageResult<TurnRecord>;
}

/** The reader that a page root holds, or held last. */
const readers = new WeakMap<HTMLElement, Reader>();

// None of this is kept in the library.
const tabs = new WeakMap<Save, Tab>();
/** Saves whose turns have been searched for meetings, with the number of people whom the player had registered. */
const searched = new WeakMap<Save, number | "running">();

const draftLimit = 8000;

/** Draws the reader of a save into the page's root, or brings the one that stands there up to date. */
export function renderReader(ctx: PageContext, save: Save, nav: ReaderNav): void {
  const place = { ctx, save, nav };
  const hadFocus = ctx.root.contains(document.activeElement);
  const reader = Object.assign(presentReader(ctx, save) ?? openReader(place), place);
  const { section } = reader;
  const tab = tabOf(save);
  const entry = currentEntry(reader);
  if (tab === "history") reader.history = readHistory(reader);
  keepInView(recordOf(reader), () => redraw(section, page(reader)));
  fillPictures(reader);
  if (tab === "story") {
    finishStory(reader);
    readOut(reader);
  }
  if (tab === "history") drawTurns(reader);
  if (currentEntry(reader) !== entry) showPlace(reader);
  // Whoever reads by keyboard goes on with the newest turn when a control has gone; the choices follow it.
  const focused = document.activeElement;
  if (hadFocus && !(section.contains(focused) && focused?.checkVisibility())) section.focus({ preventScroll: true });
}

/** The reader of a save, as long as the page holds it, also behind another page of the rail. */
function presentReader(ctx: PageContext, save: Save): Reader | undefined {
  const reader = readers.get(ctx.root);
  return reader?.save === save && reader.section.parentNode === ctx.root ? reader : undefined;
}

function openReader(place: ReaderPlace): Reader {
  const reader: Reader = { ...place, section: place.ctx.root };
  reader.section = stage(place.ctx, nothing, actsOf(reader), (target, _section, { isComposing }) =>
    onInput(reader, target, isComposing),
  );
  const { section } = reader;
  section.addEventListener("compositionend", ({ target }) => onInput(reader, target as HTMLInputElement, false));
  section.tabIndex = -1;
  section.addEventListener("focus", () => newestTurn(section)?.focus({ preventScroll: true }));
  section.addEventListener("keydown", event => {
    sendByEnter(reader, event);
    if (event.key === "Escape") section.querySelector<HTMLElement>("[data-act=stop]")?.click();
  });
  section.addEventListener("click", event => unfold(reader, event));
  section.addEventListener("beforeinput", () => section.addEventListener("input", holdEnd(reader), { once: true }));
  readers.set(place.ctx.root, reader);
  return reader;
}

const tabOf = (save: Save): Tab => tabs.get(save) ?? "story";
const recordOf = ({ section }: Reader) => section.querySelector<HTMLElement>(".ordinary-record");
const draftOf = ({ section }: Reader) => section.querySelector<HTMLTextAreaElement>(".wr-draft textarea");
const currentEntry = ({ section }: Reader) =>
  section.querySelector(".wr-session[aria-pressed=true], .rt-line[aria-current]");
const isOrdinary = ({ book }: Save): boolean => book.catalogKind !== "character";
const canModel = ({ db }: PageContext): boolean => db.settings.connections.length > 0;

// ---- the page ----

function page(reader: Reader): Markup {
  const { ctx, save } = reader;
  const { book } = save;
  const { size = 17, line = 1.9 } = prefs(ctx, save.bookId);
  const tab = tabOf(save);
  const content = { story: storyTab, history: historyTab, people: peopleTab }[tab];
  const tabButton = (name: Tab, label: string) =>
    html`<button type="button" data-act="tab" data-id="${name}" aria-pressed="${tab === name}">${label}</button>`;
  return html`
    <div class="wr-reader" ${book.theme === "paper" && html`data-theme="paper"`} style="${worldStyle(book)};--ui-text-story:${size}px;--ui-lead-story:${line}">
      <header class="wr-readhead" data-reader="${save.id}">
        <div class="ui-actions">
          ${button("shelf", "书架", "", "text", "arrow-left", ctx)}<h1 class="wr-crumb" translate="no">${book.title}</h1>
        </div>
        <div class="wr-tabs" role="group" aria-label="阅读器">
          ${tabButton("story", "当前章节")}${tabButton("history", "经历与分支")}${tabButton("people", "相遇角色")}
        </div>
        <div class="ui-actions">
          ${button("prefs", "阅读偏好", "", "text")}${button("check", "设置检查点", "", "text", "bookmark", ctx)}
        </div>
      </header>
      ${content(reader)}
    </div>`;
}

function storyTab(reader: Reader): Markup {
  const { ctx, save } = reader;
  const { book, turns } = save;
  const node = nodeAt(save);
  const pieces: SessionPieces = {
    button: (act, label, id, kind, glyph) => button(act, label, id, kind, glyph, ctx),
    art: html`<div class="wr-chapter-art" data-art></div>`,
    actions: actionArea(reader),
    media: html`<div class="wr-media" data-key="${node.id}" data-media></div>`,
    meetings: meetingButtons(save),
    side: html`
      <details class="wr-now" open><summary>此刻的故事</summary>${storyFacts(reader)}</details>
      ${statePanels(save)}`,
    stream: streamArea(save),
    hasEnded: sceneEnded(node),
    mayEdit: hasFreeAction(book, node) && !continuationOf(save),
  };
  if (isOrdinary(save)) return ordinarySession(ctx, save, pieces);
  // What was read as it arrived stays below the turn that it answered.
  const first = turns.length - (hasArrived(latestTurn(save)) ? 2 : 1);
  return html`
    <div class="wr-solo">
      <aside class="ordinary-conversations ${hasOpenSide(save) && "open"}" id="wr-story-side">
        <div class="wr-solo-cover" data-cover></div>
        <details class="wr-now" open>
          <summary>此刻的故事</summary>
          <p class="wr-solo-save" translate="no">${save.name}</p>
          ${storyFacts(reader)}
        </details>
        ${statePanels(save)}
      </aside>
      <div class="ordinary-main">
        <div class="ordinary-context">
          <button type="button" class="wr-btn text wr-side-toggle" data-act="side" aria-controls="wr-story-side" aria-expanded="${hasOpenSide(save)}"><span>此刻的故事</span></button>
        </div>
        <div class="ordinary-record" tabindex="0" role="region" aria-label="故事记录">
          ${pieces.art}
          ${turns.slice(first).map((turn, index) => article(save, turn, first + index, pieces))}
          ${pieces.stream}
        </div>
        <div class="ordinary-compose">${pieces.actions}</div>
      </div>
    </div>`;
}

function article({ book, turns }: Save, turn: Turn, index: number, { media, meetings }: SessionPieces): Markup {
  const isLast = index === turns.length - 1;
  return html`
    <article class="wr-turn ${isLast && hasArrived(turn) && "arrived"}" data-key="${turn.id}" tabindex="-1" aria-labelledby="turn-${index + 1}">
      ${turnHead(book, index + 1)}
      <h2 class="wr-chapter" translate="no">${turn.title}</h2>
      ${turn.action && actionBlock(turn.action)}
      <div class="wr-prose">${plainProse(turn.text)}</div>
      ${isLast && media}
      ${isLast && html`<div class="wr-tools-line">${meetings}</div>`}
    </article>`;
}

/** Those whom the current turn brings to the player. */
function meetingButtons({ book, turns, localCharacters = [] }: Save): Markup {
  const ids = new Set(turns.at(-1)?.encounters);
  const met = [...book.characters, ...localCharacters].filter(({ id }) => ids.has(id));
  return html`${met.map(
    ({ id, name }) =>
      html`<button type="button" class="wr-btn text small" data-act="invite" data-id="${id}"><span class="wr-with"><span>与</span><span translate="no">${name}</span><span>建立羁绊</span></span></button>`,
  )}`;
}

function storyFacts(reader: Reader): Markup {
  const { save } = reader;
  const { flagLabels = {} } = save.book;
  const met = meetingsOf(reader);
  const names = met?.map(({ character }) => character.name).join("、");
  const flags = Object.entries(latestTurn(save).flags);
  return html`
    <dl class="passage-opening">
      <dt>身份</dt><dd translate="no">${save.identity}</dd>
      <dt>作品版本</dt><dd translate="no" title="${save.version}">${versionLabel(save.version)}</dd>
      <dt>相遇角色</dt><dd ${names && html`translate="no"`}>${met && (names || "尚未相遇")}</dd>
      <dt>上次保存</dt><dd translate="no">${when(save.updatedAt)}</dd>
      ${(save.identityFields ?? [])
        .filter(({ value }) => value)
        .map(({ label, value }) => html`<dt translate="no">${label}</dt><dd translate="no">${value}</dd>`)}
    </dl>
    ${
      flags.length > 0 &&
      html`<details class="wr-flags"><summary>剧情状态</summary><dl class="passage-opening">${flags.map(
        ([key, value]) => html`<dt translate="no">${(Object.hasOwn(flagLabels, key) && flagLabels[key]) || key}</dt>
          <dd>${describeFlag(value, "已达成", "未达成")}</dd>`,
      )}</dl></details>`
    }`;
}

// ---- what the player can do ----

function actionArea(reader: Reader): Markup {
  const { save } = reader;
  const { book } = save;
  const node = nodeAt(save);
  if (sceneEnded(node))
    return html`
      <div class="wr-ended">
        <p class="rt-caption">本篇已完结</p>
        <div class="ui-actions">${button("tab", "回顾这一程", "history")}${button("shelf", "返回书架")}</div>
      </div>`;
  const hasChoices = (node.choices ?? []).length > 0 && sceneMode(book, node) !== "free";
  return html`${hasChoices && choicePanel(reader, node.choices)}${hasFreeAction(book, node) && freePanel(reader, hasChoices)}`;
}

function choicePanel({ ctx, save }: Reader, choices: Choice[]): Markup {
  const { id, flags } = latestTurn(save);
  const isRunning = !!continuationOf(save);
  const open = availableChoices(save);
  const closed = choices.filter(choice => !open.includes(choice));
  const isFolded = isRunning || prefs(ctx, save.bookId).hideChoices;
  return html`
    <details class="wr-fold wr-choices" data-key="${id}" ${!isFolded && "open"}>
      <summary>下一步行动</summary>
      ${open.map(
        ({ label }, index) =>
          html`<button type="button" data-act="choose" data-id="${index}" ${isRunning && "disabled"}><span translate="no">${label}</span>${icon(ctx, "arrow-right", 17)}</button>`,
      )}
      ${closed.map(
        choice =>
          html`<button type="button" disabled><span translate="no">${choice.label}</span><small translate="no">${choiceReason(choice, flags, save.book.flagLabels)}</small></button>`,
      )}
      ${open.length === 0 && html`<p class="rt-caption">当前条件下没有可选行动，可从之前的回合建立分支。</p>`}
    </details>`;
}

function freePanel({ ctx, save }: Reader, hasChoices: boolean): Markup {
  const { book } = save;
  const isRunning = !!continuationOf(save);
  const isOpen = !hasChoices || isRunning || !!save.input || !!unfinishedReply(save);
  const sendsByEnter = isOrdinary(save) && book.source && canModel(ctx);
  const label = !canModel(ctx) ? "连接模型" : isOrdinary(save) && book.source ? "发送" : "由模型续写";
  return html`
    <details class="wr-fold wr-free" data-key="free" ${isOpen && "open"}>
      <summary>自由行动与手写续章</summary>
      ${suggestions(ctx, save)}
      <div class="wr-draft ${isRunning && "running"}">
        <textarea rows="2" maxlength="${draftLimit}" aria-label="自由行动" placeholder="写下你想尝试的行动…" data-submit="generate" ${isRunning && "readonly"}></textarea>
        ${
          isRunning
            ? html`<div class="ui-tide" data-key="running"></div>
              <footer data-key="running"><span role="status" aria-live="off">正在续写</span>${button("stop", "停止生成")}</footer>`
            : html`<footer data-key="idle"><span dir="ltr">${canModel(ctx) && (sendsByEnter ? "Enter 发送" : "Ctrl Enter 续写")}</span>
                ${button("hand", "手写结果", "", "text")}${button("generate", label, "", "primary")}</footer>`
        }
      </div>
    </details>`;
}

function suggestions(ctx: PageContext, save: Save): Markup {
  const { book } = save;
  const isOver = isOrdinary(save) && save.turns.length > 1 && book.source;
  const texts =
    isOver && !sessionSettings(book).config.suggest_after_answer ? [] : (book.suggestedActions ?? []).filter(Boolean);
  if (!texts.length || continuationOf(save) || prefs(ctx, save.bookId).hideChoices) return nothing;
  return html`<div class="wr-suggest" role="group" aria-label="建议行动">${texts.map(
    (text, index) => html`<button type="button" data-act="suggest" data-id="${index}" translate="no">${text}</button>`,
  )}</div>`;
}

// ---- the reply that arrives ----

/** What a continuation of the current turn left behind when it was stopped or failed. */
function unfinishedReply(save: Save): Save["responseDraft"] {
  const draft = save.responseDraft;
  return !continuationOf(save) && draft?.text && draft.turnId === latestTurn(save).id ? draft : undefined;
}

/** It stands where its turn will stand, so that nothing moves when it is complete. */
function streamArea(save: Save): Markup {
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

function showStream({ save, section }: Reader): void {
  const target = section.querySelector(".wr-stream > .wr-prose");
  const isRunning = !!continuationOf(save);
  const text = (continuationOf(save) ?? unfinishedReply(save))?.text;
  if (!target) return;
  if (text) redraw(target, isOrdinary(save) ? arrivingReply(save.book, text) : plainProse(text));
  else redraw(target, html`${isRunning && html`<p class="wr-waiting">正在等待模型…</p>`}`);
}

async function generate(reader: Reader): Promise<void> {
  const { ctx, save } = reader;
  if (continuationOf(save)) return;
  if (!canModel(ctx)) {
    ctx.openSettings("models");
    return;
  }
  const action = (save.input ?? "").trim();
  if (!action) throw new Error("先写下你想尝试的行动");
  let frame = 0;
  const onText = () => {
    if (prefs(ctx, save.bookId).stream === "complete") return;
    // Several pieces can arrive between two pictures of the page.
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      const present = presentReader(ctx, save);
      if (present && continuationOf(save)) showStream(present);
    });
  };
  const playing = continueStory(ctx, save, action, onText);
  reader.nav.redraw();
  document.ariaNotify?.(displayLabel("正在续写"));
  const area = recordOf(reader);
  if (area) showNewest(area);
  let isDone = false;
  try {
    isDone = await playing;
  } finally {
    cancelAnimationFrame(frame);
    const present = presentReader(ctx, save);
    const place = present && recordOf(present);
    if (isDone && place) keepReading(save, place, () => present.nav.redraw());
    else present?.nav.redraw();
    // The save queue tells the user of a failure; that of the model matters more here.
    await ctx.save().catch(() => {});
  }
}

/** Puts words into the draft, behind what is there. */
function fillDraft(reader: Reader, text: string): void {
  const { ctx, save } = reader;
  const box = draftOf(reader);
  if (!text || continuationOf(save) || !presentReader(ctx, save) || !box) return;
  const settle = holdEnd(reader);
  const draft = box.value.trimEnd();
  const next = draft ? `${draft}\n${text}` : text;
  if (next.length > draftLimit) throw new Error("输入已达到字数上限。");
  box.closest("details")?.setAttribute("open", "");
  box.value = next;
  box.dispatchEvent(new Event("input", { bubbles: true }));
  settle();
  focusDraft(box);
}

/** Ready-made words are played at once when nothing else is being written. */
async function useText(reader: Reader, text = ""): Promise<void> {
  const { ctx, save } = reader;
  if (!text || continuationOf(save)) return;
  const isSent = isOrdinary(save) && save.book.source && canModel(ctx) && !save.input?.trim();
  fillDraft(reader, text);
  if (isSent) await generate(reader);
}

// ---- what is in view ----

/** In long lists the current save comes into view, and in a crowded foot the draft that was begun. */
function showPlace(reader: Reader): void {
  const draft = reader.save.input && draftOf(reader)?.closest(".wr-draft");
  for (const place of [currentEntry(reader), draft]) if (place) place.scrollIntoView({ block: "nearest" });
}

/** The whole sheet comes into view, with the buttons below the field. */
function focusDraft(box: HTMLTextAreaElement | null): void {
  box?.focus({ preventScroll: true });
  box?.closest(".wr-draft")?.scrollIntoView({ block: "nearest" });
}

/** While the foot grows under the reader's hands, the end of the story stays in view. */
function holdEnd({ section }: Reader): () => void {
  const area = section.querySelector(".ordinary-record");
  const foot = section.querySelector(".ordinary-compose");
  const covered = () => {
    const end = newestTurn(section)?.querySelector(".wr-prose")?.getBoundingClientRect().bottom ?? 0;
    return end - (foot?.getBoundingClientRect().top ?? 0);
  };
  if (!area || covered() > 0) return () => {};
  return () => {
    area.scrollTop += Math.max(0, covered());
  };
}

/** Whoever unfolds the draft with the mouse goes on writing. */
function unfold(reader: Reader, event: MouseEvent): void {
  const fold = (event.target as Element).closest(".wr-fold > summary")?.parentElement as HTMLDetailsElement | null;
  if (!fold) return;
  const settle = holdEnd(reader);
  requestAnimationFrame(() => {
    settle();
    if (fold.open && event.detail > 0) focusDraft(fold.querySelector("textarea"));
  });
}

// ---- after drawing ----

function finishStory(reader: Reader): void {
  const { ctx, save, section } = reader;
  const box = draftOf(reader);
  // While a word is being composed, the field and the save hold the same text, and the field is left alone.
  if (box && box.value !== (save.input ?? "")) box.value = save.input ?? "";
  showStream(reader);
  const area = recordOf(reader);
  if (area) rememberReadingPosition(save, area);
  if (!isOrdinary(save)) return;
  if (save.book.source)
    for (const words of section.querySelectorAll<HTMLElement>(
      ":is([data-act=suggest], [data-act=preset], [data-act=command])",
    ))
      words.title = canModel(ctx) ? "草稿为空时发送此行动" : "填入行动草稿";
  applyOrdinaryTheme(section, save.book);
  const redrawPresent = () => presentReader(ctx, save)?.nav.redraw();
  void prepareDisplay(save, section, redrawPresent);
}

/** Whoever listens to the page hears each new turn, wherever the focus is. */
function readOut(reader: Reader): void {
  const turn = latestTurn(reader.save);
  if (turn === reader.newest) return;
  reader.newest = turn;
  document.ariaNotify?.(newestTurn(reader.section)?.querySelector(".wr-prose")?.textContent ?? "");
}

/** Pictures are long texts. They are put in once, not with every drawing. */
function fillPictures({ save, section }: Reader): void {
  const { book } = save;
  const fillAll = (name: string, make: () => Markup) => {
    for (const place of section.querySelectorAll(`[${name}]:empty`)) fill(place, make());
  };
  fillAll("data-cover", () => bookArt(book));
  fillAll("data-media", () => nodeMedia(save));
  fillAll("data-art", () => {
    const art = sceneArtwork(book);
    const cover = pictureAddress(mediaUrl(book.cover));
    return art === nothing && cover ? html`<img class="wr-scene" src="${cover}" alt="" decoding="async">` : art;
  });
}

function nodeMedia(save: Save): Markup {
  const { assets = [] } = save.book;
  return html`${(nodeAt(save).media ?? []).map(id => {
    const asset = assets.find(one => one.id === id);
    const address = pictureAddress(mediaUrl(asset?.data, "image|audio|video"));
    if (!asset || !address) return "";
    if (asset.type.startsWith("video/"))
      return html`<video controls preload="none" playsinline src="${address}"></video>`;
    if (asset.type.startsWith("image/")) return html`<img src="${address}" alt="${asset.name}" decoding="async">`;
    return asset.type.startsWith("audio/") && html`<audio controls preload="none" src="${address}"></audio>`;
  })}`;
}

// ---- history ----

function readHistory({ ctx, save }: Reader): History {
  const rows = save.turns.map((turn, index): TurnRecord => ({ turn, index, checkpoints: [] }));
  const byId = new Map(rows.map(row => [row.turn.id, row]));
  for (const { turnId, name } of save.checkpoints ?? []) byId.get(turnId)?.checkpoints.push(name);
  return { timelines: worldTimelines(ctx.db.saves, save), rows, page: findTurns(save, rows) };
}

const findTurns = (save: Save, rows: TurnRecord[]): PageResult<TurnRecord> =>
  paginate(rows, pageState(save, true), ({ turn, index, checkpoints }, term) =>
    [turn.title, turn.action, turn.text, ...checkpoints, String(index + 1)].some(text =>
      text.toLocaleLowerCase().includes(term),
    ),
  );

function historyTab({ ctx, save, history }: Reader): Markup {
  if (!history) return nothing;
  const { timelines } = history;
  const first = timelines.shared >= 0 && save.turns[timelines.shared + 1];
  return html`
    <div class="rt-page">
      ${timelineRail(ctx, timelines, save)}
      <section class="rt-history" aria-label="经历与分支">
        <header class="rt-head">
          <div><p class="rt-caption">当前时间线</p><h2 tabindex="-1" translate="no">${save.name}</h2></div>
          <input type="search" aria-label="搜索经历" placeholder="搜索章节、行动与检查点" value="${pageState(save, true).query}">
          ${button("resume", "继续此线", "", "primary")}
        </header>
        ${
          first &&
          html`<p class="rt-diverged"><span>分支后的首次行动</span><span translate="no">${first.action || first.title}</span></p>`
        }
        <div class="rt-list"></div>
      </section>
    </div>`;
}

/** The list alone; its newest page opens at its end. */
function drawTurns({ ctx, save, section, history }: Reader): void {
  const list = section.querySelector(".rt-list");
  if (!history || !list) return;
  const { timelines, rows } = history;
  const isNew = !list.firstChild;
  const before = history.page;
  const page = (history.page = findTurns(save, rows));
  const make: ButtonMaker = (act, label, id, kind) => button(act, label, id, kind);
  redraw(
    list,
    html`
      ${controls("history", page)}
      ${
        page.count === 0
          ? html`<p class="l-muted">没有匹配的记录。</p>`
          : html`<ol class="rt-turns">${page.items.map(row => turnRow(ctx, save, row, timelines, make))}</ol>`
      }`,
  );
  if (isNew || page.page !== before.page) list.scrollTop = pageState(save).scroll ?? list.scrollHeight;
}

// ---- people ----

function peopleTab(reader: Reader): Markup {
  const { ctx, save } = reader;
  const met = meetingsOf(reader);
  const known = new Set(ctx.db.bonds.filter(bond => bond.saveId === save.id).map(bond => bond.character.id));
  return html`
    <section class="wr-people">
      <div>
        <header class="ui-head"><h2>相遇角色</h2>${button("identify", "从本回合识别人物")}</header>
        ${met?.map(
          ({ character, turn }) => html`
            <div class="wr-person" data-key="${character.id}" role="group" aria-label="${character.name}">
              ${avatar(character)}
              <div><h3 translate="no">${character.name}</h3><p translate="no">${character.description}</p>
                <small class="rt-caption"><span>初遇于</span> <span translate="no">${turn.title}</span></small></div>
              ${button("invite", known.has(character.id) ? "打开聊天" : "邀请聊天", character.id)}
            </div>`,
        )}
        ${met?.length === 0 && empty("你们还未相遇", "沿作品中的行动继续游玩，遇见的人物会出现在这里。")}
      </div>
    </section>`;
}

/** Everybody met in the save. A long one is searched in pieces first, and the page is drawn again afterwards. */
function meetingsOf({ ctx, save }: Reader): Meeting[] | null {
  const people = save.localCharacters?.length ?? 0;
  if (searched.get(save) === people || save.turns.length <= turnsAtOnce) {
    searched.set(save, people);
    return encountersIn(save);
  }
  if (searched.get(save) !== "running") {
    searched.set(save, "running");
    searchTurns(save)
      .then(() => {
        searched.set(save, people);
        presentReader(ctx, save)?.nav.redraw();
      })
      .catch(console.error);
  }
  return null;
}

const turnsAtOnce = 40;

/** The engine remembers what it has read of each turn. */
async function searchTurns(save: Save): Promise<void> {
  for (let from = 0; from < save.turns.length; from += turnsAtOnce) {
    await new Promise(resolve => setTimeout(resolve));
    const turns = save.turns.slice(from, from + turnsAtOnce);
    encountersIn({ ...save, turns, replicaOpening: from === 0 ? save.replicaOpening : undefined });
  }
}

// ---- events ----

function onInput(reader: Reader, target: HTMLInputElement, isComposing: boolean): void {
  const { ctx, save } = reader;
  if (target.dataset.submit === "generate") saveDraft(ctx, save, "input", target.value);
  // What an input method still composes is no search yet.
  if (target.type !== "search" || isComposing) return;
  const state = pageState(save, true);
  const isSearch = target.value.trim() !== "";
  Object.assign(state, { query: target.value, page: isSearch ? 0 : Number.POSITIVE_INFINITY });
  state.scroll = isSearch ? 0 : undefined;
  drawTurns(reader);
}

/** In books from the web site Enter sends, as it does there. */
function sendByEnter(reader: Reader, event: KeyboardEvent): void {
  const { ctx, save, section } = reader;
  const isPlain = !(event.shiftKey || event.ctrlKey || event.metaKey || event.altKey || event.isComposing);
  if (event.key !== "Enter" || !isPlain || event.target !== draftOf(reader)) return;
  if (!isOrdinary(save) || !save.book.source) return;
  event.preventDefault();
  if (canModel(ctx) && save.input?.trim()) section.querySelector<HTMLElement>("[data-act=generate]")?.click();
}

function actsOf(reader: Reader): Acts {
  const { ctx, save } = reader;
  const { presets, commands } = sessionSettings(save.book);
  const redrawPage = () => reader.nav.redraw();
  const show = (tab: Tab) => {
    tabs.set(save, tab);
    redrawPage();
  };
  const read = (id: string, tab: Tab) => {
    const other = ctx.db.saves.find(one => one.id === id);
    if (!other || other.bookId !== save.bookId) return;
    tabs.set(other, tab);
    reader.nav.read(id);
  };
  const whenIdle = (act: () => unknown) => () => (continuationOf(save) ? undefined : act());
  /** The second click of a double click would hit whatever has taken the first one's place. */
  const once = (act: (id: string) => unknown) => (id: string, _target: HTMLElement, event: MouseEvent) =>
    event.detail > 1 ? undefined : act(id);
  return {
    shelf: () => reader.nav.shelf(),
    tab: id => show(id as Tab),
    resume: () => show("story"),
    prefs: () => void readOptions(ctx, save, redrawPage),
    check: () => setCheckpoint(reader),
    choose: once(id => choose(reader, Number(id))),
    suggest: once(id => useText(reader, save.book.suggestedActions?.filter(Boolean)[Number(id)])),
    preset: once(id =>
      useText(reader, presets[id === "random" ? Math.floor(Math.random() * presets.length) : Number(id)]),
    ),
    command: once(id => useText(reader, commands[Number(id)]?.content)),
    generate: once(() => generate(reader)),
    stop: once(() => {
      continuationOf(save)?.stop();
      draftOf(reader)?.focus();
    }),
    hand: whenIdle(() => writeTurn(reader)),
    async discard() {
      delete save.responseDraft;
      redrawPage();
      await ctx.save();
    },
    invite: id => inviteCharacter(reader, id),
    identify: () => identifyPerson(reader),
    review: id => reviewTurn(reader, id),
    branch: id => branchHere(reader, id),
    replay: id => replayTurn(reader, id),
    line(id) {
      read(id, "history");
      ctx.root.querySelector<HTMLElement>(".rt-head h2")?.focus({ preventScroll: true });
    },
    ...pageActions(
      "history",
      pageState(save, true),
      () => findTurns(save, reader.history?.rows ?? []),
      () => drawTurns(reader),
    ),
    newSession: () => void startDialog(ctx, save.book, id => reader.nav.read(id)),
    detail: id => reader.nav.detail?.(id),
    conversation: id => read(id, "story"),
    copyReply: id => copyText(ctx, save.turns.find(turn => turn.id === id)?.text),
    replyWidget: id => openWidget(reader, id),
    ...sessionActions(ctx, save, redrawPage),
  };
}

async function copyText(ctx: PageContext, text = ""): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch (cause) {
    throw new Error("未能复制，请选中文字后按 Ctrl+C。", { cause });
  }
  ctx.toast("已复制");
}

async function choose({ ctx, save, nav }: Reader, index: number): Promise<void> {
  const choice = availableChoices(save)[index];
  if (!choice || continuationOf(save)) return;
  advance(save, choice, latestTurn(save).id);
  nav.redraw();
  await ctx.save();
}

function openWidget(reader: Reader, key: string): void {
  const { ctx, save } = reader;
  const colon = key.lastIndexOf(":");
  const turn = save.turns.find(({ id }) => id === key.slice(0, colon));
  const widget = turn && parseOrdinaryReply(save.book, turn).widgets[Number(key.slice(colon + 1))];
  if (!widget) return;
  let isFilled = false;
  const box = openSiteWidget(ctx, {
    ...widget,
    initialState: save.widgetStates?.[key],
    async onState(state) {
      save.widgetStates = { ...save.widgetStates, [key]: state };
      await ctx.save();
    },
    onApply(text) {
      if (!hasFreeAction(save.book, nodeAt(save)) || continuationOf(save)) throw new Error("本回合不能写入行动。");
      fillDraft(reader, text);
      isFilled = true;
    },
  });
  box.addEventListener("close", () => isFilled && focusDraft(draftOf(reader)));
}
