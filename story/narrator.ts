import type { ModelMessage } from "../contract/bridge";
import type { Book, Flags, Save, Turn } from "../contract/library";
import { isRecord, numberOf, textOf } from "../contract/loose-values";
import type { WorkConfig, WorldBookRow } from "../contract/site-config";
import { matchedEntries } from "./author-rules";
import { keywordSearch } from "./keyword-search";
import { identityFiller, notesOnPeople, playerOf } from "./people";
import { endOf, startOf } from "./plain-text";
import { memoryPrompt } from "./replica-memory";
import { sendableMessages } from "./sendable-messages";
import { siteConfig } from "./site-settings";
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

export interface TellingOptions {
  random?: () => number;
  /** Receives the lore that the turn called up. */
  onLore?(rows: WorldBookRow[]): void;
  /** Takes the place of the author's main prompt. */
  override?: string;
  /** Stands after everything else in the player's message. */
  extra?: string;
  /** What happened before the turns that are sent. */
  summary?: string;
}

/** The prompt of a site-configured book, in the order that its authors rely on. The query is ready to be sent. */
export function configuredMessages(
  config: WorkConfig,
  save: Save,
  query: string,
  preferences: StoryPreferences,
  options: TellingOptions,
): ModelMessage[] {
  const { book, turns } = save;
  const { narration } = book;
  const turn = latestTurn(save);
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

export const memoryWindow = (book: Book, preferences: StoryPreferences): number =>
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

/** Rows without a text say nothing. */
const withContent = <Row extends LoreText>(rows: Row[] = []): Row[] => rows.filter(row => row.content);

export const clamp = (value: number, least: number, most: number): number => Math.min(most, Math.max(least, value));
