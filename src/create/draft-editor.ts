import { cloneTree } from "../../contract/clone-tree";
import type { Book, Draft } from "../../contract/library";
import { followRows } from "../../kit/row-keys";
import { countChange } from "../../service/replica-studio-drafts";
import { editorSnapshot } from "../../story/author-model";
import type { ValidationReport } from "../../story/package-world";
import { stamp } from "../../story/world-engine";

const simpleTabs = ["details", "site-world", "site-other", "scene", "people", "media", "publish"] as const;
export const advancedTabs = ["site-workflow", "structure"] as const;
export type EditorTab = (typeof simpleTabs)[number] | (typeof advancedTabs)[number];

/** An open draft, and the way back through what was done to it. */
export interface DraftEditor {
  draft: Draft;
  tab: EditorTab;
  /** Id of the selected node. */
  nodeId: string;
  /** What is looked for among the entries of the world. */
  search?: string;
  /** Rows of settings and other folds that are open, by their keys. */
  openFolds?: Set<string>;
  report: ValidationReport | null;
  undo: Book[];
  redo: Book[];
  /** The book as it stood after the last recorded change. */
  lastBook: Book;
  /** The draft's book when it was last looked at; another window can put a new one in its place. */
  book: Book;
  /** The studio's record, in which this burst of changes has been counted already. */
  editingRevision?: Draft["replicaStudio"];
}

const MOST_STEPS = 30;

export function openEditor(draft: Draft, tab: EditorTab = "details", nodeId?: string): DraftEditor {
  const { book } = draft;
  book.assets ??= [];
  book.characters ??= [];
  const isThere = book.nodes.some(({ id }) => id === nodeId);
  return {
    draft,
    tab: isTabOf(draft, tab) ? tab : "details",
    nodeId: (isThere ? nodeId : book.opening) ?? "",
    report: null,
    undo: [],
    redo: [],
    lastBook: editorSnapshot(book),
    book,
  };
}

export const isTabOf = ({ mode }: Pick<Draft, "mode">, tab: unknown): tab is EditorTab =>
  simpleTabs.includes(tab as never) || (mode === "advanced" && advancedTabs.includes(tab as never));

/** Counts what has just been done to the book as one step. */
export function recordStep(editor: DraftEditor): void {
  editor.undo.push(editor.lastBook);
  if (editor.undo.length > MOST_STEPS) editor.undo.shift();
  editor.redo = [];
  editor.lastBook = editorSnapshot(editor.draft.book);
}

/** The draft has changed: its time, the studio's count of its versions, and what a check has found no longer hold. */
export function touchDraft(editor: Partial<DraftEditor> & { draft: Draft }): void {
  const { draft } = editor;
  draft.updatedAt = stamp();
  // A configuration that has been read is known by its identity. The author's steps run in the advanced mode alone.
  if (draft.book.siteConfig) draft.book.siteConfig = { ...draft.book.siteConfig, source_mode: draft.mode };
  editor.report = null;
  editor.editingRevision = countChange(draft, editor.editingRevision);
}

/** Goes one step back or forth. False when there is none. */
export function stepBack(editor: DraftEditor, direction: "undo" | "redo"): boolean {
  const book = editor[direction].pop();
  if (!book) return false;
  editor[direction === "undo" ? "redo" : "undo"].push(editorSnapshot(editor.draft.book));
  replaceBook(editor, book);
  return true;
}

function replaceBook(editor: DraftEditor, book: Book): void {
  followBook(editor.book, book);
  editor.draft.book = book;
  editor.book = book;
  editor.lastBook = editorSnapshot(book);
  if (!book.nodes.some(({ id }) => id === editor.nodeId)) editor.nodeId = book.opening ?? book.nodes[0]?.id ?? "";
}

/** Brings back the restore point; the book of now can be had again by a step back. */
export function restoreCheckpoint(editor: DraftEditor): void {
  // Another window may have saved while its author was asked.
  meetNewBook(editor);
  const { checkpoint } = editor.draft;
  if (!checkpoint) return;
  const book = cloneTree(checkpoint);
  followBook(editor.book, book);
  editor.draft.book = editor.book = book;
  editor.nodeId = editor.book.opening ?? "";
  recordStep(editor);
}

/** True when another window has put its own book into the draft: steps from before would take its work away. */
export function meetNewBook(editor: DraftEditor): boolean {
  const { draft, tab, nodeId, lastBook, undo, redo } = editor;
  const { version } = draft.book;
  // Publishing has given the book a number, which no step takes back.
  if (lastBook.version !== version) for (const book of [lastBook, ...undo, ...redo]) book.version = version;
  if (draft.book === editor.book) return false;
  followBook(editor.book, draft.book);
  Object.assign(editor, openEditor(draft, tab, nodeId));
  return true;
}

/** In a book that takes the place of another, the rows of its lists are known as the ones that they were there. */
function followBook(before: Book, book: Book): void {
  followRows(before.siteConfig, book.siteConfig);
  const nodes = new Map(before.nodes.map(node => [node.id, node]));
  for (const node of book.nodes) followRows({ ...nodes.get(node.id) }, { ...node });
}
