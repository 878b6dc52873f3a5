import type { SiteConfig } from "./library";
import { type Fields, isRecord, textOf } from "./loose-values";

/**
 * The story settings of a work as the studio writes them: what the model is told, what the reader sees, and how the
 * story plays. A member that is absent leaves that to the application. What a book holds is looser (`SiteConfig`):
 * `readSiteConfig` makes this form of it.
 */
export interface WorkConfig {
  // what the service keeps of the work itself
  source_mode?: string;
  source_description?: string;
  source_audience?: string;
  source_collection?: string;
  source_cover?: string;
  source_mod_permission?: number;
  source_age_rating?: number;
  source_is_anonymous?: Switch;
  goal_score?: number;

  // what the model is told
  model_name?: string;
  pre_prompt?: string;
  pre_text?: string;
  post_text?: string;
  pre_prompt_sort?: number;
  pre_text_sort?: number;
  post_text_sort?: number;
  /** Turns that are sent. */
  memory_limit?: number;
  /** 1: a fixed number of turns; 2: condensed memory. */
  memory_type?: number;
  preset_type?: number;
  completion_params?: CompletionParams;
  world_book?: WorldBookRow[];
  world_categories?: string[];
  knowledge_base?: KnowledgeRow[];
  workflow?: WorkflowStep[];

  // what the player sees and says
  opening_statement?: string;
  /** A greeting a line; each new conversation begins with one of them. */
  ai_opening_statements?: string;
  suggested_questions?: string[];
  suggest_after_answer?: Switch;
  ai_summary_enabled?: Switch;
  preset_chats?: string[];
  banned_words?: string[];
  quick_commands?: QuickCommand[];
  regex_replaces?: RegexRule[];
  pre_chat_form?: FormField[];
  form_html?: string;
  form_css?: string;
  form_js?: string;
  custom_css?: string;
  disable_css_mod?: Switch;

  // pictures and sounds: paths under assets/ or data addresses
  bg_image?: string;
  bg_mobile?: string;
  bgm_url?: string;
  bgm_autoplay?: Switch;
  cg_images?: CgImage[];
  char_avatar?: string;
  char_voice_id?: string;

  /** Other keys travel unchanged. */
  [key: string]: unknown;
}

/** Older works hold 0 and 1. */
export type Switch = boolean | number;

export interface CompletionParams {
  temperature?: number;
  top_p?: number;
  max_tokens?: number;
  /** Characters of history. */
  context?: number;
  frequency_penalty?: number;
  presence_penalty?: number;
  top_k?: number;
  seed?: number;
  thinking_budget?: number;
  [key: string]: unknown;
}

export interface WorldBookRow {
  name?: string;
  content?: string;
  /** Texts, or one text with commas between them. */
  keywords?: string[] | string;
  keys?: string[] | string;
  category?: string;
  /** Sent with every turn, whatever the player says. */
  always?: Switch;
  /** The side on which its words are looked for: "user", "ai" or "all". */
  trigger_scope?: string;
  /** "and": every word must occur. */
  match_mode?: string;
  /** Where it stands in the prompt: "prompt", "pre", "post". Empty means "prompt". */
  impact_scope?: string[];
  /** Per cent. */
  probability?: number;
  priority?: number;
  scan_depth?: number;
  insert_sort?: number;
  use_regex?: Switch;
  [key: string]: unknown;
}

export interface KnowledgeRow {
  name?: string;
  content?: string;
  always?: Switch;
  [key: string]: unknown;
}

export interface WorkflowStep {
  name?: string;
  prompt?: string;
  model?: string;
  enabled?: Switch;
  [key: string]: unknown;
}

export interface QuickCommand {
  command?: string;
  content?: string;
  [key: string]: unknown;
}

export interface RegexRule {
  name?: string;
  pattern?: string;
  target?: string;
  replacement?: string;
  /** Changes what is shown, never what is stored or sent. */
  display_only?: Switch;
  flags?: string;
  enabled?: Switch;
  [key: string]: unknown;
}

export interface CgImage {
  name?: string;
  image?: string;
  keywords?: string[] | string;
  match_mode?: string;
  region?: string;
  [key: string]: unknown;
}

export interface FormField {
  id?: string;
  key?: string;
  label?: string;
  type?: string;
  default?: string | number | boolean | string[];
  defaultValue?: string | number | boolean | string[];
  options?: string[];
  placeholder?: string;
  required?: Switch;
  css?: string;
  html?: string;
  min?: number;
  max?: number;
  step?: number;
  content?: string;
  condition?: { field?: string; equals?: unknown };
  [key: string]: unknown;
}

/** An entry's keywords, which older ones have under another name. An empty text doesn't say that there are none. */
export const keywordsOf = ({ keywords, keys }: WorldBookRow): string | string[] => keywords || keys || "";

/** What an author has written as an entry's keywords, as it is stored. */
export const newKeywords = ({ keys }: WorldBookRow, written: string): string | string[] => written || (keys ? [] : "");

/** Entries as a model reads them: of several with one name the later ones are numbered, so that it can say which it means. */
export function toldApart<Entry extends { name?: unknown }>(entries: Entry[]): (Entry & { name: string })[] {
  const taken = new Set<string>();
  return entries.map(entry => {
    const written = textOf(entry.name);
    let name = written;
    for (let number = 2; taken.has(name); number++) name = `${written}（${number}）`;
    taken.add(name);
    return { ...entry, name };
  });
}

/**
 * A world book with what a model has written. An entry with the name under which the model was told of another corrects
 * that one, which keeps its place, its name and its rules. All others are new.
 */
export function withEntries(book: WorldBookRow[], written: WorldBookRow[]): WorldBookRow[] {
  const rows = [...book];
  const places = new Map(toldApart(book).map(({ name }, place) => [name, place]));
  for (const row of written) {
    const { name = "", keywords, content } = row;
    const place = places.get(name);
    // A second one of that name is no correction of the first.
    places.delete(name);
    if (place === undefined) rows.push(row);
    else rows[place] = { ...rows[place], ...(keywords && { keywords }), ...(content && { content }) };
  }
  return rows;
}

/**
 * The exact form of what a book holds. A member of the wrong kind is left out, numeric texts count as numbers, and
 * members that aren't ours travel unchanged.
 */
export const readSiteConfig = (stored: SiteConfig): WorkConfig => readMembers(stored, configMembers);

type Reader = (value: unknown) => unknown;
type Readers = ReadonlyMap<string, Reader>;

function readMembers(record: Fields, readers: Readers): Fields {
  const members: [string, unknown][] = [];
  for (const [key, written] of Object.entries(record)) {
    const read = readers.get(key);
    const value = read ? read(written) : written;
    if (value !== undefined) members.push([key, value]);
  }
  return Object.fromEntries(members);
}

const text: Reader = value => (isScalar(value) ? String(value) : undefined);
const code: Reader = value => (typeof value === "string" ? value : undefined);
const number: Reader = value => {
  const written = textOf(value).trim();
  return written && Number.isFinite(Number(written)) ? Number(written) : undefined;
};
const exactNumber: Reader = value => (Number.isFinite(value) ? value : undefined);
/** On, unless the value counts as none. */
const option: Reader = value => (isSwitch(value) ? value : value ? true : undefined);
/** Says nothing, unless it is a switch. */
const mark: Reader = value => (isSwitch(value) ? value : undefined);
const texts: Reader = value => (Array.isArray(value) ? value.filter(one => typeof one === "string") : undefined);
const words: Reader = value => (Array.isArray(value) ? value.map(textOf) : undefined);
const keywords: Reader = value => words(value) ?? text(value);
const rows =
  (members: Readers): Reader =>
  value =>
    Array.isArray(value) ? value.filter(isRecord).map(row => readMembers(row, members)) : undefined;

const isScalar = (value: unknown): boolean => ["string", "number", "boolean"].includes(typeof value);
const isSwitch = (value: unknown): value is Switch => typeof value === "boolean" || Number.isFinite(value);

const named = (...groups: [reader: Reader, names: string][]): Readers =>
  new Map(groups.flatMap(([reader, names]) => names.split(" ").map((name): [string, Reader] => [name, reader])));

/** A member means the same in every kind of row. */
const rowMembers = named(
  [text, "name content category prompt model trigger_scope match_mode target replacement flags command image region"],
  [text, "id key label type placeholder css html"],
  [code, "pattern"],
  [number, "probability priority scan_depth insert_sort min max step"],
  [mark, "always enabled"],
  [option, "display_only required use_regex"],
  [keywords, "keywords keys"],
  [words, "impact_scope options"],
);

const paramMembers = named(
  [number, "context"],
  [exactNumber, "temperature top_p max_tokens frequency_penalty presence_penalty top_k seed thinking_budget"],
);

const configMembers = named(
  [text, "source_mode source_description source_audience source_collection source_cover model_name"],
  [text, "pre_prompt pre_text post_text opening_statement ai_opening_statements custom_css form_html form_css form_js"],
  [text, "bg_image bg_mobile bgm_url char_avatar char_voice_id"],
  [number, "source_mod_permission source_age_rating goal_score memory_limit memory_type preset_type"],
  [number, "pre_prompt_sort pre_text_sort post_text_sort"],
  [option, "source_is_anonymous suggest_after_answer ai_summary_enabled disable_css_mod bgm_autoplay"],
  [texts, "banned_words suggested_questions preset_chats world_categories"],
  [rows(rowMembers), "world_book knowledge_base workflow quick_commands regex_replaces cg_images pre_chat_form"],
  [value => (isRecord(value) ? readMembers(value, paramMembers) : undefined), "completion_params"],
);
