import type { CreativeWork, WorkContent, WorkFields } from "../../contract/works";
import { ask } from "../controls/ask";
import { change, type Store } from "../controls/store";
import { translateUi } from "../languages/site-texts";
import { LostAnswer, RequestFailure, siteApi } from "../requests/site-api";
import { changedWorkFields, editableWorkFields } from "../works/creative-work";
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

const nothingOpen = { work: null, unsaved: false, setAside: [], hasRights: false };

interface Surroundings {
  userId: string;
  /** The service has stored a work. */
  onStored(work: CreativeWork): void;
  /** The service may hold another state of the work by now. */
  onOutdated(): void;
}

export type WorkEditor = ReturnType<typeof createWorkEditor>;

/** The work that is open in the workshop, from its first letter to its submission. */
export function createWorkEditor({ userId, onStored, onOutdated }: Surroundings) {
  const editor: Store<EditorState> = {
    state: { ...nothingOpen, busy: "", error: null, notice: "" },
    listeners: new Set(),
  };
  const set = (fields: Partial<EditorState>) => change(editor, fields);
  /** What was asked for last: an answer to anything older comes too late. */
  let wanted: object | null = null;
  let draftKey = "";
  /** States that were sent and never answered. */
  let sent: WorkFields[] = [];

  /** Does one thing at a time. It never fails: why it did stands in `error`. */
  async function runExclusive(name: Operation, task: () => Promise<unknown>): Promise<void> {
    const { busy } = editor.state;
    if (busy) return;
    set({ busy: name, error: null, notice: "" });
    try {
      await task();
    } catch (error) {
      set({ error });
    }
    // A work may have begun to load meanwhile.
    if (editor.state.busy === name) set({ busy: "" });
    const { error } = editor.state;
    if (isOutdated(error) || error instanceof LostAnswer) onOutdated();
  }

  // opening

  async function load(id: string): Promise<void> {
    const own = {};
    wanted = own;
    set({ busy: "load", error: null });
    try {
      const [work, drafts] = await Promise.all([fetchWork(id), findDrafts(userId, id)]);
      if (own === wanted) showWork(work, drafts);
    } catch (error) {
      if (own === wanted) set({ error });
    }
    if (own === wanted) set({ busy: "" });
  }

  /** Opens a work that the service has just made. */
  async function openWork(work: CreativeWork): Promise<void> {
    const own = wanted;
    const drafts = await findDrafts(userId, work.id);
    if (own === wanted) showWork(work, drafts);
  }

  /** Shows a work as the service has it, with what was written on it and not saved. */
  function showWork(work: CreativeWork, drafts: FoundDrafts): void {
    const own = wanted;
    leave();
    wanted = own;
    const { restored, setAside } = takeUpDrafts(drafts, work);
    draftKey = drafts.key;
    sent = restored?.sent ?? [];
    const { version: _, ...written } = restored?.payload ?? {};
    set({
      work: { ...work, ...written },
      unsaved: !!restored,
      setAside,
      notice: restored ? "ip.draft.restored" : setAside.length ? "ip.draft.newer" : "",
    });
    onStored(work);
  }

  /** Another page is shown, or another reader has come. What isn't saved waits in this tab. */
  function leave(): void {
    keepForReturn();
    clearTimeout(timer);
    wanted = null;
    sent = [];
    if (editor.state.work) set({ ...nothingOpen, notice: "" });
  }

  async function confirmLeave(): Promise<boolean> {
    storeLocalDraft();
    return !editor.state.unsaved || ask(say("ip.label.confirm_leave"));
  }

  /** The list of works tells how things stand, perhaps after a change in another tab. What is being written stays. */
  async function meetOthers(listed: CreativeWork): Promise<void> {
    const { work, unsaved, busy } = editor.state;
    if (!work || listed.id !== work.id) return;
    if (listed.version === work.version) {
      const { status, review_note, pending_revision_id, published_revision_id } = listed;
      const standing = { status, review_note, pending_revision_id, published_revision_id };
      if (Object.entries(standing).some(([name, value]) => work[name as keyof typeof standing] !== value))
        // A notice such as "submitted" no longer holds either.
        set({ work: { ...work, ...standing }, notice: "" });
    } else if (listed.version > work.version && !unsaved && !busy) {
      const newest = await fetchWork(work.id).catch(() => undefined);
      if (newest && editor.state.work === work) set({ work: newest });
    }
  }

  // writing

  function editWork(changes: Partial<WorkFields>): void {
    const { work } = editor.state;
    if (!work) return;
    const content = changes.content && withoutStalePlan(work.content, changes.content);
    set({ work: { ...work, ...changes, ...(content && { content }) }, unsaved: true, notice: "" });
    planDraft();
  }

  let timer: ReturnType<typeof setTimeout> | undefined;
  let planned = 0;

  /** Not at every letter, but within two seconds however fast somebody writes. */
  function planDraft(): void {
    clearTimeout(timer);
    planned ||= Date.now();
    // Between two letters: a long novel takes the browser some milliseconds.
    const store = () => requestIdleCallback(storeLocalDraft, { timeout: 500 });
    timer = setTimeout(store, Math.min(400, planned + 2000 - Date.now()));
  }

  function ownDraft(): KeptDraft | undefined {
    const { work, unsaved } = editor.state;
    if (!work || !unsaved) return undefined;
    const payload = editableWorkFields(work);
    return { key: draftKey, version: payload.version, payload, sent, keptAt: Date.now() };
  }

  function storeLocalDraft(): void {
    planned = 0;
    const draft = ownDraft();
    if (draft) void keepDraft(draft);
  }

  /** The tab is being hidden, left or closed. */
  function keepForReturn(): void {
    const draft = ownDraft();
    if (!draft) return;
    // Each of them is a whole novel, and the page waits for this copy. The database has them all.
    keepCopy(userId, (editor.state.work as CreativeWork).id, { ...draft, sent: draft.sent.slice(-1) });
    storeLocalDraft();
  }

  // saving

  async function saveIpWork(): Promise<CreativeWork> {
    const { work, unsaved } = editor.state;
    if (!work) throw new Error(say("ip.action.save_first"));
    if (!unsaved) return work;
    const stored = await put(work);
    onStored(stored);
    settle(work, stored);
    return stored;
  }

  /** What was written meanwhile rests on the new version. */
  function settle(before: CreativeWork, stored: CreativeWork): void {
    const { work } = editor.state;
    // It may have been left and opened again meanwhile.
    if (work?.id !== before.id || work.version !== before.version) return;
    sent = [];
    const unsaved = work !== before;
    set({ work: withVersionOf(stored, work), unsaved });
    if (unsaved) storeLocalDraft();
    else {
      clearTimeout(timer);
      planned = 0;
      dropOwnDraft(userId, work.id, draftKey);
    }
  }

  async function put(work: CreativeWork): Promise<CreativeWork> {
    const fields = editableWorkFields(work);
    const store = async (version: number) =>
      (await siteApi.put<{ work: CreativeWork }>(`/ip/works/${encodeURIComponent(work.id)}`, { ...fields, version }))
        .work;
    sent = [...sent, fields];
    // Should the page end now, the draft tells the next one what may have arrived.
    storeLocalDraft();
    try {
      return await store(fields.version);
    } catch (error) {
      if (!isOutdated(error)) {
        if (!(error instanceof LostAnswer)) sent = sent.filter(one => one !== fields);
        throw error;
      }
      // Perhaps what it holds has been sent from here, and only the answer was lost.
      const stored = await fetchWork(work.id);
      if (holds(stored, fields)) return stored;
      if (sent.some(one => holds(stored, one))) return store(stored.version);
      sent = sent.filter(one => one !== fields);
      throw error;
    }
  }

  async function submitForReview(): Promise<void> {
    const rights_confirmed = editor.state.hasRights;
    const { id, version } = await saveIpWork();
    const path = `/ip/works/${encodeURIComponent(id)}/submit`;
    const { work } = await siteApi.post<{ work: CreativeWork }>(path, { version, rights_confirmed });
    onStored(work);
    if (editor.state.work?.id === id) set({ work: withVersionOf(work, editor.state.work) });
    set({ hasRights: false, notice: "ip.label.submitted" });
  }

  return Object.assign(editor, {
    runExclusive,
    load,
    openWork,
    leave,
    confirmLeave,
    meetOthers,
    editWork,
    keepForReturn,
    saveIpWork,
    submitForReview,
    /** Takes the work as the service has made it, with a result in it. What was written meanwhile is laid over it. */
    takeResult(before: CreativeWork, applied: CreativeWork): void {
      onStored(applied);
      const { work } = editor.state;
      if (work?.id !== before.id) return;
      const isWritten = work !== before;
      set({
        work: isWritten ? changedWorkFields(before, work, applied) : applied,
        unsaved: isWritten,
        notice: isWritten ? "ip.workflow.local_after_apply" : "",
      });
      if (isWritten) planDraft();
    },
    confirmRights: (hasRights: boolean) => set({ hasRights }),
    deleteSetAside(draft: KeptDraft): void {
      set({ setAside: editor.state.setAside.filter(one => one !== draft) });
      void deleteDraft(draft.key);
    },
    tell: (notice: string) => set({ notice }),
    forgetError: () => set({ error: null }),
  });
}

const say = (key: string): string => translateUi(document.documentElement.lang, key);

export const fetchWork = async (id: string): Promise<CreativeWork> =>
  (await siteApi.get<{ work: CreativeWork }>(`/ip/works/${encodeURIComponent(id)}`)).work;

const isOutdated = (error: unknown): boolean => error instanceof RequestFailure && error.code === 409;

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
