// Runs inside an author's form, before anything of it. The page around can't look in, so it asks by message.
(() => {
  /** @type {(message: object) => void} */
  const tell = message => parent.postMessage(message, "*");

  addEventListener("message", ({ source, data }) => {
    if (source !== top) return;
    if (data?.type === "lxy-form-collect") tell({ type: "lxy-form-values", data: collect() });
    if (data?.type === "lxy-form-fill") fill(data.data);
  });

  /** @type {Set<Element>} */
  const written = new Set();
  // The page keeps it for whoever comes back, as browsers do, and asks before it lets go of it.
  addEventListener("input", ({ target }) => {
    if (target instanceof Element) written.add(target);
    tell({ type: "lxy-form-written", data: answersIn(written) });
  });

  // Without a script of its own a form would hand its answers to nobody. By now the author's script has had its turn.
  addEventListener("submit", event => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    tell({ type: "lxy-form", data: collect() });
  });

  addEventListener("keydown", event => {
    if (event.key === "Escape" && !event.isComposing) tell({ type: "lxy-form-escape" });
  });

  addEventListener("DOMContentLoaded", () => {
    const report = () => tell({ type: "lxy-form-height", height: document.documentElement.offsetHeight });
    new ResizeObserver(report).observe(document.documentElement);
  });

  const allFields = () => document.querySelectorAll("[data-key], :is(input, select, textarea):is([id], [name])");
  /** @type {(field: Element) => string} */
  const keyOf = field => field.getAttribute("data-key") || field.id || (field.getAttribute("name") ?? "");

  /** @type {(values: Record<string, unknown>) => void} */
  function fill(values) {
    for (const field of allFields()) {
      const key = keyOf(field);
      if (!Object.hasOwn(values, key) || field.matches("[type=file]")) continue;
      const value = values[key];
      if (field instanceof HTMLInputElement && ["checkbox", "radio"].includes(field.type))
        field.checked = value === true || value === field.value;
      else if (field instanceof HTMLSelectElement && Array.isArray(value))
        for (const option of field.options) option.selected = value.includes(option.value);
      else if ("value" in field) field.value = String(value);
      for (const name of ["input", "change"]) field.dispatchEvent(new Event(name, { bubbles: true }));
    }
  }

  /** @type {(fields: Iterable<Element>) => Record<string, unknown>} */
  function answersIn(fields) {
    /** @type {Record<string, unknown>} */
    const values = {};
    for (const field of fields) {
      const value = answerOf(field);
      if (value !== undefined) values[keyOf(field)] = value;
    }
    return values;
  }

  function collect() {
    const values = answersIn(allFields());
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
