import type { ModelMessage } from "../contract/bridge";
import type { Book, Flags, Narration, Save, Turn, WorldEntry } from "../contract/library";
import { isRecord, numberOf, textOf } from "../contract/loose-values";
import { keywordsOf, type WorkConfig, type WorldBookRow } from "../contract/site-config";
import { matchedEntries } from "./author-rules";
import { keywordSearch } from "./keyword-search";
import { identityFiller, notesOnPeople, playerOf } from "./people";
import { inShort, latestOf, piecesOf, startOf, withoutMiddle } from "./plain-text";
import { memoryPrompt } from "./replica-memory";
import { eventsIn } from "./reply-parts";
import { sendableMessages } from "./sendable-messages";
import { siteConfig } from "./site-settings";
import { rareTerms, TERMS_OF_A_WORD, weightOf, whatMatters, whoKnowsAWord } from "./what-matters";
import { availableChoices, latestTurn, nodeAt } from "./world-scene";

/** How a reader wants the story told. The values come from stored settings and may hold anything. */
export interface StoryPreferences {
  /** Turns sent as dialogue. */
  memory?: unknown;
  length?: unknown;
  /** Characters of history. */
  context?: unknown;
  temperature?: unknown;
  top_p?: unknown;
  top_k?: unknown;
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
  /** What else stands at the end of the directions. */
  directive?: string;
  /** Characters for the dialogue. Each other thing that can be told in less has half or a quarter as many. Absent: all is told. */
  room?: number;
}

/**
 * The prompt that goes on with a story. All narrators are told the same in the same order, so what is added here reaches
 * each. `played` holds the settings by which an author wants the story played; without them, as with character cards, the
 * application says itself what its narrator does. The query is ready to be sent.
 */
export function narratorMessages(
  played: WorkConfig | null,
  save: Save,
  query: string,
  preferences: StoryPreferences = {},
  options: TellingOptions = {},
): ModelMessage[] {
  const { book, turns } = save;
  const settings = played ?? siteConfig(book);
  const config = settings ?? {};
  const turn = latestTurn(save);
  const recent = recentTurns(played, save, preferences);
  const context = numberOf(preferences.context ?? config.completion_params?.context);
  const { room = Infinity } = options;
  const history = context > 0 ? context * 1.2 : Infinity;
  const isCompact = config.memory_type === 2;
  const { dialogue, leftOut } = contextMessages(recent, Math.min(history, room), isCompact, room);
  const firstTold = turns.length - recent.length + leftOut;
  const untoldOf = (one: Turn, at: number) => {
    if (at < firstTold) return eventsIn(one.text);
    return isCompact && one !== turn ? middleOf(eventsIn(one.text)) : "";
  };

  const fill = identityFiller(save);
  /** What the action speaks of goes before what stands first, and of a long text there is always room for the beginning. */
  const inRoom = (texts: string[], most = room / 4) => {
    const beginnings = texts.map(text => startOf(text, most));
    // A thousand that have no room would still be a thousand empty lines.
    return most < 1 ? [] : whatMatters(beginnings.reverse(), [query], most, String).reverse();
  };
  const fillRows = (rows: LoreText[], most?: number) => inRoom(toldLore(rows, fill), most).join("\n");
  const lore = siteLore(config, query, turns, options.random);
  options.onLore?.(lore.map(row => ({ ...row, content: fill(row.content) })));
  const loreAt = (place: string) =>
    fillRows(
      lore.filter(row => isPlacedAt(row, place)),
      room / 2,
    );
  // Where there is little room, nothing is told twice.
  const worldBook = withContent(config.world_book).filter(row => room === Infinity || !lore.includes(row));
  const entries = matchedEntries(book, `${turn.text}\n${query}`, turn.flags, { audience: "model" });
  const memory = memoryPrompt(save, query, room / 4);
  // A summary leaves out most of what happened.
  const digest = digestOf(turns, firstTold, query, Math.min(history, room / 4));
  // Who is with the player may have been only "he" for long.
  const earlier = {
    action: "",
    text: [memory, options.summary, digest].join(),
    encounters: nodeAt(save).encounters ?? [],
  };
  const people = notesOnPeople(save, [earlier, ...recent], query);
  const notes = entries.filter(({ id }) => !settings || !isArchivedEntry(id));

  const narration = narrationOf(save);
  const style = fill(narration.style);
  const mainPrompt = played && (fill(played.pre_prompt) || style);
  const length = textOf(preferences.length);
  const language = foreignLanguage(book);
  const scene = `玩家身份：${playerOf(save)}。当前章节：${turn.title}。`;
  const wording = played
    ? {
        task: options.override || mainPrompt || "作为互动叙事主持人，根据玩家的行动继续当前故事。",
        work: `作品：${book.title}。${scene}${language && `用${language}叙述玩家行动的后果。`}`,
        length: under("篇幅：", length),
        remark: (hidden: string) => `\n叙事参考（避免提前揭示）：${hidden}`,
        gap: "\n\n",
      }
    : {
        task: `为互动作品《${book.title}》续写当前场景。${scene}用${language || "中文"}叙述玩家行动的后果，保留原剧情选择，不解锁新角色或凭空改写进度。篇幅：${length || "适中"}。`,
        work: "",
        length: "",
        remark: (hidden: string) => `（叙事参考，避免提前揭示：${hidden}）`,
        gap: "\n",
      };

  const noteOf = ({ name, text, hidden }: Pick<WorldEntry, "name" | "text" | "hidden">) =>
    `${name}：${fill(text)}${hidden ? wording.remark(fill(hidden)) : ""}`;

  const before = { text: fill(config.pre_text), place: config.pre_text_sort ?? 0 };
  const task = { text: wording.task, place: config.pre_prompt_sort ?? 0 };
  const after = { text: fill(config.post_text), place: config.post_text_sort ?? 0 };
  const ordered = [before, task, after].sort((a, b) => a.place - b.place);
  const isOrdered = ordered.some(({ place }) => place !== 0);

  const system = [
    ...(isOrdered ? ordered : [task]).map(({ text }) => text),
    memory,
    wording.work,
    describeFlags(book, turn.flags),
    describeChoices(save, query),
    (save.identityFields ?? [])
      .filter(({ value }) => value || !played)
      .map(({ label, value }) => `${label}：${value}`)
      .join("；"),
    [fill(narration.perspective), style === mainPrompt ? "" : style, fill(narration.structure), wording.length]
      .filter(Boolean)
      .join("。"),
    under("【世界书】\n", fillRows(worldBook)),
    under("【知识库】\n", fillRows(knowledgeFor(save, config, query))),
    under("【本次已触发世界书条目】\n", loreAt("prompt")),
    [...inRoom(people.map(noteOf)), ...inRoom(notes.map(noteOf), room / 2)].join("\n"),
    under("较早的经历：", options.summary),
    under("之前完成的事件（可按回合号核对）\n", digest),
  ];
  const user = [
    isOrdered ? "" : before.text,
    loreAt("pre"),
    // Changes with each action. Before the dialogue, it would make a service on this machine read all of that anew.
    passagesNamed(turns, untoldOf, query, room / 4, digest),
    query,
    isOrdered ? "" : after.text,
    loreAt("post"),
    options.extra,
  ];
  return sendableMessages([
    { role: "system", content: system.filter(Boolean).join(wording.gap) + under("\n", options.directive) },
    ...dialogue,
    { role: "user", content: user.filter(Boolean).join("\n\n") },
  ]);
}

const under = (heading: string, text: string | undefined): string => (text ? heading + text : "");

/** How the author wants the current scene told. Older books may say so for a scene alone. */
function narrationOf(save: Save): Omit<Narration, "mode"> {
  const { narration } = nodeAt(save);
  return { ...save.book.narration, ...(isRecord(narration) && narration) };
}

/** The language in which the author tells the story, where that isn't simplified Chinese. */
export const foreignLanguage = ({ language = "" }: Pick<Book, "language">): string =>
  /^(?:(?:简体)?中文|zh(?:-CN|-Hans)?)$/i.test(language) ? "" : language;

/** What the choices of a story have come to, as its players see it. */
function describeFlags({ flagLabels = {} }: Book, flags: Flags): string {
  const labels = new Map(Object.entries(flagLabels));
  const described = Object.entries(flags).map(([key, value]) => `${labels.get(key) || key}：${value}`);
  return under("当前已记录状态：", described.join("；"));
}

/** What the page lists below the reply, unless this tells what came of one of them: others follow then. */
function describeChoices(save: Save, action: string): string {
  const labels = availableChoices(save).map(({ label }) => label);
  if (labels.length === 0 || labels.includes(action)) return "";
  return `回复下方会列出这些选项，由玩家自己选：${labels.map(label => `「${label}」`).join("")}。正文不要列出选项，也不要替玩家演出其中任何一项。`;
}

/** Entries in which an import keeps the configuration itself; what they say is already in the prompt. */
const isArchivedEntry = (id: string): boolean =>
  /^(?:world_book-|knowledge_base-|workflow-|author-prompt(?:-|$)|pre_text$|post_text$)/.test(id);

/** How many turns a model is sent where the reader sets nothing else. */
export const memoryRounds = (book: Book, narration = book.narration, usual = 6): number =>
  siteConfig(book)?.memory_limit || numberOf(narration?.memoryBudget) || usual;

/** The turns that are told in full, as far as there is room. */
export function recentTurns(played: WorkConfig | null, save: Save, preferences: StoryPreferences): Turn[] {
  const rounds = numberOf(preferences.memory) || memoryRounds(save.book, narrationOf(save), played ? 6 : 15);
  return save.turns.slice(-clamp(rounds, 1, 100));
}

/** Of a scene that is longer than this, a compact dialogue holds both ends. */
const LONGEST_COMPACT = 600;
const COMPACT_END = 280;

/** What a compact dialogue leaves out of a scene. */
const middleOf = (text: string): string => (text.length > LONGEST_COMPACT ? text.slice(COMPACT_END, -COMPACT_END) : "");

/** So much of what was told last a model is always told. Without it, no story goes on. */
const LAST_SCENE = 400;

/**
 * The latest turns as a dialogue that fits into a number of characters, and how many turns aren't whole in it. There is
 * always room for one message, or for its end where that is too long; services refuse an empty one.
 */
function contextMessages(
  turns: Turn[],
  room: number,
  isCompact: boolean,
  longest: number,
): { dialogue: ModelMessage[]; leftOut: number } {
  const dialogue: ModelMessage[] = [];
  for (const [index, { action, text }] of [...turns.entries()].reverse()) {
    // A panel at its end would leave no room for what happened last.
    const isShortened = isCompact && index < turns.length - 1;
    const told = isShortened ? withoutMiddle(eventsIn(text) || text, LONGEST_COMPACT, COMPACT_END) : text;
    for (const [role, content] of [
      ["assistant", latestOf(told, Math.max(longest, LAST_SCENE))],
      ["user", action],
    ] as const) {
      if (!content) continue;
      room -= content.length;
      if (room < 0 && dialogue.length > 0) return { dialogue: dialogue.reverse(), leftOut: index + 1 };
      dialogue.push({ role, content });
    }
  }
  return { dialogue: dialogue.reverse(), leftOut: 0 };
}

/** So many turns are told in a line each. */
const MOST_LINES = 50;

/**
 * The fifty turns before `end` in a line each. Where there is less room, the last of them and what the player's action speaks
 * of. The first action stays: with it players say who they are and why they have come.
 */
function digestOf(turns: Turn[], end: number, action: string, room: number): string {
  const from = Math.max(0, end - MOST_LINES);
  const lines = turns.slice(from, end).map((turn, index) => lineOf(turn, from + index + 1));
  const [, beginning] = turns.slice(0, end);
  const first = beginning ? lineOf(beginning, 2) : "";
  if (first && !lines.includes(first)) lines.unshift(first);
  const kept = [first, lines.at(-1)];
  const others = lines.filter(line => !kept.includes(line));
  const told = whatMatters(others, [action], room - kept.join("").length, String);
  return lines.filter(line => kept.includes(line) || told.includes(line)).join("\n");
}

function lineOf({ title, action, text }: Turn, place: number, passage = inShort(eventsIn(text))): string {
  // Only the first turn is an opening: of others a player has taken the action out.
  const told = [inShort(action) || (place === 1 ? "开场" : ""), passage];
  return `第${place}回合 ${title}：${told.filter(Boolean).join("；")}`;
}

/**
 * What the story told of things that an action names, word for word, unless the dialogue or the digest does: the passages that
 * know most of them. Where more than three know as much, it isn't clear which are meant.
 */
function passagesNamed(
  turns: Turn[],
  untoldOf: (turn: Turn, at: number) => string,
  action: string,
  room: number,
  digest: string,
): string {
  const longest = Math.floor(Math.min(300, room / 2));
  if (longest < 50) return "";
  // What a player does again and again, such as 继续, names nothing.
  const scenes = turns.map((turn, at) => ({ turn, at, text: `${turn.action}\n${turn.text}` }));
  const terms = rareTerms(action, scenes, ({ text }) => text);
  const meant = whoKnowsAWord(terms);
  const named = [...terms.keys()];
  const knownIn = (text: string) => named.reduce((sum, term) => sum + (text.includes(term) ? weightOf(term) : 0), 0);
  const passages = scenes
    .filter(scene => meant.has(scene))
    .flatMap(({ turn, at }) => {
      const story = untoldOf(turn, at).replace(/\s+/g, " ");
      return piecesOf(story, longest).map(text => ({ turn, at, text: text.trim() }));
    })
    .map(passage => ({ ...passage, known: knownIn(passage.text) }));
  const [, , , fourth = 0] = passages.map(({ known }) => known).sort((one, other) => other - one);
  const lines = passages
    .filter(({ known, text }) => known >= TERMS_OF_A_WORD && known > fourth && !digest.includes(text))
    .map(({ turn, at, text }) => lineOf(turn, at + 1, text));
  const told = whatMatters(lines, [named.join("，")], room, String).join("\n");
  return told && `（行动里说到的，以前是这样写的，后来可能又变了：\n${told}）`;
}

/** What the author wrote down of the world, under a name or without one. */
type LoreText = Pick<WorldBookRow, "name" | "content">;

/** Rows without a text say nothing. */
const withContent = <Row extends LoreText>(rows: Row[] = []): Row[] => rows.filter(row => row.content);

export const toldLore = (rows: LoreText[] | undefined, fill: ReturnType<typeof identityFiller>): string[] =>
  withContent(rows).map(({ name, content }) => fill(`${name ? `「${name}」：` : ""}${content}`));

/** An author may want a material told only where its name comes up. An import doesn't know of that. */
function knowledgeFor(save: Save, { knowledge_base }: WorkConfig, query: string): LoreText[] {
  const occurs = keywordSearch();
  const { text } = latestTurn(save);
  const isNamed = ({ name }: LoreText) => !!name && (occurs(query, name) || occurs(text, name));
  const isImport = !isRecord(save.book.siteConfig);
  return withContent(knowledge_base).filter(row => isImport || row.always !== false || isNamed(row));
}

/** The lore rows that a turn calls up. When rows with a probability are among them, chance picks one and only that. */
export function siteLore(config: WorkConfig, userText: string, turns: Turn[], random = Math.random): WorldBookRow[] {
  const textFor = scannedTexts(userText, turns);
  const occurs = keywordSearch();
  const isTriggered = (row: WorldBookRow) => {
    if (row.always === true || row.always === 1) return true;
    const isFound = (keyword: string) => occurs(textFor(row), keyword);
    const keywords = wordsOf(row);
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

function wordsOf(row: WorldBookRow): string[] {
  const written = keywordsOf(row);
  const keywords = typeof written === "string" ? written.split(/[,，、|｜\s]+/) : written;
  return keywords.filter(keyword => keyword.trim());
}

const isPlacedAt = ({ impact_scope: places }: WorldBookRow, place: string): boolean =>
  places?.length ? places.includes(place) : place === "prompt";

export const clamp = (value: number, least: number, most: number): number => Math.min(most, Math.max(least, value));
