import { chatVoices } from "../../contract/speech";

/** What authors choose from in the studio, and what its fields are called. */

/** By review status; another status shows its own text. */
export const workStatusBadges = new Map([
  ["draft", "草稿"],
  ["pending", "审核中"],
  ["published", "已发布"],
  ["rejected", "需修改"],
]);

/** How assistance and notices speak of a field. */
export const appFieldLabels = {
  name: "作品名称",
  summary: "简介",
  description: "详细介绍",
  pre_prompt: "主提示词",
  opening: "开场白",
  suggested: "建议提问",
  world: "世界书",
  pre_text: "前置词",
  post_text: "后置词",
} as const;

/** What a work is called that its author hasn't named yet. */
export const GIVEN_NAME = /^未命名(?:作品|角色卡|世界)$/;

export const workLanguages = ["简体中文", "繁體中文", "English", "日本語", "한국어"];

export const workAudiences = ["通用", "男性向", "女性向"];

/** Voices of the speech service by their id. */
export const studioVoices = [
  { id: "", label: "默认音色" },
  ...chatVoices.map(({ id, label }, place) => ({ id, label: place === 0 ? `${label}（默认）` : label })),
];

/** What others may add to a work, by its `mod_permission`. */
export const modPermissionLevels = [
  "不允许使用任何 Mod",
  "不允许添加非自己创作的所有 Mod",
  "不允许添加非自己创作的专用 Mod，公用 Mod 不做限制",
  "不做任何限制",
];

/** Rules from which an author can start. All are for what the model writes. */
export const regexPresets = [
  {
    name: "状态块提取",
    description: "把【状态栏】a|b|c|d【/状态栏】替换为自定义内容（$1~$4）",
    pattern: String.raw`【状态栏】([^|]+)\|([^|]+)\|([^|]+)\|([^|]+)【/状态栏】`,
    replacement: "<div>名字：$1 · 性别：$2 · 年龄：$3 · 等级：$4</div>",
    display_only: false,
  },
  {
    name: "清除状态标记",
    description: "仅隐藏【状态】标记（展示层）",
    pattern: String.raw`【状态】\s*`,
    replacement: "",
    display_only: true,
  },
  {
    name: "状态标签加粗",
    description: "把 名字：/性别：/年龄： 标签加粗",
    pattern: String.raw`(^|[|｜])(\s*)(名字|性别|年龄)\s*[:：]`,
    replacement: "$1$2<strong>$3：</strong>",
    display_only: true,
  },
  {
    name: "空行规整",
    description: "连续 3 个以上换行压缩为 1 个空行",
    pattern: String.raw`\n{3,}`,
    replacement: "\n\n",
    display_only: false,
  },
  {
    name: "过滤多余空格",
    description: "中文间连续空格合并为一个",
    pattern: " {2,}",
    replacement: " ",
    display_only: false,
  },
].map(rule => ({ ...rule, target: "ai" }));
