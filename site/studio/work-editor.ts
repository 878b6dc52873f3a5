import { isSameTree } from "../../contract/clone-tree";
import type { Fields } from "../../contract/loose-values";
import type { ApiConfiguration, SiteModel } from "../../contract/online";
import type { ModelOffer } from "../../contract/play";
import { type CgImage, type FormField, readSiteConfig } from "../../contract/site-config";
import {
  type DraftView,
  type PublishAnswer,
  type PublishRequest,
  SHORTEST_PROMPT,
  type StudioApp,
  type StudioConfig,
  type TagGroup,
  type WorkChange,
} from "../../contract/studio";
import { followRows, textOfRow } from "../../kit/row-keys";
import { keepCaret } from "../controls/keep-caret";
import { change, type Store } from "../controls/store";
import { recall, remember } from "../requests/page-memory";
import { RequestFailure, siteApi } from "../requests/site-api";
import { soon } from "../requests/soon";
import { parseUiBlocks } from "../texts/pre-chat-form";
import {
  dropDraft,
  isNothing,
  type KeptDraft,
  keepDrafts,
  newDraftKey,
  readDrafts,
  readLeftDrafts,
  type Words,
} from "./kept-drafts";
import { type LoreStyle, usualLoreStyle } from "./lore";
import type { FolderOperation } from "./lore-folders";
import type { appFieldLabels } from "./studio-choices";

const ASSIST_MODEL = "bm_editor_ai_model";
export const SAVED = "已保存 ✓";

/** One work in the editor. Its functions change the state, and components follow it with `usePart`. */
export interface WorkEditor extends Store<EditorState> {
  /** In the studio's addresses. */
  readonly id: string;
  readonly userId: string;
  /** Where the storage keeps what isn't saved. */
  draftKey: string;
  /** The service is asked about the work one thing after another: each answer may change what the next one rests on. */
  exchange: Promise<unknown>;
  /** The save that is under way. */
  saving?: Promise<boolean>;
  /** What saves have sent since the service answered last. It may have that though its answer was lost. */
  unanswered: Words[];
  /** The author's own model, which then helps instead of the chosen one. */
  ownModel?: ApiConfiguration;
  /** How high the entries of the world book were drawn last, by their keys, so that their author finds the place again. */
  readonly entryHeights: Map<string, number>;
  /** How far the tabs and the long texts in them were scrolled when their author left them. */
  readonly tops: Map<string, number>;
}

export interface EditorState {
  /** The work as it is being written. Records in it are replaced, never changed. */
  app: StudioApp;
  config: StudioConfig;
  /** The work as the service had it when it was last asked: what differs from it was written here. */
  saved: DraftView;
  isSaving: boolean;
  isPublishing: boolean;
  /** It has been deleted elsewhere, and with it goes what isn't saved. */
  isGone: boolean;
  assist: Assist;
  isAutosaving: boolean;
  /** What was written last time and never saved. */
  offer: KeptDraft | null;
  /** What a model or a file has put its own texts in place of, the newest last. */
  replaced: Replaced[];
  notice: string;
  error: string;
  models: (ModelOffer | SiteModel)[];
  tagGroups: TagGroup[];
  lore: LoreView;
  /** What is typed in lists of lines, as long as it differs from what they hold. */
  typed: Partial<Record<LineList, string>>;
  /** Of CG images that are added. */
  cgStyle: CgStyle;
  /** The regex script that is being tried, by its key, and the text that they are tried on. */
  trial: { row: string; text: string };
  /** With which model the saved work is tried, and the numbers that its author has chosen for that. */
  preview: { model: string; params: Record<string, number> };
  tab: Tab;
  /** The form before the first turn is shown as readers will see it, not as its code. */
  isFormShown: boolean;
  formTalk: FormTalk;
  voice: VoiceMaking;
}

export type Tab = "basic" | "world" | "other" | "workflow" | "kb";

interface Replaced {
  words: Words;
  /** What has taken their place. */
  put: Words;
  /** What has been done, in a sentence. */
  deed: string;
  /** What gave way to an unsaved draft that came back, then that draft, and what had given way to it before. */
  drafts?: [displaced: KeptDraft, ...back: KeptDraft[]];
}

/** How a service makes a voice for a card. It does so also while its author is at another tab. */
interface VoiceMaking {
  /** One is made at a time. */
  work: "" | VoiceKind;
  /** The recording after which a voice is to be made. */
  sample: File | null;
  /** Where the last ones can be heard. */
  trials: Record<VoiceKind, string>;
  notice: string;
  failure: string;
}

export type VoiceKind = "design" | "clone";

/** The conversation about the form before the first turn. It outlasts its dialog. */
export interface FormTalk {
  messages: FormMessage[];
  /** The proposed document that is shown large. */
  preview: string;
  /** The newest proposal, until its author takes one. */
  open?: FormMessage;
  error: string;
}

export interface FormMessage {
  role: "user" | "ai";
  content: string;
  /** The document that the model proposes, if any. */
  html?: string;
  /** The work's form when the model was asked. */
  before?: string;
}

/** Lists of which each line is a text. */
export type LineList = "banned_words" | "preset_chats" | "suggested_questions";

/** Which entries of the world book are shown, and what new ones begin with. */
interface LoreView {
  /** Empty for all. */
  folder: string;
  search: string;
  /** Keys of those where the author has been since they last looked for others: they stay in view, whatever they say by now. */
  written: string[];
  style: LoreStyle;
  /** What is about to be done with a folder, and the name that is typed for it. */
  naming?: { operation: FolderOperation; name: string };
}

type CgStyle = Required<Pick<CgImage, "match_mode" | "region">>;

/** A model that writes for the author. It outlasts the tab on which it was asked. */
interface Assist {
  /** "all" writes the whole work from one brief, "one" talks about a single field. */
  mode: "all" | "one";
  /** The author has unfolded it, or written in it. */
  isOpen: boolean;
  /** Name of the model, empty for the default connection. It is chosen for all works. */
  model: string;
  /** The field that is being talked about. */
  field: keyof typeof appFieldLabels | null;
  /** What there is to say of it where its author has begun nothing else. */
  brief: string;
  /** A request is under way. There is one at a time. */
  isBusy: boolean;
  notice: string;
  error: string;
}

export const changeAssist = (editor: WorkEditor, fields: Partial<Assist>): void =>
  change(editor, { assist: { ...editor.state.assist, ...fields } });

export function chooseAssistModel(editor: WorkEditor, model: string): void {
  changeAssist(editor, { model });
  remember(ASSIST_MODEL, model);
}

/** A model that was chosen, as long as it is offered. It may have been taken away since, and come back. */
export const ifOffered = ({ models }: EditorState, model: string): string =>
  models.some(offer => offer.model === model) ? model : "";

export const changeVoice = (editor: WorkEditor, fields: Partial<VoiceMaking>): void =>
  change(editor, { voice: { ...editor.state.voice, ...fields } });

/** What was said of another field is no answer here. */
export const talkAbout = (editor: WorkEditor, field: Assist["field"], brief = ""): void =>
  changeAssist(editor, { field, brief, notice: "", error: "" });

export async function openEditor(userId: string, id: string): Promise<WorkEditor> {
  const editor = createEditor(userId, await askForWork(userId, id));
  keepRemembering(editor);
  return editor;
}

export function createEditor(userId: string, { app, config }: DraftView): WorkEditor {
  const saved = { app, config };
  return {
    id: app.id,
    userId,
    draftKey: newDraftKey(userId, app.id),
    exchange: Promise.resolve(),
    unanswered: [],
    entryHeights: new Map(),
    tops: new Map(),
    listeners: new Set(),
    state: {
      ...saved,
      saved,
      isSaving: false,
      isPublishing: false,
      isGone: false,
      assist: {
        mode: "all",
        isOpen: false,
        model: recall(ASSIST_MODEL) ?? "",
        field: null,
        brief: "",
        isBusy: false,
        notice: "",
        error: "",
      },
      isAutosaving: false,
      offer: null,
      replaced: [],
      notice: "",
      error: "",
      models: [],
      tagGroups: [],
      lore: { folder: "", search: "", written: [], style: usualLoreStyle },
      typed: {},
      cgStyle: { match_mode: "or", region: "chat" },
      trial: { row: "", text: "" },
      preview: { model: "", params: {} },
      tab: "basic",
      isFormShown: false,
      formTalk: { messages: [], preview: "", error: "" },
      voice: { work: "", sample: null, trials: { design: "", clone: "" }, notice: "", failure: "" },
    },
  };
}

/**
 * Whoever comes back to a work, such as from its preview, finds what they had chosen, is where they were, and gets what has been
 * on its way to them. What they hadn't saved is on offer.
 */
export async function reopen(editor: WorkEditor): Promise<WorkEditor> {
  const saved = await inTurn(editor, () => askForWork(editor.userId, editor.id));
  const kept = rememberDraft(editor);
  editor.draftKey = newDraftKey(editor.userId, editor.id);
  const { assist, replaced } = editor.state;
  changeWork(editor, {
    ...saved,
    saved,
    assist: { ...assist, model: recall(ASSIST_MODEL) ?? "", field: null, notice: "", error: "" },
    // Steps back lead on from what has been saved, such as a model's texts that their author has tried in the preview.
    replaced: isDirty(editor.state) ? [] : replaced,
    typed: {},
    notice: "",
    error: "",
  });
  await kept;
  return editor;
}

export function setAppField<Key extends keyof StudioApp>(editor: WorkEditor, key: Key, value: StudioApp[Key]): void {
  change(editor, { app: { ...editor.state.app, [key]: value } });
}

export const setConfigField = <Key extends keyof StudioConfig>(
  editor: WorkEditor,
  key: Key,
  value: StudioConfig[Key],
): void => setConfig(editor, { [key]: value });

export function setConfig(editor: WorkEditor, fields: Partial<StudioConfig>): void {
  changeWork(editor, { config: { ...editor.state.config, ...fields } as StudioConfig });
}

/** Whoever writes in a row goes on there, whatever has become of the list. */
function changeWork(editor: WorkEditor, fields: Partial<EditorState> & Pick<EditorState, "config">): void {
  followRows(editor.state.config, fields.config);
  change(editor, fields);
}

/** Says in one sentence, above the work, why something has failed. */
export function tellFailure(editor: WorkEditor, error: unknown, fallback = "暂时无法完成，请稍后重试。"): void {
  // The browser's own errors are no sentences for authors.
  const isOurs = error instanceof Error && !(error instanceof TypeError) && error.message;
  change(editor, { error: isOurs ? error.message : fallback, notice: "" });
}

/** What has come of one action doesn't matter any more when the next one begins. */
export const beginStep = (editor: WorkEditor): void => change(editor, { notice: "", error: "" });

/** Puts texts in place of the author's, who can have theirs back. */
export function replaceWords(editor: WorkEditor, words: Words, deed: string, drafts?: Replaced["drafts"]): void {
  const { state } = editor;
  const before = sameFields(state, words);
  // Where nothing gives way, a step back would do nothing.
  if (isSameTree(before, words)) return;
  const replaced = [...state.replaced, { words: before, put: words, deed, drafts }];
  // Whatever their author has been looking for, entries that come in are to be seen.
  const lore = words.config.world_book ? { ...state.lore, folder: "", search: "" } : state.lore;
  changeWork(editor, { ...withWords(state, words), replaced, lore });
}

/** Whether the author has gone on writing in a text that was put there last. What they add to a list stays. */
export function isWrittenOn({ state }: WorkEditor): boolean {
  const { put } = state.replaced.at(-1) ?? {};
  const isSame = (fields: object, texts: object) =>
    Object.entries(texts).every(
      ([name, text]) => Array.isArray(text) || isSameTree(fields[name as keyof typeof fields], text),
    );
  return !!put && !(isSame(state.app, put.app) && isSame(state.config, put.config));
}

export async function takeBack(editor: WorkEditor): Promise<void> {
  const { state } = editor;
  const last = state.replaced.at(-1);
  if (!last) return;
  const said = { assist: { ...state.assist, notice: "" }, notice: "" };
  const { words, put } = last;
  const before = {
    app: withRowsSince(words.app, put.app, state.app),
    config: withRowsSince(words.config, put.config, state.config),
  };
  changeWork(editor, { ...withWords(state, before), replaced: state.replaced.slice(0, -1), ...said });
  if (!last.drafts) return;
  const [displaced, ...back] = last.drafts;
  await keepDrafts(draftOf(editor), withoutWords(displaced), ...back);
  await offerLeft(editor);
}

/** What the author has since written in a list, such as an entry beside a model's, stays when that goes back. */
const withRowsSince = <Fields extends object>(words: Fields, put: Fields, now: Fields): Fields =>
  mapLists(words, [put, now], (rows, [given, since]) => mergeRows(given, rows, since));

/** What a work has in the fields of some words. */
const sameFields = ({ app, config }: DraftView, words: Words): Words => ({
  app: membersOf(app, words.app),
  config: membersOf(config, words.config),
});

const membersOf = <Fields extends object>(fields: Fields, names: object): Partial<Fields> =>
  Object.fromEntries(Object.keys(names).map(name => [name, fields[name as keyof Fields]])) as Partial<Fields>;

// what is not saved yet

/** What authors write of the record. Nothing else of it counts as a change. */
const writable = ({ name, summary, description, cover, lang, audience, collection, tags, ...app }: StudioApp) => ({
  name,
  summary,
  description,
  cover,
  lang,
  audience,
  collection,
  tags,
  is_anonymous: app.is_anonymous,
  mod_permission: app.mod_permission,
  disable_css_mod: app.disable_css_mod,
  tip_goal: app.tip_goal,
});

type SavedFields = Omit<WorkChange, "config" | "expected_version">;

/** The same as a save sends it. */
export function appSnapshotFields(app: StudioApp): SavedFields {
  const { tags, ...fields } = writable(app);
  return { ...fields, char_card: !!app.char_card, tag_ids: tags.map(tag => tag.id) };
}

const nothingIn: Record<string, unknown> = { string: "", number: 0, boolean: false, object: [] };

/** What a member holds that has nothing in it any more. A save leaves those as they are that it doesn't name. */
const emptied = (before: unknown): unknown => before && nothingIn[typeof before];

/** Parts that nobody has touched are the same records, so this is quick however large a work is. */
const differing = <Fields extends object>(fields: Fields, base: Fields): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(fields)
      .map(([key, value]) => [key, value ?? emptied(base[key as keyof Fields])])
      .filter(([key, value]) => !isSameTree(value, base[key as keyof Fields])),
  ) as Partial<Fields>;

/** What somebody has written since the work stood like this. */
const wordsIn = (work: DraftView, base: DraftView): Words => ({
  app: differing(writable(work.app), writable(base.app)),
  config: differing<Partial<StudioConfig>>(work.config, base.config),
});

const withWords = ({ app, config }: DraftView, words: Words): DraftView => ({
  app: { ...app, ...words.app },
  config: { ...config, ...words.config } as StudioConfig,
});

export const isDirty = (state: EditorState): boolean => !isNothing(wordsIn(state, state.saved));

const PAUSE_MS = 350;

/**
 * What isn't saved is remembered when the author pauses or has written on for long; also what a model writes or a file brings
 * after they have left the editor.
 */
export function keepRemembering(editor: WorkEditor): void {
  const remembering = soon(PAUSE_MS, () => rememberDraft(editor));
  let { app, config } = editor.state;
  editor.listeners.add(() => {
    if (editor.state.app === app && editor.state.config === config) return;
    ({ app, config } = editor.state);
    remembering.ask();
  });
}

/** Lets the storage remember what isn't saved. */
export async function rememberDraft(editor: WorkEditor): Promise<void> {
  await keepDrafts(draftOf(editor));
}

function draftOf({ draftKey: key, state }: WorkEditor): KeptDraft {
  const words = wordsIn(state, state.saved);
  return { words, base: sameFields(state.saved, words), key, keptAt: Date.now() };
}

// what was written last time

/** Offers the newest of what was written here and never saved, until it is in the work or the author has declined it. */
export async function offerLeft(editor: WorkEditor): Promise<void> {
  const drafts = await readLeftDrafts(editor.userId, editor.id);
  const { state, draftKey } = editor;
  // What this window still takes for saved, though another one has saved since, it wouldn't keep once it is back.
  const isHere = (draft: KeptDraft) => isIn(state, draft) || isIn(state.saved, draft);
  change(editor, { offer: drafts.find(one => one.key !== draftKey && !isHere(one)) ?? null });
}

const isIn = (work: DraftView, draft: KeptDraft): boolean =>
  isNothing(wordsIn(withWords(work, broughtBack(draft, work)), work));

/**
 * The work as the service has it, with a change. What had been left before and is in it by now, goes. Whoever knows only an older
 * state of the work can't say that: in another window, a draft may have taken the place of just these words since.
 */
async function askForWork(
  userId: string,
  id: string,
  change?: WorkChange,
  /** Lays over it what is being written here. */
  withUnsaved = (work: DraftView) => work,
): Promise<DraftView> {
  const drafts = await readLeftDrafts(userId, id);
  const path = `/my/apps/${id}`;
  const work = change ? await siteApi.put<DraftView>(path, change) : await siteApi.get<DraftView>(path);
  for (const one of drafts) if (isIn(work, one) && isIn(withUnsaved(work), one)) await dropDraft(one.key);
  return work;
}

/** `offer` is the one that the author was asked about: by their answer, another window may have left a newer one. */
export async function declineDraft(editor: WorkEditor, offer: KeptDraft): Promise<void> {
  await dropDraft(offer.key);
  await offerLeft(editor);
}

/** Puts back what was written then. */
export async function restoreLocalDraft(editor: WorkEditor, offer: KeptDraft): Promise<void> {
  const { userId, id, draftKey: behind } = editor;
  const waiting = (await readDrafts(userId, id)).filter(one => one.behind === offer.key);
  const { state } = editor;
  // What has been written in the same fields since is on offer in its turn, of an older draft at least what isn't saved.
  const words = wordsIn(state, withWords(state, offer.base ?? sameFields(state.saved, offer.words)));
  const displaced = { words, base: words, key: newDraftKey(userId, id), keptAt: Date.now(), behind };
  replaceWords(editor, broughtBack(offer, state), "本机草稿已恢复。", [displaced, offer, ...waiting]);
  change(editor, { offer: null, notice: "本机草稿已恢复，请检查后保存。" });
  await keepDrafts(draftOf(editor), displaced, withoutWords(offer), ...waiting.map(one => ({ ...one, behind })));
  await offerLeft(editor);
}

const withoutWords = (draft: KeptDraft): KeptDraft => ({ ...draft, words: { app: {}, config: {} } });

const broughtBack = ({ words, base }: KeptDraft, { app, config }: DraftView): Words => ({
  app: withNewerRows(words.app, base?.app, app),
  config: withNewerRows(readSiteConfig(words.config), base?.config, config),
});

/** A list that has changed since keeps its rows, such as entries of the world book, and those written then come after them. */
const withNewerRows = <Fields extends object>(written: Fields, base: Fields | undefined, now: Fields): Fields =>
  mapLists(written, [base ?? {}, now], (rows, [before, newer]) =>
    isSameTree(before, newer) ? rows : mergeRows(before, newer, rows),
  );

/** Changes the lists in some fields, each beside the same one of two others. One that isn't there is empty. */
function mapLists<Fields extends object>(
  fields: Fields,
  others: [object, object],
  merge: (rows: unknown[], others: [unknown[], unknown[]]) => unknown[],
): Fields {
  const rowsIn = (other: object, name: string): unknown[] => {
    const rows = other[name as keyof typeof other] as unknown;
    return Array.isArray(rows) ? rows : [];
  };
  const merged = Object.entries(fields).map(([name, rows]) => [
    name,
    Array.isArray(rows) ? merge(rows, [rowsIn(others[0], name), rowsIn(others[1], name)]) : rows,
  ]);
  return Object.fromEntries(merged) as Fields;
}

/**
 * One list with what has become of the other: what is gone there goes, and what is new or corrected there comes after what stands
 * before it there. Scripts, for one, work in their order.
 */
export function mergeRows<Row>(before: Row[], list: Row[], other: Row[]): Row[] {
  const added = new Set(newIn(other, before, list));
  const merged = [...list];
  const texts = list.map(textOfRow);
  let place = 0;
  for (const row of other) {
    const text = textOfRow(row);
    if (added.has(row)) {
      merged.splice(place, 0, row);
      texts.splice(place++, 0, text);
    } else place = texts.indexOf(text) + 1 || texts.length;
  }
  return newIn(merged, newIn(before, other));
}

function newIn<Row>(rows: Row[], ...known: Row[][]): Row[] {
  const texts = new Set(known.flat().map(textOfRow));
  return rows.filter(row => !texts.has(textOfRow(row)));
}

/** Whether the model would be told too little of the world for others to play it. */
export const lacksPrompt = ({ app, config }: DraftView): boolean =>
  app.requires_prompt && (config.pre_prompt ?? "").trim().length < SHORTEST_PROMPT;

// what others have saved

/** Each answer also says what the service has, and whether there still is such a work. */
function inTurn<Answer>(editor: WorkEditor, ask: () => Promise<Answer>): Promise<Answer> {
  const answer = editor.exchange.then(ask);
  editor.exchange = answer.then(
    () => {
      editor.unanswered = [];
      change(editor, { isGone: false });
    },
    error => error instanceof RequestFailure && error.code === 404 && change(editor, { isGone: true }),
  );
  return answer;
}

/** Takes over what others have saved since, under the words that were written here, and offers what they have left. */
export async function meetOthers(editor: WorkEditor): Promise<void> {
  try {
    await inTurn(editor, () => takeOver(editor));
  } catch (error) {
    // Nobody waits for it. What the service says of the work matters, a broken connection doesn't.
    if (!(error instanceof RequestFailure)) return;
    tellFailure(editor, error);
  }
  await offerLeft(editor);
}

/**
 * False when there is nothing new, and when both sides have written the same field. Nothing changes then: the service
 * refuses the next save, and the author has both texts by opening the work anew.
 */
async function takeOver(editor: WorkEditor): Promise<boolean> {
  // A draft that was saved and has been taken back since is in the work only until the next save.
  const withUnsaved = (work: DraftView) => withWords(work, wordsIn(editor.state, editor.state.saved));
  const newest = await askForWork(editor.userId, editor.id, undefined, withUnsaved);
  const { state } = editor;
  // The creation page raises the version once for many letters.
  if (isSameTree(newest, state.saved)) return false;
  const [mine, theirs] = [wordsIn(state, state.saved), wordsIn(newest, state.saved)];
  const own = [mine, ...editor.unanswered];
  if (clash("app", mine, theirs, own) || clash("config", mine, theirs, own)) return false;
  // What was said of the last step no longer holds, such as that the work waits for its review.
  const isElsewhere = newest.app.status !== state.app.status;
  const news = { ...withWords(newest, mine), saved: newest, ...(isElsewhere && { notice: "" }) };
  keepCaret(() => changeWork(editor, news));
  return true;
}

const clash = (part: keyof Words, mine: Words, theirs: Words, own: Words[]): boolean =>
  Object.keys(mine[part]).some(name => {
    const textIn = (words: Words) => textOfField((words[part] as Fields)[name]);
    return name in theirs[part] && !own.some(words => textIn(words) === textIn(theirs));
  });

const textOfField = (value: unknown): string => (Array.isArray(value) ? value.map(textOfRow).join() : textOfRow(value));

// saving and publishing

/** True when nothing is left to save afterwards. What is written during one save is the next one's. */
export async function saveWork(editor: WorkEditor, { isSilent = false } = {}): Promise<boolean> {
  while (editor.saving) if ((await editor.saving) && !isDirty(editor.state)) return true;
  editor.saving = save(editor, isSilent);
  return editor.saving.finally(() => delete editor.saving);
}

async function save(editor: WorkEditor, isSilent: boolean): Promise<boolean> {
  change(editor, { isSaving: true, notice: "", error: "" });
  let isWhole = false;
  try {
    const { sent, saved } = await inTurn(editor, () => sendOverOthers(editor));
    // What was written meanwhile stays, and goes with the next save.
    const since = wordsIn(editor.state, sent);
    isWhole = isNothing(since);
    changeWork(editor, { ...withWords(saved, since), saved });
    await rememberDraft(editor);
    if (isWhole) await offerLeft(editor);
    if (!isSilent) change(editor, { notice: isWhole ? SAVED : "已保存本次版本；保存期间的新修改仍待保存。" });
  } catch (error) {
    tellFailure(editor, error, "保存失败，请重试；当前修改仍保留在编辑器中。");
  }
  change(editor, { isSaving: false });
  return isWhole;
}

interface Saved {
  sent: DraftView;
  saved: DraftView;
}

/** Tries again over what others have saved since, who may be writing all the while. */
const sendOverOthers = (editor: WorkEditor): Promise<Saved> =>
  sendWork(editor).catch(async error => {
    // The service has said that it doesn't have them.
    if (error instanceof RequestFailure) editor.unanswered.pop();
    if (!(await takeOver(editor))) throw error;
    return sendOverOthers(editor);
  });

/** Only what was written here: the creation page may be writing in the rest. */
async function sendWork(editor: WorkEditor): Promise<Saved> {
  const { userId, id, state } = editor;
  const words = wordsIn(state, state.saved);
  editor.unanswered.push(words);
  const { config } = words;
  const { tags, ...fields } = words.app;
  const saved = await askForWork(userId, id, {
    ...fields,
    ...(tags && { tag_ids: tags.map(tag => tag.id) }),
    config: { ...config, ...(config.pre_chat_form && { pre_chat_form: formToSave(config) }) },
    expected_version: state.app.draft_version,
  });
  return { sent: state, saved };
}

const standingOf = ({
  status,
  public_status,
  draft_version,
  published_version,
  pending_version,
  review_note,
}: StudioApp) => ({
  status,
  review_note,
  public_status,
  draft_version,
  published_version,
  pending_version,
});

function formToSave({ pre_chat_form }: Partial<StudioConfig>): FormField[] {
  try {
    return parseUiBlocks(JSON.stringify(pre_chat_form ?? []));
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message : "";
    throw new Error(`对话前设置 JSON 无效，请修正后再保存：${reason}`, { cause });
  }
}

/** Saves what is left to save first. True when the work is out, or booked for later. `place` is where readers find it. */
export async function publishWork(
  editor: WorkEditor,
  at: Date | null,
  place: string,
  isReviewed: boolean,
): Promise<boolean> {
  if (editor.state.isPublishing) return false;
  change(editor, { isPublishing: true, error: "" });
  let isOut = false;
  try {
    if ((await saveWork(editor, { isSilent: true })) && !isDirty(editor.state)) {
      const request: PublishRequest = {
        scheduled_at: at ? Math.floor(at.getTime() / 1000) : 0,
        version: editor.state.app.draft_version,
      };
      const { app } = await inTurn(editor, () => siteApi.post<PublishAnswer>(`/my/apps/${editor.id}/publish`, request));
      const notice = isReviewed
        ? `${at ? "已安排在指定时间提交审核" : "已提交审核"}，通过后出现在${place}。`
        : `${at ? "已安排在指定时间发布至" : "已发布至"}${place} ✓`;
      change(editor, { app: { ...editor.state.app, ...standingOf(app) }, notice });
      isOut = true;
    } else if (!editor.state.error)
      // A model's answer, for one, that came during the save.
      throw new Error("保存期间作品又有了新修改，请检查后再发布。");
  } catch (error) {
    tellFailure(editor, error);
  }
  change(editor, { isPublishing: false });
  return isOut;
}
