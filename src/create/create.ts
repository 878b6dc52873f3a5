import { isSameTree } from "../../contract/clone-tree";
import type { Book, Draft } from "../../contract/library";
import { textOf } from "../../contract/loose-values";
import { rememberPlace } from "../../kit/dialogs";
import { failureText, showFailure } from "../../kit/failures";
import { showText } from "../../kit/field-steps";
import { lists } from "../../kit/form-fields";
import { lastChosen } from "../../kit/last-chosen";
import { nothing, stage } from "../../kit/markup";
import { needPicture } from "../../kit/need-picture";
import type { PageContext } from "../../kit/page-context";
import { stepOfKey } from "../../kit/save-key";
import { redraw } from "../../kit/world-redraw";
import { titleOf } from "../../kit/world-titles";
import { noteRelease } from "../../service/replica-studio-publish";
import { readAsset } from "../../story/author-model";
import { publicSiteConfig } from "../../story/site-config-schema";
import { siteConfig } from "../../story/site-story";
import { bindings, inStep, nodeOf } from "./book-edits";
import { type CreationPage, creationActs } from "./creation-acts";
import { type DraftEditor, isTabOf, meetNewBook, openEditor, recordStep, touchDraft } from "./draft-editor";
import { draftList, editor as editorView, isOrdinary, nodeTitle, personName } from "./draft-views";
import { versionsOf } from "./publish-draft";
import { saysSiteValue, siteRow, siteRowNames, updateSiteField } from "./site-config-form";
import { entryWords } from "./world-rules";
import { closeHelp } from "./writing-help";

const AUTOSAVE_MS = 260;

/** The page as it stands in a root. */
interface View extends CreationPage {
  timer?: number;
  /** How far the list of drafts was scrolled when one of them was opened. */
  listTop: number;
  /** Counts the saves that were begun: only the last may say how it went. */
  saves: number;
  /** A word is being composed; the whole of it is one step. */
  isComposing: boolean;
}

const views = new WeakMap<HTMLElement, View>();

const GONE = "作品不存在或已删除。";
const SAVED = "草稿已保存";

/** Whether the draft is open there, at the place that is to be shown. */
function isPresent({ ctx: { db }, editor }: View): boolean {
  const { authorEditor: place } = db.settings;
  if (!editor) return !place;
  return (
    db.drafts.includes(editor.draft) &&
    place?.draftId === editor.draft.id &&
    place.tab === editor.tab &&
    place.node === editor.nodeId
  );
}

/** Draws where the drafts lie, or the draft that was open there last. */
export function create(ctx: PageContext): void {
  const view = views.get(ctx.root) ?? begin(ctx);
  if (isPresent(view)) {
    render(view);
    return;
  }
  if (isGone(view)) ctx.toast(GONE);
  void closeHelp();
  // It has gone with its field, which tells nobody of its end.
  view.isComposing = false;
  const { draftId, tab, node } = ctx.db.settings.authorEditor ?? {};
  const draft = ctx.db.drafts.find(({ id, book }) => id === draftId && isOrdinary(book));
  // Whoever is led to another place in the draft that is open keeps their way back.
  if (draft && view.editor?.draft === draft && isTabOf(draft, tab)) Object.assign(view.editor, { tab, nodeId: node });
  else view.editor = draft && open(draft, tab, node);
  render(view);
}

/** Puts the page into its root, for good: what an author began there may end when another draft is open. */
function begin(ctx: PageContext): View {
  const view: View = {
    ctx,
    section: ctx.root,
    listTop: 0,
    saves: 0,
    isComposing: false,
    enter(draft) {
      void closeHelp();
      view.editor = open(draft);
      render(view);
    },
    async leave() {
      clearTimeout(view.timer);
      await ctx.save(ctx.db.drafts);
      await closeHelp();
      view.editor = undefined;
      render(view);
    },
    render: () => render(view),
    changed: (draft, how) => changed(view, draft, how),
    openRow: id => openRow(view, id),
  };
  views.set(ctx.root, view);
  const acts = Object.entries(creationActs).map(([name, act]) => [
    name,
    (id: string) => {
      showNewBook(view);
      return act(view, id);
    },
  ]);
  view.section = stage(ctx, nothing, Object.fromEntries(acts));
  view.section.classList.add("la-author");
  view.section.addEventListener("input", event => onInput(view, event as InputEvent));
  view.section.addEventListener("compositionstart", () => void (view.isComposing = true));
  view.section.addEventListener("compositionend", event => {
    view.isComposing = false;
    onInput(view, event);
  });
  view.section.addEventListener("toggle", ({ target }) => onFold(view, target as HTMLDetailsElement), {
    capture: true,
  });
  view.section.addEventListener("keydown", event => stepByKey(view.section, event));
  view.section.addEventListener("change", event => onTick(view, event.target as HTMLInputElement));
  addEventListener("focus", () => showNewBook(view));
  return view;
}

/** Another window may have put its own book into the draft since this page was drawn. */
function showNewBook(view: View): void {
  const { editor } = view;
  if (editor && editor.draft.book !== editor.book) render(view);
}

/** The studio has deleted the work since the page was drawn. */
const isGone = ({ ctx, editor }: View): boolean => !!editor && !ctx.db.drafts.includes(editor.draft);

function open(draft: Draft, tab?: string, nodeId?: string): DraftEditor {
  const { book } = draft;
  const archived = book.siteConfig ? undefined : siteConfig(book);
  if (archived) book.siteConfig = publicSiteConfig(archived);
  return openEditor(draft, isTabOf(draft, tab) ? tab : "details", nodeId);
}

function render(view: View): void {
  const { ctx, section, editor } = view;
  const { db } = ctx;
  const isOthers = !!editor && meetNewBook(editor);
  const goOn = rememberPlace();
  const area = section.closest("#stage");
  const before = { ...db.settings.authorEditor, top: area?.scrollTop ?? 0 };
  redraw(section, editor ? editorView(editor, versionsOf(ctx, editor.draft.book)) : draftList(db.drafts, db.books));
  for (const fold of section.querySelectorAll<HTMLDetailsElement>("details[data-key]")) {
    if (editor?.openFolds?.has(fold.dataset.key ?? "")) fold.open = true;
    showRow(view, fold);
  }
  if (editor) {
    showValues(view, editor.draft.book, isOthers);
    showNames(section, editor.draft.book);
    showSteps(section, editor);
    showSearch(section, editor);
    // A field hears of its files also when its tab has gone from the page while they were being chosen.
    for (const field of section.querySelectorAll<HTMLInputElement>("[data-file]"))
      field.onchange = () => void takeFiles(view, editor.draft, field);
  }
  showNode(section);
  goOn();
  const cards = section.querySelector<HTMLElement>(".la-cards");
  if (cards) ctx.mountCharacterStudio(cards);
  db.settings.authorEditor = editor ? { draftId: editor.draft.id, tab: editor.tab, node: editor.nodeId } : undefined;
  if (!area || (before.draftId === editor?.draft.id && before.tab === editor?.tab)) return;
  // Each tab begins at its beginning, however far the last one was read.
  if (!before.draftId) view.listTop = before.top;
  area.scrollTop = editor ? 0 : view.listTop;
}

/** It is open again when the author comes back to its tab. */
function onFold(view: View, fold: HTMLDetailsElement): void {
  const { editor } = view;
  if (editor) (editor.openFolds ??= new Set())[fold.open ? "add" : "delete"](fold.dataset.key ?? "");
  // Rows that another window has just put there are known only once its book was met.
  showNewBook(view);
  showRow(view, fold);
}

/** The settings of a row are drawn once it has been opened. */
function showRow({ editor }: View, row: HTMLElement): void {
  const { row: id } = row.dataset;
  const place = row.lastElementChild;
  if (editor && id && place && (row.hasAttribute("open") || place.hasChildNodes()))
    redraw(place, siteRow(editor.draft.book, id));
}

/**
 * What was typed stays in a field when its markup changes, and the book has the last word. With a comma or a line that has just
 * been begun, a field means the same as the book.
 */
function showValues({ section, isComposing }: View, book: Book, isOthers: boolean): void {
  // Half a word would be lost.
  const inHand = isComposing && document.activeElement;
  // A text area has all that is looked at here.
  for (const field of section.querySelectorAll<HTMLInputElement>(
    ":is(input, textarea):is([data-path], [data-check])",
  )) {
    const { type, value, defaultValue, dataset } = field;
    if (type === "checkbox") field.checked = field.defaultChecked;
    else if (field === inHand || value === defaultValue || saysBook(book, dataset.path ?? "", field)) continue;
    // What another window has written isn't for this author to take back.
    else if (isOthers) field.value = defaultValue;
    else showText(field, defaultValue);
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

/** The names of the work, its nodes, people and rows follow what is typed, without a look at the rest of the page. */
function showNames(section: HTMLElement, book: Book): void {
  const names = new Map([
    ...book.nodes.map((node): [string, string] => [`node.${node.id}`, nodeTitle(node)]),
    ...book.characters.map((person): [string, string] => [`person.${person.id}`, personName(person)]),
    ...siteRowNames(book),
  ]);
  setText(section.querySelector("[data-title]"), titleOf(book));
  for (const label of section.querySelectorAll<HTMLElement>("[data-name]"))
    setText(label, names.get(label.dataset.name ?? "") ?? "");
}

function showSteps(section: HTMLElement, editor: DraftEditor): void {
  const pressed = document.activeElement;
  for (const direction of ["undo", "redo"] as const) {
    const button = section.querySelector<HTMLButtonElement>(`[data-act=${direction}]`);
    if (button) button.disabled = editor[direction].length === 0;
  }
  // Whoever has gone as far as it leads finds the way back. Without the focus here, the keys for it would do nothing.
  if (pressed?.matches(":disabled")) section.querySelector<HTMLElement>("[data-steps]:enabled")?.focus();
}

function say({ section }: View, text: string, isFailure = false): void {
  const state = section.querySelector(".st-state");
  state?.toggleAttribute("data-failed", isFailure);
  setText(state, text);
}

/** The queue tries again by itself what it couldn't save, and its next write holds everything. */
export function noteSaved(): void {
  const state = document.querySelector(".st-state[data-failed]");
  state?.removeAttribute("data-failed");
  setText(state, SAVED);
}

/**
 * Changes the text that was drawn. Beside a new one the next drawing would set its own, and the browser would work out
 * the style of the whole page with every letter.
 */
function setText(label: Element | null, text: string): void {
  const drawn = label?.firstChild;
  if (drawn && drawn.nodeValue !== text) drawn.nodeValue = text;
}

/** Counts a change as a step, and saves it when the author pauses. */
function changed(view: View, draft: Draft, { isDrawn = false, isStep = true } = {}): void {
  const { ctx, editor, section } = view;
  if (!ctx.db.drafts.includes(draft)) throw new Error(GONE);
  noteRelease(ctx.db, draft);
  if (editor?.draft !== draft) {
    touchDraft({ draft });
    // The save queue tells the user of a failure.
    ctx.save(draft).catch(() => {});
    return;
  }
  if (isStep) recordStep(editor);
  // It goes from the page too.
  const hadReport = !!editor.report;
  touchDraft(editor);
  if (isDrawn || hadReport) render(view);
  else showSteps(section, editor);
  say(view, "正在保存…");
  clearTimeout(view.timer);
  const number = ++view.saves;
  view.timer = window.setTimeout(() => void save(view, number), AUTOSAVE_MS);
}

async function save(view: View, number: number): Promise<void> {
  if (view.editor) view.editor.editingRevision = undefined;
  try {
    await view.ctx.save(view.ctx.db.drafts);
    if (number === view.saves) say(view, SAVED);
  } catch (error) {
    if (number === view.saves) say(view, "草稿保存失败", true);
    view.ctx.toast(`无法保存草稿：${failureText(error)}`, "error");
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

function saysBook(book: Book, path: string, field: HTMLInputElement): boolean {
  if (path.startsWith("site.")) return saysSiteValue(book, path.slice("site.".length), field);
  const [record, name = ""] = targetOf(book, path) ?? [];
  return isSameTree(record?.[name], readField(name, field, record?.[name]));
}

function onInput(view: View, event: Event): void {
  const { editor, section, isComposing } = view;
  const field = event.target as HTMLInputElement;
  if (!editor || isComposing) return;
  if ("search" in field.dataset) filterEntries(section, editor.draft.book, (editor.search = field.value));
  const path = field.dataset.path;
  if (!path) return;
  if (isGone(view)) {
    view.ctx.refresh();
    return;
  }
  const isNew = meetNewBook(editor);
  const { book } = editor.draft;
  const write = path.startsWith("site.") ? updateSiteField : writeField;
  if (!write(book, path.replace(/^site\./, ""), field)) {
    render(view);
    return;
  }
  const name = path.split(".").at(-1) ?? "";
  if (["title", "name", "label", "command"].includes(name)) showNames(section, book);
  // What a picture is used for, and how it is called, stands elsewhere too.
  const isElsewhere = bindings.includes(name as never) || path.startsWith("asset.") || !hasHeading(section, path);
  changed(view, editor.draft, { isDrawn: isNew || isElsewhere || name === "ending" });
}

/** False for the heading of a row that has to be drawn: without a name it has another form. */
function hasHeading(section: HTMLElement, path: string): boolean {
  const [, id] = /^site\.(\w+\.[\w-]+)\.(?:name|label|command)$/.exec(path) ?? [];
  return !id || !!section.querySelector(`[data-name="${id}"]`)?.textContent;
}

type Control = Pick<HTMLInputElement, "type" | "checked" | "value">;

const readField = (name: string, { type, checked, value }: Control, before: unknown): unknown =>
  type === "checkbox" ? checked : name === "tags" || name === "aliases" ? lists(value, before) : value;

/** False when what the field edits has gone. */
export function writeField(book: Book, path: string, field: Control): boolean {
  const target = targetOf(book, path);
  if (!target) return false;
  const [record, name] = target;
  const next = readField(name, field, record[name]);
  // An opening is offered under its scene's title, unless its author has given it another name.
  for (const opening of book.openings ?? [])
    if (path === `node.${opening.nodeId}.title` && opening.label === record.title) opening.label = textOf(next);
  inStep(book, () => {
    if (next === "" && bindings.includes(name as never)) delete record[name];
    else record[name] = next;
  });
  return true;
}

/** Text fields have their own way back through what was typed. */
function stepByKey(section: HTMLElement, event: KeyboardEvent): void {
  const step = stepOfKey(event);
  if (!step || (event.target as Element).matches("input:not([type=checkbox]), textarea")) return;
  event.preventDefault();
  section.querySelector<HTMLElement>(`[data-act=${step === "forth" ? "redo" : "undo"}]`)?.click();
}

/** The tab has been left and drawn anew since somebody searched there. */
function showSearch(section: HTMLElement, editor: DraftEditor): void {
  const { draft, search = "" } = editor;
  const field = section.querySelector<HTMLInputElement>("[data-search]");
  // The first entry after the last one has gone is to be seen.
  if (!draft.book.worldEntries?.length) editor.search = "";
  if (!field || field.value === search) return;
  field.value = search;
  filterEntries(section, draft.book, search);
}

function filterEntries(section: HTMLElement, { worldEntries = [] }: Book, text: string): void {
  const term = text.trim().toLowerCase();
  for (const entry of worldEntries) {
    const row = section.querySelector<HTMLElement>(`[data-entry="${CSS.escape(entry.id)}"]`);
    if (row) row.hidden = !entryWords(entry).includes(term);
  }
}

/** What is met or shown in a node. */
function onTick(view: View, { dataset: { check }, value, checked }: HTMLInputElement): void {
  const { editor } = view;
  if (!editor || (check !== "encounters" && check !== "media")) return;
  const node = nodeOf(editor.draft.book, editor.nodeId);
  if (!node) return;
  const others = (node[check] ?? []).filter(id => id !== value);
  node[check] = checked ? [...others, value] : others;
  changed(view, editor.draft);
}

async function takeFiles(view: View, draft: Draft, field: HTMLInputElement): Promise<void> {
  const { ctx } = view;
  const { file: path = "" } = field.dataset;
  const files = [...(field.files ?? [])];
  if (files.length === 0) return;
  // The same one can be chosen again.
  field.value = "";
  try {
    const isTaken = await (path === "asset" ? addAssets(ctx, draft, files) : choosePicture(draft, path, files));
    if (isTaken) changed(view, draft, { isDrawn: true });
  } catch (error) {
    showFailure(ctx, error);
  }
}

/** One that can't be read is named, and keeps out no other. False when none has come in. */
async function addAssets(ctx: PageContext, draft: Draft, files: File[]): Promise<boolean> {
  const refuse = ({ name }: File, error: unknown) => ctx.toast(`「${name}」未能导入：${failureText(error)}`, "error");
  const read = await Promise.all(
    files.map(file =>
      needPicture(file)
        .then(readAsset)
        .catch(error => refuse(file, error)),
    ),
  );
  const assets = read.filter(asset => !!asset);
  draft.book.assets = [...(draft.book.assets ?? []), ...assets];
  return assets.length > 0;
}

async function choosePicture(draft: Draft, path: string, [file]: File[]): Promise<boolean> {
  const standing = () => {
    const [record, name] = targetOf(draft.book, path) ?? [];
    return textOf(record?.[name ?? ""]);
  };
  const asset = await lastChosen(`${draft.id}.${path}`, needPicture(file as File).then(readAsset), standing);
  return !!asset && writeField(draft.book, path, { type: "text", checked: false, value: asset.data });
}

/** Shows a new or moved row, ready to be written in. */
function openRow(view: View, id: string): void {
  const row = view.section.querySelector<HTMLDetailsElement>(`[data-row="${CSS.escape(id)}"]`);
  if (!row) return;
  row.open = true;
  showRow(view, row);
  row.querySelector<HTMLElement>("input, textarea")?.focus();
}
