import type { CreativeWork, WorkContent, WorkFields } from "../../contract/works";
import { lastChosen } from "../../kit/last-chosen";
import { followRows, rowKey } from "../../kit/row-keys";
import { ask } from "../controls/ask";
import { change, type Store } from "../controls/store";
import { translateUi } from "../languages/site-texts";
import { isOutdated, LostAnswer, siteApi } from "../requests/site-api";
import { type Soon, soon } from "../requests/soon";
import { uploadMedia } from "../requests/uploads";
import { changedWorkFields, editableWorkFields } from "../works/creative-work";
import { beginAnewWith } from "./desk-history";
import {
  deleteDraft,
  dropOwnDraft,
  type FoundDrafts,
  findDrafts,
  holds,
  type KeptDraft,
  keepCopy,
  keepDraft,
  takeUpDrafts,
} from "./work-drafts";

/** What the workshop does one at a time. One can write on meanwhile, except while the text is replaced or handed in. */
export type Operation =
  | "load"
  | "refresh"
  | "save"
  | "create"
  | "import"
  | "submit"
  | "quote"
  | "generate"
  | "apply"
  | "cancel"
  | "license"
  | "upload";

const locking: (Operation | "")[] = ["load", "import", "apply", "submit"];

export const isLocked = (busy: Operation | ""): boolean => locking.includes(busy);

export interface EditorState {
  /** As it is being written; null where none is open. */
  work: CreativeWork | null;
  /** The place of the chapter that is open. */
  selected: number;
  /** Something of it isn't stored. */
  unsaved: boolean;
  /** What this browser has kept of it and what rests on another state, the newest first. */
  setAside: KeptDraft[];
  /** Its author has said that it may be published. */
  hasRights: boolean;
  busy: Operation | "";
  /** Why the last operation failed. */
  error: unknown;
  /** What is told: a key of the dictionary, or empty. */
  notice: string;
}

const nothingOpen = { work: null, selected: 0, unsaved: false, setAside: [], hasRights: false };

interface Surroundings {
  readonly userId: string;
  /** Covers that came after their author had gone on from the work, by its id. They outlast the page. */
  readonly covers: Map<string, string>;
  /** The service has stored a work. */
  onStored(work: CreativeWork): void;
  /** The service may hold another state of the work by now. */
  onOutdated(): void;
}

/**
 * The work that is open in the workshop, from its first letter to its submission. The functions below change its state, and
 * components follow it with `usePart`.
 */
export interface CreativeEditor extends Store<EditorState>, Surroundings {
  /** What was asked for last: an answer to anything older comes too late. */
  wanted: object | null;
  /** Where this browser keeps what isn't saved. */
  draftKey: string;
  /** States that were sent and never answered. */
  sent: WorkFields[];
  /** Lets the browser keep what isn't saved. */
  readonly keeping: Soon;
  /** Its author wants it stored as soon as what is being done is done. */
  savesNext: boolean;
}

export function createEditor(surroundings: Surroundings): CreativeEditor {
  const editor: CreativeEditor = {
    ...surroundings,
    state: { ...nothingOpen, busy: "", error: null, notice: "" },
    listeners: new Set(),
    wanted: null,
    draftKey: "",
    sent: [],
    // Between two letters: a long novel takes the browser some milliseconds.
    keeping: soon(400, () => requestIdleCallback(() => storeLocalDraft(editor), { timeout: 500 })),
    savesNext: false,
  };
  return editor;
}

/** Does one thing at a time. It never fails: why it did stands in `error`. */
export async function runExclusive(
  editor: CreativeEditor,
  name: Operation,
  task: () => Promise<unknown>,
): Promise<void> {
  const { busy, work } = editor.state;
  if (busy) return;
  change(editor, { busy: name, error: null, notice: "" });
  try {
    await task();
  } catch (error) {
    if (isOutdated(error) || error instanceof LostAnswer) editor.onOutdated();
    // It would be read as if the next work had been refused. The one that was left says by itself how it stands.
    if (editor.state.work?.id === work?.id) change(editor, { error });
  }
  // A work may have begun to load meanwhile.
  if (editor.state.busy === name) change(editor, { busy: "" });
  const { error } = editor.state;
  if (!editor.savesNext || editor.state.busy) return;
  editor.savesNext = false;
  if (!editor.state.unsaved || (error && name === "save")) return;
  await saveOpenWork(editor);
  // Why something else has failed is still to be read.
  if (error && !editor.state.error) change(editor, { error });
}

// opening

export async function loadWork(editor: CreativeEditor, id: string): Promise<void> {
  const own = {};
  editor.wanted = own;
  change(editor, { busy: "load", error: null });
  try {
    const [work, drafts] = await Promise.all([fetchWork(id), findDrafts(editor.userId, id)]);
    if (own === editor.wanted) openWork(editor, work, drafts);
  } catch (error) {
    if (own === editor.wanted) change(editor, { error });
  }
  if (own === editor.wanted) change(editor, { busy: "" });
}

/** Opens a work that the service makes, and gives it. Whoever has gone elsewhere meanwhile stays there. */
export async function openNew(
  editor: CreativeEditor,
  making: Promise<{ work: CreativeWork }>,
): Promise<CreativeWork | undefined> {
  const own = {};
  editor.wanted = own;
  const { work } = await making;
  const drafts = await findDrafts(editor.userId, work.id);
  if (own === editor.wanted) {
    openWork(editor, work, drafts);
    return work;
  }
  editor.onStored(work);
  return undefined;
}

/** Shows a work as the service has it, with what was written on it and not saved. */
function openWork(editor: CreativeEditor, work: CreativeWork, drafts: FoundDrafts): void {
  const { wanted } = editor;
  leaveWork(editor);
  const { restored, setAside } = takeUpDrafts(drafts, work);
  Object.assign(editor, { wanted, draftKey: drafts.key, sent: restored?.sent ?? [] });
  const { version: _, ...written } = restored?.payload ?? {};
  change(editor, {
    work: { ...work, ...written },
    unsaved: !!restored,
    setAside,
    notice: restored ? "ip.draft.restored" : setAside.length ? "ip.draft.newer" : "",
  });
  editor.onStored(work);
  const cover = editor.covers.get(work.id);
  editor.covers.delete(work.id);
  if (cover) editWork(editor, { cover });
}

/** The address names something else now: an answer to what was asked for before would come too late. */
export function stopLoading(editor: CreativeEditor): void {
  editor.wanted = null;
  if (editor.state.busy === "load") change(editor, { busy: "" });
}

/** Another page is shown, or another reader has come. What isn't saved waits in this tab. */
export function leaveWork(editor: CreativeEditor): void {
  keepForReturn(editor);
  editor.keeping.cancel();
  Object.assign(editor, { wanted: null, sent: [], savesNext: false });
  if (editor.state.work) change(editor, { ...nothingOpen, error: null, notice: "" });
}

export async function confirmLeave(editor: CreativeEditor): Promise<boolean> {
  storeLocalDraft(editor);
  return !editor.state.unsaved || ask(say("ip.label.confirm_leave"));
}

/** The list of works tells how things stand, perhaps after a change in another tab. What is being written stays. */
export async function meetOthers(editor: CreativeEditor, listed: CreativeWork): Promise<void> {
  const { work, unsaved, busy } = editor.state;
  if (!work || listed.id !== work.id) return;
  if (listed.version === work.version) {
    const { status, review_note, pending_revision_id, published_revision_id } = listed;
    const standing = { status, review_note, pending_revision_id, published_revision_id };
    if (Object.entries(standing).some(([name, value]) => work[name as keyof typeof standing] !== value))
      // A notice such as "submitted" no longer holds either.
      change(editor, { work: { ...work, ...standing }, notice: "" });
  } else if (listed.version > work.version && !unsaved && !busy) {
    const newest = await fetchWork(work.id).catch(() => undefined);
    if (newest && editor.state.work === work) takeNewest(editor, work, newest);
  }
}

/** The open chapter stays open, wherever it stands by now. What follows the one before it takes the place of one that has gone. */
function takeNewest(editor: CreativeEditor, before: CreativeWork, newest: CreativeWork): void {
  const { selected } = editor.state;
  followContent(before.content, newest.content);
  beginAnewWith(newest.content);
  const now = newest.content.chapters?.map(rowKey) ?? [];
  const places = before.content.chapters?.slice(0, selected + 1).map(row => now.indexOf(rowKey(row))) ?? [];
  const last = places.findLastIndex(place => place >= 0);
  change(editor, { work: newest, selected: (places[last] ?? -1) + (last === selected ? 0 : 1) });
}

/** Chapters and planned ones are known as what they were here. */
function followContent(before: WorkContent, content: WorkContent): void {
  followRows({ ...before }, { ...content });
  followRows({ ...before.production }, { ...content.production });
}

// writing

/** A step back or forth brings the plan along that fits it. */
export function editWork(editor: CreativeEditor, changes: Partial<WorkFields>, isStep = false): void {
  const { work } = editor.state;
  if (!work) return;
  const content = !isStep && changes.content && withoutStalePlan(work.content, changes.content);
  change(editor, { work: { ...work, ...changes, ...(content && { content }) }, unsaved: true, notice: "" });
  editor.keeping.ask();
}

/** The open work takes a file as its cover, as soon as it is there. */
export async function takeCover(editor: CreativeEditor, file: File): Promise<void> {
  const { work } = editor.state;
  if (!work) return;
  /** The same work, unless its author has gone on. */
  const open = () => (editor.state.work?.id === work.id ? editor.state.work : undefined);
  const cover = await lastChosen(`${work.id}.cover`, uploadMedia(file), () => (open() ?? work).cover);
  if (!cover) return;
  if (open()) editWork(editor, { cover });
  else editor.covers.set(work.id, cover);
}

function ownDraft({ state: { work, unsaved }, draftKey, sent }: CreativeEditor): KeptDraft | undefined {
  if (!work || !unsaved) return undefined;
  const payload = editableWorkFields(work);
  return { key: draftKey, version: payload.version, payload, sent, keptAt: Date.now() };
}

function storeLocalDraft(editor: CreativeEditor): void {
  const draft = ownDraft(editor);
  if (draft) void keepDraft(draft);
}

/** The tab is being hidden, left or closed. */
export function keepForReturn(editor: CreativeEditor): void {
  const draft = ownDraft(editor);
  if (!draft) return;
  // Each of them is a whole novel, and the page waits for this copy. The database has them all.
  keepCopy(editor.userId, (editor.state.work as CreativeWork).id, { ...draft, sent: draft.sent.slice(-1) });
  storeLocalDraft(editor);
}

export function deleteSetAside(editor: CreativeEditor, draft: KeptDraft): void {
  change(editor, { setAside: editor.state.setAside.filter(one => one !== draft) });
  void deleteDraft(draft.key);
}

// saving

/** The desk's head says so too, for as long as it is true. */
export const SAVED = "ip.label.saved";

/** As its author asks for it: what is pressed while something else is being done isn't forgotten. */
export async function saveOpenWork(editor: CreativeEditor): Promise<void> {
  if (editor.state.busy) editor.savesNext = true;
  await runExclusive(editor, "save", async () => {
    await saveIpWork(editor);
    // Whoever has written on meanwhile still has something to save.
    if (!editor.state.unsaved) change(editor, { notice: SAVED });
  });
}

export async function saveIpWork(editor: CreativeEditor): Promise<CreativeWork> {
  const { work, unsaved } = editor.state;
  if (!work) throw new Error(say("ip.action.save_first"));
  if (!unsaved) return work;
  const stored = await put(editor, work);
  editor.onStored(stored);
  settle(editor, work, stored);
  return stored;
}

/** What was written meanwhile rests on the new version. */
function settle(editor: CreativeEditor, before: CreativeWork, stored: CreativeWork): void {
  const { work } = editor.state;
  // It may have been left and opened again meanwhile.
  if (work?.id !== before.id || work.version !== before.version) return;
  editor.sent = [];
  const unsaved = work !== before;
  change(editor, { work: withVersionOf(stored, work), unsaved });
  if (unsaved) storeLocalDraft(editor);
  else {
    editor.keeping.cancel();
    dropOwnDraft(editor.userId, work.id, editor.draftKey);
  }
}

async function put(editor: CreativeEditor, work: CreativeWork): Promise<CreativeWork> {
  const fields = editableWorkFields(work);
  const store = async (version: number) =>
    (await siteApi.put<{ work: CreativeWork }>(`/ip/works/${encodeURIComponent(work.id)}`, { ...fields, version }))
      .work;
  const forget = () => {
    editor.sent = editor.sent.filter(one => one !== fields);
  };
  editor.sent = [...editor.sent, fields];
  // Should the page end now, the draft tells the next one what may have arrived.
  storeLocalDraft(editor);
  try {
    return await store(fields.version);
  } catch (error) {
    if (!isOutdated(error)) {
      if (!(error instanceof LostAnswer)) forget();
      throw error;
    }
    // Perhaps what it holds has been sent from here, and only the answer was lost.
    const stored = await fetchWork(work.id);
    if (holds(stored, fields)) return stored;
    if (editor.sent.some(one => holds(stored, one))) return store(stored.version);
    forget();
    throw error;
  }
}

/** Takes the work as the service has made it, with a result in it. What was written meanwhile is laid over it. */
export function takeResult(editor: CreativeEditor, before: CreativeWork, applied: CreativeWork): void {
  editor.onStored(applied);
  const { work } = editor.state;
  if (work?.id !== before.id) return;
  const isWritten = work !== before;
  followContent(before.content, applied.content);
  change(editor, {
    work: isWritten ? changedWorkFields(before, work, applied) : applied,
    unsaved: isWritten,
    notice: isWritten ? "ip.workflow.local_after_apply" : "",
  });
  if (isWritten) editor.keeping.ask();
}

export async function submitForReview(editor: CreativeEditor): Promise<void> {
  const rights_confirmed = editor.state.hasRights;
  const { id, version } = await saveIpWork(editor);
  const path = `/ip/works/${encodeURIComponent(id)}/submit`;
  const { work } = await siteApi.post<{ work: CreativeWork }>(path, { version, rights_confirmed });
  editor.onStored(work);
  const { work: now } = editor.state;
  if (now?.id === id)
    change(editor, { work: withVersionOf(work, now), hasRights: false, notice: "ip.label.submitted" });
}

const say = (key: string): string => translateUi(document.documentElement.lang, key);

export const fetchWork = async (id: string): Promise<CreativeWork> =>
  (await siteApi.get<{ work: CreativeWork }>(`/ip/works/${encodeURIComponent(id)}`)).work;

/** What the service has stored, in the very records that were written here: only version, standing and dates are new. */
function withVersionOf(stored: CreativeWork, work: CreativeWork): CreativeWork {
  const { version: _, ...written } = editableWorkFields(work);
  return { ...stored, ...written };
}

/** A plan is made for the novel as it was. What lies on the canvas doesn't matter to it. */
function withoutStalePlan(before: WorkContent, after: WorkContent): WorkContent {
  const { outline, chapter_briefs, plan } = before.production ?? {};
  const { plan: _, ...production } = after.production ?? {};
  const isFitting =
    after.chapters === before.chapters &&
    after.character_notes === before.character_notes &&
    isSameText(production.outline, outline) &&
    isSameText(production.chapter_briefs, chapter_briefs);
  return !plan || isFitting ? after : { ...after, production };
}

const isSameText = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b);
