/** Lets fields grow with their text in browsers that don't know `field-sizing`. The sheets' bounds hold as ever. */
export function growFields(): void {
  const value = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, "value");
  if (!value || CSS.supports("field-sizing", "content")) return;
  const widths = new WeakMap<Element, number>();
  // They come into sight, or the window is turned.
  const sizes = new ResizeObserver(entries => {
    const wider = entries.filter(({ target }) => widths.get(target) !== target.clientWidth);
    requestAnimationFrame(() => {
      for (const { target } of wider) follow(target as HTMLTextAreaElement);
    });
  });
  const follow = (field: HTMLTextAreaElement) => {
    setHeight(field);
    widths.set(field, field.clientWidth);
    sizes.observe(field);
  };
  Object.defineProperty(HTMLTextAreaElement.prototype, "value", {
    ...value,
    set(this: HTMLTextAreaElement, text: string) {
      value.set?.call(this, text);
      if (this.isConnected) follow(this);
      // A new field will be in the page by then.
      else queueMicrotask(() => this.isConnected && follow(this));
    },
  });
  addEventListener("input", ({ target }) => target instanceof HTMLTextAreaElement && follow(target), true);
}

function setHeight(field: HTMLTextAreaElement): void {
  if (!field.clientWidth || getComputedStyle(field).getPropertyValue("--field-sizing") !== "content") return;
  // The field itself, made small to be measured, would move the page.
  const twin = field.cloneNode() as HTMLTextAreaElement;
  twin.textContent = field.value;
  twin.style.cssText = `position: absolute; visibility: hidden; width: ${field.offsetWidth}px; height: 0; min-height: 0`;
  field.after(twin);
  field.style.height = `${twin.scrollHeight + field.offsetHeight - field.clientHeight}px`;
  twin.remove();
}
