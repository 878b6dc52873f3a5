// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { keepCaret } from "./keep-caret";

const cases: [before: string, after: string][] = [
  ["灯塔|在岸上", "灯塔|在岸上，没有人"],
  ["灯塔|在岸上", "旧灯塔|在岸上"],
  ["灯塔|在岸上", "塔|在岸上"],
  ["灯塔在岸上|", "灯|"],
  ["雾里。灯塔|在岸上。", "夜里。旧灯塔|在岸上，没有人。"],
  ["灯塔在岸上。雾来了|。", "火塔在岸上。雾来了|。船来。"],
  ["潮起。潮落。潮起。|", "夜。潮起。潮落。潮起。|船来。潮起。"],
];
test.each(cases)("who writes at %s goes on at %s", (before, after) => {
  const field = document.body.appendChild(document.createElement("textarea"));
  field.value = before.replace("|", "");
  field.focus();
  field.setSelectionRange(before.indexOf("|"), before.indexOf("|"));
  keepCaret(() => {
    field.value = after.replace("|", "");
    field.setSelectionRange(field.value.length, field.value.length);
  });
  expect([field.selectionStart, field.selectionEnd]).toEqual([after.indexOf("|"), after.indexOf("|")]);
});
