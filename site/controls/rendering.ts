import { act, type ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";
import { onTestFinished } from "vitest";

/** Draws components in a test's document. Every call settles when what it has set off is drawn. */
export function createScreen() {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  const place = document.body.appendChild(document.createElement("div"));
  const root: Root = createRoot(place);
  // Its timers would run on when the document is gone.
  onTestFinished(() => act(async () => root.unmount()));
  return {
    draw: (node: ReactNode) => act(async () => root.render(node)),
    press: (name: string) =>
      act(async () => {
        const button = [...place.querySelectorAll("button")].find(one => one.textContent === name);
        if (!button) throw new Error(`There is no button “${name}” in “${place.textContent}”.`);
        button.click();
      }),
    write: (text: string, place = "textarea") =>
      act(async () => {
        const field = document.querySelector<HTMLInputElement | HTMLTextAreaElement>(place);
        if (!field) throw new Error(`There is no field “${place}”.`);
        // Past the component, which would notice no change in what it has set itself.
        Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), "value")?.set?.call(field, text);
        field.dispatchEvent(new Event("input", { bubbles: true }));
      }),
    after: (happens: () => unknown) => act(async () => void (await happens())),
    text: () => place.textContent,
  };
}

/** A promise that the test settles when it wants to. */
export function later<Value>() {
  let come!: (value: Value) => void;
  let fail!: (error: unknown) => void;
  const promise = new Promise<Value>((resolve, reject) => {
    come = resolve;
    fail = reject;
  });
  return { promise, come, fail };
}

export type Later<Value> = ReturnType<typeof later<Value>>;
