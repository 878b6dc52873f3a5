import { isBase64, readDataAddress } from "../contract/data-address";
import type { SiteConfig } from "../contract/library";
import { type Fields, isRecord, isWhole, pick } from "../contract/loose-values";

const textKeys = [
  "source_mode",
  "source_description",
  "source_audience",
  "source_collection",
  "source_cover",
  "model_name",
  "pre_text",
  "post_text",
  "pre_prompt",
  "opening_statement",
  "ai_opening_statements",
  "bg_image",
  "bg_mobile",
  "bgm_url",
  "custom_css",
  "form_html",
  "form_css",
  "form_js",
  "char_avatar",
  "char_voice_id",
];

const numberKeys = [
  "source_mod_permission",
  "source_age_rating",
  "memory_type",
  "memory_limit",
  "pre_text_sort",
  "post_text_sort",
  "pre_prompt_sort",
  "preset_type",
  "goal_score",
];

const switchKeys = [
  "suggest_after_answer",
  "ai_summary_enabled",
  "bgm_autoplay",
  "disable_css_mod",
  "source_is_anonymous",
];

const listKeys = ["banned_words", "suggested_questions", "preset_chats", "world_categories"];

const paramKeys = [
  "temperature",
  "top_p",
  "max_tokens",
  "context",
  "frequency_penalty",
  "presence_penalty",
  "top_k",
  "seed",
  "thinking_budget",
];

const rowKeys = {
  world_book: [
    "name",
    "content",
    "keywords",
    "keys",
    "category",
    "always",
    "trigger_scope",
    "match_mode",
    "impact_scope",
    "probability",
    "priority",
    "scan_depth",
    "insert_sort",
    "use_regex",
  ],
  knowledge_base: ["name", "content", "always"],
  workflow: ["name", "prompt", "model", "enabled"],
  regex_replaces: ["name", "pattern", "target", "replacement", "display_only", "flags", "enabled"],
  quick_commands: ["command", "content"],
  cg_images: ["name", "image", "keywords", "match_mode", "region"],
  pre_chat_form: [
    "id",
    "key",
    "label",
    "type",
    "default",
    "defaultValue",
    "options",
    "placeholder",
    "required",
    "css",
    "html",
    "min",
    "max",
    "step",
    "content",
  ],
};

const mediaKinds: Fields = { bg_image: "image", bg_mobile: "image", char_avatar: "image", bgm_url: "audio" };
const largestMedium = 16 * 1024 * 1024;

/** The part of a site configuration that travels with a book. Model connections in particular stay behind. */
export function publicSiteConfig(value: unknown): SiteConfig {
  if (!isRecord(value)) return {};
  const config = pick(value, [...textKeys, ...numberKeys, ...switchKeys, ...listKeys]);
  for (const [list, keys] of Object.entries(rowKeys)) {
    const rows = value[list];
    if (!Array.isArray(rows)) continue;
    config[list] = rows.map(row => {
      const kept = pick(row, keys);
      if (list === "pre_chat_form" && isRecord(row) && isRecord(row.condition))
        kept.condition = keepMembers(pick(row.condition, ["field", "equals"]), isScalar);
      return kept;
    });
  }
  if (isRecord(value.completion_params))
    config.completion_params = keepMembers(pick(value.completion_params, paramKeys), Number.isFinite);
  return config;
}

/** The sentences that tell an author what is wrong with a configuration. */
export function siteConfigErrors(config: unknown): string[] {
  if (config === undefined) return [];
  if (!isRecord(config)) return ["网站创作配置格式有误。"];
  const errors: string[] = [];
  const check = (passes: boolean, message: string) => {
    if (!passes) errors.push(message);
  };
  const every = (keys: string[], test: (value: unknown, key: string) => boolean) =>
    keys.every(key => config[key] === undefined || test(config[key], key));

  check(every(textKeys, isAuthorText), "创作文本超过长度限制或格式错误。");
  check(every(numberKeys, Number.isFinite) && every(switchKeys, isSwitch), "创作数值或开关设置无效。");
  check(
    every(listKeys, (value, key) => isShortList(value, key === "world_categories" ? 2000 : MOST_TEXTS)),
    "建议、预设对话、世界书分类或屏蔽词列表格式有误。",
  );
  for (const [list, keys] of Object.entries(rowKeys))
    check(
      every([list], rows => areRows(rows, keys)),
      `创作配置 ${list} 包含无效条目。`,
    );
  check(
    every(
      ["completion_params"],
      params => isRecord(params) && paramKeys.every(key => params[key] === undefined || Number.isFinite(params[key])),
    ),
    "模型生成参数应为数值。",
  );
  const range = "请检查记忆轮数或目标分数范围。";
  check(
    every(["memory_limit"], value => isWhole(value, 1, 100)),
    range,
  );
  check(
    every(["goal_score"], value => isWhole(value, 0, 100_000)),
    range,
  );
  return errors;
}

const keepMembers = (record: Fields, test: (value: unknown) => boolean): Fields =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => test(value)));

const isScalar = (value: unknown): boolean =>
  typeof value === "string" ? value.length <= 200_000 : typeof value === "boolean" || Number.isFinite(value);

const isSwitch = (value: unknown): boolean => typeof value === "boolean" || value === 0 || value === 1;

/** In a list, such as that of the banned words. */
export const MOST_TEXTS = 250;

const isShortList = (value: unknown, most = MOST_TEXTS): boolean =>
  Array.isArray(value) &&
  value.length <= most &&
  value.every(text => typeof text === "string" && text.length <= 12_000);

const isAuthorText = (value: unknown, key: string): boolean =>
  typeof value === "string" && (value.length <= 350_000 || isEmbeddedMedium(value, mediaKinds[key]));

const areRows = (rows: unknown, keys: string[]): boolean =>
  Array.isArray(rows) &&
  rows.length <= 2000 &&
  rows.every(
    row =>
      isRecord(row) &&
      keys.every(key => {
        const value = row[key];
        return (
          value === undefined ||
          isScalar(value) ||
          isShortList(value) ||
          (key === "image" && isEmbeddedMedium(value, "image"))
        );
      }),
  );

const mediaTypes = /^(?:image\/(?:jpeg|png|webp|gif)|audio\/(?:mpeg|mp4|ogg|wav))$/;

function isEmbeddedMedium(value: unknown, kind: unknown): boolean {
  if (typeof value !== "string" || value.length > largestMedium) return false;
  const medium = readDataAddress(value);
  return !!medium?.type.startsWith(`${kind}/`) && mediaTypes.test(medium.type) && isBase64(medium.base64);
}
