import { type ComponentType, createElement } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";

let shown: Root | undefined;

/**
 * Shows one component in place of the page, for tests and for a look at it from the browser's console. One that can't be
 * drawn is a failure at once: what calls this is no typed code, and would wait for it in vain.
 */
export function show<Props extends object>(component: ComponentType<Props>, props: Props): void {
  shown?.unmount();
  const place = document.createElement("div");
  document.body.replaceChildren(place);
  const failures: unknown[] = [];
  const root = createRoot(place, {
    onUncaughtError(failure) {
      failures.push(failure);
      reportError(failure);
    },
  });
  shown = root;
  flushSync(() => root.render(createElement(component, props)));
  if (failures.length > 0) throw failures[0];
}
