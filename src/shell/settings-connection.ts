import { keptBeside } from "../../contract/kept-beside";
import type { Currency, Library, ModelConnection, Protocol } from "../../contract/library";
import { normaliseBaseUrl } from "../../contract/model-address";
import { type EntryKeeper, keepEntries } from "../../kit/dialogs";
import { failureText } from "../../kit/failures";
import { choices, selectField, tick } from "../../kit/form-fields";
import { element, html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";

const protocolNames: Record<Protocol, { label: string; address: string }> = {
  openai: { label: "Chat Completions（兼容）", address: "http://127.0.0.1:11434/v1" },
  anthropic: { label: "Claude Messages", address: "https://api.anthropic.com/v1" },
  gemini: { label: "Gemini generateContent", address: "https://generativelanguage.googleapis.com/v1beta" },
};
const protocols = (Object.keys(protocolNames) as Protocol[]).map(value => ({ value, ...protocolNames[value] }));

const currencies: Currency[] = ["CNY", "USD", "EUR"];

/** New connections that weren't saved. A key is easily pasted into the wrong field, so nothing of them is stored. */
const begunIn = keptBeside((_db: Library): EntryKeeper => ({ db: { settings: {} }, save: async () => {} }));

/** Without a connection it adds one. */
export function editConnection(
  ctx: PageContext,
  old: ModelConnection | undefined,
  onSaved: () => void,
): HTMLDialogElement {
  // Fixed here, so that a second attempt after a failed save doesn't add a second connection.
  const id = old?.id ?? crypto.randomUUID();
  const form = connectionForm(old);
  const dialog = ctx.modal({
    title: old ? "编辑模型连接" : "添加模型连接",
    body: form,
    confirmLabel: "保存连接",
    async onConfirm() {
      const key = field(form, "key").value.trim();
      const connection = { id, ...readForm(form), hasKey: !!key || !!old?.hasKey };
      await saveConnection(ctx, old, connection, key);
      onSaved();
    },
  });
  form.addEventListener("submit", event => {
    event.preventDefault();
    dialog.querySelector<HTMLElement>("[data-confirm]")?.click();
  });
  if (!old) keepEntries(begunIn(ctx.db), dialog, "");
  return dialog;
}

function connectionForm(old: ModelConnection | undefined): HTMLFormElement {
  const protocol = protocols.find(({ value }) => value === old?.protocol)?.value ?? "openai";
  const currency = currencies.find(one => one === old?.currency) ?? "CNY";
  const form = element<HTMLFormElement>(html`
    <form class="s-form" novalidate autocomplete="off" spellcheck="false">
      <label class="ui-field"><span>连接名称</span>
        <input name="name" maxlength="80" value="${old?.name}" placeholder="例如：本机写作模型"></label>
      ${selectField(
        "protocol",
        "文本 API 协议",
        choices(
          protocols.map(({ value, label }) => [value, label]),
          protocol,
        ),
      )}
      <label class="ui-field"><span>API 基础地址</span>
        <input name="baseUrl" inputmode="url" dir="ltr" value="${old?.baseUrl}"></label>
      <label class="ui-field"><span>模型名称</span>
        <input name="model" value="${old?.model}" placeholder="填写服务提供的模型标识"></label>
      <label class="ui-field"><span>API 密钥</span>
        <input name="key" class="ui-secret" autocomplete="off"
          placeholder="${old ? "留空保留原密钥" : "本机服务可留空"}"></label>
      <p class="s-note">云端模型使用 HTTPS，密钥由本机系统加密保存。</p>
      <details>
        <summary>用量与估算费用</summary>
        ${tick("streamUsage", "请求服务返回流式用量（需要接口支持）", old?.streamUsage)}
        <div class="s-grid">
          <label class="ui-field"><span>每百万输入 token 价格</span>
            <input name="inputPrice" type="number" min="0" step="any" value="${old?.inputPrice}"></label>
          <label class="ui-field"><span>每百万输出 token 价格</span>
            <input name="outputPrice" type="number" min="0" step="any" value="${old?.outputPrice}"></label>
          ${selectField(
            "currency",
            "报价币种",
            choices(
              currencies.map(value => [value, value]),
              currency,
            ),
          )}
        </div>
      </details>
      <button type="submit" hidden></button>
    </form>`);
  const chosen = field(form, "protocol");
  const address = field(form, "baseUrl");
  const usage = field(form, "streamUsage").closest("label") as HTMLElement;
  const follow = () => {
    address.placeholder = protocols.find(({ value }) => value === chosen.value)?.address ?? "";
    usage.hidden = chosen.value !== "openai";
  };
  follow();
  chosen.addEventListener("change", () => {
    const isTyped = address.value && !protocols.some(one => one.address === address.value);
    follow();
    if (!isTyped) address.value = address.placeholder;
  });
  return form;
}

const field = (form: HTMLFormElement, name: string): HTMLInputElement =>
  form.elements.namedItem(name) as HTMLInputElement;

function readForm(form: HTMLFormElement): Omit<ModelConnection, "id"> {
  const text = (name: string) => field(form, name).value.trim();
  for (const name of ["name", "baseUrl", "model"])
    if (!text(name)) refuse(field(form, name), "请填写名称、地址和模型。");
  return {
    name: text("name"),
    baseUrl: readAddress(field(form, "baseUrl")),
    model: text("model"),
    protocol: text("protocol") as Protocol,
    inputPrice: readPrice(field(form, "inputPrice")),
    outputPrice: readPrice(field(form, "outputPrice")),
    currency: text("currency") as Currency,
    streamUsage: field(form, "streamUsage").checked,
  };
}

function refuse(field: HTMLInputElement, sentence: string): never {
  const fold = field.closest("details");
  if (fold) fold.open = true;
  field.focus();
  throw new Error(sentence);
}

function readAddress(field: HTMLInputElement): string {
  const address = field.value.trim();
  try {
    normaliseBaseUrl(address);
  } catch (error) {
    refuse(field, URL.canParse(address) ? "请使用 HTTPS 地址或本机模型地址。" : failureText(error));
  }
  return new URL(address).href.replace(/\/$/, "");
}

function readPrice(field: HTMLInputElement): number | null {
  // What isn't a number reads as an empty value.
  if (!field.value && !field.validity.badInput) return null;
  if (!(field.valueAsNumber >= 0)) refuse(field, "单价应为非负数字。");
  return field.valueAsNumber;
}

/** The key belongs to an address, so it is stored before the connection that needs it. */
async function saveConnection(
  ctx: PageContext,
  old: ModelConnection | undefined,
  connection: ModelConnection,
  key: string,
): Promise<void> {
  const { id, baseUrl } = connection;
  // The key store sees through different ways to write one address.
  const isMoved = !!old && normaliseBaseUrl(old.baseUrl) !== normaliseBaseUrl(baseUrl);
  if (isMoved && old.hasKey && !key) throw new Error("地址已更换，请输入新服务的密钥，或另建本机连接。");
  if (key) await ctx.api.modelKey({ id, baseUrl, key });
  try {
    await ctx.writes.turn(writes => {
      const { connections } = ctx.db.settings;
      const place = connections.findIndex(one => one.id === id);
      const changed = place < 0 ? [...connections, connection] : connections.with(place, connection);
      return writes.setSetting("connections", changed);
    });
  } catch (error) {
    // No key stays behind without its connection; what the user must read is why the save failed.
    if (key && (isMoved || !old?.hasKey)) await ctx.api.modelKey({ id, baseUrl, key: "" }).catch(() => {});
    throw error;
  }
  if (isMoved) await ctx.api.modelKey({ id, baseUrl: old.baseUrl, key: "" });
}
