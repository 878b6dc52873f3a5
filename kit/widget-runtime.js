/**
 * What every widget document begins with. It is sent as text and knows nothing of the application.
 * @param {Record<string, string>} kept
 * @param {(kept: object, tell: (state: object) => void, refusal: string) => Storage} openStorage
 * @param {(send: (action: string, content?: object) => void) => void} followSize
 */
// biome-ignore lint/correctness/noUnusedVariables: the document around it makes the call.
function widgetBootstrap(kept, openStorage, followSize) {
  const send = (/** @type {string} */ action, /** @type {object} */ content = {}) =>
    parent.postMessage({ type: "ltxy-widget", action, ...content }, "*");
  const notify = (/** @type {unknown} */ text) => send("notice", { text: String(text) });
  const fillDraft = (/** @type {unknown} */ text) => send("candidate", { text: String(text).slice(0, 16_000) });
  const clipboard = Object.freeze({
    writeText: async (/** @type {unknown} */ text) => fillDraft(text),
  });

  const storage = openStorage(kept, state => send("state", { state }), "组件数据过长");
  Object.defineProperty(navigator, "clipboard", { value: clipboard });
  window.alert = notify;
  Object.defineProperty(window, "ltxy", {
    value: Object.freeze({
      fillDraft,
      notify,
      saveState: (/** @type {unknown} */ value) => storage.setItem("ltxy-state", JSON.stringify(value ?? null)),
      loadState: () => JSON.parse(storage.getItem("ltxy-state") ?? "null"),
      clipboard,
    }),
  });

  function readForm() {
    const fields = new Map();
    for (const element of document.querySelectorAll("[data-key], input, textarea, select")) {
      const control = /** @type {HTMLInputElement} */ (element);
      const key = control.dataset.key || control.name || control.id;
      if (!key || control.matches(":disabled, [type=password], [type=file]")) continue;
      if (control.type === "radio" && !control.checked) continue;
      if (control.type === "checkbox") fields.set(key, control.checked);
      else if (element instanceof HTMLSelectElement && element.multiple)
        fields.set(
          key,
          Array.from(element.selectedOptions, option => option.value),
        );
      else fields.set(key, control.value);
    }
    return Object.fromEntries(fields);
  }
  const sendForm = () => send("fields", { fields: readForm() });

  addEventListener("message", event => {
    if (event.source === top && event.data?.type === "collect-fields") sendForm();
  });
  addEventListener(
    "submit",
    event => {
      event.preventDefault();
      sendForm();
    },
    true,
  );
  addEventListener("error", event => notify(event.message || "组件未能加载"));
  addEventListener("unhandledrejection", event => notify(event.reason?.message || event.reason));
  addEventListener("keydown", event => {
    if (event.key === "Escape" && !event.isComposing) send("close");
  });
  followSize(send);
}
