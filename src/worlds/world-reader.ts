import type { Save, Turn } from "../../contract/library";
import { writeInto } from "../../kit/field-steps";
import { type Acts, fill, html, type Markup, nothing, onSearch, stage } from "../../kit/markup";
import { onceAFrame } from "../../kit/once-a-frame";
import type { PageContext, ReaderNav } from "../../kit/page-context";
import { pictureAddress } from "../../kit/picture-address";
import { showTexts } from "../../kit/reply-text";
import { openSiteWidget } from "../../kit/site-widget";
import { speak } from "../../kit/speak";
import { worldStyle } from "../../kit/world-atmosphere";
import { pageActions, pageState } from "../../kit/world-pagination";
import { redraw } from "../../kit/world-redraw";
import { bookArt, button, mediaUrl, saveDraft, versionLabel, when } from "../../kit/world-ui";
import { refuseWhilePlaying } from "../../service/replica-play-jobs";
import { isCharacterCard } from "../../story/book-kind";
import { advance, availableChoices, nodeAt } from "../../story/world-engine";
import { hasFreeAction, latestTurn, sceneEnded, standsAt } from "../../story/world-scene";
import { displayLabel } from "../languages/localize";
import { actionPanels, draftLimit } from "./action-panels";
import { showStream, streamArea } from "./arriving-reply";
import { canModel, continuationOf, continueStory } from "./continuation";
import { type OpenSave, openSave } from "./open-save";
import {
  actionBlock,
  cutMark,
  keepReading,
  ordinarySession,
  parseOrdinaryReply,
  prepareDisplay,
  rememberReadingPosition,
  type SessionPieces,
  sessionActions,
  sessionSettings,
  told,
  turnHead,
} from "./ordinary-session";
import { applyOrdinaryTheme } from "./ordinary-theme";
import {
  branchHere,
  identifyPerson,
  inviteCharacter,
  type ReaderPlace,
  replayTurn,
  reviewTurn,
  setCheckpoint,
  writeTurn,
} from "./reader-dialogs";
import { drawTurns, findTurns, type HistoryPlace, historyTab, readHistory } from "./reader-history";
import { meetingButtons, meetingsOf, peopleTab } from "./reader-people";
import { holdEnd, keepInView, moveFromFoot, newestTurn, showNewest } from "./reader-scroll";
import { nodeMedia, sceneArtwork } from "./site-media";
import { describeFlag, prefs, readOptions, startDialog, statePanels } from "./world-options";

/** What stands on a page: it is drawn once and then kept up to date. */
interface Reader extends HistoryPlace {
  /** The newest turn when the story was last drawn. */
  newest?: Turn;
}

/** By the section that holds it, with which it goes. */
const readers = new WeakMap<Element, Reader>();

/** Draws the reader of a save into the page's root, or brings the one that stands there up to date. */
export function renderReader(ctx: PageContext, save: Save, nav: ReaderNav): void {
  const place = { ctx, save, nav };
  const hadFocus = ctx.root.contains(document.activeElement);
  const reader = Object.assign(presentReader(ctx, save) ?? openReader(place), place);
  const { section } = reader;
  const { tab } = openSave(save);
  const entry = currentEntry(reader);
  if (tab === "history") reader.history = readHistory(reader);
  keepInView(recordOf(reader), () => {
    redraw(section, page(reader));
    showTexts(section);
  });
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
  const [section] = ctx.root.children;
  const reader = section && readers.get(section);
  return reader?.save === save ? reader : undefined;
}

/** For what has changed while the user may have gone on to another page. */
const redrawPresent = ({ ctx, save }: Reader): void => presentReader(ctx, save)?.nav.redraw();

const meetingsIn = (reader: Reader) => meetingsOf(reader.save, () => redrawPresent(reader));

function openReader(place: ReaderPlace): Reader {
  const reader: Reader = { ...place, section: place.ctx.root };
  reader.section = stage(place.ctx, nothing, actsOf(reader), target => onInput(reader, target));
  const { section } = reader;
  onSearch(section, field => searchTurns(reader, field.value));
  section.tabIndex = -1;
  section.addEventListener("focus", () => newestTurn(section)?.focus({ preventScroll: true }));
  section.addEventListener("keydown", event => {
    sendByEnter(reader, event);
    const open = event.key === "Escape" && (section.querySelector<HTMLElement>("[data-act=stop]") ?? sideOver(section));
    if (!open) return;
    // An author's playtest stands in a dialog, which would close too.
    event.preventDefault();
    open.click();
  });
  section.addEventListener("click", event => {
    unfold(reader, event);
    if ((event.target as Element).closest(".ordinary-record, .ordinary-compose")) sideOver(section)?.click();
  });
  section.addEventListener("toggle", ({ target }) => rememberFold(reader, target as HTMLDetailsElement), true);
  moveFromFoot(section);
  section.addEventListener("beforeinput", () =>
    section.addEventListener("input", holdEnd(reader.section), { once: true }),
  );
  readers.set(section, reader);
  return reader;
}

const recordOf = ({ section }: Reader) => section.querySelector<HTMLElement>(".ordinary-record");
const draftOf = ({ section }: Reader) => section.querySelector<HTMLTextAreaElement>(".wr-draft textarea");
const currentEntry = ({ section }: Reader) =>
  section.querySelector(".wr-session[aria-pressed=true], .rt-line[aria-current]");

function page(reader: Reader): Markup {
  const { ctx, save } = reader;
  const { book } = save;
  const { size = 17, line = 1.9 } = prefs(ctx, save.bookId);
  const { tab } = openSave(save);
  const content = {
    story: storyTab,
    history: historyTab,
    people: () => peopleTab(ctx, save, meetingsIn(reader)),
  }[tab];
  const tabButton = (name: OpenSave["tab"], label: string) =>
    html`<button type="button" data-act="tab" data-id="${name}" aria-pressed="${tab === name}">${label}</button>`;
  return html`
    <div class="wr-reader" ${book.theme === "paper" && html`data-theme="paper"`} style="${worldStyle(book)};--ui-text-story:${size}px;--ui-lead-story:${line}">
      <header class="wr-readhead" data-reader="${save.id}">
        <div class="ui-actions">
          ${button("shelf", "书架", "", "text", "arrow-left")}<h1 class="wr-crumb" translate="no">${book.title}</h1>
        </div>
        <div class="ui-actions">
          ${button("prefs", "阅读偏好", "", "text")}${button("check", "设置检查点", "", "text", "bookmark")}
        </div>
        <div class="wr-tabs" role="group" aria-label="阅读器">
          ${tabButton("story", "当前章节")}${tabButton("history", "经历与分支")}${tabButton("people", "相遇角色")}
        </div>
      </header>
      ${content(reader)}
    </div>`;
}

function storyTab(reader: Reader): Markup {
  const { ctx, save } = reader;
  const { book, turns } = save;
  const node = nodeAt(save);
  const { arrived, hasOpenSide, hasFoldedFacts } = openSave(save);
  const isSolo = isCharacterCard(book);
  const pieces: SessionPieces = {
    art: html`<div class="wr-chapter-art" data-art></div>`,
    actions: actionPanels(ctx, save),
    media: html`<div class="wr-media" data-key="${node.id}" data-media></div>`,
    meetings: meetingButtons(save),
    side: html`
      <details class="wr-now" ${!hasFoldedFacts && "open"}>
        <summary>此刻的故事</summary>
        ${isSolo && html`<p class="wr-solo-save" translate="no">${save.name}</p>`}
        ${storyFacts(reader)}
      </details>
      ${statePanels(save)}`,
    stream: streamArea(save),
    hasEnded: sceneEnded(node),
    mayEdit: hasFreeAction(book, node) && !continuationOf(save),
  };
  // A character card is read as an article.
  if (!isSolo) return ordinarySession(ctx, save, pieces);
  // What was read as it arrived stays below the turn that it answered.
  const first = turns.length - (arrived === latestTurn(save) ? 2 : 1);
  return html`
    <div class="wr-solo">
      <aside class="ordinary-conversations ${hasOpenSide && "open"}" id="wr-story-side">
        <div class="wr-solo-cover" data-cover></div>
        ${pieces.side}
      </aside>
      <div class="ordinary-main">
        <div class="ordinary-context">
          <button type="button" class="wr-btn text wr-side-toggle" data-act="side" aria-controls="wr-story-side" aria-expanded="${hasOpenSide}"><span>此刻的故事</span></button>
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

function article(save: Save, turn: Turn, index: number, { media, meetings }: SessionPieces): Markup {
  const { book, turns } = save;
  const isLast = index === turns.length - 1;
  return html`
    <article class="wr-turn ${isLast && openSave(save).arrived === turn && "arrived"}" data-key="${turn.id}" tabindex="-1" aria-labelledby="turn-${index + 1}">
      ${turnHead(book, index + 1)}
      <h2 class="wr-chapter" translate="no">${turn.title}</h2>
      ${turn.action && actionBlock(turn.action)}
      ${told(book, turn)}
      ${isLast && media}
      ${isLast && html`<div class="wr-tools-line">${cutMark(turn)}${meetings}</div>`}
    </article>`;
}

function storyFacts(reader: Reader): Markup {
  const { save } = reader;
  const { flagLabels = {} } = save.book;
  const met = meetingsIn(reader);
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
    if (art !== nothing || !cover) return art;
    return html`<picture class="wr-scene"><img src="${cover}" alt="" decoding="async"></picture>`;
  });
}

function finishStory(reader: Reader): void {
  const { ctx, save, section } = reader;
  const box = draftOf(reader);
  // While a word is being composed, the field and the save hold the same text, and the field is left alone.
  if (box && box.value !== (save.input ?? "")) box.value = save.input ?? "";
  showStream(ctx, save, section);
  const area = recordOf(reader);
  if (area) rememberReadingPosition(save, area);
  if (isCharacterCard(save.book)) return;
  if (save.book.source)
    for (const words of section.querySelectorAll<HTMLElement>(
      ":is([data-act=suggest], [data-act=preset], [data-act=command])",
    ))
      words.title = canModel(ctx) ? "草稿为空时发送此行动" : "填入行动草稿";
  applyOrdinaryTheme(section, save.book);
  void prepareDisplay(save, section, () => redrawPresent(reader));
}

/** Whoever listens to the page hears each new turn, wherever the focus is. */
function readOut(reader: Reader): void {
  const turn = latestTurn(reader.save);
  if (turn === reader.newest) return;
  reader.newest = turn;
  speak(newestTurn(reader.section)?.querySelector(".wr-prose")?.textContent ?? "");
}

/** In long lists the current save comes into view, and in a crowded foot the draft that was begun. */
function showPlace(reader: Reader): void {
  const draft = reader.save.input && draftOf(reader)?.closest(".wr-draft");
  for (const place of [currentEntry(reader), draft]) if (place) place.scrollIntoView({ block: "nearest" });
}

function onInput({ ctx, save }: Reader, { dataset, value }: HTMLInputElement): void {
  if (dataset.submit === "generate") saveDraft(ctx, save, "input", value);
}

function searchTurns(reader: Reader, query: string): void {
  const state = pageState(reader.save, true);
  const isSearch = query.trim() !== "";
  Object.assign(state, { query, page: isSearch ? 0 : Number.POSITIVE_INFINITY });
  state.scroll = isSearch ? 0 : undefined;
  drawTurns(reader);
}

/** In books from the web site Enter sends, as it does there. */
function sendByEnter(reader: Reader, event: KeyboardEvent): void {
  const { ctx, save, section } = reader;
  const isPlain = !(event.shiftKey || event.ctrlKey || event.metaKey || event.altKey);
  if (event.key !== "Enter" || !isPlain || event.target !== draftOf(reader)) return;
  if (isCharacterCard(save.book) || !save.book.source) return;
  event.preventDefault();
  if (canModel(ctx) && save.input?.trim()) section.querySelector<HTMLElement>("[data-act=generate]")?.click();
}

/** The button of the side column while that lies over the story. Whoever turns to the story again is done with it. */
function sideOver(section: HTMLElement): HTMLElement | undefined {
  const toggle = section.querySelector<HTMLElement>(".wr-side-toggle[aria-expanded=true]");
  return toggle?.checkVisibility() ? toggle : undefined;
}

/** Whoever unfolds the draft goes on writing. Done with the next picture, that would take the focus from where they are by then. */
function unfold(reader: Reader, event: MouseEvent): void {
  const fold = (event.target as Element).closest(".wr-fold > summary")?.parentElement as HTMLDetailsElement | null;
  if (!fold) return;
  event.preventDefault();
  const settle = holdEnd(reader.section);
  fold.open = !fold.open;
  settle();
  if (fold.open) focusDraft(fold.querySelector("textarea"));
}

function actsOf(reader: Reader): Acts {
  const { ctx, save } = reader;
  const { presets, commands } = sessionSettings(save.book);
  const redrawPage = () => reader.nav.redraw();
  const show = (tab: OpenSave["tab"]) => {
    openSave(save).tab = tab;
    redrawPage();
  };
  const read = (id: string, tab: OpenSave["tab"]) => {
    const other = ctx.db.saves.find(one => one.id === id);
    if (!other || other.bookId !== save.bookId) return;
    openSave(other).tab = tab;
    reader.nav.read(id);
  };
  const whenIdle = (act: () => unknown) => () => (continuationOf(save) ? undefined : act());
  return {
    shelf: () => reader.nav.shelf(),
    tab: id => show(id as OpenSave["tab"]),
    resume: () => show("story"),
    prefs: () => void readOptions(ctx, save, redrawPage),
    check: () => setCheckpoint(reader),
    choose: id => choose(reader, Number(id)),
    suggest: id => useText(reader, save.book.suggestedActions?.filter(Boolean)[Number(id)]),
    preset: id => useText(reader, presets[id === "random" ? Math.floor(Math.random() * presets.length) : Number(id)]),
    command: id => useText(reader, commands[Number(id)]?.content),
    generate: () => generate(reader),
    stop() {
      continuationOf(save)?.stop();
      draftOf(reader)?.focus();
    },
    hand: whenIdle(() => {
      needShownScene(reader);
      writeTurn(reader);
    }),
    async discard() {
      delete save.responseDraft;
      redrawPage();
      await ctx.save(save, "responseDraft");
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

/** Another window may have gone on since the page was drawn. */
function needShownScene({ save, nav, newest }: Reader): void {
  if (standsAt(save, newest)) return;
  nav.redraw();
  throw new Error("存档已改变，请重新选择行动");
}

function rememberFold({ save }: Reader, fold: HTMLDetailsElement): void {
  if (fold.matches(".wr-now")) openSave(save).hasFoldedFacts = !fold.open;
}

async function choose(reader: Reader, index: number): Promise<void> {
  const { ctx, save, nav } = reader;
  needShownScene(reader);
  const choice = availableChoices(save)[index];
  if (!choice || continuationOf(save)) return;
  refuseWhilePlaying(save);
  advance(save, choice, latestTurn(save).id);
  nav.redraw();
  await ctx.save(save);
}

/** Ready-made words are played at once when nothing else is being written. */
async function useText(reader: Reader, text = ""): Promise<void> {
  const { ctx, save } = reader;
  if (!text || continuationOf(save)) return;
  const isSent = !isCharacterCard(save.book) && save.book.source && canModel(ctx) && !save.input?.trim();
  fillDraft(reader, text);
  if (isSent) await generate(reader);
}

async function generate(reader: Reader): Promise<void> {
  const { ctx, save } = reader;
  if (continuationOf(save)) return;
  if (!canModel(ctx)) {
    ctx.openSettings("models");
    return;
  }
  needShownScene(reader);
  const action = (save.input ?? "").trim();
  if (!action) throw new Error("先写下你想尝试的行动");
  const showText = onceAFrame(() => {
    const present = presentReader(ctx, save);
    if (present && continuationOf(save)) showStream(ctx, save, present.section);
  });
  const playing = continueStory(ctx, save, action, showText);
  reader.nav.redraw();
  speak(displayLabel("正在续写"));
  const area = recordOf(reader);
  if (area) showNewest(area);
  let isDone = false;
  try {
    isDone = await playing;
  } finally {
    const present = presentReader(ctx, save);
    const place = present && recordOf(present);
    if (isDone && place) keepReading(save, place, () => present.nav.redraw());
    else reader.nav.redraw();
    // The save queue tells the user of a failure; that of the model matters more here.
    await ctx.save(save).catch(() => {});
  }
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
      await ctx.save(save, "widgetStates");
    },
    onApply(text) {
      if (!hasFreeAction(save.book, nodeAt(save)) || continuationOf(save)) throw new Error("本回合不能写入行动。");
      fillDraft(reader, text);
      isFilled = true;
    },
  });
  box.addEventListener("close", () => isFilled && focusDraft(draftOf(reader)));
}

/** Puts words into the draft, behind what is there. */
function fillDraft(reader: Reader, text: string): void {
  const { ctx, save } = reader;
  const box = draftOf(reader);
  if (!text || continuationOf(save) || !presentReader(ctx, save) || !box) return;
  const settle = holdEnd(reader.section);
  const draft = box.value.trimEnd();
  const next = draft ? `${draft}\n${text}` : text;
  if (next.length > draftLimit) throw new Error("输入已达到字数上限。");
  box.closest("details")?.setAttribute("open", "");
  writeInto(box, next);
  settle();
  focusDraft(box);
}

/** The whole sheet comes into view, with the buttons below the field. */
function focusDraft(box: HTMLTextAreaElement | null): void {
  box?.focus({ preventScroll: true });
  box?.closest(".wr-draft")?.scrollIntoView({ block: "nearest" });
}

async function copyText(ctx: PageContext, text = ""): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch (cause) {
    throw new Error("未能复制，请选中文字后按 Ctrl+C。", { cause });
  }
  ctx.toast("已复制");
}
