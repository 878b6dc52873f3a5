import { isSameTree } from "../../contract/clone-tree";
import { inLines, isRecord, textOf } from "../../contract/loose-values";
import { toldApart, type WorldBookRow, withEntries } from "../../contract/site-config";
import type {
  AssistChatAnswer,
  AssistChatRequest,
  AssistField,
  FillAnswer,
  FilledFields,
  FillRequest,
} from "../../contract/studio";
import { ask } from "../controls/ask";
import { describeRequestError, siteApi } from "../requests/site-api";
import type { Words } from "./kept-drafts";
import { UNSORTED, usualLoreStyle } from "./lore";
import { appFieldLabels, GIVEN_NAME } from "./studio-choices";
import { changeAssist, type EditorState, ifOffered, mergeRows, replaceWords, type WorkEditor } from "./work-editor";

/** A field that a model can talk about by itself; the form has a conversation of its own. */
export type TalkField = keyof typeof appFieldLabels;

const MOST_ENTRIES = 60;

/** Runs one request of the assistant. It never fails: why it did stands beside the assistant. Given up, it says nothing. */
async function askAssist<Answer>(
  editor: WorkEditor,
  request: () => Promise<Answer>,
  signal?: AbortSignal,
): Promise<Answer | undefined> {
  changeAssist(editor, { isBusy: true, notice: "", error: "" });
  let answer: Answer | undefined;
  let error = "";
  try {
    answer = await request();
  } catch (failure) {
    if (!signal?.aborted) error = describeRequestError(failure);
  }
  changeAssist(editor, { isBusy: false, error });
  return answer;
}

/** Which work it is about, and who is asked. Only a named model is sent; otherwise the settings decide. */
function askedFields({
  id,
  ownModel,
  state,
}: WorkEditor): Pick<FillRequest, "app_id" | "model" | "provider" | "byok_id"> {
  if (ownModel) return { app_id: id, provider: "byok", byok_id: ownModel.id };
  const model = ifOffered(state, state.assist.model);
  return { app_id: id, ...(model && { model }) };
}

/** Writes the whole work from the author's brief. What the model leaves out stays as it is. */
export async function aiFillAll(editor: WorkEditor, brief: string): Promise<void> {
  const written = labelsOf(editor);
  if (written && !(await ask(`AI 会改写已有的${written}。`, "改写"))) return;
  const told = editor.state;
  const current: Record<string, unknown> = storyContext(told);
  const request: FillRequest = {
    field: "all",
    info: brief.trim(),
    current,
    ...askedFields(editor),
  };
  const answer = await askAssist(editor, () => siteApi.post<FillAnswer>("/studio/ai-fill", request));
  if (answer?.field !== "all") return;
  const now: Record<string, unknown> = storyContext(editor.state);
  // Its author goes on in the text that they have begun meanwhile. Entries are told apart below.
  const isBegun = ([field]: [string, unknown]) => field !== "world" && !isSameTree(now[field], current[field]);
  const all = Object.entries(answer.payload);
  const kept = labelsOf(editor, Object.fromEntries(all.filter(isBegun)));
  const payload: FilledFields = Object.fromEntries(all.filter(one => !isBegun(one)));
  const { name, summary, description, pre_prompt, pre_text, post_text, opening, suggested, world } = payload;
  const config = {
    ...filled({ pre_prompt, pre_text, post_text, opening_statement: opening }),
    ...(suggested?.length && { suggested_questions: suggested }),
    ...(Array.isArray(world) &&
      world.length > 0 && { world_book: bookAnew(editor, told.config.world_book, world.map(entryOf)) }),
  };
  const given: Record<string, unknown> = { ...payload, world: Array.isArray(world) && world };
  const names = labelsOf(editor, given);
  replaceWords(editor, { app: filled({ name, summary, description }), config }, "已自动填充。");
  const notice = answer.notice ?? "✓ 已自动填充（可继续微调）";
  const replaced = names && ` 原有的${names}已被替换，可在页面上方撤销。`;
  changeAssist(editor, { notice: notice + replaced + (kept && ` 后来写的${kept}没有改动。`) });
}

/** What a model has written in place of the entries that it was told of. What has been written there since stays. */
const bookAnew = ({ state }: WorkEditor, told: WorldBookRow[], written: WorldBookRow[]): WorldBookRow[] => {
  const anew = withEntries(told, written).filter(row => !told.includes(row));
  return mergeRows(told, anew, state.config.world_book);
};

/** Names the fields in which the author has written, of all or of those that a model has written, too. */
function labelsOf({ state }: WorkEditor, given: Record<string, unknown> = appFieldLabels): string {
  const story: Record<string, unknown> = storyContext(state);
  if (GIVEN_NAME.test(state.app.name)) story.name = "";
  const written = Object.entries(appFieldLabels).filter(([field]) => hasWords(story[field]) && hasWords(given[field]));
  return written.map(([, label]) => label).join("、");
}

const hasWords = (field: unknown): boolean => (Array.isArray(field) ? field.length > 0 : !!field);

export const filled = <Fields extends Record<string, unknown>>(fields: Fields): Partial<Fields> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value)) as Partial<Fields>;

/** What the model is told of the work. Whoever is shown half an entry makes up the rest. */
export const storyContext = ({ app, config }: EditorState) => ({
  lang: app.lang,
  name: app.name,
  summary: app.summary,
  description: app.description,
  pre_prompt: config.pre_prompt,
  opening: config.opening_statement,
  // Where there are any, a conversation begins with one of them.
  greetings: config.ai_opening_statements,
  suggested: config.suggested_questions,
  pre_text: config.pre_text,
  post_text: config.post_text,
  knowledge: config.knowledge_base,
  world: toldApart(config.world_book).map(({ name, keywords, content }) => ({ name, keywords, content })),
});

/** Something that was said about a field. */
export interface TalkTurn {
  role: "user" | "assistant";
  content: string;
  /** What stood in the field when its author said this, or what was answered. */
  stood?: unknown;
  /** What the model has proposed along with its answer. */
  update?: AssistChatAnswer["update"];
}

const REWRITTEN = "（此栏已有改动，请以「已有作品设定」中的现稿为准。）\n";

/** Whoever is asked to shorten a proposal must see it, and know when its author has gone on from another text. */
function asSaid(history: TalkTurn[]): AssistChatRequest["history"] {
  return history.map(({ role, content, stood, update }, at) => {
    if (role === "assistant") return { role, content: update ? JSON.stringify({ reply: content, update }) : content };
    const before = history.slice(0, at).findLast(turn => turn.role === "user");
    return { role, content: before && !isSameTree(before.stood, stood) ? REWRITTEN + content : content };
  });
}

export const talk = (
  editor: WorkEditor,
  field: AssistField,
  history: TalkTurn[],
  signal?: AbortSignal,
): Promise<AssistChatAnswer | undefined> => {
  const request: AssistChatRequest = {
    field,
    history: asSaid(history),
    context: storyContext(editor.state),
    ...askedFields(editor),
  };
  return askAssist(editor, () => siteApi.post<AssistChatAnswer>("/studio/ai-chat", request, signal), signal);
};

/** Asks before a proposal takes the place of a text that its model hasn't read. */
export const mayReplace = async (label: string, text: unknown, read: unknown[]): Promise<boolean> =>
  read.some(one => isSameTree(one, text)) || ask(`「${label}」后来有了改动，AI 还没有读到。仍用这份方案填入？`, "填入");

/** Writes what the model has proposed for a field. The sentence says why there was nothing to write. */
export function applyFieldSuggestion(editor: WorkEditor, field: TalkField, update: Record<string, unknown>): string {
  const label = appFieldLabels[field];
  const missing = `本次建议未包含「${label}」内容，可换种说法再沟通`;
  const { config } = editor.state;
  const put = (words: Partial<Words>) => {
    replaceWords(editor, { app: {}, config: {}, ...words }, `「${label}」已填入。`);
    return "";
  };
  switch (field) {
    case "suggested": {
      if (!Array.isArray(update.suggested_questions)) return missing;
      return put({ config: { suggested_questions: update.suggested_questions.slice(0, 5).map(textOf) } });
    }
    case "world": {
      if (!Array.isArray(update.world)) return missing;
      const entries = update.world.filter(isRecord).map(entryOf);
      if (entries.length === 0) return missing;
      const { length } = config.world_book;
      const world_book = withEntries(config.world_book, entries).slice(0, Math.max(MOST_ENTRIES, length));
      if (length >= MOST_ENTRIES && isSameTree(world_book, config.world_book))
        return `世界书已有 ${length} 条，请先整理，再用建议添加。`;
      return put({ config: { world_book } });
    }
    case "name":
    case "summary":
    case "description": {
      const text = inLines(update[field]);
      return text ? put({ app: { [field]: text } }) : missing;
    }
    default: {
      const key = field === "opening" ? "opening_statement" : field;
      const text = inLines(update[key]);
      return text ? put({ config: { [key]: text } }) : missing;
    }
  }
}

function entryOf({ name, keywords, content }: { name?: unknown; keywords?: unknown; content?: unknown }): WorldBookRow {
  return {
    name: textOf(name) || "新条目",
    keywords: Array.isArray(keywords) ? keywords.map(textOf).join(",") : textOf(keywords),
    ...usualLoreStyle,
    probability: 100,
    category: UNSORTED,
    content: inLines(content),
  };
}
