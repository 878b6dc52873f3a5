import type { Bond, Book } from "../../contract/library";
import { usableMediaModel } from "../../contract/model-address";
import { emptiesSearch, rememberPlace } from "../../kit/dialogs";
import { writeInto } from "../../kit/field-steps";
import { followScroll } from "../../kit/follow-scroll";
import { icon } from "../../kit/icons";
import { html, type Markup, nothing, onSearch, showMatches, stage } from "../../kit/markup";
import { onceAFrame } from "../../kit/once-a-frame";
import type { PageContext } from "../../kit/page-context";
import { emphasised, showTexts } from "../../kit/reply-text";
import { speak } from "../../kit/speak";
import { pageActions } from "../../kit/world-pagination";
import { redraw } from "../../kit/world-redraw";
import { avatar, bookArt, button, saveDraft } from "../../kit/world-ui";
import { isCharacterCard } from "../../story/book-kind";
import { cardName } from "../../story/people";
import { latestBooks, stamp } from "../../story/world-engine";
import { displayLabel } from "../languages/localize";
import { meshDialog, portraitDialog } from "./bond-appearance";
import { availableReunion, dateScenes, toggleCitation, togglePin } from "./bond-memories";
import { manage, recognize, speech } from "./bond-options";
import { lastFailure, pair, replyTo, sendDraft } from "./bond-replies";
import { drawThread, followThread, lettersOn, showArriving, threadState } from "./bond-thread";
import {
  type BondsPage,
  type BondTab,
  changeBond,
  isShown,
  pageOf,
  showChange,
  sourceSave,
  workOf,
  writeNext,
} from "./bonds-page";
import { mountCharacterStudio } from "./card-studio";
import { characterLibrary } from "./character-library";
import { type Encounter, picker, recentEncounters } from "./invite-dialog";
import { watchLetters } from "./letters";
import {
  cardFromBond,
  deleteMemory,
  editMemory,
  importLater,
  keepFromChat,
  recordTrait,
  showEvidence,
  showFirstMeeting,
  showMemoryCard,
  writeByHand,
} from "./memory-dialogs";

/** The page as it stands in a root. */
interface View {
  ctx: PageContext;
  page: BondsPage;
  section: HTMLElement;
  /** The people whom the reader could invite next; absent until they have been looked for. */
  recent?: Encounter[];
  /** Settles when the word is there that is being composed. Whatever would change the page waits for it. */
  word?: Promise<void>;
}

/** By the section that holds it, with which it goes. */
const views = new WeakMap<Element, View>();

/** Draws the page of companions, or brings the one that stands there up to date. */
export function bonds(ctx: PageContext): void {
  const page = pageOf(ctx.db);
  page.redraw = () => bonds(ctx);
  watchLetters(ctx);
  const goOn = rememberPlace();
  drawPage(ctx, page);
  goOn();
}

function drawPage(ctx: PageContext, page: BondsPage): void {
  const cards = latestBooks(ctx.db.books.filter(isCharacterCard));
  if (page.cards.open) {
    const leave = () => {
      page.cards.open = false;
      bonds(ctx);
    };
    characterLibrary(ctx, cards, page.cards, () => bonds(ctx), leave);
    return;
  }
  const [section] = ctx.root.children;
  const view = (section && views.get(section)) ?? openView(ctx, page);
  if (view.word) void view.word.then(() => bonds(ctx));
  else draw(view, cards);
}

/** Lends the other pages what they want of this one. */
export function connectBonds(ctx: PageContext): void {
  dateScenes(ctx.db);
  ctx.openBond = bondId => openBond(ctx, bondId);
  ctx.openCharacterLibrary = () => openCharacterLibrary(ctx);
  ctx.mountCharacterStudio = host => mountCharacterStudio(ctx, host);
}

/** Shows the chat with somebody, wherever the user is. */
function openBond(ctx: PageContext, bondId: string): void {
  const page = pageOf(ctx.db);
  page.cards.open = false;
  Object.assign(page, { activeId: bondId, tab: "chat", archived: false });
  ctx.go("bonds");
  writeNext();
}

function openCharacterLibrary(ctx: PageContext): void {
  Object.assign(pageOf(ctx.db).cards, { open: true, saveId: "" });
  ctx.go("bonds");
}

function openView(ctx: PageContext, page: BondsPage): View {
  const view: View = { ctx, page, section: ctx.root };
  const section = stage(ctx, nothing, actsOf(view), target => onInput(view, target));
  view.section = section;
  views.set(section, view);
  // Before the page is drawn with what has waited for the word.
  onSearch(section, field => search(view, field));
  section.addEventListener("compositionstart", () => {
    const isThere = new Promise(done => section.addEventListener("compositionend", done, { once: true }));
    view.word = isThere.then(() => {
      view.word = undefined;
    });
  });
  section.addEventListener("keydown", event => {
    if (event.key === "Escape" && !emptiesSearch(event)) section.querySelector<HTMLElement>("[data-act=stop]")?.click();
  });
  return view;
}

function contactsOf({ ctx: { db }, page }: View): Bond[] {
  const rank = ({ pinned, updatedAt }: Bond) => `${pinned ? 1 : 0}${updatedAt}`;
  return db.bonds.filter(bond => !!bond.archived === page.archived).sort((a, b) => (rank(a) < rank(b) ? 1 : -1));
}

const shownBond = (view: View): Bond | undefined => view.ctx.db.bonds.find(({ id }) => id === view.page.activeId);

function draw(view: View, cards: Book[]): void {
  const { page, section } = view;
  const contacts = contactsOf(view);
  const bond = contacts.find(({ id }) => id === page.activeId) ?? contacts[0];
  page.activeId = bond?.id ?? "";
  section.classList.toggle("bd-page", !!bond);
  section.classList.toggle("bd-welcome", !bond);
  if (!bond) {
    drawWelcome(view, cards);
    return;
  }
  redraw(
    section,
    html`
      <div class="bd-contacts" data-key="contacts">
        ${pageHead(cards)}
        <div class="bd-listhead"><h2>${page.archived ? "已归档" : "联系人"}</h2>${button("archives", page.archived ? "查看当前" : "已归档", "", "text")}</div>
        <input type="search" name="contact" aria-label="查找联系人" placeholder="查找角色或存档">
        ${contacts.map(one => contactRow(one, one === bond))}
        <p class="l-muted bd-none" hidden>没有匹配的记录。</p>
      </div>
      <div class="bd-view" data-key="${bond.id}" data-bond="${bond.id}">${header(bond)}${tabs[page.tab](view, bond)}</div>`,
  );
  filterContacts(section);
  showTexts(section);
  const letters = section.querySelector<HTMLElement>(".bd-letters");
  if (letters) drawThread(letters, bond);
  const memories = section.querySelector(".bd-memories");
  const work = workOf(bond);
  if (memories && followScroll(memories, offset => void (work.memoryScroll = offset)))
    memories.scrollTop = work.memoryScroll ?? 0;
  // Where somebody has typed, the markup has no say any more.
  const typed = { draft: bond.draft ?? "", letters: threadState(bond).query };
  for (const [name, text] of Object.entries(typed)) {
    const field = section.querySelector<HTMLInputElement>(`.bd-view [name=${name}]`);
    if (field && field.value !== text) field.value = text;
  }
}

const pageHead = (cards: Book[]): Markup => html`
  <header class="ui-head bd-pagehead">
    <h1>vozi</h1>
    <div class="ui-actions">${cards.length > 0 && button("cards", "角色卡库", "", "text")}${button("picker", "从存档邀请", "", "small")}</div>
  </header>`;

const portrait = ({ avatar: own, character }: Bond): Markup =>
  avatar({ name: character.name, avatar: own || character.avatar });

/** A save is named after its book, until the player calls it something else. */
const placeOf = ({ title, saveName }: Bond): string =>
  saveName.startsWith(`${title} · `) ? saveName : `${title} · ${saveName}`;

const contactRow = (bond: Bond, isShown: boolean): Markup => html`
  <button type="button" class="wr-session bd-contact" data-key="${bond.id}" data-act="contact" data-id="${bond.id}" data-search="${cardName(bond)} ${placeOf(bond)}" aria-pressed="${isShown}">
    ${portrait(bond)}<b translate="no">${cardName(bond)}</b><small translate="no">${placeOf(bond)}</small>
  </button>`;

const header = (bond: Bond): Markup => html`
  <header class="bd-head">
    ${portrait(bond)}
    <div><h2 translate="no">${cardName(bond)}</h2><p class="l-muted" translate="no">${placeOf(bond)}</p></div>
    <div class="ui-actions">${button("companion", "澜庭助手", "", "text")}${button("voiceChat", "语音通话", "", "text")}${button("manage", "管理", "", "text")}</div>
  </header>`;

const tool = (act: string, label: string, id: string): Markup =>
  html`<button type="button" class="wr-btn text" data-act="${act}" data-id="${id}">${label}</button>`;

const tabLabels: [tab: BondTab, label: string][] = [
  ["chat", "聊天记录"],
  ["memory", "共同记忆"],
  ["profile", "角色资料"],
];

const bar = (shown: BondTab, tools: Markup | false = false): Markup => html`
  <div class="bd-bar">
    <nav class="wr-tabs" aria-label="羁绊">${tabLabels.map(
      ([tab, label]) =>
        html`<button type="button" data-act="tab" data-id="${tab}" aria-pressed="${tab === shown}">${label}</button>`,
    )}</nav>${tools}
  </div>`;

const tabs: Record<BondTab, (view: View, bond: Bond) => Markup> = {
  chat: chatTab,
  memory: memoryTab,
  profile: profileTab,
};

function chatTab({ ctx: { db } }: View, bond: Bond): Markup {
  const { reply, dictation } = workOf(bond);
  const failure = lastFailure(bond);
  const isConnected = db.settings.connections.length > 0;
  const reunion = reply ? [] : availableReunion(bond);
  const search =
    bond.messages.length > 0 &&
    html`<input type="search" name="letters" aria-label="搜索聊天" placeholder="搜索聊天记录">`;
  return html`
    <div class="bd-tab" data-tab="chat" data-key="chat">
      ${bar("chat", search)}
      <div class="bd-thread bd-letters" tabindex="0" role="region" aria-label="聊天记录"></div>
      <div class="bd-compose">
        ${
          reunion.length > 0 &&
          html`<details class="wr-fold" ${!isConnected && bond.messages.length === 0 && "open"}>
            <summary>重逢 · 作者编写的回忆对白</summary>
            <div class="wr-suggest">${reunion.map(([question], index) => html`<button type="button" data-act="reunion" data-id="${index}" translate="no">${question}</button>`)}</div>
          </details>`
        }
        ${
          !reply &&
          bond.replyDraft &&
          html`<details class="wr-fold"><summary>上次未完成的回复草稿</summary>
            <div class="bd-broken"><p translate="no">${bond.replyDraft}</p>${button("discard", "清除草稿", "", "text small")}</div></details>`
        }
        <div class="wr-draft ${reply && "running"}">
          ${reply && html`<div class="ui-tide"></div>`}
          ${failure && html`<p class="ui-error" data-key="failure">${failure}</p>`}
          <textarea name="draft" data-text-of="${bond.id}" aria-label="${displayLabel("聊天消息")}" placeholder="${displayLabel("给对方写一条消息")}…" maxlength="16000" data-submit="send" aria-describedby="bond-keys" translate="no" ${reply && !reply.isElsewhere && "readonly"}></textarea>
          <footer><span id="bond-keys" dir="ltr">${!reply && isConnected && html`Ctrl Enter <span class="la-fixed">发送</span>`}</span>${
            reply
              ? button("stop", "停止生成", "", "")
              : html`${button("hand", "手写对话", "", "text")}${usableMediaModel(db.settings, "transcription") && button("dictate", dictation ? "结束语音" : "语音输入", "", "text")}${button("send", isConnected ? "发送" : "连接模型", "", "primary")}`
          }</footer>
        </div>
      </div>
    </div>`;
}

function memoryTab(_view: View, bond: Bond): Markup {
  const tools = html`<div class="ui-actions">${button("card", "制作回忆卡", "", "text")}${button("later", "选入之后的经历", "", "text")}${button("addmem", "添加记忆", "", "small")}</div>`;
  const rows = bond.memories.map(
    ({ id, text, source, scene, pinned, excluded, turnId, messageId }) => html`
      <li class="bd-letter ${excluded && "out"}" data-key="${id}">
        <header><span>${source || "聊天记忆"}</span>${scene && html`<i> · </i><span translate="no">${scene}</span>`}${excluded && html`<i> · </i><span>已停止引用</span>`}</header>
        <p translate="no">${emphasised(text)}</p>
        <div class="bd-tools">
          ${(turnId || messageId) && tool("evidence", "查看出处", id)}
          <button type="button" class="wr-btn text" data-act="pin" data-id="${id}" aria-pressed="${!!pinned}">${pinned ? "已置顶" : "置顶"}</button>
          ${tool("editmem", "更正", id)}${tool("exclude", excluded ? "恢复引用" : "停止引用", id)}${tool("delmem", "删除", id)}
        </div>
      </li>`,
  );
  return html`
    <div class="bd-tab" data-tab="memory" data-key="memory">
      ${bar("memory", tools)}
      ${
        rows.length > 0
          ? html`<ul class="bd-thread bd-memories">${rows}</ul>`
          : html`<div class="bd-thread"><div class="wr-empty"><h2>还没有共同记忆</h2><p>你可以在这里补充角色可以记住的事情。</p></div></div>`
      }
    </div>`;
}

function profileTab({ ctx }: View, bond: Bond): Markup {
  const { character, identity, origin, title, version, saveName } = bond;
  const picture = bond.avatar || character.avatar;
  const source = sourceSave(ctx.db, bond);
  const hasPost = ctx.db.office.appointments?.some(({ bondId }) => bondId === bond.id);
  const facts: [label: string, value: string][] = [
    ["来自作品", `${title} · v${version}`],
    ["来源存档", saveName],
    ["你的身份", identity],
    ["首次相遇", origin.title],
  ];
  const choice = (act: string, label: string) =>
    html`<button type="button" class="l-choice" data-act="${act}"><span>${label}</span>${icon("arrow-right", 16)}</button>`;
  return html`
    <div class="bd-tab" data-tab="profile" data-key="profile">
      ${bar("profile")}
      <div class="bd-thread"><div class="bd-profile">
        <figure>${picture ? portrait(bond) : source ? bookArt(source.book) : portrait(bond)}</figure>
        <div>
          <h2 translate="no">${character.name}</h2>
          <p class="wr-prose" translate="no">${character.description}</p>
          <dl>${facts.map(([label, value]) => html`<dt class="l-muted">${label}</dt><dd translate="no">${value}</dd>`)}</dl>
          ${ctx.companionOffice && html`<div class="ui-actions">${button("hire", hasPost ? "管理长期岗位" : "聘为长期助手", "", "")}</div>`}
          <div class="l-list">${choice("traits", "从初遇原文记录人物特点")}${choice("bondcard", "制作角色卡")}${choice("source", "回看初遇")}${choice("portrait", "生成角色画像")}${choice("mesh", "制作 3D 形象")}</div>
        </div>
        ${picture && source ? bookArt(source.book) : nothing}
      </div></div>
    </div>`;
}

function drawWelcome(view: View, cards: Book[]): void {
  const { ctx, page, section } = view;
  const { archived } = page;
  const recent = archived ? [] : view.recent;
  if (!archived) findRecent(view).catch(console.error);
  const shownCards = archived || !recent || recent.length > 0 ? [] : cards.slice(0, 3);
  const gallery = [
    ...(recent ?? []).map(
      ({ character, save, turn }, index) => html`
        <button type="button" class="bd-met" data-act="inviteEncounter" data-id="${index}">
          ${avatar(character)}<b translate="no">${character.name}</b><small translate="no">${save.book.title} · ${turn.title}</small>
        </button>`,
    ),
    ...shownCards.map(
      card => html`
        <button type="button" class="bd-met" data-act="openCard" data-id="${card.id}">
          ${bookArt(card)}<b translate="no">${card.title}</b><small translate="no">${card.summary || card.author}</small>
        </button>`,
    ),
  ];
  const hasMet =
    !!recent?.length || ctx.db.saves.some(save => !save.archived && save.turns.some(one => one.encounters.length));
  const next = archived
    ? button("archives", "查看当前", "", "primary")
    : hasMet
      ? button("picker", "选择角色", "", "primary")
      : button("worlds", "去汐屿轮回", "", "primary");
  redraw(
    section,
    html`
      ${pageHead(cards)}
      <div class="atlas-bond-arrival" data-key="arrival">
        ${gallery.length > 0 && html`<div class="bd-gallery">${gallery}</div>`}
        <h2>${archived ? "还没有归档的羁绊" : "把故事里遇见的人留下"}</h2>
        <p>${archived ? "归档后的聊天可随时在此找回。" : "从玩过的存档中邀请一位角色，你们会记得当时怎样相遇。"}</p>
        ${next}
        ${
          gallery.length > 0 &&
          html`<aside><h3>${recent?.length ? "已相遇的角色" : "角色作品"}</h3>${button(recent?.length ? "picker" : "cards", "查看全部", "", "text")}</aside>`
        }
        ${!archived && ctx.db.bonds.some(bond => bond.archived) && button("archives", "已归档", "", "text")}
      </div>`,
  );
}

/** Since the last drawing the reader may have met others. */
async function findRecent(view: View): Promise<void> {
  const found = await recentEncounters(view.ctx.db);
  const people = (list?: Encounter[]) => list?.map(({ save, character }) => `${save.id} ${character.id}`).join();
  if (people(found) === people(view.recent)) return;
  view.recent = found;
  view.page.redraw?.();
}

function filterContacts(section: HTMLElement): void {
  const { value } = section.querySelector("[name=contact]") as HTMLInputElement;
  (section.querySelector(".bd-contacts > .bd-none") as HTMLElement).hidden = showMatches(section, value) > 0;
}

function search(view: View, { name, value }: HTMLInputElement): void {
  const bond = shownBond(view);
  if (name === "contact") filterContacts(view.section);
  if (!bond || name !== "letters") return;
  const hasTerm = value.trim() !== "";
  Object.assign(threadState(bond), {
    query: value,
    page: hasTerm ? 0 : Number.POSITIVE_INFINITY,
    scroll: hasTerm ? 0 : undefined,
  });
  drawLetters(view, bond);
}

function onInput(view: View, { name, value }: HTMLInputElement): void {
  const bond = shownBond(view);
  if (bond && name === "draft") saveDraft(view.ctx, bond, "draft", value);
}

function drawLetters({ section }: View, bond: Bond): void {
  const area = section.querySelector<HTMLElement>(".bd-letters");
  if (area) drawThread(area, bond);
}

/** Between the contacts and the draft lie all the letters, for whoever goes by keyboard. */
const writeOn = ({ section }: View): void =>
  section.querySelector<HTMLElement>(".bd-compose textarea")?.focus({ preventScroll: true });

async function send(view: View, bond: Bond): Promise<void> {
  const { ctx, section } = view;
  if (replyTo(bond)) return;
  if (ctx.db.settings.connections.length === 0) {
    ctx.openSettings("models").addEventListener("close", () => isShown(ctx.db, bond) && writeOn(view));
    return;
  }
  const onText = onceAFrame(() => {
    const area = section.querySelector<HTMLElement>(`[data-bond="${CSS.escape(bond.id)}"] .bd-letters`);
    const text = replyTo(bond)?.text;
    if (area && text) showArriving(area, bond, text);
  });
  const sending = sendDraft(ctx, bond, { onText });
  followThread(bond);
  showChange(ctx.db, bond);
  writeOn(view);
  speak(displayLabel("正在回复"));
  const before = bond.messages.length;
  try {
    await sending;
    if (bond.messages.length > before) speak(bond.messages.at(-1)?.text ?? "");
  } finally {
    showChange(ctx.db, bond);
  }
}

async function dictate(view: View, bond: Bond): Promise<void> {
  const words = await recognize(view.ctx, bond);
  if (!words) return;
  await view.word;
  const text = (bond.draft ?? "") + words;
  const field = document.querySelector<HTMLTextAreaElement>(`[data-text-of="${CSS.escape(bond.id)}"]`);
  if (!field) return saveDraft(view.ctx, bond, "draft", text);
  // Whoever writes further up goes on there.
  const { selectionEnd, value } = field;
  writeInto(field, text, selectionEnd < value.length ? selectionEnd : undefined);
}

async function playReunion({ ctx }: View, bond: Bond, index: number): Promise<void> {
  const line = availableReunion(bond)[index];
  if (!line || replyTo(bond)) return;
  followThread(bond);
  await changeBond(ctx, bond, ({ messages }) => ({ messages: [...messages, ...pair(line, "authored", stamp())] }));
}

function actsOf(view: View) {
  const { ctx, page } = view;
  const { db } = ctx;
  const show = (change: Partial<BondsPage>) => {
    Object.assign(page, change);
    bonds(ctx);
  };
  const withBond =
    (act: (bond: Bond, id: string, target: HTMLElement) => unknown) => (id: string, target: HTMLElement) => {
      const bond = shownBond(view);
      return bond && act(bond, id, target);
    };
  const withMemory = (act: (ctx: PageContext, bond: Bond, memory: Bond["memories"][number]) => unknown) =>
    withBond((bond, id) => {
      const memory = bond.memories.find(one => one.id === id);
      return memory && act(ctx, bond, memory);
    });
  const turn = (act: string) =>
    withBond((bond, id) => {
      const actions = pageActions(
        "chat",
        threadState(bond),
        () => lettersOn(bond),
        () => drawLetters(view, bond),
      );
      const button = view.section.querySelector<HTMLElement>(`[data-act="${act}"]`);
      return button && actions[act]?.(id, button, new MouseEvent("click"));
    });

  return {
    contact(id: string) {
      show({ activeId: id, tab: "chat" });
      writeOn(view);
    },
    tab(id: string) {
      show({ tab: id as BondTab });
      view.section.querySelector<HTMLElement>(`[data-act=tab][data-id=${id}]`)?.focus({ preventScroll: true });
    },
    archives: () => show({ archived: !page.archived, tab: "chat" }),
    cards: () => openCharacterLibrary(ctx),
    worlds: () => ctx.go("worlds"),
    picker: () => picker(ctx),
    inviteEncounter: (id: string) => picker(ctx, view.recent?.[Number(id)]),
    openCard(id: string) {
      const card = latestBooks(db.books).find(book => book.id === id);
      if (card)
        ctx.startPlaythrough(ctx, card, saveId => {
          Object.assign(page.cards, { open: true, saveId });
          bonds(ctx);
        });
    },
    ...Object.fromEntries(["first", "prev", "next", "last"].map(name => [`chat-${name}`, turn(`chat-${name}`)])),

    companion: withBond(bond => ctx.openCompanion(bond.id)),
    voiceChat: withBond(bond => ctx.openCompanion(bond.id, true)),
    manage: withBond(bond => manage(ctx, bond)),

    send: withBond(bond => send(view, bond)),
    stop: withBond(bond => {
      replyTo(bond)?.abort.abort();
      writeOn(view);
    }),
    hand: withBond(bond => writeByHand(ctx, bond)),
    dictate: withBond(bond => dictate(view, bond)),
    discard: withBond(async bond => {
      await ctx.writes.change(bond, { replyDraft: undefined });
      showChange(db, bond);
    }),
    reunion: withBond((bond, id) => playReunion(view, bond, Number(id))),
    speak: withBond((bond, id, button) => {
      const message = bond.messages.find(one => one.id === id);
      if (message) speech(ctx, button, message.text, bond.character.voiceURI);
    }),
    keepmsg: withBond((bond, id) => keepFromChat(ctx, bond, id)),
    source: withBond(bond => showFirstMeeting(ctx, bond)),

    addmem: withBond(bond => editMemory(ctx, bond)),
    editmem: withMemory(editMemory),
    delmem: withMemory(deleteMemory),
    evidence: withMemory(showEvidence),
    pin: withBond((bond, id) => changeBond(ctx, bond, now => togglePin(now, id))),
    exclude: withBond((bond, id) => changeBond(ctx, bond, now => toggleCitation(now, id))),
    later: withBond(bond => importLater(ctx, bond)),
    card: withBond(bond => showMemoryCard(bond)),

    hire: withBond(bond => ctx.companionOffice?.openCompanionHire(bond.id)),
    traits: withBond(bond => recordTrait(ctx, bond)),
    bondcard: withBond(bond => cardFromBond(ctx, bond)),
    portrait: withBond(bond => portraitDialog(ctx, bond, () => showChange(db, bond))),
    mesh: withBond(bond => meshDialog(ctx, bond)),
  };
}
