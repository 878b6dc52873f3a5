import { isRecord, isReserved } from "../../contract/loose-values";
import type { BotDefinition, MaterialPlugin, OfficeBot, PluginDefinition, PluginKind } from "../../contract/office";
import { expectText, isTableKind, kinds } from "./office-store";

const PLUGIN_KEYS = new Set([
  ...["type", "version", "kind", "name", "permission", "keywords", "packageId", "release"],
  ...["groupBy", "sumBy", "example", "expects"],
]);

/** A plugin's definition in its one form, or a refusal of what a file, a form or a text holds. */
export function pluginDefinition(raw: unknown): PluginDefinition {
  if (
    !isRecord(raw) ||
    raw.type !== "lt-office-plugin" ||
    raw.version !== 1 ||
    !kinds.has(raw.kind as PluginKind) ||
    raw.permission !== "selected-material"
  )
    throw new Error("需要 v1 声明式插件，权限为 selected-material");
  if (!Object.keys(raw).every(key => PLUGIN_KEYS.has(key))) throw new Error("插件包含未支持的字段");

  const kind = raw.kind as PluginKind;
  const keywords = readKeywords(raw.keywords);
  if (kind === "keywords" && keywords.length === 0) throw new Error("关键词检索插件需要至少一个关键词");
  if (raw.packageId !== undefined && !isPackageId(raw.packageId)) throw new Error("插件包 ID 无效");
  const release = raw.release ?? 1;
  if (!Number.isInteger(release) || (release as number) < 1 || (release as number) > 99_999)
    throw new Error("版本号需要为正整数");
  const headers = isTableKind(kind) && {
    groupBy: expectText(raw.groupBy || "部门", "分组表头", 64),
    sumBy: expectText(raw.sumBy || "金额", "数值表头", 64),
  };
  if (!raw.example !== !raw.expects) throw new Error("自测需要同时指定示例与预期片段");
  return {
    type: "lt-office-plugin",
    version: 1,
    name: expectText(raw.name, "插件名称", 60),
    kind,
    permission: "selected-material",
    keywords,
    ...(raw.packageId !== undefined && { packageId: raw.packageId }),
    release: release as number,
    ...headers,
    ...(!!raw.example && {
      example: expectText(raw.example, "自测示例", 5000),
      expects: expectText(raw.expects, "预期片段", 500),
    }),
  };
}

function readKeywords(value: unknown): string[] {
  const isKeyword = (word: unknown): word is string =>
    typeof word === "string" && word.trim() !== "" && word.length <= 64;
  if (value === undefined) return [];
  if (!Array.isArray(value) || value.length > 20 || !value.every(isKeyword)) throw new Error("关键词格式不正确");
  return value.map(word => word.trim());
}

const isPackageId = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_-]{1,64}$/.test(value) && !isReserved(value);

/** The definition under which an installed plugin travels. */
export const portablePlugin = (plugin: MaterialPlugin): PluginDefinition =>
  pluginDefinition({
    type: "lt-office-plugin",
    version: 1,
    name: plugin.name,
    kind: plugin.kind,
    keywords: plugin.keywords ?? [],
    permission: "selected-material",
    packageId: plugin.packageId || plugin.id,
    release: plugin.release || 1,
    ...(plugin.groupBy && { groupBy: plugin.groupBy, sumBy: plugin.sumBy }),
    ...(plugin.example && { example: plugin.example, expects: plugin.expects }),
  });

/** A new bot without its id. Plugins that aren't installed are left out; the caller tells the user. */
export function botDefinition(raw: unknown, plugins: MaterialPlugin[]): Required<Omit<OfficeBot, "id" | "archived">> {
  if (!isRecord(raw) || raw.type !== "lt-office-bot" || raw.version !== 1 || !arePluginIds(raw.plugins))
    throw new Error("Bot 配置格式不正确");
  return {
    name: expectText(raw.name, "Bot 名称", 60),
    role: expectText(raw.role, "Bot 职责", 4000),
    example: raw.example ? expectText(raw.example, "岗位示例", 2000) : "",
    acceptance: raw.acceptance ? expectText(raw.acceptance, "验收标准", 2000) : "",
    plugins: raw.plugins.filter(id => plugins.some(plugin => plugin.id === id)),
    connectionId: "",
    enabled: true,
  };
}

const arePluginIds = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length <= 30 && value.every(id => typeof id === "string");

/** Connection, switches and memory stay at home. */
export const portableBot = ({ name, role, plugins, acceptance, example }: OfficeBot): BotDefinition => ({
  type: "lt-office-bot",
  version: 1,
  name,
  role,
  plugins,
  acceptance: acceptance ?? "",
  example: example ?? "",
});
