// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { keepTextFaces } from "./text-faces";

test("a name has the typeface of its language, also after it was changed or came in with others", async () => {
  const page = document.createElement("main");
  keepTextFaces(page);
  page.innerHTML = '<header><b translate="no">雾港来信</b></header><p>页面自己的话</p>';
  await Promise.resolve();
  const name = page.querySelector("b");
  expect([name?.lang, page.querySelector("p")?.lang]).toEqual(["zh-CN", ""]);
  (name?.firstChild as Text).data = "The Keeper’s Lamp";
  await Promise.resolve();
  expect(name?.lang).toBe("und");
});
