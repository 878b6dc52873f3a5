import { cloneTree } from "../../contract/clone-tree";
import type { Book, Draft } from "../../contract/library";
import { rememberPlace } from "../kit/dialogs";
import { failureText, showFailure } from "../kit/failures";
import { html, nothing, stage } from "../kit/markup";
import type { PageContext } from "../kit/page-context";
import { openingWidget, openSiteWidget } from "../kit/site-widget";
import { redraw } from "../kit/world-redraw";
import { titleOf } from "../kit/world-titles";
import { ensureStudioDraft } from "../service/replica-studio-drafts";
import { noteRelease } from "../service/replica-studio-publish";
import { portableWorld, readAsset } from "../story/author-model";
import { fileName, startOf } from "../story/plain-text";
import { importSiteConfig, MAX_CONFIG_LENGTH, ordinaryDraft } from "../story/site-config-draft";
import { exportSiteConfig } from "../story/site-config-export";
import { publicSiteConfig } from "../story/site-config-schema";
import { siteConfig } from "../story/site-story";
import { latestBooks, openingOf } from "../story/world-engine";
import { ask, cancel } from "./author-dialogs";
import {
  addChoice,
  addNext,
  addNode,
  addPerson,
  bindings,
  duplicate,
  nodeOf,
  remix,
  removeAsset,
  removeNode,
  removePerson,
  starterDraft,
} from "./book-edits";
import { editFlags } from "./choice-conditions";
import {
  advancedTabs,
  type DraftEditor,
  type EditorTab,
  isTabOf,
  meetNewBook,
  openEditor,
  recordStep,
  restoreCheckpoint,
  stepBack,
  touchDraft,
} from "./draft-editor";
import { desk, editor as editorView, isOrdinary, nodeTitle, personName } from "./draft-views";
import { preview } from "./playtest";
import { locateError, publishDraft, showVersion, validateDraft, versionsOf } from "./publish-draft";
import { readerPreview } from "./reader-playtest";
import { siteConfigAssistant } from "./site-config-assistant";
import { changeSiteRow, siteRow, siteRowName, updateSiteField } from "./site-config-form";
import { writeWorld } from "./world-files";
import { entryWords, lists, rulesAction } from "./world-rules";
import { aiHelp, type HelpKind, type HelpTarget } from "./writing-help";

const AUTOSAVE_MS = 260;

/** The page as it stands in a root. */
interface Workshop {
  ctx: PageContext;
  section: HTMLElement;
  /** Absent on the desk, where the drafts lie. */
  editor?: DraftEditor;
  timer?: number;
  /** Counts the saves that were begun: only the last may say how it went. */
  saves: number;
  /** A word is being composed; the whole of it is one step. */
  isComposing: boolean;
}

const shops = new WeakMap<HTMLElement, Workshop>();

const GONE = "作品不存在或已删除。";

/** What stands there already is brought up to date: somebody may be writing in it. */
function isPresent(shop: Workshop, { root, db }: PageContext): boolean {
  if (shop.section.parentNode !== root) return false;
  const { authorEditor: place } = db.settings;
  const { editor } = shop;
  if (!editor) return !place;
  return (
    db.drafts.includes(editor.draft) &&
    place?.draftId === editor.draft.id &&
    place.tab === editor.tab &&
    place.node === editor.nodeId
  );
}

/** Draws the authors' desk, or the draft that was open there last. */
export function create(ctx: PageContext): void {
  const known = shops.get(ctx.root);
  if (known && isPresent(known, ctx)) {
    // Half a word would be lost. What is new is drawn when it is whole.
    if (!known.isComposing) render(known);
    return;
  }
  if (known && isGone(known)) ctx.toast(GONE);
  for (const box of document.querySelectorAll<HTMLDialogElement>(".la-floating")) box.close();
  const shop: Workshop = { ctx, section: ctx.root, saves: 0, isComposing: false };
  shops.set(ctx.root, shop);
  shop.section = stage(ctx, nothing, actsOf(shop));
  shop.section.classList.add("la-author");
  shop.section.addEventListener("input", event => onInput(shop, event as InputEvent));
  shop.section.addEventListener("compositionstart", () => void (shop.isComposing = true));
  shop.section.addEventListener("compositionend", event => {
    shop.isComposing = false;
    onInput(shop, event);
  });
  const openFold = ({ target }: Event) => {
    showRow(shop, target as HTMLElement);
    showValues(target as HTMLElement, true);
  };
  shop.section.addEventListener("toggle", openFold, { capture: true });
  shop.section.addEventListener("keydown", event => stepByKey(shop.section, event));
  shop.section.addEventListener("change", event => void onChange(shop, event.target as HTMLInputElement));
  const onReturn = () => (shop.section.isConnected ? showNewBook(shop) : removeEventListener("focus", onReturn));
  addEventListener("focus", onReturn);
  const { authorEditor } = ctx.db.settings;
  const draft = ctx.db.drafts.find(({ id, book }) => id === authorEditor?.draftId && isOrdinary(book));
  if (draft) shop.editor = open(draft, authorEditor?.tab, authorEditor?.node);
  render(shop);
}

/** Another window may have put its own book into the draft since this page was drawn. */
function showNewBook(shop: Workshop): void {
  const { editor } = shop;
  if (editor && editor.draft.book !== editor.book) render(shop);
}

/** The studio has deleted the work since the page was drawn. */
const isGone = ({ ctx, editor }: Workshop): boolean => !!editor && !ctx.db.drafts.includes(editor.draft);

function open(draft: Draft, tab?: string, nodeId?: string): DraftEditor {
  const { book } = draft;
  const archived = book.siteConfig ? undefined : siteConfig(book);
  if (archived) book.siteConfig = publicSiteConfig(archived);
  return openEditor(draft, isTabOf(draft, tab) ? tab : "details", nodeId);
}

function render(shop: Workshop): void {
  const { ctx, section, editor } = shop;
  const { db } = ctx;
  const isNew = !!editor && meetNewBook(editor);
  const status = section.querySelector(".st-state [role=status]")?.textContent;
  const hadFocus = section.contains(document.activeElement);
  const goOn = rememberPlace();
  section.classList.toggle("la-editor", !!editor);
  redraw(
    section,
    editor ? editorView(editor, versionsOf(ctx, editor.draft.book)) : desk(db.drafts, db.books, ctx.icon),
  );
  for (const row of section.querySelectorAll<HTMLElement>("[data-row][open]")) showRow(shop, row);
  showValues(section, isNew);
  if (editor) showNames(section, editor.draft.book);
  showNode(section);
  if (editor && status) say(shop, status);
  if (hadFocus && document.activeElement === document.body) section.focus({ preventScroll: true });
  goOn();
  const cards = section.querySelector<HTMLElement>(".la-cards");
  if (cards) ctx.mountCharacterStudio(cards);
  db.settings.authorEditor = editor ? { draftId: editor.draft.id, tab: editor.tab, node: editor.nodeId } : undefined;
}

/** The settings of a row are drawn while it is open. */
function showRow({ editor }: Workshop, row: HTMLElement): void {
  const { row: id } = row.dataset;
  const place = row.lastElementChild;
  if (editor && id && place && row.hasAttribute("open")) redraw(place, siteRow(editor.draft.book, id));
}

/**
 * What was typed stays in a field when its markup changes; the book has the last word. But for a book of another window it
 * says the same as the field in which somebody writes, without the comma or the line that has just been begun.
 */
function showValues(section: HTMLElement, isNewBook: boolean): void {
  for (const field of section.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>(
    ":is(input, textarea):is([data-path], [data-check])",
  )) {
    if (field === document.activeElement && !isNewBook) continue;
    if (field.type === "checkbox") (field as HTMLInputElement).checked = (field as HTMLInputElement).defaultChecked;
    else if (field.value !== field.defaultValue) field.value = field.defaultValue;
  }
  for (const option of section.querySelectorAll<HTMLOptionElement>("[data-path] > option"))
    if (option.defaultSelected) option.selected = true;
}

/** Brings the selected node into the view of its list, and moves nothing else. */
function showNode(section: HTMLElement): void {
  const list = section.querySelector(".la-scene > aside");
  const node = list?.querySelector('[aria-current="true"]');
  if (!list || !node) return;
  const [area, row] = [list.getBoundingClientRect(), node.getBoundingClientRect()];
  const head = list.firstElementChild?.clientHeight ?? 0;
  if (row.top < area.top + head) list.scrollTop += row.top - area.top - head;
  else if (row.bottom > area.bottom) list.scrollTop += row.bottom - area.bottom;
}

/** The names of the work, its nodes and people follow what is typed, without a look at the rest of the page. */
function showNames(section: HTMLElement, book: Book): void {
  const names = new Map([
    ...book.nodes.map((node): [string, string] => [`node.${node.id}`, nodeTitle(node)]),
    ...book.characters.map((person): [string, string] => [`person.${person.id}`, personName(person)]),
  ]);
  setText(section.querySelector("[data-title]"), titleOf(book));
  for (const label of section.querySelectorAll<HTMLElement>("[data-name]"))
    setText(label, names.get(label.dataset.name ?? "") ?? "");
}

const say = ({ section }: Workshop, text: string): void =>
  setText(section.querySelector(".st-state [role=status]"), text);

/**
 * Changes the text that was drawn. Beside a new one the next drawing would set its own, and the browser would work out
 * the style of the whole page with every letter.
 */
function setText(label: Element | null, text: string): void {
  const drawn = label?.firstChild;
  if (drawn && drawn.nodeValue !== text) drawn.nodeValue = text;
}

/** Counts a change as a step, and saves it when the author pauses. */
function changed(shop: Workshop, { isDrawn = false, isStep = true } = {}): void {
  const { editor, section } = shop;
  if (!editor) return;
  if (isGone(shop)) throw new Error(GONE);
  if (isStep) recordStep(editor);
  noteRelease(shop.ctx.db, editor.draft);
  touchDraft(editor);
  if (isDrawn) render(shop);
  for (const direction of ["undo", "redo"] as const) {
    const button = section.querySelector<HTMLButtonElement>(`[data-act=${direction}]`);
    if (button) button.disabled = editor[direction].length === 0;
  }
  say(shop, "正在保存…");
  clearTimeout(shop.timer);
  const number = ++shop.saves;
  shop.timer = window.setTimeout(() => void save(shop, number), AUTOSAVE_MS);
}

async function save(shop: Workshop, number: number): Promise<void> {
  if (shop.editor) shop.editor.counted = undefined;
  try {
    await shop.ctx.save(shop.ctx.db.drafts);
    if (number === shop.saves) say(shop, "草稿已保存");
  } catch (error) {
    if (number === shop.saves) say(shop, "草稿保存失败");
    shop.ctx.toast(`无法保存草稿：${failureText(error)}`, "error");
  }
}

type Target = [record: Record<string, unknown>, property: string];

/** What a field edits: "book.title", "node.<id>.text", "person.<id>.name", "asset.<id>.name", "choice.<node>.<place>.to". */
function targetOf(book: Book, path: string): Target | undefined {
  // Ids of imported works may hold dots.
  const [, kind = "", id = "", property = ""] = /^([a-z]+)(?:\.(.+))?\.(\w+)$/.exec(path) ?? [];
  const named = (records: { id: string }[] = []) => records.find(one => one.id === id);
  const places: Record<string, () => object | undefined> = {
    book: () => (id ? undefined : book),
    node: () => named(book.nodes),
    person: () => named(book.characters),
    asset: () => named(book.assets),
    choice() {
      const [, nodeId, place] = /^(.+)\.(\d+)$/.exec(id) ?? [];
      return book.nodes.find(one => one.id === nodeId)?.choices[Number(place)];
    },
  };
  const record = Object.hasOwn(places, kind) ? places[kind]?.() : undefined;
  return record && [record as Record<string, unknown>, property];
}

function onInput(shop: Workshop, event: Event): void {
  const { editor, section, isComposing } = shop;
  const field = event.target as HTMLInputElement;
  if (!editor || isComposing) return;
  if ("search" in field.dataset) filterEntries(section, editor.draft.book, field.value);
  const path = field.dataset.path;
  if (!path) return;
  if (isGone(shop)) {
    shop.ctx.refresh();
    return;
  }
  const isNew = meetNewBook(editor);
  const { book } = editor.draft;
  if (path.startsWith("site.")) updateSiteField(book, path.slice("site.".length), field);
  else if (!writeField(book, path, field)) return;
  const name = path.split(".").at(-1);
  if (name === "title" || name === "name") showNames(section, book);
  // What a picture is used for stands elsewhere too.
  const isElsewhere = bindings.includes(name as never) || !showHeading(section, book, path);
  changed(shop, { isDrawn: isNew || isElsewhere || name === "ending" });
}

/** The heading of a row follows its name. False when it has to be drawn: without a name it has another form. */
function showHeading(section: HTMLElement, book: Book, path: string): boolean {
  const [, id] = /^site\.(\w+\.\d+)\.(?:name|label|command)$/.exec(path) ?? [];
  if (!id) return true;
  const name = siteRowName(book, id);
  const heading = section.querySelector(`[data-row="${id}"] > summary > span`);
  if (name) setText(heading, name);
  return !!name && !!heading;
}

/** False when what the field edits has gone. */
export function writeField(
  book: Book,
  path: string,
  { type, checked, value }: Pick<HTMLInputElement, "type" | "checked" | "value">,
): boolean {
  const target = targetOf(book, path);
  if (!target) return false;
  const [record, name] = target;
  const before = record[name];
  const next = type === "checkbox" ? checked : name === "tags" || name === "aliases" ? lists(value) : value;
  if (next === "" && bindings.includes(name as never)) delete record[name];
  else record[name] = next;
  const opening = openingOf(book);
  const { siteConfig: config } = book;
  const isStatement = !!opening && record === (opening as object) && name === "text" && config;
  if (isStatement && (!config.opening_statement || config.opening_statement === before))
    config.opening_statement = next;
  return true;
}

/** Text fields have their own way back through what was typed. */
function stepByKey(section: HTMLElement, event: KeyboardEvent): void {
  const { ctrlKey, metaKey, shiftKey, target } = event;
  const key = event.key.toLowerCase();
  const isForth = key === "y" || (key === "z" && shiftKey);
  if (!(ctrlKey || metaKey) || (key !== "z" && key !== "y")) return;
  if ((target as Element).matches("input:not([type=checkbox]), textarea")) return;
  event.preventDefault();
  section.querySelector<HTMLElement>(`[data-act=${isForth ? "redo" : "undo"}]`)?.click();
}

function filterEntries(section: HTMLElement, { worldEntries = [] }: Book, text: string): void {
  const term = text.trim().toLowerCase();
  for (const entry of worldEntries) {
    const row = section.querySelector<HTMLElement>(`[data-entry="${CSS.escape(entry.id)}"]`);
    if (row) row.hidden = !entryWords(entry).includes(term);
  }
}

async function onChange(shop: Workshop, field: HTMLInputElement): Promise<void> {
  const { ctx, editor } = shop;
  const { check, file } = field.dataset;
  if (!editor) return;
  const { draft } = editor;
  if (check === "encounters" || check === "media") {
    const node = nodeOf(draft.book, editor.nodeId);
    if (!node) return;
    const others = (node[check] ?? []).filter(id => id !== field.value);
    node[check] = field.checked ? [...others, field.value] : others;
    changed(shop);
  }
  if (!file || !field.files?.length) return;
  try {
    const assets = await Promise.all([...field.files].map(readAsset));
    field.value = "";
    const { book } = draft;
    const [purpose, id] = file.split(".");
    const person = book.characters.find(one => one.id === id);
    if (purpose === "cover") book.cover = assets[0]?.data;
    else if (purpose === "avatar" && person) person.avatar = assets[0]?.data;
    else if (purpose === "asset") book.assets = [...(book.assets ?? []), ...assets];
    else throw new Error("这个角色已经移除。");
    // The author may have gone to another draft while a large file was read.
    if (shop.editor === editor) changed(shop, { isDrawn: true });
    else await ctx.save(draft, "book");
  } catch (error) {
    field.value = "";
    showFailure(ctx, error);
  }
}

const removals = {
  "del-node": "移除此节点，同时移除指向它的选项。",
  "del-person": "移除此角色及剧情节点中的相遇引用。",
  "del-asset": "移除此素材及剧情节点中的引用。",
};

async function confirmRemoval(title: string, note: string, label: string): Promise<boolean> {
  return (await ask(title, html`<p>${note}</p>`, [cancel, ["remove", label, true]])) === "remove";
}

function actsOf(shop: Workshop) {
  const { ctx } = shop;
  const { db } = ctx;

  const enter = (draft: Draft) => {
    shop.editor = open(draft);
    render(shop);
  };
  const begin = async (draft: Draft) => {
    await ctx.writes.insert(db.drafts, draft);
    enter(draft);
    changed(shop);
  };
  const beginEmpty = async (mode: Draft["mode"]) => {
    await begin(ordinaryDraft(mode));
    writeIn(shop.section, "book.title");
  };
  const withEditor = (act: (editor: DraftEditor, id: string) => unknown) => (id: string) => {
    showNewBook(shop);
    return shop.editor && act(shop.editor, id);
  };
  /** For what changes the book and has to be seen. An act that makes something gives the field to go on with. */
  const edit = (act: (book: Book, id: string, editor: DraftEditor) => unknown) =>
    withEditor((editor, id) => {
      const path = act(editor.draft.book, id, editor);
      changed(shop, { isDrawn: true });
      if (typeof path === "string") writeIn(shop.section, path);
    });
  const removal = (key: keyof typeof removals, remove: (book: Book, id: string) => unknown) =>
    withEditor(async (editor, id) => {
      if (!(await confirmRemoval("确认移除", removals[key], "确认移除"))) return;
      if (remove(editor.draft.book, id) === false) return;
      nodeSelected(editor);
      changed(shop, { isDrawn: true });
    });
  const nodeSelected = (editor: DraftEditor) => {
    const { book } = editor.draft;
    if (!book.nodes.some(({ id }) => id === editor.nodeId)) editor.nodeId = book.opening ?? "";
  };
  const mode = (name: Draft["mode"]) =>
    withEditor(editor => {
      const { draft } = editor;
      draft.mode = name;
      if (draft.book.siteConfig) draft.book.siteConfig.source_mode = name;
      if (name === "simple" && advancedTabs.includes(editor.tab as never)) editor.tab = "details";
      changed(shop, { isDrawn: true });
    });
  const siteRow = (action: "add" | "up" | "down") =>
    edit((book, id) => {
      const row = changeSiteRow(book, action, id);
      if (row) requestAnimationFrame(() => openRow(shop, row));
    });
  const step = (direction: "undo" | "redo") =>
    withEditor(editor => {
      if (stepBack(editor, direction)) changed(shop, { isDrawn: true, isStep: false });
    });
  const help = (
    kind: HelpKind,
    find: (book: Book, id: string) => { title: string; record?: object; property: string },
  ) =>
    withEditor((editor, id) => {
      const { draft } = editor;
      const now = () => find(draft.book, id);
      const target: HelpTarget = {
        title: now().title,
        read() {
          const { record, property } = now();
          return record && String((record as Record<string, unknown>)[property] ?? "");
        },
        write(text) {
          const { record, property } = now();
          if (record) (record as Record<string, unknown>)[property] = text;
        },
      };
      const box = shop.section.querySelector<HTMLTextAreaElement>(`[data-path="node.${CSS.escape(id)}.text"]`);
      const selection = box ? { start: box.selectionStart, end: box.selectionEnd } : undefined;
      const done = () =>
        shop.editor?.draft === draft ? changed(shop, { isDrawn: true }) : void ctx.save(draft, "book").catch(() => {});
      aiHelp(ctx, draft.book, { target, done, selection, kind, scope: shop.section });
    });
  const versionNamed = ({ draft }: DraftEditor, version: string) =>
    versionsOf(ctx, draft.book).find(book => String(book.version) === version);
  const showReport = () => {
    render(shop);
    shop.section.querySelector(".la-report")?.scrollIntoView({ block: "nearest" });
  };
  const redrawn = () => {
    if (shop.editor) changed(shop, { isDrawn: true });
  };

  return {
    new: () => beginEmpty("simple"),
    "new-advanced": () => beginEmpty("advanced"),
    template: () => begin(starterDraft()),
    async "site-import"() {
      const file = await ctx.api.openText({ extensions: ["json"] });
      if (file) await begin(importSiteConfig(file.text));
    },
    async import() {
      await ctx.importWorld();
      render(shop);
    },
    edit(id: string) {
      const draft = db.drafts.find(one => one.id === id);
      if (draft) enter(draft);
    },
    "edit-shelf": async (id: string) => enter(await ensureStudioDraft(ctx, id)),
    async copy(id: string) {
      const book = latestBooks(db.books).find(one => one.id === id);
      if (book) await begin(remix(book));
    },

    back: withEditor(async () => {
      clearTimeout(shop.timer);
      await ctx.save(db.drafts);
      shop.editor = undefined;
      render(shop);
    }),
    tab: withEditor((editor, id) => {
      editor.tab = id as EditorTab;
      render(shop);
      shop.section.querySelector<HTMLElement>(".la-tabs [aria-current]")?.focus({ preventScroll: true });
    }),
    simple: mode("simple"),
    advanced: mode("advanced"),
    undo: step("undo"),
    redo: step("redo"),
    duplicate: withEditor(({ draft }) => begin(duplicate(draft))),
    checkpoint: withEditor(({ draft }) => {
      draft.checkpoint = cloneTree(draft.book);
      changed(shop, { isDrawn: true, isStep: false });
      ctx.toast("已保留草稿恢复点。");
    }),
    restore: withEditor(async editor => {
      const note = html`<p>当前修改可通过撤销取回。</p>`;
      if ((await ask("恢复草稿", note, [cancel, ["restore", "恢复", true]])) !== "restore") return;
      restoreCheckpoint(editor);
      changed(shop, { isDrawn: true, isStep: false });
    }),

    "select-node": withEditor((editor, id) => {
      editor.nodeId = id;
      render(shop);
    }),
    "add-node": edit((book, _id, editor) => {
      editor.nodeId = addNode(book).id;
      return `node.${editor.nodeId}.title`;
    }),
    "add-path": edit((book, id, editor) => {
      const node = nodeOf(book, id);
      if (node) editor.nodeId = addNext(book, node).id;
      return `node.${editor.nodeId}.title`;
    }),
    "del-node": removal("del-node", removeNode),
    "add-choice": edit((book, id) => {
      const node = nodeOf(book, id);
      if (!node) return "";
      addChoice(node);
      return `choice.${node.id}.${node.choices.length - 1}.label`;
    }),
    "del-choice": edit((book, place, { nodeId }) => {
      nodeOf(book, nodeId)?.choices.splice(Number(place), 1);
    }),
    flags: withEditor(({ draft, nodeId }, place) => {
      const choiceNow = () => {
        const choice = draft.book.nodes.find(({ id }) => id === nodeId)?.choices[Number(place)];
        if (!choice) throw new Error("这个选项已经移除。");
        return choice;
      };
      editFlags(choiceNow, redrawn);
    }),

    "add-person": edit(book => `person.${addPerson(book).id}.name`),
    "del-person": removal("del-person", removePerson),
    "clear-avatar": edit((book, id) => {
      delete book.characters.find(one => one.id === id)?.avatar;
    }),
    "clear-cover": edit(book => {
      book.cover = "";
    }),
    "del-asset": removal("del-asset", removeAsset),

    ai: help("开场候选", ({ nodes }, id) => {
      const record = nodes.find(one => one.id === id);
      return { title: record?.title ?? "", record, property: "text" };
    }),
    "ai-person": help("人物语气", ({ characters }, id) => {
      const record = characters.find(one => one.id === id);
      return { title: record?.name ?? "", record, property: "description" };
    }),
    "ai-entry": help("世界设定", ({ worldEntries }, id) => {
      const record = worldEntries?.find(one => one.id === id);
      return { title: record?.name ?? "", record, property: "text" };
    }),

    "site-ai": withEditor(({ draft }) => siteConfigAssistant(ctx, draft, () => draft.book, redrawn)),
    "site-add": siteRow("add"),
    "site-up": siteRow("up"),
    "site-down": siteRow("down"),
    "site-remove": withEditor(async ({ draft }, id) => {
      if (!(await confirmRemoval("移除创作条目", "移除后可以撤销。", "移除"))) return;
      changeSiteRow(draft.book, "remove", id);
      redrawn();
    }),
    "site-widget": withEditor(({ draft }) => tryWidget(ctx, draft.book)),
    "site-export": withEditor(({ draft }) => exportConfig(ctx, draft)),

    preview: withEditor(({ draft }) => preview(ctx, draft)),
    "preview-here": withEditor(({ draft }, id) => preview(ctx, draft, id)),
    "site-play": withEditor(async ({ draft }) => {
      await ctx.save(db.drafts);
      readerPreview(ctx, draft.book);
    }),

    validate: withEditor(async editor => {
      await validateDraft(editor);
      showReport();
    }),
    publish: withEditor(editor => publishDraft(ctx, editor).finally(showReport)),
    locate: withEditor((editor, place) => {
      locateError(editor, Number(place));
      render(shop);
      shop.section.querySelector<HTMLElement>("[data-panel] :is(input:not([type=file]), textarea)")?.focus();
    }),
    export: withEditor(({ draft }) => writeWorld(ctx, draft.book)),
    "export-version": withEditor((editor, version) => {
      const book = versionNamed(editor, version);
      return book && writeWorld(ctx, book);
    }),
    "inspect-version": withEditor((editor, version) => {
      const book = versionNamed(editor, version);
      if (book) showVersion(ctx, book);
    }),
    ...Object.fromEntries(
      ruleTools.map(key => [key, withEditor(({ draft }, id) => rulesAction(ctx, key, id, () => draft.book, redrawn))]),
    ),
  };
}

const ruleTools = [
  ...["openings", "identity", "entry", "panel", "narration", "batch", "compare", "legacy"].map(name => `rules-${name}`),
  ...["identity", "entry", "panel"].map(name => `rules-remove-${name}`),
];

/** Goes on in a field; a proposed name gives way to what is typed. */
function writeIn(section: HTMLElement, path: string): void {
  const field = section.querySelector<HTMLInputElement>(`[data-path="${CSS.escape(path)}"]`);
  field?.focus();
  field?.select();
}

/** Shows a new or moved row, ready to be written in. */
function openRow(shop: Workshop, id: string): void {
  const row = shop.section.querySelector<HTMLDetailsElement>(`[data-row="${CSS.escape(id)}"]`);
  if (!row) return;
  row.open = true;
  showRow(shop, row);
  row.querySelector<HTMLElement>("input, textarea")?.focus();
}

function tryWidget(ctx: PageContext, book: Book): void {
  const widget = openingWidget(book);
  if (!widget?.html.trim()) {
    ctx.toast("请先填写开场 HTML。");
    return;
  }
  openSiteWidget(ctx, {
    ...widget,
    title: "草稿开场组件",
    initialState: {},
    onApply: text => ctx.toast(`返回的开场内容：${text}`),
  });
}

async function exportConfig(ctx: PageContext, draft: Draft): Promise<void> {
  const text = JSON.stringify(exportSiteConfig({ ...draft, book: await portableWorld(draft.book) }), null, 2);
  if (text.length > MAX_CONFIG_LENGTH) {
    const note = html`<p>配置超过 32 MiB，导入时会被拒绝。可先移除较大的图片，或改为导出 .ltworld。</p>`;
    if ((await ask("导出网站配置", note, [cancel, ["export", "仍然导出"]])) !== "export") return;
  }
  const name = `${startOf(fileName(draft.book.title || "作品"), 80)}.json`;
  if (await ctx.api.saveText({ name, text, extensions: ["json"] })) ctx.toast("已导出网站配置。");
}
