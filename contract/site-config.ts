/**
 * The story settings of a work as the studio writes them: what the model is told, what the reader sees, and how the
 * story plays. A member that is absent leaves that to the application. What a book holds is looser (`SiteConfig`) and
 * is read into this form once.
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
  trigger_scope?: string | number;
  match_mode?: string | number;
  impact_scope?: string | number;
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
  match_mode?: string | number;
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
