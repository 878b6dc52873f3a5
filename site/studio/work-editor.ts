import { isSameTree } from "../../contract/clone-tree";
import type { ModelOffer } from "../../contract/play";
import type { CgImage, FormField } from "../../contract/site-config";
import type {
  DraftView,
  PublishAnswer,
  PublishRequest,
  StudioApp,
  StudioConfig,
  TagGroup,
  WorkChange,
} from "../../contract/studio";
import { change, type Store } from "../controls/store";
import { siteApi } from "../requests/site-api";
import { parseUiBlocks } from "../texts/pre-chat-form";
import { dropDraft, type KeptDraft, keepDraft } from "./kept-drafts";
import type { appFieldLabels } from "./studio-choices";

export const ASSIST_MODEL = "bm_editor_ai_model";

/** One work on the desk. Its functions change the state, and components follow it with `usePart`. */
export interface WorkEditor extends Store<EditorState> {
  /** In the studio's addresses. */
  readonly id: string;
  readonly userId: string;
}

export interface EditorState {
  /** The work as it is being written. Records in it are replaced, never changed. */
  app: StudioApp;
  config: StudioConfig;
  /** The work as the service has it. */
  saved: KeptDraft;
  isSaving: boolean;
  isPublishing: boolean;
  assist: Assist;
  isAutosaving: boolean;
  /** What was written last time and never saved. */
  offer: KeptDraft | null;
  notice: string;
  error: string;
  models: ModelOffer[];
  tagGroups: TagGroup[];
  /** Of CG images that are added. */
  cgStyle: CgStyle;
  /** The regex script that is being tried, by its place, and the text that it is tried on. */
  trial: { at: number; text: string } | null;
  formTalk: FormTalk;
}

/** The conversation about the form before the first turn. It outlasts its dialog. */
export interface FormTalk {
  messages: FormMessage[];
  /** What the author is about to say. */
  text: string;
  /** The proposed document that is shown large. */
  preview: string;
  /** The form that has just given way to a proposal; the author can have it back. */
  replaced: string | null;
  notice: string;
  error: string;
}

export interface FormMessage {
  role: "user" | "ai";
  content: string;
  /** The document that the model proposes, if any. */
  html?: string;
}

type CgStyle = Required<Pick<CgImage, "match_mode" | "region">>;

/** A model that writes for the author. It outlasts the tab on which it was asked. */
interface Assist {
  /** "all" writes the whole work from one brief, "one" talks about a single field. */
  mode: "all" | "one";
  brief: string;
  /** Name of the model, empty for the default connection. */
  model: string;
  /** The field that is being talked about. */
  field: keyof typeof appFieldLabels | null;
  /** There is one request at a time. */
  isBusy: boolean;
  notice: string;
  error: string;
}

export const changeAssist = (editor: WorkEditor, fields: Partial<Assist>): void =>
  change(editor, { assist: { ...editor.state.assist, ...fields } });

export function createEditor(userId: string, { app, config }: DraftView, offer: KeptDraft | undefined): WorkEditor {
  const saved = { app, config };
  return {
    id: app.id,
    userId,
    listeners: new Set(),
    state: {
      ...saved,
      saved,
      isSaving: false,
      isPublishing: false,
      assist: {
        mode: "all",
        brief: "",
        model: localStorage.getItem(ASSIST_MODEL) ?? "",
        field: null,
        isBusy: false,
        notice: "",
        error: "",
      },
      isAutosaving: false,
      offer: offer && isOtherWork(offer, saved) ? offer : null,
      notice: "",
      error: "",
      models: [],
      tagGroups: [],
      cgStyle: { match_mode: "or", region: "chat" },
      trial: null,
      formTalk: { messages: [], text: "", preview: "", replaced: null, notice: "", error: "" },
    },
  };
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
  change(editor, { config: { ...editor.state.config, ...fields } as StudioConfig });
}

/** Says in one sentence, above the work, why something has failed. */
export function tellFailure(editor: WorkEditor, error: unknown, fallback = "暂时无法完成，请稍后重试。"): void {
  // The browser's own errors are no sentences for authors.
  const isOurs = error instanceof Error && !(error instanceof TypeError) && error.message;
  change(editor, { error: isOurs ? error.message : fallback });
}

// what is not saved yet

type SavedFields = Omit<WorkChange, "config" | "expected_version" | "tip_goal">;

/** What a save sends of the work beside its settings. Nothing else of the record counts as a change. */
export const appSnapshotFields = (app: StudioApp): SavedFields => ({
  name: app.name,
  summary: app.summary,
  description: app.description,
  cover: app.cover,
  lang: app.lang,
  audience: app.audience,
  is_anonymous: app.is_anonymous,
  mod_permission: app.mod_permission,
  disable_css_mod: app.disable_css_mod,
  collection: app.collection,
  char_card: !!app.char_card,
  tag_ids: app.tags.map(tag => tag.id),
});

/** Parts that nobody has touched are the same records, so this is quick however large a work is. */
const isOtherWork = (a: KeptDraft, b: KeptDraft): boolean =>
  !isSameTree(a.config, b.config) || !isSameTree(appSnapshotFields(a.app), appSnapshotFields(b.app));

export const hasChanges = (state: EditorState): boolean => isOtherWork(state, state.saved);

/** Lets the window remember what isn't saved. What was written last time stays on offer until something replaces it. */
export async function rememberDraft(editor: WorkEditor): Promise<void> {
  const { app, config, offer, saved } = editor.state;
  if (hasChanges(editor.state)) await keepDraft(editor.userId, editor.id, { app, config, base: saved });
  else if (!offer) await dropDraft(editor.userId, editor.id);
}

/** Puts back what was written then. What only others have changed since stays as it is. */
export function restoreDraft(editor: WorkEditor): void {
  const { app, config, offer } = editor.state;
  if (!offer) return;
  const words = wordsIn(offer, offer.base);
  change(editor, {
    app: { ...app, ...words.app },
    config: { ...config, ...words.config } as StudioConfig,
    offer: null,
    notice: "本机草稿已恢复，请检查后保存。",
  });
}

/**
 * Takes over what others have saved since, under the words that were written here. Where both have written the same field,
 * nothing changes: the service refuses the next save, and the author has both by opening the work anew.
 */
export async function meetOthers(editor: WorkEditor): Promise<boolean> {
  const answer = await siteApi.get<DraftView>(`/my/apps/${editor.id}`);
  const newest: KeptDraft = { app: answer.app, config: answer.config };
  const { app, config, saved } = editor.state;
  // The creation page raises the version once for many letters.
  if (isSameTree(newest, saved)) return false;
  const [mine, theirs] = [wordsIn({ app, config }, saved), wordsIn(newest, saved)];
  if (clash(mine.app, theirs.app) || clash(mine.config, theirs.config)) return false;
  change(editor, {
    app: { ...newest.app, ...mine.app },
    config: { ...newest.config, ...mine.config } as StudioConfig,
    saved: newest,
  });
  return true;
}

/** What differs from the state with which somebody began to write. */
const wordsIn = (work: KeptDraft, base: KeptDraft | undefined) => ({
  app: differing(writable(work.app), base && writable(base.app)),
  config: differing<Partial<StudioConfig>>(work.config, base?.config),
});

const writable = ({ name, summary, description, cover, lang, audience, collection, tags, ...app }: StudioApp) => ({
  ...{ name, summary, description, cover, lang, audience, collection, tags },
  ...{ is_anonymous: app.is_anonymous, mod_permission: app.mod_permission, disable_css_mod: app.disable_css_mod },
});

const differing = <Fields extends object>(fields: Fields, base: Fields | undefined): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(fields).filter(([key, value]) => !base || !isSameTree(value, base[key as keyof Fields])),
  ) as Partial<Fields>;

const clash = <Fields extends object>(mine: Fields, theirs: Fields): boolean =>
  Object.entries(mine).some(([key, value]) => key in theirs && !isSameTree(value, theirs[key as keyof Fields]));

// saving and publishing

const versionsOf = ({ status, public_status, draft_version, published_version, pending_version }: StudioApp) => ({
  ...{ status, public_status, draft_version, published_version, pending_version },
});

/** True when nothing is left to save afterwards. */
export async function saveWork(editor: WorkEditor, { isSilent = false } = {}): Promise<boolean> {
  let sent = editor.state;
  if (sent.isSaving) return false;
  change(editor, { isSaving: true, error: "" });
  let isWhole = false;
  try {
    const { app, config } = await sendWork(editor.id, sent).catch(async error => {
      if (!(await meetOthers(editor))) throw error;
      sent = editor.state;
      return sendWork(editor.id, sent);
    });
    isWhole = !isOtherWork(editor.state, sent);
    change(editor, {
      // What was written meanwhile stays, and goes with the next save.
      ...(isWhole
        ? { app, config, saved: { app, config }, offer: null }
        : { app: { ...editor.state.app, ...versionsOf(app) }, saved: { app: sent.app, config: sent.config } }),
      ...(!isSilent && { notice: isWhole ? "已保存 ✓" : "已保存本次版本；保存期间的新修改仍待保存。" }),
    });
  } catch (error) {
    tellFailure(editor, error, "保存失败，请重试；当前修改仍保留在编辑器中。");
  }
  change(editor, { isSaving: false });
  void rememberDraft(editor);
  return isWhole;
}

/** Only what was written here: the creation page may be writing in the rest. */
const sendWork = async (id: string, { app, config, saved }: EditorState) =>
  siteApi.put<DraftView>(`/my/apps/${id}`, {
    ...differing(appSnapshotFields(app), appSnapshotFields(saved.app)),
    config: differing<Partial<StudioConfig>>({ ...config, pre_chat_form: formToSave(config) }, saved.config),
    expected_version: app.draft_version,
  } satisfies Partial<WorkChange>);

function formToSave({ pre_chat_form }: StudioConfig): FormField[] {
  try {
    return parseUiBlocks(JSON.stringify(pre_chat_form ?? []));
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message : "";
    throw new Error(`对话前设置 JSON 无效，请修正后再保存：${reason}`, { cause });
  }
}

/** Saves what is left to save first. True when the work is out, or booked for later. */
export async function publishWork(editor: WorkEditor, at: Date | null): Promise<boolean> {
  if (editor.state.isPublishing) return false;
  change(editor, { isPublishing: true, error: "" });
  let isOut = false;
  try {
    if ((await saveWork(editor, { isSilent: true })) && !hasChanges(editor.state)) {
      const request: PublishRequest = {
        scheduled_at: at ? Math.floor(at.getTime() / 1000) : 0,
        version: editor.state.app.draft_version,
      };
      const { app } = await siteApi.post<PublishAnswer>(`/my/apps/${editor.id}/publish`, request);
      const place = app.char_card ? "vozi ✓" : "汐屿轮回 ✓";
      change(editor, {
        app: { ...editor.state.app, ...versionsOf(app) },
        notice: `${at ? "已安排在指定时间发布至" : "已发布至"}${place}`,
      });
      isOut = true;
    }
  } catch (error) {
    tellFailure(editor, error);
  }
  change(editor, { isPublishing: false });
  return isOut;
}
