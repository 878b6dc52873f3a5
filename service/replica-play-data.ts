import type { Book, ReplyMedia, Save, Turn } from "../contract/library";
import { textOf } from "../contract/loose-values";
import type { Conversation, MessageRow, PlayConfig, WorldApp } from "../contract/play";
import type { FormField, WorkConfig } from "../contract/site-config";
import { unixSeconds } from "../contract/unix-time";
import { jacketStyle } from "../kit/world-atmosphere";
import { memoryRounds } from "../story/narrator";
import { readableOpening } from "../story/placeholders";
import { siteConfig } from "../story/site-story";
import { availableChoices, choicesAt, nodeAt, openingOf } from "../story/world-engine";
import { choiceList, hasFreeAction, isGenerated, sceneEnded, tellingOf } from "../story/world-scene";

/** What the play page reads, made from the library's books and saves with each request. Nothing here changes them. */

export function appView(book: Book, draftVersion?: number): WorldApp {
  const config = siteConfig(book);
  const author = book.author || "本地创作者";
  return {
    id: webId(book),
    name: book.title,
    summary: book.summary || "",
    description: config?.source_description || book.instructions || book.summary || "",
    cover: localMedia(book.cover),
    jacket: jacketStyle(book),
    creator_name: author,
    author_name: author,
    creator: { id: "local", name: author },
    status: draftVersion === undefined ? "published" : "draft",
    draft_version: draftVersion ?? 0,
    char_card: 0,
    mode: modeOf(config),
    audience: config?.source_audience || "通用",
    tags: (book.tags ?? []).map(name => ({ id: `tag-${name}`, name })),
    is_deleted: 0,
  };
}

export const modeOf = (config: WorkConfig | null): WorldApp["mode"] =>
  config?.source_mode === "advanced" ? "advanced" : "chat";

/** The id under which a work from elsewhere was known there, else its own. */
export const webId = (book: Book): string => book.source?.id || book.id;

export const validBookId = (book: Book, id: string): boolean => id === book.id || id === webId(book);

/** The settings of a book. With a save of it, the suggestions are those of the turn on which the save stands. */
export function configView(book: Book, save?: Save): PlayConfig {
  const config = siteConfig(book);
  const own = config ?? {};
  const assetNamed = (id: string | undefined) => localMedia(book.assets?.find(asset => asset.id === id)?.data);
  const background = assetNamed(book.sceneArt) || localMedia(own.bg_image) || (config ? "" : localMedia(book.cover));
  const extraSteps = countExtraSteps(own);
  return {
    ...own,
    memory_limit: memoryRounds(book),
    opening_statement: openingStatement(book, save),
    suggested_questions: own.suggested_questions ?? book.suggestedActions ?? [],
    ...(isScripted(book) && { suggested_questions: openLabels(book, save), suggest_after_answer: true }),
    pre_chat_form: formOf(book, own),
    preset_chats: own.preset_chats ?? [],
    quick_commands: own.quick_commands ?? [],
    regex_replaces: own.regex_replaces ?? [],
    bg_image: background,
    bg_mobile: assetNamed(book.sceneArtMobile) || localMedia(own.bg_mobile) || background,
    bgm_url: localMedia(own.bgm_url) || assetNamed(book.bgm),
    char_avatar: localMedia(own.char_avatar) || localMedia(book.characters[0]?.avatar),
    cg_images: (own.cg_images ?? []).flatMap(row => {
      const image = localMedia(row.image);
      return image ? [{ ...row, image }] : [];
    }),
    workflow_billing: { enabled: extraSteps > 0, extra_steps: extraSteps, covered_by_free_reply: false },
  };
}

/** How the story begins. A save can have begun with another opening than its book does. */
function openingStatement(book: Book, save?: Save): string {
  const opening = openingOf(book);
  const begun = save?.turns[0];
  const isOther = begun && begun.nodeId !== opening?.id;
  const text = (!isOther && siteConfig(book)?.opening_statement) || begun?.text || opening?.text;
  return readableOpening(text || book.summary || book.title, book, save?.identityFields);
}

/** The opening of a save that has no greeting, unless a transcript brought a beginning of its own. */
export function statementOf(save: Save): string {
  const { replicaOpening, turns, book } = save;
  const isMessage = replicaOpening !== "" || turns[0]?.replicaHideAnswer || turns[1]?.kind === "import";
  return isMessage ? "" : openingStatement(book, save);
}

const isScripted = (book: Book): boolean => book.nodes.some(node => node.choices?.length);

function openLabels(book: Book, save?: Save): string[] {
  const opening = openingOf(book);
  const choices = save ? availableChoices(save) : opening ? choicesAt(book, opening, {}) : [];
  return choices.map(choice => choice.label);
}

/** What a story asks of its player: the rows of the author's form, and whatever the book asks beside them. */
export function formOf(book: Book, { pre_chat_form: form = [] }: WorkConfig): FormField[] {
  const asked = new Set(form.map(({ key }) => key));
  return [...form, ...identityForm(book).filter(({ key }) => !asked.has(key))];
}

/** What a native story asks of its player, as the form of a configured work. */
const identityForm = (book: Book): FormField[] =>
  (book.identityFields ?? []).map(({ id, sourceKey, label, required, defaultValue, options }) => ({
    key: sourceKey || id,
    label,
    type: options?.length ? "select" : "input",
    required: !!required,
    default: defaultValue ?? "",
    ...(options?.length && { options: [...options] }),
  }));

/** The author's steps that a model runs before the reply itself. */
function countExtraSteps({ source_mode, workflow = [] }: WorkConfig): number {
  if (source_mode !== "advanced") return 0;
  const enabled = workflow.filter(step => step.enabled !== false);
  return enabled.slice(0, -1).filter(step => step.prompt?.trim()).length;
}

/** The suggestions at the end of a turn; books without choices of their own have none. */
export const turnSuggestions = (save: Save): { suggested_questions?: string[] } =>
  isScripted(save.book) ? { suggested_questions: openLabels(save.book, save) } : {};

/** The address under which a guest page may load a medium: one that is shipped, or one that a text carries with it. */
export function localMedia(url: unknown): string {
  if (typeof url !== "string") return "";
  const [, path] = /^(?:\.?\/)?(assets\/[\w./-]+)$/.exec(url) ?? [];
  if (path) return path.includes("..") ? "" : `/${path}`;
  return /^data:(?:image|audio|video)\/[\w.+-]+;base64,/.test(url) ? url : "";
}

/** Whether the story knows who its player is: from the first turn, or from how it was begun elsewhere. */
export const knowsPlayer = ({ replicaIntro, turns, identityFields = [] }: Save): boolean =>
  replicaIntro ?? (turns.length > 1 || identityFields.some(field => field.value));

export function conversationView(save: Save, previewVersion?: number): Conversation {
  return {
    id: save.id,
    name: save.name,
    created_at: unixSeconds(save.createdAt),
    updated_at: unixSeconds(save.updatedAt),
    model: save.replicaModel || "",
    branch_root: save.parent?.saveId ?? null,
    intro_done: save.replicaIntroPassed || knowsPlayer(save),
    ...(previewVersion !== undefined && { preview: "draft", preview_version: previewVersion }),
  };
}

type MessageKind = "query" | "answer";

export const messageId = (save: Pick<Save, "id">, turn: Pick<Turn, "id">, kind: MessageKind): string =>
  [save.id, turn.id, kind].map(encodeURIComponent).join("|");

export interface FoundMessage {
  save: Save;
  /** Place of the turn in the save. */
  index: number;
  turn: Turn;
  kind: MessageKind;
}

export function findMessage(saves: Save[], id: unknown): FoundMessage | undefined {
  const [saveId, turnId, kind, ...more] = decodeParts(textOf(id));
  if (more.length > 0 || (kind !== "query" && kind !== "answer")) return undefined;
  const save = saves.find(one => one.id === saveId);
  const index = save?.turns.findIndex(one => one.id === turnId) ?? -1;
  const turn = save?.turns[index];
  return save && turn && { save, index, turn, kind };
}

function decodeParts(id: string): string[] {
  try {
    return id.split("|").map(decodeURIComponent);
  } catch {
    return [];
  }
}

/** What the player reads: the reply, and under the latest one the choices that are open. */
export function replyText(save: Save, index: number): string {
  const turn = save.turns[index];
  if (!turn) return "";
  const text = tellingOf(save, index);
  const isPlain = turn.replicaEditedAnswer || turn.replicaExactTranscript;
  if (!text || isPlain || index < save.turns.length - 1 || sceneEnded(nodeAt(save))) return text;
  return text + choiceList(availableChoices(save).map(({ label }) => label));
}

export const canRefreshReply = (turn: Turn, index: number): boolean =>
  index > 0 && turn.action !== "" && turn.text !== "" && !turn.replicaHideQuery && !turn.replicaHideAnswer;

/**
 * Whether a person has corrected the reply. It also counts as edited when a model wrote it for a reworded action, but only a
 * correction says that it isn't hidden.
 */
const isCorrected = ({ replicaEditedAnswer, replicaHideAnswer }: Turn): boolean =>
  !!replicaEditedAnswer && replicaHideAnswer === false;

const isByHand = (turn: Turn): boolean =>
  isCorrected(turn) || !!turn.replicaExactTranscript || (turn.kind !== "story" && !isGenerated(turn));

/** Whoever has corrected a reply has seen to its end. */
export const truncationOf = (turn: Turn): 0 | 1 => (turn.truncated && !isCorrected(turn) ? 1 : 0);

/** The messages of the turns from one place up to another. */
export function messageRows(save: Save, from = 0, to = save.turns.length): MessageRow[] {
  return save.turns.slice(from, to).flatMap((turn, offset) => rowsOf(save, turn, from + offset));
}

/** Of the latest message that isn't hidden; an empty text when there is none. */
export function lastMessageId(save: Save): string {
  for (let at = save.turns.length; at > 0; at--) {
    const last = messageRows(save, at - 1, at).at(-1);
    if (last) return last.id;
  }
  return "";
}

function rowsOf(save: Save, turn: Turn, index: number): MessageRow[] {
  const common: Omit<MessageRow, "id"> = {
    conversation_id: save.id,
    parent_id: null,
    created_at: unixSeconds(turn.createdAt),
    query: "",
    answer: "",
    inputs: turn.replicaInputs ?? {},
    images: [],
    world_hits: turn.replicaHits ?? [],
    plain_text: Boolean(turn.replicaExactTranscript),
    model: turn.replicaModel || "",
    points_cost: 0,
    input_cost: 0,
    output_cost: 0,
    truncated: 0,
    refunded: 0,
  };
  const rows: MessageRow[] = [];
  if (turn.action && !turn.replicaHideQuery)
    rows.push({
      ...common,
      id: messageId(save, turn, "query"),
      request_id: turn.replicaRequest || "",
      query: sentText(turn),
      images: turn.replicaImages ?? [],
      ...(turn.replicaEditedQuery && { edited: true }),
    });
  const answer = turn.replicaHideAnswer ? "" : replyText(save, index);
  if (answer)
    rows.push({
      ...common,
      id: messageId(save, turn, "answer"),
      parent_id: rows[0]?.id ?? null,
      answer,
      ...(turn.replicaEditedAnswer && { edited: true }),
      ...(isByHand(turn) && { by_hand: true }),
      refreshable: canRefreshReply(turn, index),
      generated: isGenerated(turn),
      ...(index === save.turns.length - 1 && hasEnded(save) && { is_end: true }),
      truncated: truncationOf(turn),
      ...picturePlacement(turn),
    });
  return rows;
}

/** Nothing can be played from where the save stands. */
const hasEnded = (save: Save): boolean =>
  availableChoices(save).length === 0 && !hasFreeAction(save.book, nodeAt(save));

/** What the player wrote, where the action holds what it stands for. */
export const sentText = (turn: Turn): string => turn.replicaQuery ?? turn.action;

/** Which pictures of a reply stand in it, and which lies behind the story. */
export function picturePlacement({ replyMedia = [] }: Turn): { illustrations: PlacedPicture[]; backdrop: string } {
  const pictures = replyMedia.filter(item => item.kind === "image");
  return {
    illustrations: pictures.filter(item => item.illustration).map(({ id, name }) => ({ id, name })),
    backdrop: pictures.find(item => item.backdrop)?.id ?? "",
  };
}

type PlacedPicture = Pick<ReplyMedia, "id" | "name">;
