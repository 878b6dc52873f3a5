// Runs inside an author's form, before anything of it. The page around can't look in, so it asks by message.
(() => {
  /** @type {(message: object) => void} */
  const tell = message => parent.postMessage(message, "*");

  addEventListener("message", ({ source, data }) => {
    if (source === top && data?.type === "lxy-form-collect") tell({ type: "lxy-form-values", data: collect() });
  });

  // What was written goes with the form, which the page asks about first.
  addEventListener("input", () => tell({ type: "lxy-form-written" }), { once: true });

  // Without a script of its own a form would hand its answers to nobody. By now the author's script has had its turn.
  addEventListener("submit", event => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    tell({ type: "lxy-form", data: collect() });
  });

  addEventListener("DOMContentLoaded", () => {
    const report = () => tell({ type: "lxy-form-height", height: document.documentElement.offsetHeight });
    new ResizeObserver(report).observe(document.documentElement);
  });

  function collect() {
    /** @type {Record<string, unknown>} */
    const values = {};
    for (const field of document.querySelectorAll("[data-key], :is(input, select, textarea):is([id], [name])")) {
      const key = field.getAttribute("data-key") || field.id || (field.getAttribute("name") ?? "");
      const value = answerOf(field);
      if (value !== undefined) values[key] = value;
    }
    const talents = [
      ...document.querySelectorAll(".talent-grid [class*=selected], .talent-item.selected, [data-talent].selected"),
    ];
    const names = talents.map(one => one.textContent?.trim()).filter(Boolean);
    if (names.length) values.talents = names;
    try {
      const own = /** @type {any} */ (window).__collectForm?.();
      if (own && typeof own === "object") Object.assign(values, own);
    } catch {
      // The author's function fails; what was found without it counts.
    }
    // Only what can be copied to the other page.
    return JSON.parse(JSON.stringify(values));
  }

  /** @type {(field: Element) => unknown} */
  function answerOf(field) {
    if (field instanceof HTMLInputElement && field.type === "checkbox") return field.checked;
    if (field instanceof HTMLInputElement && field.type === "radio") return field.checked ? field.value : undefined;
    if (field instanceof HTMLSelectElement && field.multiple) return [...field.selectedOptions].map(one => one.value);
    return /** @type {HTMLInputElement} */ (field).value ?? "";
  }
})();
