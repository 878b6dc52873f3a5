import type { MaterialPlugin, OfficeBot } from "../../contract/office";
import { keepEntries } from "../../kit/dialogs";
import { entries, entry, lists, option, selectField, textField, tick, trimmedEntry } from "../../kit/form-fields";
import { type Acts, html, type Markup } from "../../kit/markup";
import { button, dotted } from "../../kit/world-ui";
import type { BotChats } from "./office-chat";
import { botDefinition, pluginDefinition, portableBot, portablePlugin } from "./office-definitions";
import type { OfficePage } from "./office-page";
import { addPlugin, describePlugin, pluginManager, pluginNote, purposes } from "./office-plugins";
import { kinds, memoryOf, pluginEnabled, workspaceKey } from "./office-store";
import { options, showNew, userText } from "./office-view";
import { selftestPlugin } from "./plugin-runner";

export const botsPage = (page: OfficePage): Markup => html`
  <header class="of-head">
    <div><h2>Bot 团队</h2><p class="l-muted">配置角色分工、模型和可使用的材料插件。</p></div>
    <div class="ui-actions">${button("import-bot", "导入 Bot", "", "")}${button("edit-bot", "＋ 新建 Bot", "", "primary")}</div>
  </header>
  <div class="of-cards">${page.store.bots.map((bot, at) => botCard(page, bot, at))}</div>`;

function botCard({ ctx, store }: OfficePage, bot: OfficeBot, place: number): Markup {
  const { id, name, role, connectionId, enabled, archived } = bot;
  const plugins = store.plugins.filter(plugin => bot.plugins.includes(plugin.id));
  const connection = ctx.db.settings.connections.find(one => one.id === connectionId);
  const model = connection
    ? userText(connection.name)
    : html`<span>${connectionId ? "连接已移除" : "继承任务主模型"}</span>`;
  const state = archived ? "已归档" : enabled ? "已启用" : "已停用";
  return html`<article class="of-bot" data-key="${id}" data-state="${archived ? "archived" : enabled ? "on" : "off"}">
    <span class="wr-avatar" data-tone="${place % 3}" aria-hidden="true" translate="no">${[...name][0]}</span>
    <h3 translate="no">${name}</h3>
    <span class="of-status ${enabled && "done"}">${state}</span>
    <p translate="no">${role}</p>
    <small>${dotted(model, html`${plugins.length} <span>个插件</span>`)}</small>
    <div class="ui-actions">
      ${button("bot-chat", "对话", id, "text")}
      ${button("edit-bot", "配置", id, "text")}
      ${button("use-bot", "任务", id, "text")}
      ${button("export-bot", "导出", id, "text")}
      ${button("duplicate-bot", "复制", id, "text")}
      ${button("archive-bot", archived ? "还原" : "归档", id, "text")}
    </div>
  </article>`;
}

export const pluginsPage = ({ store }: OfficePage): Markup => html`
  <header class="of-head">
    <div><h2>材料插件</h2><p class="l-muted">插件仅处理任务内选中的材料，读取范围由工作台限定。</p></div>
    <div class="ui-actions">
      ${button("describe-plugin", "描述工具", "", "")}
      ${button("import-plugin", "导入 JSON", "", "")}
      ${button("edit-plugin", "＋ 新建插件", "", "primary")}
    </div>
  </header>
  <section>${store.plugins.map(plugin => {
    const { id, name, kind } = plugin;
    const isEnabled = pluginEnabled(store, id, store.workspaceId);
    return html`<div class="ui-line" data-key="${id}" role="group" aria-label="${name}">
      <div><b translate="no">${name}</b><small>${purposes[kind]}</small><small class="la-fixed">${pluginNote(plugin)}</small></div>
      <div class="ui-actions">
        <button type="button" class="wr-btn text" data-act="toggle-plugin" data-id="${id}">
          <span class="of-status ${isEnabled && "done"}"><span><span>${isEnabled ? "已启用" : "已停用"}</span> · <span>管理</span></span></span>
        </button>
        ${button("export-plugin", "导出", id, "text")}
      </div>
    </div>`;
  })}</section>`;

export function teamActs(page: OfficePage, chats: BotChats): Acts {
  const { ctx, store, ask, popup, change, show } = page;
  const onBot = (act: (bot: OfficeBot) => unknown) => (id: string) => {
    const bot = store.bots.find(one => one.id === id);
    return bot && act(bot);
  };
  const onPlugin = (act: (plugin: MaterialPlugin) => unknown) => (id: string) => {
    const plugin = store.plugins.find(one => one.id === id);
    return plugin && act(plugin);
  };
  const addBot = async (bot: OfficeBot) => {
    const { bots } = store;
    await change(store, ({ bots }) => ({ bots: [...bots, bot] }));
    showNew(ctx, store.bots, bots);
  };
  const exportAs = (title: string, definition: unknown) =>
    ask("exportDefinition", { workspaceId: store.workspaceId, title, definition });

  return {
    "edit-bot": id =>
      botDialog(
        page,
        store.bots.find(bot => bot.id === id),
      ),
    "duplicate-bot": onBot(async bot => {
      const copy: OfficeBot = {
        ...structuredClone(bot),
        id: crypto.randomUUID(),
        name: `${bot.name} 副本`,
        archived: false,
        enabled: true,
      };
      await addBot(copy);
      botDialog(page, copy);
    }),
    "archive-bot": onBot(bot => change(bot, { archived: !bot.archived, enabled: !!bot.archived })),
    "bot-chat": onBot(bot => chats.openBotChat(page, bot)),
    "use-bot": onBot(async bot => {
      if (!bot.enabled) throw new Error("请先启用这个 Bot");
      await ctx.writes.change(page.draft(), { mode: "bot", botIds: [bot.id] });
      show({ page: "work", taskId: "" });
    }),
    async "import-bot"() {
      const file = await ask("importDefinition");
      if (!file) return;
      const bot = botDefinition(file, store.plugins);
      await addBot({ ...bot, id: crypto.randomUUID() });
      const isWhole = bot.plugins.length === (file as { plugins: string[] }).plugins.length;
      ctx.toast(isWhole ? "已导入 Bot" : "已导入 Bot，未安装的插件未绑定");
    },
    "export-bot": onBot(bot => exportAs(bot.name, portableBot(bot))),

    "describe-plugin": () => describePlugin(page),
    "edit-plugin": () => pluginDialog(page),
    async "import-plugin"() {
      const file = await ask("importDefinition");
      if (!file) return;
      const definition = pluginDefinition(file);
      const { ok, output } = selftestPlugin(definition);
      const body = html`<div class="of-lines">
        <p>${dotted(userText(definition.name), `v${definition.release}`)}</p>
        <p>能力 · <span>${kinds.get(definition.kind)}</span></p>
        <p>权限 · <span>仅处理本任务选中的材料</span></p>
        <p>示例自测 · <span class="of-status ${ok ? "done" : "failed"}">${ok ? "已通过" : "未通过"}</span></p>
        <pre translate="no">${output}</pre>
      </div>`;
      popup("安装 / 升级材料插件", body, "安装版本", () => addPlugin(page, definition));
    },
    "toggle-plugin": id => pluginManager(page, id),
    "export-plugin": onPlugin(plugin => exportAs(plugin.name, portablePlugin(plugin))),
  };
}

function botDialog({ ctx, store, popup, change }: OfficePage, bot: OfficeBot | undefined): void {
  const { workspaceId } = store;
  const key = workspaceKey(workspaceId);
  const body = html`<div class="of-form">
    ${textField("name", "名称", { required: true, max: 60, value: bot?.name })}
    ${textField("role", "职责", { required: true, max: 4000, rows: 4, face: "hand", value: bot?.role })}
    ${textField("example", "岗位示例", { max: 2000, rows: 2, face: "hand", value: bot?.example })}
    ${textField("acceptance", "验收标准", { max: 2000, rows: 2, face: "hand", value: bot?.acceptance })}
    ${textField("memory", "本项目记忆（仅当前工作区）", {
      max: 3000,
      rows: 2,
      face: "hand",
      value: bot && memoryOf(store, workspaceId, bot.id),
    })}
    ${selectField("connection", "使用模型", html`${option("", "继承任务主模型")}${options(ctx.db.settings.connections, bot?.connectionId)}`)}
    <fieldset class="of-scope"><legend>允许使用的插件</legend>
      ${store.plugins.map(({ id, name }) => tick("plugin", userText(name), bot?.plugins.includes(id), id))}
    </fieldset>
    ${tick("enabled", "启用 Bot", bot?.enabled ?? true)}
  </div>`;
  const box = popup(bot ? "编辑 Bot" : "新建 Bot", body, "保存", async form => {
    const [name, role, example, acceptance] = ["name", "role", "example", "acceptance"].map(field =>
      entry(form, field),
    );
    const fields = {
      ...botDefinition(
        { type: "lt-office-bot", version: 1, plugins: entries(form, "plugin"), name, role, example, acceptance },
        store.plugins,
      ),
      connectionId: entry(form, "connection"),
      enabled: form.has("enabled"),
    };
    const id = bot?.id ?? crypto.randomUUID();
    const { bots } = store;
    await change(store, () => ({
      memory: { ...store.memory, [key]: { ...store.memory?.[key], [id]: trimmedEntry(form, "memory") } },
      bots: bot
        ? store.bots.map(one => (one.id === id ? { ...one, ...fields } : one))
        : [...store.bots, { id, ...fields }],
    }));
    showNew(ctx, store.bots, bots);
  });
  // What was written here and not saved must not turn up in another project.
  keepEntries(ctx, box, `${bot?.id ?? ""} ${key}`);
}

function pluginDialog(page: OfficePage): void {
  const body = html`<div class="of-form">
    ${textField("name", "插件名称", { required: true, max: 60 })}
    ${selectField("kind", "可用能力", html`${[...kinds].map(([kind, name]) => option(kind, name, kind === "keywords"))}`)}
    <div class="of-keywords">${textField("keywords", "检索关键词（逗号或换行分隔）", { rows: 2 })}</div>
    <div class="of-fields of-headers">
      ${textField("groupBy", "分组表头", { value: "部门", max: 64 })}
      ${textField("sumBy", "求和表头", { value: "金额", max: 64 })}
    </div>
    ${textField("example", "自测示例（可选）", { rows: 2, max: 5000 })}
    ${textField("expects", "自测预期输出片段", { max: 500 })}
    <p class="s-note">创建时先运行示例自测，再安装到本机。留空使用内置自测。</p>
  </div>`;
  const box = page.popup("新建材料插件", body, "创建插件", form => {
    const fields = ["name", "kind", "groupBy", "sumBy", "example", "expects"].map(name => [name, entry(form, name)]);
    return addPlugin(
      page,
      pluginDefinition({
        ...Object.fromEntries(fields),
        type: "lt-office-plugin",
        version: 1,
        permission: "selected-material",
        keywords: lists(form.get("keywords")),
      }),
    );
  });
  keepEntries(page.ctx, box, "");
}
