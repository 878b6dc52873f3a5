/**
 * What every widget document begins with. It is sent as text and knows nothing of the application.
 * @param {{ channel: string, state: Record<string, string> }} configuration
 * @param {(kept: object, tell: (state: object) => void, refusal: string) => Storage} openStorage
 * @param {(send: (action: string, content?: object) => void) => void} followSize
 */
// biome-ignore lint/correctness/noUnusedVariables: the document around it makes the call.
function widgetBootstrap({ channel, state }, openStorage, followSize) {
  /** @type {Map<string, (isCopied: boolean) => void>} */
  const copies = new Map();
  let copyCount = 0;

  const send = (/** @type {string} */ action, /** @type {object} */ fields = {}) =>
    parent.postMessage({ type: "ltxy-widget", channel, action, ...fields }, "*");
  const notify = (/** @type {unknown} */ text) => send("notice", { message: String(text) });
  const resultOf = (/** @type {unknown} */ text) => String(text).slice(0, 16_000);

  const clipboard = {
    writeText: (/** @type {unknown} */ text) =>
      new Promise((/** @type {(value?: undefined) => void} */ resolve, reject) => {
        const id = String(++copyCount);
        const wait = setTimeout(() => {
          copies.delete(id);
          reject(new Error("复制未获授权，请使用组件下方的复制或填入消息按钮"));
        }, 8000);
        copies.set(id, isCopied => {
          clearTimeout(wait);
          if (isCopied) resolve();
          else reject(new Error("浏览器未允许复制，请使用组件下方的操作按钮"));
        });
        send("copy", { text: resultOf(text), id });
      }),
  };

  const storage = openStorage(state, state => send("state", { state }), "组件存储内容过大");
  Object.defineProperty(navigator, "clipboard", { value: clipboard });
  window.alert = notify;
  Object.defineProperty(window, "ltxy", {
    value: Object.freeze({
      fillDraft: (/** @type {unknown} */ text) => send("apply", { text: resultOf(text) }),
      notify,
      saveState: (/** @type {unknown} */ value) => storage.setItem("ltxy-state", JSON.stringify(value ?? null)),
      loadState() {
        try {
          return JSON.parse(storage.getItem("ltxy-state") ?? "null");
        } catch {
          return null;
        }
      },
      clipboard,
    }),
  });

  const runCommand = document.execCommand.bind(document);
  document.execCommand = (command, ...rest) => {
    const text = command.toLowerCase() === "copy" ? selectedText() : "";
    if (text) send("candidate", { text: resultOf(text) });
    return runCommand(command, ...rest);
  };
  function selectedText() {
    const field = /** @type {Partial<HTMLInputElement> | null} */ (document.activeElement);
    const inField = field?.value?.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
    return String(getSelection() ?? "") || inField || "";
  }

  addEventListener("message", ({ source, data }) => {
    if (source !== top || data?.type !== "ltxy-widget-reply" || data.channel !== channel) return;
    copies.get(data.id)?.(data.ok === true);
    copies.delete(data.id);
  });
  addEventListener(
    "error",
    event => {
      event.preventDefault();
      send("error", { message: event.message || "组件引用的资源未能加载" });
    },
    // Pictures and scripts that fail to load don't bubble.
    true,
  );
  addEventListener("unhandledrejection", event => {
    event.preventDefault();
    send("error", { message: event.reason?.message || "组件未完成这次操作" });
  });
  addEventListener("keydown", event => {
    if (event.key !== "Escape" || event.isComposing) return;
    event.preventDefault();
    send("close");
  });
  followSize(send);
}
