import { isRecord } from "../../contract/loose-values";
import type { CreativeWork, WorkFields } from "../../contract/works";
import { browserStore } from "../requests/browser-store";
import { heldNames, holdName } from "../requests/hold-name";
import { readSessionValue, recordIn, writeSessionValue } from "../requests/page-memory";
import { editableWorkFields, ipDraftKey } from "../works/creative-work";

/**
 * What isn't saved of a work, as the browser keeps it. Each tab has one draft of a work; nobody else writes there as long as
 * the tab is open. What a tab has left behind waits for whoever opens the work next.
 *
 * The browser's database takes a draft while its author writes. It outlives the tab and the browser, but answers late, so
 * the tab's own storage gets a copy too at the last moment.
 */
export interface KeptDraft {
  /** Under it the draft lies in the database. */
  key: string;
  /** Of the work that it was written on. */
  version: number;
  payload: WorkFields;
  /** States of it that were sent to be stored and never answered. The service may hold one of them. */
  sent: WorkFields[];
  /** Milliseconds. */
  keptAt: number;
}

const request = browserStore("ltxy-workshop", "drafts");

/** What a tab keeps of its own draft. */
type TabCopy = Partial<Omit<KeptDraft, "payload">> & Pick<KeptDraft, "payload">;

/** What the browser has kept of one work. */
export interface FoundDrafts {
  place: string;
  /** Where this tab keeps its draft of the work. */
  key: string;
  /** This tab's own. */
  own?: KeptDraft;
  /** What tabs have left behind that are gone. */
  left: KeptDraft[];
}

export async function findDrafts(userId: string, workId: string): Promise<FoundDrafts> {
  const place = ipDraftKey(userId, workId);
  const range = IDBKeyRange.bound(`${place}:`, `${place}:\uffff`);
  // The page that was here before writes until it has gone.
  const tab = await ownTab();
  const [kept = [], open] = await Promise.all([
    request<KeptDraft[]>("readonly", store => store.getAll(range)),
    heldNames(),
  ]);
  const key = `${place}:${tab}`;
  const own = [readCopy(place, key), kept.find(draft => draft.key === key)].filter(draft => !!draft).sort(newestFirst);
  const left = kept.filter(draft => draft.key !== key && !open.includes(lockOf(draft.key.slice(place.length + 1))));
  return { place, key, own: own[0], left: left.sort(newestFirst) };
}

export interface TakenDrafts {
  /** What can be written on. */
  restored?: KeptDraft;
  /** What was written on another state of the work, the newest first. */
  setAside: KeptDraft[];
}

/**
 * Takes up what was written on a work and not saved, before this tab writes on it. Its own draft comes first, then the
 * newest one whose tab is gone. What the service has stored meanwhile is dropped.
 */
export function takeUpDrafts({ place, key, own, left }: FoundDrafts, work: CreativeWork): TakenDrafts {
  const drafts = [...(own ? [own] : []), ...left].filter(draft => !holds(work, draft.payload));
  const restored = drafts.find(
    ({ version, sent }) => Number(version) === Number(work.version) || sent.some(fields => holds(work, fields)),
  );
  const setAside = drafts
    .filter(draft => draft !== restored)
    // The next letter would take the place of this tab's own.
    .map(draft => (draft === own ? { ...draft, key: `${place}:${crypto.randomUUID()}` } : draft))
    .sort(newestFirst);
  if (own || left.length)
    void request("readwrite", store => {
      for (const draft of [...left, { key }]) if (!setAside.some(one => one.key === draft.key)) store.delete(draft.key);
      for (const draft of setAside) if (!left.includes(draft)) store.put(draft, draft.key);
      if (restored) store.put({ ...restored, key }, key);
      return store.count();
    }).then(count => count !== undefined && writeSessionValue(place, null));
  return { restored, setAside };
}

const newestFirst = (a: KeptDraft, b: KeptDraft): number => b.keptAt - a.keptAt;

export const keepDraft = (draft: KeptDraft): Promise<unknown> =>
  request("readwrite", store => store.put(draft, draft.key));

/** The tab is being left, and there may be no time for the database. */
export function keepCopy(userId: string, workId: string, draft: KeptDraft): void {
  const place = ipDraftKey(userId, workId);
  // It may be too long, and an older one would be taken for it.
  writeSessionValue(place, null);
  writeSessionValue(place, JSON.stringify(draft satisfies TabCopy));
}

export const deleteDraft = (key: string): Promise<unknown> => request("readwrite", store => store.delete(key));

/** This tab's draft has been saved. */
export function dropOwnDraft(userId: string, workId: string, key: string): void {
  writeSessionValue(ipDraftKey(userId, workId), null);
  void deleteDraft(key);
}

/** A tab that was opened as a copy of another one has got that one's storage too. */
function readCopy(place: string, ownKey: string): KeptDraft | undefined {
  const copy = recordIn(readSessionValue(place));
  if (!isRecord(copy?.payload)) return undefined;
  const { key = ownKey, version, payload, sent = [], keptAt = 0 } = copy as unknown as TabCopy;
  return key === ownKey ? { key, version: Number(version), payload, sent, keptAt } : undefined;
}

// tabs

const TAB = "ltxy-workshop-tab";

/**
 * The page that was here before may still be leaving, on a busy machine for seconds. Taken for another tab, it would keep its
 * draft. A tab that was opened as a copy of another one waits in vain, but isn't loaded anew.
 */
function longestLeavingMs(): number {
  const [navigation] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  return navigation?.type === "reload" ? 15_000 : 2000;
}

let ownTabName: Promise<string> | undefined;

/** It stays the same when the page is loaded anew. A lock that is held under it tells the others that the tab is open. */
function ownTab(): Promise<string> {
  ownTabName ??= (async () => {
    const before = readSessionValue(TAB);
    if (before && (await holdName(lockOf(before), { signal: AbortSignal.timeout(longestLeavingMs()) }))) return before;
    const name = crypto.randomUUID();
    writeSessionValue(TAB, name);
    await holdName(lockOf(name));
    return name;
  })();
  return ownTabName;
}

const lockOf = (tab: string): string => `${TAB}:${tab}`;

// states of a work

/** Whether the service has stored what was written. It trims titles and addresses. */
export function holds(work: CreativeWork, fields: WorkFields): boolean {
  const { version: _, ...stored } = editableWorkFields(work);
  const { version: __, ...written } = fields;
  return isSame(stored, { ...written, title: written.title.trim(), cover: written.cover.trim() });
}

/** Members may stand in another order, and an absent one is the same as an undefined one. */
function isSame(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a !== "object" || typeof b !== "object" || !a || !b) return false;
  const [one, other] = [a as Record<string, unknown>, b as Record<string, unknown>];
  return [...new Set([...Object.keys(one), ...Object.keys(other)])].every(name => isSame(one[name], other[name]));
}
