import { cloneTree } from "../../contract/clone-tree";
import { parseJson } from "../../contract/loose-values";
import type { MaterialPlugin, Office, PluginDefinition, PluginKind, TaskStatus } from "../../contract/office";
import { asDanger, keepEntries } from "../../kit/dialogs";
import { entry, textField } from "../../kit/form-fields";
import { fill, html, type Markup, trusted } from "../../kit/markup";
import { button, dotted } from "../../kit/world-ui";
import type { OfficeContext } from "./office-context";
import { pluginDefinition, portablePlugin } from "./office-definitions";
import { isTableKind, kinds, pluginEnabled, workspaceKey } from "./office-store";
import { agrees, runInDialog, showNew, userText } from "./office-view";
import { type SelfTest, selftestPlugin, usualTest } from "./plugin-runner";

const MOST_HISTORY = 8;

/** Installs a plugin, or a higher release of one that is there. Nothing that fails its own test comes in. */
export function installPlugin(plugins: MaterialPlugin[], definition: PluginDefinition): MaterialPlugin[] {
  const { ok, expected } = selftestPlugin(definition);
  if (!ok) throw new Error(`新版自测未通过，已保留现有版本。预期片段：${expected}`);
  const { packageId } = definition;
  const installed = packageId && plugins.find(plugin => (plugin.packageId || plugin.id) === packageId);
  if (!installed) return [...plugins, { ...definition, id: packageId ?? crypto.randomUUID(), enabled: true }];
  if ((definition.release ?? 1) <= (installed.release || 1)) throw new Error("已安装相同或更高版本");
  const history = [...(installed.history ?? []), portablePlugin(installed)].slice(-MOST_HISTORY);
  return plugins.map(plugin => (plugin === installed ? redefined(installed, definition, history) : plugin));
}

/** The same in the store, where the user sees it. */
export async function addPlugin({ ctx, store, change }: OfficeContext, definition: PluginDefinition): Promise<void> {
  const { plugins } = store;
  await change(store, ({ plugins }) => ({ plugins: installPlugin(plugins, definition) }));
  showNew(ctx, store.plugins, plugins);
}

/** The plugin with another definition. Nothing of the one before stays, or the plugin could no longer travel. */
const redefined = (
  { id, enabled }: MaterialPlugin,
  definition: PluginDefinition,
  history: PluginDefinition[],
): MaterialPlugin => ({ ...cloneTree(definition), id, enabled, history });

/** The release before, which must still pass its own test. */
function rolledBack(plugin: MaterialPlugin): MaterialPlugin {
  const history = [...(plugin.history ?? [])];
  const last = history.pop();
  if (!last || !selftestPlugin(last).ok) throw new Error("旧版本自测未通过");
  return redefined(plugin, last, history);
}

const waiting: TaskStatus[] = ["running", "queued", "interrupted", "failed"];

const named = (names: string[]): Markup =>
  names.length > 0 ? userText(names.join("、")) : html`<span class="la-fixed">无</span>`;

export function pluginManager(office: OfficeContext, id: string): void {
  const { ctx, store, popup, change } = office;
  const find = () => store.plugins.find(plugin => plugin.id === id);
  const plugin = find();
  if (!plugin) return;
  const { workspaceId } = store;
  const key = workspaceKey(workspaceId);
  const isEnabled = pluginEnabled(store, id, workspaceId);
  const kind = kinds.get(plugin.kind);
  const bots = store.bots.filter(bot => bot.plugins.includes(id)).map(({ name }) => name);
  const tasks = store.tasks
    .filter(task => task.workspaceId === workspaceId && waiting.includes(task.status))
    .filter(task => task.plugins.some(copy => copy.id === id))
    .map(({ title }) => title);
  const box = popup(
    userText(plugin.name),
    html`<div class="of-lines">
        <p>版本 ${dotted(plugin.release || 1, html`<span>${kind}</span>`)}</p>
        <p>依赖 · 应用内置的${kind}工具。权限 · 读取所选材料。</p>
        <p>使用岗位 · ${named(bots)}</p>
        <p>当前工作区待运行任务 · ${named(tasks)}</p>
      </div>
      <div class="ui-actions of-row">
        ${button("scope", isEnabled ? "在此项目停用" : "在此项目启用", "", "small")}
        ${button("test", "运行自测", "", "small")}
        ${button("draft", "起草新版", "", "small")}
        ${!!plugin.history?.length && button("roll-back", "回滚上一版", "", "small")}
        ${button("uninstall", "卸载", "", "small")}
      </div>
      <div class="of-trial" role="status"></div>`,
  );

  const replace = (next: (plugin: MaterialPlugin) => MaterialPlugin) =>
    change(store, ({ plugins }) => ({ plugins: plugins.map(one => (one.id === id ? next(one) : one)) }));
  const acts: Record<string, () => unknown> = {
    test: () => showTrial(box, selftestPlugin(find() ?? plugin)),
    draft() {
      const draft = portablePlugin(find() ?? plugin);
      const release = (draft.release ?? 1) + 1;
      editPluginDraft(office, { ...draft, release }, `${id} ${release}`, () => box.close());
    },
    async scope() {
      const scope = { ...store.pluginScopes[key], [id]: !pluginEnabled(store, id, workspaceId) };
      await change(store, ({ pluginScopes }) => ({ pluginScopes: { ...pluginScopes, [key]: scope } }));
      box.close();
    },
    async "roll-back"() {
      if (!(await agrees(popup, "回滚上一版？", "现在这一版的配置会被替换，确认后无法找回。", "回滚"))) return;
      await replace(rolledBack);
      box.close();
    },
    uninstall() {
      const users = bots.length > 0 ? userText(bots.join("、")) : "没有岗位";
      const question = html`<p>${users}。卸载后新运行将不能使用此插件，旧任务仍可查阅。</p>`;
      const confirm = popup(html`卸载 ${userText(plugin.name)}`, question, "卸载插件", async () => {
        await change(store, ({ plugins }) => ({ plugins: plugins.filter(one => one.id !== id) }));
        box.close();
      });
      asDanger(confirm);
    },
  };
  runInDialog(ctx, box, acts);
}

function showTrial(box: HTMLDialogElement, { ok, expected, sample, output }: SelfTest): void {
  const area = box.querySelector(".of-trial");
  if (!area) return;
  fill(
    area,
    html`<p><span class="of-status ${ok ? "done" : "failed"}">${ok ? "通过" : "未通过"}</span> · 预期包含「${userText(expected)}」</p>
      <h4>示例输入</h4><pre translate="no">${sample}</pre>
      <h4>实际输出</h4><pre translate="no">${output}</pre>`,
  );
}

function editPluginDraft(
  office: OfficeContext,
  draft: PluginDefinition,
  about?: string,
  onInstalled?: () => void,
): void {
  const { ctx, popup } = office;
  // The same wish makes a package of its own each time.
  const isProposed = about === undefined;
  const body = html`<div class="of-form">
    <label class="ui-field"><span>声明式配置</span><textarea class="ui-sheet code" name="draft" rows="16" spellcheck="false" required ${isProposed && trusted("data-proposed")}>${JSON.stringify(draft, null, 2)}</textarea></label>
    <div>${button("try", "用示例试跑", "", "small")}</div>
    <div class="of-trial" role="status"></div>
  </div>`;
  const box = popup("审阅插件草稿", body, "自测并安装", async form => {
    await addPlugin(office, readDraft(entry(form, "draft")));
    onInstalled?.();
  });
  keepEntries(ctx, box, about ?? draft.name);
  // A trial says nothing of what is written after it.
  box.addEventListener("input", () => box.querySelector(".of-trial")?.replaceChildren());
  const text = () => box.querySelector<HTMLTextAreaElement>("[name=draft]")?.value ?? "";
  runInDialog(ctx, box, { try: () => showTrial(box, selftestPlugin(readDraft(text()))) });
}

const readDraft = (text: string): PluginDefinition =>
  pluginDefinition(parseJson(text, "配置不是有效的 JSON，请检查括号、引号和逗号。"));

/** The first words that a wish holds tell its kind. */
const wishes: [words: RegExp, kind: PluginKind][] = [
  [/多表|对账|核对.*表|对比.*表/, "csvcompare"],
  [/汇总|求和|分组|csv/i, "csvsum"],
  [/数字|日期/, "numbers"],
  [/字符|行数|统计/, "stats"],
  [/检索|关键词|查找/, "keywords"],
  [/摘录|首行|大纲/, "outline"],
];

/** A plugin that does what a person has asked for in their own words. */
export function draftPlugin(wish: string): PluginDefinition {
  const name = wish.trim();
  const kind = wishes.find(([words]) => words.test(name))?.[1];
  if (!kind) throw new Error("可用模板包括 CSV 分组求和、数字摘录、统计、关键词检索与首行摘录。请说明其中一种操作。");
  const draft: PluginDefinition = {
    type: "lt-office-plugin",
    version: 1,
    name,
    permission: "selected-material",
    kind,
    packageId: crypto.randomUUID(),
    release: 1,
    keywords: kind === "keywords" ? ["待确认"] : [],
    ...(isTableKind(kind) && { groupBy: "部门", sumBy: "金额" }),
  };
  const [example, expects] = usualTest(draft);
  return { ...draft, example, expects };
}

export function describePlugin(office: OfficeContext): void {
  const body = html`<div class="of-form">
    ${textField("wish", "这项工具要做什么？", { required: true, max: 200, placeholder: "例如：按部门汇总 CSV 金额" })}
    <p class="s-note">从本地工具模板生成可编辑的配置、权限与自测样例。</p>
  </div>`;
  const box = office.popup("描述工具", body, "生成草稿", form =>
    editPluginDraft(office, draftPlugin(entry(form, "wish"))),
  );
  keepEntries(office.ctx, box, "");
}

export const purposes: Record<PluginKind, string> = {
  outline: "摘出每份材料开头的几行",
  numbers: "找出有数字的行",
  keywords: "找出有关键词的行",
  stats: "数出每份材料的字数和行数",
  csvsum: "把表格里的数按组相加",
  csvcompare: "核对几张表的数是否一致",
};

/** What the plugin list says of a kind and its words. */
export const pluginNote = ({ kind, keywords }: MaterialPlugin): Markup =>
  dotted(
    html`<span>${kinds.get(kind)}</span>`,
    html`<span>读取选中材料</span>`,
    keywords?.length > 0 && userText(keywords.join("、")),
  );

export const installedIn = (store: Office): MaterialPlugin[] =>
  store.plugins.filter(({ id }) => pluginEnabled(store, id, store.workspaceId));
