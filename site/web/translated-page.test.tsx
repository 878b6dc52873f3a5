// @vitest-environment happy-dom
import { Fragment } from "react";
import { expect, test } from "vitest";
import { createScreen } from "../controls/rendering";
import { keepTranslatable } from "./translated-page";

/** As browsers do it: what they took out and its translation have nothing in common. */
function translate(): void {
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  while (texts.nextNode()) found.push(texts.currentNode as Text);
  for (const text of found) {
    if (text.parentElement?.closest("font")) continue;
    const translation = document.createElement("font");
    translation.textContent = text.data.toUpperCase();
    text.replaceWith(translation);
  }
}

test("a page that the browser translates goes on changing", async () => {
  keepTranslatable(document.body);
  const screen = createScreen();
  const draw = (names: string[], isNew = false) =>
    screen.draw(
      <div>
        {isNew && "new: "}
        {names.length} of 3
        {names.map(name => (
          <Fragment key={name}>
            {" "}
            {name}
            <hr />
          </Fragment>
        ))}
      </div>,
    );
  const states: Parameters<typeof draw>[] = [[["a", "b", "c"], true], [["c", "a", "b"]], [["b"], true], [["b", "a"]]];
  for (const [names, isNew] of states) {
    await draw(names, isNew);
    await screen.after(translate);
    expect(screen.text()).toBe(`${isNew ? "NEW: " : ""}${names.length} OF 3 ${names.join(" ").toUpperCase()}`);
  }
});
