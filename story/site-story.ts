import type { ModelMessage, ModelParams } from "../contract/bridge";
import { type Chat, type ChatRequest, ONLY_THOUGHTS } from "../contract/chat";
import type { Book, Flags, ModelConnection, Save, SiteConfig, Turn } from "../contract/library";
import { isRecord, numberOf, textOf } from "../contract/loose-values";
import { paramNames, withinRange } from "../contract/model-params";
import { readSiteConfig, type WorkConfig, type WorldBookRow } from "../contract/site-config";
import { matchedEntries } from "./author-rules";
import { isCharacterCard } from "./book-kind";
import { keywordSearch } from "./keyword-search";
import { nameKeys, notesOnPeople } from "./people";
import { templateFiller } from "./placeholders";
import { endOf, startOf } from "./plain-text";
import { memoryPrompt } from "./replica-memory";
import { sendableMessages } from "./sendable-messages";
import { rewriteQuickly, rulesFor } from "./site-regex";
import { type RegexWorker, rewriteSiteText } from "./site-rewrite";
import { latestTurn } from "./world-scene";

/** How a reader wants the story told. The values come from stored settings and may hold anything. */
export interface StoryPreferences {
  /** Turns sent as dialogue. */
  memory?: unknown;
  length?: unknown;
  /** Characters of history. */
  context?: unknown;
  temperature?: unknown;
  top_p?: unknown;
  max_tokens?: unknown;
  frequency_penalty?: unknown;
  presence_penalty?: unknown;
}

/** What a continuation needs of the page that asks for it. */
export interface StoryRequest extends Pick<ChatRequest, "connectionId" | "signal" | "onChunk" | "onCut"> {
  chat: Chat;
  /** Steps and books name connections by id or model. */
  connections?: Pick<ModelConnection, "id" | "model">[];
  /** Receives the lore that the turn called up. */
  onLore?(rows: WorldBookRow[]): void;
  /** Gives a thread for the author's replacement rules. Pages have one by themselves. */
  startRegexWorker?: () => RegexWorker;
}

interface SiteMessageOptions {
  /** The player's text, ready to be sent. */
  query?: string;
  random?: () => number;
  onLore?: StoryRequest["onLore"];
  /** Takes the place of the author's main prompt. */
  override?: string;
  /** Stands after everything else in the player's message. */
  extra?: string;
  /** What happened before the turns that are sent. */
  summary?: string;
}

interface ArchivedConfig {
  entries: Book["worldEntries"];
  style: string | undefined;
  config: WorkConfig | null;
}

/** Configurations read from world entries, for as long as their book lives. */
const archivedConfigs = new WeakMap<Book, ArchivedConfig>();

/** Books' own configurations as they were read. Whoever edits one puts a new record in its place. */
const readConfigs = new WeakMap<SiteConfig, WorkConfig>();

/** The web studio's settings of a book: its own record, or the text that an import keeps in private world entries. */
export function siteConfig(book: Book | null | undefined): WorkConfig | null {
  if (!book) return null;
  const stored = book.siteConfig;
  if (isRecord(stored)) {
    const config = readConfigs.get(stored) ?? readSiteConfig(stored);
    readConfigs.set(stored, config);
    return config;
  }
  if (!isRecord(book.source) || (book.catalogKind !== "world" && book.catalogKind !== "character")) return null;
  const entries = book.worldEntries;
  const style = book.narration?.style;
  const known = archivedConfigs.get(book);
  if (known && known.entries === entries && known.style === style) return known.config;
  const config = readArchivedConfig(book);
  archivedConfigs.set(book, { entries, style, config });
  return config;
}

/** The configuration by which a book is played. Character cards are always continued natively. */
export const playedConfig = (book: Book): WorkConfig | null => (isCharacterCard(book) ? null : siteConfig(book));

function readArchivedConfig(book: Book): WorkConfig | null {
  try {
    const config: unknown = JSON.parse(joinChunks(book, "source-configuration"));
    if (!isRecord(config)) return null;
    const prompt = config.pre_prompt ?? (book.narration?.style || joinChunks(book, "author-prompt"));
    return readSiteConfig({ ...config, pre_prompt: prompt });
  } catch {
    return null;
  }
}

/** Long texts were cut into entries "name", "name-1", "name-2" and so on. */
function joinChunks(book: Book, name: string): string {
  const chunks: { number: number; text: string }[] = [];
  for (const { id, text } of book.worldEntries ?? []) {
    const number = id === name ? "0" : id.startsWith(`${name}-`) ? id.slice(name.length + 1) : "";
    if (/^\d+$/.test(number)) chunks.push({ number: Number(number), text });
  }
  return chunks
    .sort((a, b) => a.number - b.number)
    .map(chunk => chunk.text)
    .join("");
}

/** The action to play: banned words are refused, and a quick command becomes what it stands for. */
export function siteAction(config: WorkConfig, text: string): string {
  const action = text.trim();
  if (config.banned_words?.some(word => word && action.includes(word)))
    throw new Error("该行动包含本作品的屏蔽词，请调整后再试。");
  const called = config.quick_commands?.find(({ command }) => {
    const name = command?.trim();
    return name && (action === name || action === `/${name}`);
  });
  return called?.content?.trim() ? called.content : action;
}

/** What the player said of themselves, under every name by which an author may call it. */
function identityInputs(save: Save): Map<string, string> {
  const inputs = new Map([["identity", textOf(save.identity)]]);
  for (const { id, label, value } of save.identityFields ?? []) {
    const sourceKey = id && save.book.identityFields?.find(field => field.id === id)?.sourceKey;
    for (const key of [id, sourceKey, label]) if (key) inputs.set(key, textOf(value));
  }
  return inputs;
}

/** Who the player is. Whoever has given a name is still what the author made of them. */
export function playerOf(save: Save): string {
  const { identity, book } = save;
  const role = book.playerIdentity;
  const inputs = identityInputs(save);
  const isName = nameKeys.some(key => inputs.get(key) === identity);
  return isName && role && role !== identity ? `${role}，名叫${identity}` : identity;
}

/** Puts what the player said of themselves into an author's texts. */
export const identityFiller = (save: Save): ReturnType<typeof templateFiller> => templateFiller(identityInputs(save));

/** The lore rows that a turn calls up. When rows with a probability are among them, chance picks one and only that. */
export function siteLore(config: WorkConfig, userText: string, turns: Turn[], random = Math.random): WorldBookRow[] {
  const textFor = scannedTexts(userText, turns);
  const occurs = keywordSearch();
  const isTriggered = (row: WorldBookRow) => {
    if (row.always === true || row.always === 1) return true;
    const isFound = (keyword: string) => occurs(textFor(row), keyword);
    const keywords = keywordsOf(row);
    return row.match_mode === "and" ? keywords.length > 0 && keywords.every(isFound) : keywords.some(isFound);
  };
  const triggered = withContent(config.world_book).filter(isTriggered);
  const weightOf = ({ probability = 0 }: WorldBookRow) => probability;
  const weighted = triggered.filter(row => weightOf(row) > 0);
  let ticket = random() * weighted.reduce((sum, row) => sum + weightOf(row), 0);
  for (const row of weighted) if ((ticket -= weightOf(row)) < 0) return [row];
  return weighted.length ? weighted.slice(-1) : triggered;
}

/** The text in which a row looks for its keywords. Many rows look equally far back, so each text is made once. */
function scannedTexts(userText: string, turns: Turn[]): (row: WorldBookRow) => string {
  const texts = new Map<string, string>();
  return ({ scan_depth, trigger_scope: scope }) => {
    const depth = clamp(scan_depth || 1, 1, 100);
    const key = `${depth} ${scope === "ai" || scope === "all" ? scope : "user"}`;
    let text = texts.get(key);
    if (text === undefined) {
      const scanned = turns.slice(-depth);
      const said = [...scanned.slice(1).map(turn => turn.action), userText];
      const told = scanned.map(turn => turn.text);
      texts.set(key, (text = (scope === "ai" ? told : scope === "all" ? [...said, ...told] : said).join("\n")));
    }
    return text;
  };
}

function keywordsOf(row: WorldBookRow): string[] {
  const written = (row.keywords === "" ? undefined : row.keywords) ?? row.keys ?? "";
  const keywords = typeof written === "string" ? written.split(/[,，、|｜\s]+/) : written;
  return keywords.filter(keyword => keyword.trim());
}

const isPlacedAt = ({ impact_scope: places }: WorldBookRow, place: string): boolean =>
  places?.length ? places.includes(place) : place === "prompt";

/** The prompt of a site-configured book, in the order that its authors rely on; null for every other book. */
export function siteMessages(
  save: Save,
  action: string,
  preferences: StoryPreferences = {},
  options: SiteMessageOptions = {},
): ModelMessage[] | null {
  const config = playedConfig(save.book);
  return config && buildMessages(config, save, action, preferences, options);
}

function buildMessages(
  config: WorkConfig,
  save: Save,
  action: string,
  preferences: StoryPreferences,
  options: SiteMessageOptions,
): ModelMessage[] {
  const { book, turns } = save;
  const { narration } = book;
  const turn = latestTurn(save);
  const query = options.query ?? rewriteQuickly(siteAction(config, action), rulesFor(config, "user")).text;
  const lore = siteLore(config, query, turns, options.random);
  const fill = identityFiller(save);
  options.onLore?.(lore.map(row => ({ ...row, content: fill(row.content) })));

  const fillRows = (rows: LoreText[]) => rows.map(row => fill(`${titleOf(row)}${row.content}`)).join("\n");
  const loreAt = (place: string) => fillRows(lore.filter(row => isPlacedAt(row, place)));
  const occurs = keywordSearch();
  const isNamed = ({ name }: LoreText) => !!name && (occurs(query, name) || occurs(turn.text, name));
  const hasOwnConfig = isRecord(book.siteConfig);
  const knowledge = withContent(config.knowledge_base).filter(
    row => !hasOwnConfig || row.always !== false || isNamed(row),
  );
  const recent = turns.slice(-memoryWindow(book, preferences));
  const entries = matchedEntries(book, `${turn.text}\n${query}`, turn.flags, { audience: "model" });
  const notes = [...notesOnPeople(save, recent, query), ...entries.filter(({ id }) => !isArchivedEntry(id))];

  const preText = fill(config.pre_text);
  const postText = fill(config.post_text);
  const mainPrompt =
    options.override ||
    fill(config.pre_prompt || narration?.style) ||
    "作为互动叙事主持人，根据玩家的行动继续当前故事。";
  const authorTexts = [
    { text: preText, place: config.pre_text_sort ?? 0 },
    { text: mainPrompt, place: config.pre_prompt_sort ?? 0 },
    { text: postText, place: config.post_text_sort ?? 0 },
  ];
  const isOrdered = authorTexts.some(({ place }) => place !== 0);
  const authorBlock = isOrdered
    ? paragraphs(authorTexts.sort((a, b) => a.place - b.place).map(({ text }) => text))
    : mainPrompt;

  const system = paragraphs([
    authorBlock,
    memoryPrompt(save),
    `作品：${book.title}。玩家身份：${playerOf(save)}。当前章节：${turn.title}。`,
    describeFlags(book, turn.flags),
    (save.identityFields ?? [])
      .filter(field => field.value)
      .map(field => `${field.label}：${field.value}`)
      .join("；"),
    [narration?.perspective, narration?.structure, under("篇幅：", textOf(preferences.length))]
      .filter(Boolean)
      .join("。"),
    under("【世界书】\n", fillRows(withContent(config.world_book))),
    under("【知识库】\n", fillRows(knowledge)),
    under("【本次已触发世界书条目】\n", loreAt("prompt")),
    notes
      .map(({ name, text, hidden }) => `${name}：${text}${under("\n叙事参考（避免提前揭示）：", hidden)}`)
      .join("\n"),
    under("较早的经历：", options.summary),
  ]);
  const user = paragraphs([
    isOrdered ? "" : preText,
    loreAt("pre"),
    query,
    isOrdered ? "" : postText,
    loreAt("post"),
    options.extra,
  ]);
  const history = dialogueFor(config, recent, preferences);
  return sendableMessages([{ role: "system", content: system }, ...history, { role: "user", content: user }]);
}

/** What the author wrote down of the world, under a name or without one. */
type LoreText = Pick<WorldBookRow, "name" | "content">;

const titleOf = ({ name }: LoreText): string => (name ? `「${name}」：` : "");

/** Everything of that, a text for each. */
export const loreOf = ({ world_book = [], knowledge_base = [] }: WorkConfig): string[] =>
  withContent<LoreText>([...world_book, ...knowledge_base]).map(row => `${titleOf(row)}${row.content}`);

const under = (heading: string, text: string | undefined): string => (text ? heading + text : "");
export const paragraphs = (parts: (string | undefined)[]): string => parts.filter(Boolean).join("\n\n");

/** What the choices of a story have come to, as its players see it. */
export function describeFlags({ flagLabels = {} }: Book, flags: Flags): string {
  const labels = new Map(Object.entries(flagLabels));
  const described = Object.entries(flags).map(([key, value]) => `${labels.get(key) || key}：${value}`);
  return under("当前已记录状态：", described.join("；"));
}

/** Entries in which an import keeps the configuration itself; what they say is already in the prompt. */
const isArchivedEntry = (id: string): boolean =>
  /^(?:world_book-|knowledge_base-|workflow-|author-prompt(?:-|$)|pre_text$|post_text$)/.test(id);

/** How many turns a model is sent where the reader sets nothing else. */
export const memoryRounds = (book: Book): number =>
  siteConfig(book)?.memory_limit || numberOf(book.narration?.memoryBudget) || 6;

const memoryWindow = (book: Book, preferences: StoryPreferences): number =>
  clamp(numberOf(preferences.memory) || memoryRounds(book), 1, 100);

/** What the player did and what came of it, as far as there is either: services refuse an empty message. */
const dialogueOf = ({ action, text }: Pick<Turn, "action" | "text">): ModelMessage[] => [
  ...(action ? [{ role: "user" as const, content: action }] : []),
  ...(text ? [{ role: "assistant" as const, content: text }] : []),
];

/** The latest turns as a dialogue, as much of it as the reader wants to be sent, else the author. */
export function dialogueFor(config: WorkConfig, turns: Turn[], preferences: StoryPreferences): ModelMessage[] {
  const context = numberOf(preferences.context ?? config.completion_params?.context);
  return contextMessages(turns, context > 0 ? Math.floor(context * 1.2) : 0, config.memory_type === 2);
}

/** The latest turns as a dialogue that fits into a number of characters; 0 sets no limit. */
function contextMessages(turns: Turn[], budget: number, isCompact: boolean): ModelMessage[] {
  const shortened = ({ action, text }: Turn, index: number) =>
    isCompact && index < turns.length - 1 && text.length > 600
      ? { action, text: `${startOf(text, 280)}…${endOf(text, 280)}` }
      : { action, text };
  const messages = turns.map(shortened).flatMap(dialogueOf);
  if (!budget) return messages;
  let start = messages.length;
  let length = 0;
  while (start > 0) {
    length += messages[start - 1]?.content.length ?? 0;
    if (length > budget && start < messages.length) break;
    start--;
  }
  return messages.slice(start);
}

/** The sampling parameters to send: the reader's, else the author's. */
export function siteParams(config: WorkConfig, preferences: StoryPreferences = {}): ModelParams {
  const params: ModelParams = {};
  for (const name of paramNames) {
    const value = preferences[name] ?? config.completion_params?.[name];
    if (typeof value !== "number" || !Number.isFinite(value)) continue;
    params[name] = withinRange(name, name === "max_tokens" ? Math.round(value) : value);
  }
  return params;
}

/** A turn's text as it can be shown at once; `siteDisplayAsync` applies the slow rules too. */
export const siteDisplay = (book: Book, text: string): string =>
  rewriteQuickly(text, rulesFor(siteConfig(book), "display")).text;

export const siteDisplayAsync = (book: Book, text: string): Promise<string> =>
  rewriteSiteText(siteConfig(book), text, "display");

/** Lets the model write the next turn of a site-configured book. The save stays as it is. */
export async function generateSiteStory(
  save: Save,
  action: string,
  preferences: StoryPreferences,
  request: StoryRequest,
): Promise<string> {
  const { signal, startRegexWorker } = request;
  const config = siteConfig(save.book) ?? {};
  const rawAction = siteAction(config, action);
  const connectionNamed = (name?: string) =>
    name ? request.connections?.find(one => one.id === name || one.model === name)?.id : undefined;
  const mainConnection = request.connectionId || connectionNamed(config.model_name);
  const ask: Chat = async call => {
    signal?.throwIfAborted();
    const answer = await request.chat({ connectionId: mainConnection, ...call, purpose: "worlds", signal });
    signal?.throwIfAborted();
    return answer;
  };

  const query = await rewriteSiteText(config, rawAction, "user", signal, startRegexWorker);
  const workflow = await runWorkflow(config, rawAction, ask, connectionNamed);
  const earlier = save.turns.slice(0, -memoryWindow(save.book, preferences));
  const summary = config.ai_summary_enabled && earlier.length ? await summarise(earlier, ask, signal) : "";
  const params = siteParams(config, preferences);
  const messages = buildMessages(config, save, action, preferences, {
    ...workflow,
    query,
    summary,
    onLore: request.onLore,
  });

  const { onChunk, onCut } = request;
  const answer = await ask({ messages, isDialogue: true, params, maxTokens: params.max_tokens, onChunk, onCut });
  return rewriteSiteText(config, answer.trim(), "ai", signal, startRegexWorker);
}

/** As many calls as a task of the office may make. */
const MOST_STEPS = 40;

/** Runs the author's steps one after another. The last one isn't run: it becomes the prompt of the story itself. */
async function runWorkflow(
  config: WorkConfig,
  action: string,
  ask: Chat,
  connectionNamed: (name?: string) => string | undefined,
): Promise<Pick<SiteMessageOptions, "override" | "extra">> {
  const steps = config.workflow?.filter(step => step.enabled !== false) ?? [];
  const lastStep = steps.at(-1);
  if (config.source_mode !== "advanced" || !lastStep || steps.length < 2) return {};
  const inputs = new Map([
    ["input", action],
    ["prev", action],
  ]);
  if (steps.length > MOST_STEPS) throw new Error(`本作品的工作流超过 ${MOST_STEPS} 步，没有运行。`);
  // One template filler for all steps: each may name the long answer of the one before a thousand times.
  const fill = templateFiller(inputs);
  let extra = "";
  for (const [index, step] of steps.slice(0, -1).entries()) {
    const prompt = fill(step.prompt);
    if (!prompt.trim()) continue;
    const connectionId = connectionNamed(step.model);
    const output = await ask({
      ...(connectionId && { connectionId }),
      messages: [
        { role: "system", content: prompt },
        { role: "user", content: action },
      ],
    }).catch(nothingToAdd);
    if (output) inputs.set("prev", output);
    extra += `\n【步骤「${step.name || `步骤${index + 1}`}」输出】\n${inputs.get("prev")}`;
  }
  return { override: fill(lastStep.prompt), extra };
}

/** A step may find nothing to say. The story goes on with what the one before it has written. */
function nothingToAdd(error: unknown): string {
  if (error instanceof Error && error.message.endsWith(ONLY_THOUGHTS)) return "";
  throw error;
}

/** A summary is a help, not a condition: without one the story goes on. */
async function summarise(turns: Turn[], ask: Chat, signal: AbortSignal | undefined): Promise<string> {
  const record = turns
    .slice(-50)
    .map(turn => [turn.action, turn.text].filter(Boolean).join("\n"))
    .join("\n");
  try {
    const summary = await ask({
      messages: [
        { role: "system", content: "只根据记录概括较早的故事，保留身份、人物状态和未完成的目标，限 500 字。" },
        { role: "user", content: endOf(record, 12_000) },
      ],
    });
    return startOf(summary, 600);
  } catch {
    signal?.throwIfAborted();
    return "";
  }
}

/** Rows without a text say nothing. */
const withContent = <Row extends LoreText>(rows: Row[] = []): Row[] => rows.filter(row => row.content);

export const clamp = (value: number, least: number, most: number): number => Math.min(most, Math.max(least, value));
