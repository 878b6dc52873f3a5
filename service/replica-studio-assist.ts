import type { ModelMessage } from "../contract/bridge";
import { cutText, inAnyRoom, ROOM_FOR_THOUGHTS } from "../contract/chat";
import { idOfRoute } from "../contract/guest";
import type { Book, Settings } from "../contract/library";
import {
  type Fields,
  fieldsOf,
  inLines,
  isFilledText,
  isRecord,
  pick,
  recordsOf,
  textOf,
} from "../contract/loose-values";
import { toldApart } from "../contract/site-config";
import {
  type AssistChatAnswer,
  type AssistField,
  type FillAnswer,
  type FilledFields,
  LONGEST_WISH,
  type SuggestedEntry,
} from "../contract/studio";
import { isCharacterCard } from "../story/book-kind";
import { JSON_START, jsonIn, newest, startOf, withoutFence, withoutMiddle } from "../story/plain-text";
import { whatMatters } from "../story/what-matters";
import { openingOf } from "../story/world-engine";
import { replicaDraft } from "./replica-studio-drafts";
import type { ServiceContext } from "./service-request";

type Context = Pick<ServiceContext, "db" | "api">;

const labels = new Map<AssistField, string>([
  ["name", "作品名称"],
  ["summary", "简介"],
  ["description", "作品介绍"],
  ["pre_prompt", "叙事主提示词"],
  ["opening", "开场白，玩家读到的第一段；新对话有 greetings 时以其中一行代替它"],
  ["suggested", "四条建议提问，玩家点选后当作自己的话说出"],
  ["pre_text", "前置提示，每回合接在玩家输入之前交给叙事模型"],
  ["post_text", "后置提示，每回合接在玩家输入之后交给叙事模型"],
  ["world", "世界书条目，每条包含 name、keywords、content"],
  ["form", "进入故事前的交互表单"],
]);
/** Every field that one answer can fill; a form is a document of its own. */
const textFields = [...labels.keys()].filter(field => field !== "form");

/** The names that a model may use for a member of the work. */
const chatAliases = new Map([
  ["opening", "opening_statement"],
  ["suggested", "suggested_questions"],
  ["title", "name"],
  ["prompt", "pre_prompt"],
  ["intro", "summary"],
  ["form", "form_html"],
  ["html", "form_html"],
]);
const memberNamed = (name: string): string => chatAliases.get(name) ?? name;

const changeable = new Set([
  "name",
  "summary",
  "description",
  "pre_prompt",
  "pre_text",
  "post_text",
  "opening_statement",
  "suggested_questions",
  "world",
  "form_html",
  "pre_chat_form",
]);

/** So much of a work a model is told at most. */
const LONGEST_WORK = 36_000;
const MOST_ASKED = 12;
const MESSAGE_LENGTH = LONGEST_WISH;
/** The page sends a form's whole source along with what is wanted of it, and a model's own proposals as they were. */
const SOURCE_LENGTH = 24_000;

/** The model connection that a request of the studio names; nothing leaves the choice to the settings. */
export function connection({ db }: Pick<Context, "db">, body: Fields): string | undefined {
  const { connections, routes }: Settings = db.settings;
  if (body.byok_id) {
    if (connections.some(one => one.id === body.byok_id)) return textOf(body.byok_id);
    throw new Error("选定的模型连接已移除，请重新选择。");
  }
  const name = body.model_name || body.model;
  const named = name ? connections.find(one => one.id === name || one.model === name) : undefined;
  return named?.id ?? (routes.create || undefined);
}

/** Lets a model talk with the author about one field, and propose it. */
export async function assistInChat(ctx: Context, body: Fields, signal: AbortSignal): Promise<AssistChatAnswer> {
  const field = fieldOf(body);
  const lengthOf = (role: unknown) => (field === "form" || role === "assistant" ? SOURCE_LENGTH : MESSAGE_LENGTH);
  const history = recordsOf(body.history)
    .filter(turn => (turn.role === "user" || turn.role === "assistant") && typeof turn.content === "string")
    .map(({ role, content }) => ({
      role: role as "user" | "assistant",
      content: startOf(textOf(content), lengthOf(role)),
    }));
  if (!history.at(-1)?.content.trim()) throw new Error("请先输入希望修改的内容。");
  const task =
    "返回 JSON 对象，reply 是回复，update 是供创作者选择的具体字段修改。创作者填入以前只看得到 reply，请在里面说清会改成什么。表单使用 form_html 给出完整 HTML，保留输入字段标识。" +
    (field === "form" ? HANDING_IN : FORMS + CHANGES);
  const { text, notice, ...answer } = await ask(ctx, body, signal, task, history);
  const found = (field === "form" && !notice && codeIn(text, answer.found)) || answer.found;

  const update: Fields = {};
  const wanted = memberNamed(field);
  for (const [name, value] of Object.entries(fieldsIn(found, field))) {
    const member = memberNamed(name);
    const isWanted = field === "all" || member === wanted || (field === "form" && member === "pre_chat_form");
    if (isWanted && changeable.has(member) && value) update[member] = inForm(member, value);
  }
  // Where nothing was understood, its author reads all of it.
  const said = Object.keys(update).length > 0 ? wordsIn(text) : text;
  const reply = textOf(fieldsOf(found).reply) || said || READY;
  return { reply: notice ? `${reply}\n\n${notice}` : reply, update };
}

const READY = "方案已生成，可检查后填入。";

const FORMS = "字段使用给定英文键，suggested 是字符串数组，world 是条目数组。";

/**
 * What is written takes the place of what stood there. Whoever writes all entries again changes those too that nobody has asked
 * about, or doesn't come to the end.
 */
export const CHANGES =
  "改动的文字字段写出全文，不省略未改的部分。world 只写新增和改动的条目，其余保持原样；改动时沿用原来的 name。";

/** Asked about code, many answer with code beside a record, or in one that its quotes have broken. */
function codeIn(text: string, found: unknown): Fields | undefined {
  const code = /(?:^|```\w*\s*|"form_html"\s*:\s*")(<(?:(?!```)[\s\S])*>)/i.exec(text);
  const before = text.slice(0, code?.index);
  const isInRecord = JSON_START.test(before) && JSON.stringify(found ?? "").includes("<");
  if (!code || isInRecord) return undefined;
  const [, written = ""] = code;
  // In a record, its lines and some of its signs are told by other ones.
  const form_html = written.includes("\n")
    ? written
    : written.replace(/\\(["/n])/g, (_, sign) => (sign === "n" ? "\n" : sign));
  return { reply: textOf(fieldsOf(found).reply) || wordsIn(before) || READY, form_html };
}

/** What a model says before what it was asked for. */
const wordsIn = (text: string): string => (text.split(JSON_START)[0] ?? "").replace(/```\w*\s*$/, "").trim();

/** Asked to change one entry, a model may give that alone, and questions as lines. */
function inForm(member: string, value: unknown): unknown {
  if (member === "world") return isRecord(value) ? [value] : value;
  if (member === "form_html") return withoutFence(textOf(value));
  return member === "suggested_questions" ? readField("suggested", value) : value;
}

/**
 * Asked in Chinese, many write so too. The blanks are known to models from elsewhere; here players would read them as they
 * stand.
 */
export const WORDING =
  "除非另有要求，用 lang 的语言写；pre_prompt 或 opening 已经是别的语言时沿用。{{user}} 和 {{char}} 不会被替换，请不要使用。";

/** Without it the button of a new form leads nowhere. */
const HANDING_IN =
  '输入项用 data-key 标识，玩家会读到这些标识，请用作品的语言写；玩家名字的标识是「名字」或 name。开始按钮执行 parent.postMessage({type:"lxy-form",data:{标识:值}},"*")。';

/** Lets a model write fields from the author's idea. */
export async function assistFill(ctx: Context, body: Fields, signal: AbortSignal): Promise<FillAnswer> {
  const field = fieldOf(body);
  const info = textOf(body.info).trim();
  if (!info || info.length > 1200) throw new Error("请输入 1 至 1200 字的作品设定。");
  const task =
    `只返回 JSON 对象。${FORMS}` +
    // The page puts what comes in the place of what stood there.
    (field === "all" ? "已有内容无须改动的字段请省略，会保持原样；world 至多 8 条，会替换全部已有条目。" : "");
  const { text, found, notice } = await ask(ctx, body, signal, task, [{ role: "user", content: info }]);
  const given = fieldsIn(found ?? (isInPieces(text) ? undefined : text), field);
  const filled: Fields = {};
  for (const name of field === "all" ? textFields : [field]) {
    const value = name === "form" ? undefined : readField(name, given[name]);
    if (value !== undefined) filled[name] = value;
  }
  if (Object.keys(filled).length === 0) throw new Error("模型返回的创作字段格式有误，请重试。");
  const answer = field === "all" ? { field, payload: filled as FilledFields } : { field, value: filled[field] };
  return notice ? { ...answer, notice } : answer;
}

/** What a model has written of a work, by the names of its fields. Asked for one, many give it alone, or beside their reply. */
export function fieldsIn(answer: unknown, field: string): Fields {
  const { update, payload, value } = fieldsOf(answer);
  const given = update ?? payload ?? value ?? answer;
  const isEntry = field === "world" && fieldsOf(given).content;
  const fields = isRecord(given) && !isEntry ? given : { [field]: given };
  // A title comes in its quotation marks, which pages put around it.
  const [, name = fields.name] = /^《([^《》]+)》$/.exec(textOf(fields.name).trim()) ?? [];
  return { ...fields, name };
}

/** The pieces of a broken record or list are no text. */
const isInPieces = (text: string): boolean => /[[{]\s*"/.test(text);

const fieldOf = ({ field }: Fields): AssistField | "all" =>
  labels.has(field as AssistField) ? (field as AssistField) : "all";

interface Answer {
  text: string;
  /** The record or list in it, if there is one. */
  found: unknown;
  /** Why it ends too early. */
  notice: string;
}

async function ask(
  ctx: Context,
  body: Fields,
  signal: AbortSignal,
  task: string,
  asked: ModelMessage[],
): Promise<Answer> {
  if (signal.aborted) throw new Error("操作已取消。");
  const field = fieldOf(body);
  const scope = (field === "all" ? textFields : [field]).map(name => `${name}（${labels.get(name)}）`).join("、");
  const work = referenceOf(ctx, body);
  const [question] = asked.slice(-1);
  let notice = "";
  const system = `你是澜庭汐屿互动作品的创作编辑。沿用已有世界设定，创作范围为${scope}。${WORDING}${task}`;
  const answer = await ctx.api.chat({
    purpose: "create",
    connectionId: connection(ctx, body),
    signal,
    onCut: cut => (notice = cutText(cut, "模型的回答")),
    maxTokens: (field === "form" ? 12_000 : 4500) + ROOM_FOR_THOUGHTS,
    ...inAnyRoom(room => [
      { role: "system", content: system },
      { role: "user", content: `已有作品设定：\n${tellWork(work, field, question?.content, room)}` },
      ...newest(asked.slice(-MOST_ASKED, -1), room / 2, one => one.content),
      ...asked.slice(-1),
    ]),
  });
  const text = withoutFence(startOf(answer, 100_000));
  if (!text) throw new Error("模型未返回内容。");
  const found = jsonIn(text, !!notice);
  if (notice && !found && isInPieces(text)) throw new Error(notice);
  return { text, found, notice };
}

/**
 * As much of a work as has room, for whoever writes a field of it or all. A rewrite of half a text would lose the other half:
 * what is to be written is told whole, and rows go along whole or not at all. Only a form, which comes last, may break off.
 */
export function tellWork(work: Fields, field: string, asked = "", room = Infinity): string {
  const isWritten = (name: string) => field === name || (field === "all" && name !== "form_html");
  const members = Object.entries(work).map(([name, value]): [string, unknown] => [
    name,
    typeof value === "string" && !isWritten(name) ? withoutMiddle(value, room / 4, room / 8) : value,
  ]);
  const lists = members.filter((member): member is [string, unknown[]] => Array.isArray(member[1]));
  const withRows = (isTold: (row: unknown) => boolean) => ({
    ...Object.fromEntries(members),
    ...Object.fromEntries(lists.map(([name, rows]) => [name, rows.filter(isTold)])),
  });
  const bare = JSON.stringify({ ...withRows(() => false), form_html: "" });
  // People stand before entries, and matter to all of them.
  const rows = lists.flatMap(([, list]) => list).reverse();
  const most = Math.min(room, LONGEST_WORK - bare.length);
  const told = new Set(whatMatters(rows, [asked], most, row => `${JSON.stringify(row)},`));
  return startOf(JSON.stringify(withRows(row => told.has(row))), LONGEST_WORK);
}

/** Only what the model writes about. What can be long comes last, or it would push out the rest. */
function referenceOf({ db }: Context, { current, context, app_id }: Fields): Fields {
  const source = isRecord(current) ? current : fieldsOf(context);
  const { knowledge, world, form_html, ...texts } = pick(source, [
    "lang",
    ...labels.keys(),
    "greetings",
    "knowledge",
    "form_html",
  ]);
  const book = replicaDraft({ db }, idOfRoute(textOf(app_id)))?.book;
  const { people, entries, scenes } = book ? storyOf(book) : {};
  // The page corrects the rows that it has sent, by their names.
  const rows = recordsOf(world);
  const own = entries && toldApart([...rows, ...entries]).slice(rows.length);
  const kind = book && isCharacterCard(book) ? CARD : undefined;
  return { kind, ...texts, people, knowledge, entries: own, world, scenes, form_html };
}

const CARD = "角色卡。name 是角色的名字，pre_prompt 是人设，opening 是角色的第一句问候。";

/** What an author has written where the studio's settings don't say it. */
export const storyOf = (book: Book): Record<"people" | "entries" | "scenes", Fields[]> => ({
  people: book.characters.map(({ name, identity, description, hidden, shared }) => ({
    name,
    identity,
    // That of a card is its prompt.
    description: isCharacterCard(book) ? undefined : description,
    hidden,
    shared,
  })),
  // Those for the author alone are notes, whole old talks, and the settings that an import has brought along.
  entries: (book.worldEntries ?? [])
    .filter(({ visibility }) => visibility !== "private")
    .map(({ name, keywords, text, hidden }) => ({ name, keywords, content: text, hidden })),
  scenes: book.nodes.filter(node => node !== openingOf(book)).map(({ title, text }) => ({ title, text })),
});

function readField(name: AssistField, value: unknown): unknown {
  if (name === "world") {
    const entries = recordsOf([value].flat()).map(readEntry);
    const written = entries.filter(({ name, content }) => name.trim() && content.trim());
    return written.length > 0 ? written.slice(0, 8) : undefined;
  }
  if (name === "suggested") {
    const questions = questionsIn(value);
    return questions.length > 0 ? questions.slice(0, 5) : undefined;
  }
  const text = typeof value === "object" ? inLines(value) : value;
  return isFilled(text) ? text.trim() : undefined;
}

/** A list, or lines, which many models number. */
export const questionsIn = (value: unknown): string[] =>
  (typeof value === "string" ? value.split("\n") : [value].flat())
    .map(line =>
      startOf(textOf(line), 500)
        .replace(/^\s*\d+[.、](?!\d)/, "")
        .trim(),
    )
    .filter(Boolean);

const isFilled = (value: unknown): value is string => isFilledText(value, Number.POSITIVE_INFINITY);

function readEntry({ name, keywords, content }: Fields): SuggestedEntry {
  const words = Array.isArray(keywords) ? keywords.map(textOf).join("，") : textOf(keywords);
  return { name: startOf(textOf(name), 250), keywords: startOf(words, 1000), content: startOf(inLines(content), 8000) };
}
