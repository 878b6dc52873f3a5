import { cloneTree, isSameTree } from "../../contract/clone-tree";
import type { Book, SiteConfig } from "../../contract/library";
import { type Fields, fieldsOf, isRecord, recordsOf, textOf } from "../../contract/loose-values";
import { keywordsOf, newKeywords } from "../../contract/site-config";
import { type Option, tick } from "../../kit/form-fields";
import { html, type Markup, nothing } from "../../kit/markup";
import { nameOfRow, rowKey } from "../../kit/row-keys";
import {
  changeStory,
  keepStyle,
  openingText,
  openSettings,
  storySettings,
  syncSiteIdentity,
} from "../../story/site-config-draft";
import { LONGEST_PATTERN, LONGEST_REPLACEMENT } from "../../story/site-regex";
import { openingOf } from "../../story/world-engine";
import { act, draftField, draftSelect, section } from "./draft-fields";

/** The settings by which the web studio's worlds are played, as fields of the draft. Their paths begin with "site.". */

type Kind = "text" | "area" | "lines" | "number" | "choice" | "tick";

interface FieldRule {
  key: string;
  label: string;
  kind: Kind;
  options?: Option[];
  range?: [least: number, most: number, step?: number];
  /** Players read it as it stands. */
  isRead?: boolean;
}

interface Group {
  title: string;
  unit: string;
  fields: FieldRule[];
  fresh: Fields;
}

const rule = (key: string, label: string, kind: Kind = "text", rest: Partial<FieldRule> = {}): FieldRule => ({
  key,
  label,
  kind,
  ...rest,
});

/** When an entry of the world book is told, unless its author says otherwise. */
export const usualLore = { trigger_scope: "user", match_mode: "or", impact_scope: ["prompt"], probability: 100 };

const groups = {
  world_book: {
    title: "世界书条目",
    unit: "条目",
    fields: [
      rule("name", "条目名称"),
      rule("category", "分类"),
      rule("keywords", "关键词（逗号分隔）"),
      rule("content", "条目内容", "area", { isRead: true }),
      rule("trigger_scope", "触发区域", "choice", {
        options: [
          ["user", "玩家输入"],
          ["ai", "叙事回复"],
          ["all", "双方消息"],
        ],
      }),
      rule("match_mode", "匹配方式", "choice", {
        options: [
          ["or", "任一关键词"],
          ["and", "全部关键词"],
        ],
      }),
      rule("impact_scope", "影响范围（每行一种）", "lines"),
      rule("probability", "触发概率（%）", "number", { range: [0, 100] }),
      rule("always", "始终生效", "tick"),
    ],
    fresh: { name: "新条目", category: "默认分类", keywords: "", content: "", ...usualLore },
  },
  workflow: {
    title: "工作流",
    unit: "步骤",
    fields: [rule("name", "步骤名称"), rule("prompt", "执行指令", "area"), rule("model", "模型名称（可选）")],
    fresh: { name: "新步骤", prompt: "", model: "" },
  },
  knowledge_base: {
    title: "知识库",
    unit: "资料",
    fields: [
      rule("name", "资料名称"),
      rule("content", "资料正文", "area", { isRead: true }),
      rule("always", "始终注入", "tick"),
    ],
    fresh: { name: "新资料", content: "", always: true },
  },
  quick_commands: {
    title: "快捷指令",
    unit: "指令",
    fields: [rule("command", "指令"), rule("content", "发送给模型的内容", "area")],
    fresh: { command: "", content: "" },
  },
  regex_replaces: {
    title: "文本替换",
    unit: "规则",
    fields: [
      rule("target", "作用对象", "choice", {
        options: [
          ["ai", "叙事回复"],
          ["user", "玩家输入"],
        ],
      }),
      rule("pattern", `匹配表达式（超过 ${LONGEST_PATTERN} 字不会生效）`),
      rule("replacement", `替换文本（超过 ${LONGEST_REPLACEMENT} 字不会生效）`, "area"),
      rule("display_only", "仅改变显示", "tick"),
    ],
    fresh: { target: "ai", pattern: "", replacement: "", display_only: true },
  },
  pre_chat_form: {
    title: "开场身份表单",
    unit: "字段",
    fields: [
      rule("key", "变量名"),
      rule("label", "显示名称"),
      rule("type", "输入方式", "choice", {
        options: [
          ["input", "短文本"],
          ["text", "文本"],
          ["select", "选择"],
        ],
      }),
      rule("options", "可选项（每行一项）", "lines"),
      rule("default", "默认值"),
      rule("required", "必填", "tick"),
    ],
    fresh: { key: "", label: "", default: "", type: "input", options: [], required: false },
  },
} satisfies Record<string, Group>;

type GroupName = keyof typeof groups;
const isGroup = (name: unknown): name is GroupName => typeof name === "string" && Object.hasOwn(groups, name);

/** Settings that stand by themselves. */
const settings = {
  source_description: rule("source_description", "详细介绍", "area", { isRead: true }),
  source_audience: rule("source_audience", "面向读者"),
  source_collection: rule("source_collection", "作品集"),
  pre_prompt: rule("pre_prompt", "主提示词 · 世界背景、叙事视角与角色规则", "area"),
  pre_text: rule("pre_text", "玩家输入前附加", "area"),
  post_text: rule("post_text", "玩家输入后附加", "area"),
  pre_text_sort: rule("pre_text_sort", "前置词顺序", "number", { range: [-10000, 10000] }),
  pre_prompt_sort: rule("pre_prompt_sort", "主提示词顺序", "number", { range: [-10000, 10000] }),
  post_text_sort: rule("post_text_sort", "后置词顺序", "number", { range: [-10000, 10000] }),
  model_name: rule("model_name", "默认模型名称（留空使用轮回默认连接）"),
  memory_limit: rule("memory_limit", "记忆轮数", "number", { range: [1, 100] }),
  memory_type: rule("memory_type", "记忆模式", "choice", {
    options: [
      ["1", "固定轮数"],
      ["2", "精简记忆"],
    ],
  }),
  ai_summary_enabled: rule("ai_summary_enabled", "在较早的记忆超出轮数时生成摘要", "tick"),
  "completion_params.temperature": rule("completion_params.temperature", "温度", "number", { range: [0, 2, 0.05] }),
  "completion_params.top_p": rule("completion_params.top_p", "Top P", "number", { range: [0, 1, 0.05] }),
  "completion_params.max_tokens": rule("completion_params.max_tokens", "最大输出 Token", "number", {
    range: [1, 32768],
  }),
  "completion_params.context": rule("completion_params.context", "历史字符预算", "number", { range: [1024, 128000] }),
  opening_statement: rule("opening_statement", "对话开场白", "area", { isRead: true }),
  ai_opening_statements: rule("ai_opening_statements", "AI 开场白（每行一句）", "area", { isRead: true }),
  suggested_questions: rule("suggested_questions", "建议行动（每行一项）", "lines"),
  preset_chats: rule("preset_chats", "预设对话（每行一项）", "lines"),
  suggest_after_answer: rule("suggest_after_answer", "回合后显示建议行动", "tick"),
  form_html: rule("form_html", "开场 HTML", "area"),
  form_css: rule("form_css", "开场 CSS", "area"),
  form_js: rule("form_js", "开场交互 JavaScript", "area"),
  banned_words: rule("banned_words", "屏蔽词（每行一项）", "lines"),
};

type SettingName = keyof typeof settings;

const configOf = (book: Book): SiteConfig => fieldsOf(book.siteConfig);
const rowsOf = (config: SiteConfig, group: string): Fields[] => recordsOf(config[group]);

function valueAt(config: SiteConfig, name: string): unknown {
  const [owner = "", key] = name.split(".");
  const value = config[owner];
  return key ? (isRecord(value) ? value[key] : undefined) : value;
}

function field(path: string, { label, kind, options = [], range, isRead }: FieldRule, value: unknown): Markup {
  if (kind === "tick")
    return html`<div class="st-field" data-key="${path}">${tick({ "data-path": path }, label, value)}</div>`;
  if (kind === "choice") return draftSelect(path, label, value, options);
  const shown = Array.isArray(value) ? value.map(textOf).join(kind === "text" ? "，" : "\n") : textOf(value);
  const form = kind === "number" ? "number" : kind === "text" ? "line" : isRead ? "book" : "hand";
  return draftField(path, label, shown, {
    kind: /^site\.form_/.test(path) ? "code" : form,
    range,
    rows: kind === "area" ? 4 : 3,
  });
}

/** `path` is that of a control without "site.". */
function siteValue(book: Book, path: string): unknown {
  const [, , key] = path.split(".");
  const own: Fields = { ...storySettings(book) };
  return key ? findSiteRow(book, path)?.[key] : (valueAt(configOf(book), path) ?? own[path]);
}

const setting = (book: Book, name: SettingName): Markup => field(`site.${name}`, settings[name], siteValue(book, name));

const several = (book: Book, ...names: SettingName[]): Markup => html`${names.map(name => setting(book, name))}`;

export const siteBasic = (book: Book): Markup => html`
  ${section("作品介绍")}${several(book, "source_description", "source_audience", "source_collection")}
  ${section("提示词")}${several(book, "pre_prompt")}
  <details class="la-fold" data-key="order"><summary>前置词、后置词与插入顺序</summary>${several(
    book,
    "pre_text",
    "post_text",
    "pre_text_sort",
    "pre_prompt_sort",
    "post_text_sort",
  )}</details>`;

export const siteWorld = (book: Book): Markup => html`
  ${rows(book, "world_book")}
  ${section("模型与记忆")}${several(
    book,
    "model_name",
    "memory_limit",
    "memory_type",
    "ai_summary_enabled",
    "completion_params.temperature",
    "completion_params.top_p",
    "completion_params.max_tokens",
    "completion_params.context",
  )}`;

export const siteInteraction = (book: Book): Markup => html`
  ${section("开场与对话")}${several(
    book,
    "opening_statement",
    "ai_opening_statements",
    "suggested_questions",
    "preset_chats",
    "suggest_after_answer",
  )}
  ${rows(book, "pre_chat_form")}
  <details class="la-fold" data-key="widget"><summary>自定义开场组件</summary>
    ${several(book, "form_html", "form_css", "form_js")}
    <div class="st-end">${act("site-widget", "试玩开场组件", "", "")}</div>
  </details>
  ${rows(book, "quick_commands")}
  ${section("输入规则")}${several(book, "banned_words")}
  ${rows(book, "regex_replaces")}`;

export const siteAutomation = (book: Book): Markup => html`${rows(book, "workflow")}${rows(book, "knowledge_base")}`;

/** Where a row stands that was drawn as `id`: its group and its key. */
function findPlace(book: Book, id: string): { group: string; listed: Fields[]; index: number } {
  const [group = "", key] = id.split(".");
  const listed = rowsOf(configOf(book), group);
  return { group, listed, index: listed.findIndex(row => rowKey(row) === key) };
}

export function findSiteRow(book: Book, id: string): Fields | undefined {
  const { listed, index } = findPlace(book, id);
  return listed[index];
}

/** What all rows are called, by what they were drawn as. Empty for one without a name. */
export const siteRowNames = (book: Book): [id: string, name: string][] =>
  Object.keys(groups).flatMap(group =>
    rowsOf(configOf(book), group).map((row): [string, string] => [`${group}.${rowKey(row)}`, nameOfRow(row)]),
  );

/** Of a row only the heading is drawn; the rest follows when it is opened, or thousands of fields would slow each letter. */
function rows(book: Book, group: GroupName): Markup {
  const { title, unit } = groups[group];
  const listed = rowsOf(configOf(book), group);
  const rowMarkup = (row: Fields, index: number) => {
    const id = `${group}.${rowKey(row)}`;
    const name = nameOfRow(row);
    const heading = name ? html`<span data-name="${id}" translate="no">${name}</span>` : `第 ${index + 1} ${unit}`;
    return html`<details class="la-fold" data-key="${id}" data-row="${id}"><summary>${heading}</summary><div></div></details>`;
  };
  return html`${section(html`${title}<small>${listed.length}</small>`, "", act("site-add", `添加${unit}`, group, "small"))}${listed.map(rowMarkup)}`;
}

/** What stands in an open row. */
export function siteRow(book: Book, id: string): Markup {
  const { group, listed, index } = findPlace(book, id);
  const row = listed[index];
  if (!isGroup(group) || !row) return nothing;
  const { unit, fields } = groups[group];
  return html`
    ${fields.map(one => field(`site.${id}.${one.key}`, one, one.key === "keywords" ? keywordsOf(row) : row[one.key]))}
    <div class="st-end ui-actions">
      ${group === "workflow" && index > 0 && act("site-up", "上移", id)}
      ${group === "workflow" && index < listed.length - 1 && act("site-down", "下移", id)}
      ${act("site-remove", `移除${unit}`, id)}
    </div>`;
}

/** What a control of the form holds. */
interface SiteControl {
  type: string;
  value: string;
  checked?: boolean;
}

function ruleOf(path: string): FieldRule | undefined {
  const [owner, , key] = path.split(".");
  return isGroup(owner)
    ? (groups[owner].fields as FieldRule[]).find(one => one.key === key)
    : settings[path as SettingName];
}

/** Whether a control, at the same kind of path, holds what the book says. */
export function saysSiteValue(book: Book, path: string, input: SiteControl): boolean {
  const rule = ruleOf(path);
  return !!rule && isSameTree(siteValue(book, path), readValue(rule, input));
}

/** Writes one value. `path` is that of the control without "site.". False when its row has gone. */
export function updateSiteField(book: Book, path: string, input: SiteControl): boolean {
  const [owner = "", member = "", key = ""] = path.split(".");
  const isRow = isGroup(owner);
  const rule = ruleOf(path);
  if (!rule) return false;
  if (!isRecord(book.siteConfig) && Object.hasOwn(storySettings(book), path)) {
    changeStory(book, { [path]: readValue(rule, input) });
    return true;
  }
  const config = openSettings(book);
  let target: Fields | undefined = config;
  if (isRow) target = findSiteRow(book, path);
  else if (owner === "completion_params") target = config[owner] = fieldsOf(config[owner]);
  if (!target) return false;
  const name = isRow ? key : member || owner;
  const formKeys = owner === "pre_chat_form" ? rowsOf(config, owner).map(row => textOf(row.key)) : [];
  // What the author sees there may be the story's.
  const before = siteValue(book, path);
  const greeting = openingText(config, book);
  const value = key === "keywords" ? newKeywords(target, input.value) : readValue(rule, input);
  if (value === undefined) delete target[name];
  else target[name] = value;

  const opening = openingOf(book);
  const isOpening = path === "opening_statement" || path === "ai_opening_statements";
  if (isOpening && opening && (!opening.text || [before, greeting].includes(opening.text)))
    opening.text = openingText(config, book);
  if (path === "pre_prompt") keepStyle(book, before);
  if (path === "suggested_questions") book.suggestedActions = [...(value as string[])];
  if (owner === "pre_chat_form") syncSiteIdentity(book, formKeys);
  return true;
}

function readValue({ kind, key }: FieldRule, { value, checked }: SiteControl): unknown {
  if (kind === "tick") return !!checked;
  if (kind === "lines")
    return value
      .split("\n")
      .map(line => line.trim())
      .filter(Boolean);
  if (kind !== "number" && key !== "memory_type") return value;
  const number = Number(value);
  return value.trim() === "" || !Number.isFinite(number) ? undefined : number;
}

/** Adds, removes or moves a row, and gives the one to open. `id` is a group, or a row of it. */
export function changeSiteRow(book: Book, action: "add" | "remove" | "up" | "down", id: string): string | undefined {
  const { group, listed, index } = findPlace(book, id);
  if (!isGroup(group)) return undefined;
  book.siteConfig = { ...openSettings(book), [group]: listed };
  if (action === "add") {
    const added = cloneTree(groups[group].fresh as Fields);
    listed.push(added);
    return `${group}.${rowKey(added)}`;
  }
  const row = listed[index];
  if (!row) return undefined;
  listed.splice(index, 1);
  if (action !== "remove") {
    listed.splice(Math.max(index + (action === "up" ? -1 : 1), 0), 0, row);
    return id;
  }
  if (group === "pre_chat_form") syncSiteIdentity(book, [textOf(row.key)]);
  return undefined;
}
