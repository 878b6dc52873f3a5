import { type ComponentType, createElement } from "react";
import { createRoot, type Root } from "react-dom/client";

let shown: Root | undefined;

/** Shows one component in place of the page, for tests and for a look at it from the browser's console. */
export function show<Props extends object>(component: ComponentType<Props>, props: Props): void {
  shown?.unmount();
  const place = document.createElement("div");
  document.body.replaceChildren(place);
  shown = createRoot(place);
  shown.render(createElement(component, props));
}
