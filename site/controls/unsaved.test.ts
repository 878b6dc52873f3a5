// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { askOverDialogs } from "./unsaved";

test("a dialog beside the page never stays in front of the next one, though it may hold the way back once", () => {
  vi.stubGlobal("navigation", new EventTarget());
  askOverDialogs();
  const goBack = (cancelable: boolean) => {
    const event = new Event("navigate", { cancelable });
    Object.assign(event, { navigationType: "traverse", destination: { sameDocument: true } });
    return navigation.dispatchEvent(event);
  };
  document.body.innerHTML = "<main><dialog></dialog></main><div><dialog></dialog></div>";
  const [own, beside] = document.querySelectorAll("dialog");
  own?.show();
  expect(goBack(true)).toBe(true);
  beside?.show();
  beside?.addEventListener("cancel", event => event.preventDefault());
  expect([goBack(true), beside?.open]).toEqual([false, true]);
  expect([goBack(false), beside?.open]).toEqual([true, false]);
});
