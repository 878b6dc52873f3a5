// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { createScreen } from "../controls/rendering";
import { NumberInput } from "./fields";

test("a number stands as it was typed while its author is in another window, until that one changes it", async () => {
  let value: number | undefined = 5;
  const screen = createScreen();
  const draw = () => screen.draw(<NumberInput value={value} onChange={next => (value = next ?? 0)} />);
  await draw();
  const field = document.querySelector("input") as HTMLInputElement;
  field.focus();
  await screen.after(() => {
    // React hears only of what is typed, not of what a program writes.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, "");
    field.dispatchEvent(new Event("input", { bubbles: true }));
  });
  await draw();
  await screen.after(() => field.dispatchEvent(new FocusEvent("focusout", { bubbles: true })));
  expect([value, field.value]).toEqual([0, ""]);
  value = 60;
  await draw();
  expect(field.value).toBe("60");
});
