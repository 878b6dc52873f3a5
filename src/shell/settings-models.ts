import { type Chat, ROOM_FOR_THOUGHTS } from "../../contract/chat";
import { uiLanguages } from "../../contract/languages";
import type { MediaModelKind, ModelConnection } from "../../contract/library";
import { asDanger, holdFocus } from "../../kit/dialogs";
import { failureText } from "../../kit/failures";
import { choices, type Option, selectField } from "../../kit/form-fields";
import { icon } from "../../kit/icons";
import { type Acts, html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { redraw } from "../../kit/world-redraw";
import { editConnection } from "./settings-connection";
import type { SettingsFrame } from "./settings-frame";

/** What a model can be chosen for, by the group under which its calls are logged. */
export const groups = new Map([
  ["worlds", "世界叙事"],
  ["bonds", "vozi"],
  ["office", "办公主模型"],
  ["create", "创作辅助"],
]);

const media: [kind: MediaModelKind, service: string, model: string][] = [
  ["image", "插图服务", "图像模型名称"],
  ["audio", "配音服务", "语音模型名称"],
  ["transcription", "角色通话转录服务", "转录模型名称"],
];

/** Languages under their own names, by which models know them too. */
const languages = uiLanguages.map(({ code, native }) => (code === "zh-Hans" ? "中文" : native));

export function showModels(page: HTMLElement, ctx: PageContext): void {
  const { connections, routes, mediaModels, generationLanguage } = ctx.db.settings;
  const names = connections.map(({ id, name }): Option => [id, name, true]);
  /** A connection that is gone counts as none. */
  const chosen = (id = "") => (connections.some(one => one.id === id) ? id : "");
  const first: Option = ["", "使用第一个连接"];
  const none: Option = ["", "请选择连接"];
  const spoken: Option[] = [["", "遵循作品或任务要求"], ...languages.map((name): Option => [name, name, true])];
  redraw(
    page,
    html`
      <p class="s-note">连接自己的云端 API 或本机模型服务。文本连接支持 Chat Completions、Claude Messages 和 Gemini。</p>
      ${connections.map(({ id }) => html`<div class="ui-line" data-key="${id}"></div>`)}
      <div class="ui-actions">
        <button type="button" class="wr-btn ${!connections.length && "primary"}" data-act="add">
          ${icon("plus", 16)}<span>添加模型连接</span>
        </button>
      </div>
      ${
        connections.length > 0 &&
        html`<section data-key="routes">
          <h3>模块默认模型</h3>
          <div class="s-rows">
            ${[...groups].map(([group, label]) => selectField({ "data-route": group }, label, choices([first, ...names], chosen(routes[group]))))}
          </div>
        </section>`
      }
      <section data-key="media">
        <h3>游玩图片与配音</h3>
        <p class="s-note">为剧情插图和配音分别指定模型。点击生成时使用所选服务的额度。</p>
        <div class="s-grid">
          ${media.map(
            ([kind, service, model]) => html`
              ${selectField({ "data-media": kind, "data-part": "connectionId" }, service, choices([none, ...names], chosen(mediaModels?.[kind]?.connectionId)))}
              <label class="ui-field"><span>${model}</span><input data-media="${kind}" data-part="model" maxlength="180"
                value="${mediaModels?.[kind]?.model}" placeholder="服务提供商的模型标识" autocomplete="off" spellcheck="false"></label>`,
          )}
        </div>
      </section>
      <section class="s-rows">${selectField({ "data-setting": "generationLanguage" }, "生成语言", choices(spoken, generationLanguage))}</section>`,
  );
  // Where a connection has gone, another one has come in its place.
  for (const option of page.querySelectorAll("option")) option.selected = option.defaultSelected;
  connections.forEach(drawConnection);
}

/** How the last test of a connection went, or that it still goes on. One that was edited is another connection. */
const trials = new WeakMap<ModelConnection, Trial>();
interface Trial {
  isRunning?: boolean;
  label?: string;
  failure?: string;
}

function drawConnection(connection: ModelConnection): void {
  const { id, name, model, baseUrl } = connection;
  const { isRunning, label = "测试", failure } = trials.get(connection) ?? {};
  const row = document.querySelector(`.s-page > [data-key="${CSS.escape(id)}"]`);
  if (!row) return;
  redraw(
    row,
    html`
      <div><b translate="no">${name}</b><small translate="no">${model} · ${baseUrl}</small>${failure && html`<small class="failed">${failure}</small>`}</div>
      <div class="ui-actions" role="group" aria-label="${name}">
        <button type="button" class="wr-btn text" data-act="test" data-id="${id}" ${isRunning && "disabled"}>${label}</button>
        <button type="button" class="wr-btn text" data-act="edit" data-id="${id}">编辑</button>
        <button type="button" class="wr-btn text" data-act="remove" data-id="${id}">移除</button>
      </div>`,
  );
}

export function modelActs(frame: SettingsFrame): Acts {
  const { ctx } = frame;
  const find = (id: string) => ctx.db.settings.connections.find(one => one.id === id);

  const edit = (connection?: ModelConnection) =>
    editConnection(ctx, connection, () => {
      frame.redraw();
      ctx.toast("模型连接已保存");
    });

  return {
    add: () => edit(),
    edit: id => edit(find(id)),
    test(id) {
      const connection = find(id);
      return connection && test(ctx, connection);
    },
    remove(id) {
      const connection = find(id);
      if (!connection) return;
      const dialog = ctx.modal({
        title: "移除模型连接",
        body: html`<p><b translate="no">${connection.name}</b><span> 将从本机移除。使用此连接的模块将改用可用默认连接。</span></p>`,
        confirmLabel: "移除连接",
        async onConfirm() {
          await remove(ctx, connection);
          frame.redraw();
        },
      });
      asDanger(dialog);
      dialog.addEventListener("close", () => frame.focus(`[data-act=remove][data-id="${id}"], [data-act=add]`));
    },
  };
}

export const askForSign = (chat: Chat, connectionId: string): Promise<string> =>
  chat({
    connectionId,
    purpose: "连接测试",
    maxTokens: ROOM_FOR_THOUGHTS,
    messages: [{ role: "user", content: "Reply with OK." }],
  });

async function test({ api, db, toast }: PageContext, connection: ModelConnection): Promise<void> {
  const show = (trial: Trial) => {
    trials.set(connection, trial);
    if (db.settings.connections.includes(connection)) drawConnection(connection);
  };
  const giveBack = holdFocus();
  show({ isRunning: true, label: "连接中…" });
  try {
    await askForSign(api.chat, connection.id);
    show({ label: "测试成功" });
    toast("模型已返回有效回复");
  } catch (error) {
    show({ failure: failureText(error) });
    throw error;
  } finally {
    giveBack();
  }
}

async function remove(ctx: PageContext, { id, baseUrl }: ModelConnection): Promise<void> {
  await ctx.writes.change(ctx.db.settings, ({ connections, routes }) => {
    const kept = connections.filter(one => one.id !== id);
    const others = Object.fromEntries(Object.entries(routes).map(([group, to]) => [group, to === id ? "" : to]));
    return { connections: kept, routes: others };
  });
  await ctx.api.modelKey({ id, baseUrl, key: "" });
}
