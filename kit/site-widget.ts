import type { Book } from "../contract/library";
import { isRecord, numberOf, textOf } from "../contract/loose-values";
import { fieldValues } from "../story/people";
import { siteConfig } from "../story/site-story";
import { failureText, showFailure } from "./failures";
import { behindGate, hearFrame } from "./frame-messages";
import { element, html } from "./markup";
import type { PageContext } from "./page-context";
import { cutAtCode } from "./text-pieces";
import widgetRuntime from "./widget-runtime.js?raw";
import widgetSize from "./widget-size.js?raw";
import widgetStorage from "./widget-storage.js?raw";
import { widgetStyle } from "./widget-style";
import { button, dialog } from "./world-ui";

/** A small page that an author or a model wrote. */
export interface WidgetSource {
  html: string;
  css?: string;
  js?: string;
}

/** What a widget keeps: its own storage, as texts. */
export type WidgetState = Record<string, string>;

/** Form values by their key. */
export type WidgetFields = ReadonlyMap<string, string>;

export interface WidgetUse extends WidgetSource {
  title?: string;
  /** As it came from a save; anything but a widget state counts as none. */
  initialState?: unknown;
  onState?(state: WidgetState): unknown;
  /** A failure keeps the dialog open. */
  onApply?(text: string, fields: WidgetFields): unknown;
}

const longestResult = 16_000;
const keepDelayMs = 180;
const messagesASecond = 100;
const mostPassedOver = 3000;

/** The widget in a reply: its code blocks, or the whole text when that is a page itself. */
export function messageWidget(text: string): WidgetSource | null {
  const blocks = cutAtCode(text)
    .filter(stretch => typeof stretch !== "string")
    .map(({ label, body }) => ({ tag: /^[\w-]*/.exec(label)?.[0].toLowerCase(), body }));
  const bodies = (isWanted: (tag: string | undefined, body: string) => boolean) =>
    blocks
      .filter(({ tag, body }) => isWanted(tag, body))
      .map(({ body }) => body)
      .join("\n");
  const markup = bodies((tag, body) => tag === "html" || tag === "htm" || (!tag && /<[a-z]/i.test(body)));
  if (markup)
    return {
      html: markup,
      css: bodies(tag => tag === "css"),
      js: bodies(tag => tag === "javascript" || tag === "js"),
    };
  return /<(?:html|button|input|select|form|script|canvas|details|svg)\b/i.test(text) ? { html: text } : null;
}

/** The form with which an author opens a story. */
export function openingWidget(book: Book): WidgetSource | null {
  const { form_html: html, form_css: css, form_js: js } = siteConfig(book) ?? {};
  return html?.trim() ? { html, css, js } : null;
}

/** The complete document of a widget, without anything that could reach out of its frame. */
export function buildDocument(source: WidgetSource, state: WidgetState = {}): string {
  const page = new DOMParser().parseFromString(source.html, "text/html");
  const unwanted = "base, iframe, frame, frameset, object, embed, applet, meta[http-equiv]";
  for (const one of page.querySelectorAll(unwanted)) one.remove();
  const add = (parent: Element, tag: string, text: string) => {
    const child = page.createElement(tag);
    child.textContent = text;
    parent.append(child);
    return child;
  };
  if (source.css) add(page.head, "style", source.css);
  const kept = JSON.stringify(state).replaceAll("<", "\\u003c");
  page.head.prepend(
    add(page.head, "script", `(${widgetRuntime})(${kept}, ${widgetStorage}, ${widgetSize})`),
    add(page.head, "style", widgetStyle),
  );
  // Where a page of frames was, there is no body left.
  const body = page.body ?? page.documentElement;
  // A script ends at its first end tag, also inside a text of the author's.
  if (source.js) add(body, "script", source.js.replace(/<\/(?=script)/gi, "<\\/"));
  return `<!doctype html>${page.documentElement.outerHTML}`;
}

function isWidgetState(value: unknown): value is WidgetState {
  if (!isRecord(value)) return false;
  const entries = Object.entries(value);
  let length = 0;
  for (const [key, text] of entries) {
    if (key.length > 200 || typeof text !== "string" || text.length > 32_768) return false;
    length += key.length + text.length;
  }
  return entries.length <= 256 && length <= 200_000;
}

/** Shows a widget in a frame of its own and takes what it hands over. */
export function openSiteWidget(ctx: PageContext, use: WidgetUse): HTMLDialogElement {
  const box = dialog(
    use.title ?? "互动组件",
    html`
      <div class="wr-widget-head">
        <p class="l-muted" role="status"></p>
        ${button("reset", "重置组件", "", "text small")}
      </div>
      <div class="wr-widget-frame"></div>
      <div class="ui-actions">
        ${button("read", "读取表单")}${button("copy", "复制结果")}${button("apply", "确认填入", "", "primary")}
      </div>
      <textarea class="wr-widget-result" aria-label="组件结果" rows="4" readonly hidden></textarea>`,
  );
  box.classList.add("wr-widget");
  box.focus();
  const find = <Kind extends HTMLElement>(selector: string) => box.querySelector(selector) as Kind;
  const status = find("[role=status]");
  const result = find<HTMLTextAreaElement>(".wr-widget-result");
  const copyButton = find<HTMLButtonElement>("[data-act=copy]");
  const applyButton = find<HTMLButtonElement>("[data-act=apply]");

  let state: WidgetState = isWidgetState(use.initialState) ? { ...use.initialState } : {};
  let fields: WidgetFields = new Map();
  let frame: HTMLIFrameElement | null = null;
  let address = "";
  /** Raised by every load and by closing, so that a late document is recognised. */
  let load = 0;
  let keepTimer: ReturnType<typeof setTimeout> | undefined;
  const onFlood = () => {
    release();
    say("组件不停地发送消息，已停止运行。");
  };
  const messages = paced(data => frame && read(data), onFlood);
  const stopHearing = hearFrame(() => frame, { receive: messages.take, onFlood });

  const say = (text: unknown) => {
    status.textContent = textOf(text).slice(0, 300);
  };

  function setResult(text: string, values: WidgetFields = new Map()): void {
    fields = values;
    result.value = text;
    result.hidden = copyButton.disabled = applyButton.disabled = !text;
  }

  function setFields(raw: unknown): void {
    const values = fieldValues(raw);
    setResult([...values].map(([key, value]) => `${key}：${value}`).join("\n"), values);
    say(values.size ? "请核对结果后确认填入。" : "未读到已填写的字段。");
  }

  async function open(): Promise<void> {
    const current = ++load;
    release();
    say("正在打开组件…");
    try {
      const opened = await ctx.api.createWidget(behindGate(buildDocument(use, state)));
      if (current !== load) return void (await ctx.api.closeWidget(opened));
      address = opened;
      frame = element<HTMLIFrameElement>(
        html`<iframe title="作品互动组件" sandbox="allow-scripts allow-forms" referrerpolicy="no-referrer" src="${address}"></iframe>`,
      );
      let isLoaded = false;
      frame.addEventListener("load", () => {
        // Nobody hears a second document in the same frame.
        if (isLoaded) void open();
        isLoaded = true;
      });
      find(".wr-widget-frame").append(frame);
    } catch (error) {
      if (current === load) say(failureText(error));
    }
  }

  function release(): void {
    frame?.remove();
    frame = null;
    if (address) ctx.api.closeWidget(address).catch(console.error);
    address = "";
  }

  async function keep(): Promise<void> {
    clearTimeout(keepTimer);
    keepTimer = undefined;
    try {
      await use.onState?.({ ...state });
    } catch (error) {
      if (box.isConnected) say(failureText(error));
      else showFailure(ctx, error);
    }
  }

  function read(data: unknown): void {
    if (!isRecord(data)) return;
    if (data.type === "lxy-form") setFields(data.data);
    if (data.type !== "ltxy-widget") return;
    if (data.action === "state" && isWidgetState(data.state)) {
      state = data.state;
      clearTimeout(keepTimer);
      keepTimer = setTimeout(keep, keepDelayMs);
    } else if (data.action === "state") say("组件要保存的内容过多，关闭后可能无法恢复。");
    else if (data.action === "candidate") setResult(textOf(data.text).slice(0, longestResult));
    else if (data.action === "fields") setFields(data.fields);
    else if (data.action === "notice") say(data.text);
    else if (data.action === "close") box.close();
    else if (data.action === "size")
      find(".wr-widget-frame").style.setProperty("--content", `${Math.ceil(numberOf(data.height))}px`);
    // What went wrong while it loaded stays readable.
    else if (data.action === "ready" && status.textContent === "正在打开组件…") say("组件已就绪");
  }

  async function copy(): Promise<void> {
    try {
      await navigator.clipboard.writeText(result.value);
      say("结果已复制");
    } catch {
      result.focus();
      result.select();
      say("按 Ctrl+C 复制选中的结果。");
    }
  }

  async function apply(): Promise<void> {
    applyButton.disabled = true;
    try {
      await use.onApply?.(result.value, fields);
      box.close();
    } catch (error) {
      say(failureText(error));
      applyButton.disabled = false;
    }
  }

  const reset = () =>
    ctx.modal({
      title: "重置这个互动组件的进度？",
      confirmLabel: "重置组件",
      onConfirm() {
        messages.catchUp();
        state = {};
        setResult("");
        void keep();
        void open();
      },
    });

  const acts = new Map<string | undefined, () => unknown>([
    ["read", () => frame?.contentWindow?.postMessage({ type: "collect-fields" }, "*")],
    ["copy", copy],
    ["apply", apply],
    ["reset", reset],
  ]);
  box.addEventListener("click", event => {
    const target = (event.target as Element).closest<HTMLElement>("[data-act]");
    acts.get(target?.dataset.act)?.();
  });
  box.addEventListener("close", () => {
    messages.catchUp();
    load++;
    stopHearing();
    if (keepTimer) void keep();
    release();
  });
  setResult("");
  void open();
  return box;
}

/** A flood of messages must not hold the page. Of those that come too fast only the last one is read. */
function paced(read: (data: unknown) => void, onFlood: () => void) {
  /** Messages of this second. */
  let heard = 0;
  /** Since the widget was last quiet for a second. */
  let passedOver = 0;
  let last: { data: unknown } | undefined;

  function catchUp(): void {
    heard = 0;
    if (last) read(last.data);
    else passedOver = 0;
    last = undefined;
  }

  function take(data: unknown): void {
    if (heard++ === 0) setTimeout(catchUp, 1000);
    if (heard <= messagesASecond) read(data);
    else {
      last = { data };
      if (++passedOver >= mostPassedOver) onFlood();
    }
  }

  return { take, catchUp };
}
