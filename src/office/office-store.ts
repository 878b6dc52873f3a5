import type { Library } from "../../contract/library";
import type { MaterialPlugin, Office, OfficeBot, PluginKind, TaskDraft, TaskSource } from "../../contract/office";

/** The material kinds and their names, in the order in which they are offered. */
export const kinds = new Map<PluginKind, string>([
  ["outline", "首行摘录"],
  ["numbers", "数字与日期"],
  ["keywords", "关键词检索"],
  ["stats", "材料统计"],
  ["csvsum", "CSV 分组求和"],
  ["csvcompare", "多表数值核对"],
]);

/** The office of a library, completed in place. A list that is there stays as it is, also when it is empty. */
export function officeStore(db: Pick<Library, "office">): Office {
  const store = db.office as Partial<Office>;
  store.spaces ||= [];
  store.tasks ||= [];
  store.bots ||= defaultBots();
  store.plugins ||= defaultPlugins();
  store.flows ||= [];
  store.schedules ||= [];
  store.pluginScopes ||= {};
  store.workspaceId ||= "";
  store.master ||= "";
  return store as Office;
}

const defaultBots = (): OfficeBot[] => [
  bot("research", "资料研究员", "从材料中提取关键事实，保留出处和待确认事项。", ["outline", "keywords"]),
  bot("review", "数据核对员", "核对数字、日期、口径和相互冲突的说法，列出来源行。", ["numbers", "stats"]),
  bot("editor", "交付编辑", "组织内容，检查结构、读者和行动项，交付可使用的草稿。", ["outline"]),
];

const bot = (id: string, name: string, role: string, plugins: PluginKind[]): OfficeBot => ({
  id,
  name,
  role,
  plugins,
  connectionId: "",
  enabled: true,
});

const defaultPlugins = (): MaterialPlugin[] =>
  [...kinds].map(([kind, name]) => ({
    id: kind,
    name,
    kind,
    enabled: true,
    permission: "selected-material",
    keywords: kind === "keywords" ? ["风险", "待确认", "延期", "待办"] : [],
    ...(isTableKind(kind) && { groupBy: "部门", sumBy: "金额" }),
  }));

export const isTableKind = (kind: PluginKind): boolean => kind === "csvsum" || kind === "csvcompare";

/** Goals of tasks to begin with, by their names. */
export const templates = new Map([
  ["整理项目周报", "根据材料整理项目周报，列出本周进展、风险和下周行动，引用事实来源。"],
  ["核对数据与风险", "核对材料中的数字、日期和口径，列出冲突、风险及待确认事项。"],
  ["提炼会议行动项", "根据会议材料提炼决定和行动项，列出负责人、截止时间和原文依据。"],
]);

/** The goal of a task that is made of a conversation. */
export const chatGoal = "根据对话整理交付稿。";

export const freshDraft = (): TaskDraft => ({ prompt: "", mode: "team", sources: [], budget: 8 });

/** Under which a workspace keeps its draft, switches, memories and conversations. */
export const workspaceKey = (workspaceId: string): string => workspaceId || "_";

/** What a bot is told of the project in a workspace. */
export const memoryOf = (store: Office, workspaceId: string, botId: string): string =>
  store.memory?.[workspaceKey(workspaceId)]?.[botId] ?? "";

export function pluginEnabled(store: Office, id: string, workspaceId: string): boolean {
  const plugin = store.plugins.find(one => one.id === id);
  if (!plugin) return false;
  const scope = store.pluginScopes[workspaceKey(workspaceId)];
  return (scope && Object.hasOwn(scope, id) ? scope[id] : plugin.enabled) ?? false;
}

/** The text without the white space around it. */
export function expectText(value: unknown, name: string, max: number): string {
  if (typeof value !== "string" || !value.trim() || value.length > max) throw new Error(`${name}为空或超过 ${max} 字`);
  return value.trim();
}

/** What models are told that a source is: its folder may say what its name doesn't, such as the year. */
export const placeOf = ({ name, path }: Pick<TaskSource, "name" | "path">): string => path || name;
