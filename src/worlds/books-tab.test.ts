// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { element, html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { smallBook, smallLibrary, smallSave } from "../../story/fixtures";
import { worlds } from "./worlds";

test("whoever stands on a book of the shelf stays there when its story goes on in another window", () => {
  const db = smallLibrary({ books: [smallBook()], saves: [smallSave()] });
  const root = document.body.appendChild(document.createElement("div"));
  const ctx = { root, db } as unknown as PageContext;
  worlds(ctx);
  const place = root.querySelector<HTMLElement>(".wr-card footer button");
  place?.focus();
  db.saves = [smallSave(["", { title: "灯塔" }])];
  worlds(ctx);
  expect(root.querySelector(".wr-card footer")?.textContent).toContain("读到 灯塔");
  expect(document.activeElement).toBe(place);
});

test("whoever is in a world that is removed in another window goes on with the shelf", () => {
  const db = smallLibrary({ books: [smallBook()] });
  const root = element(html`<div class="module"></div>`);
  document.body.replaceChildren(root);
  const ctx = { root, db, toast() {} } as unknown as PageContext;
  worlds(ctx);
  root.querySelector<HTMLElement>("[data-act=detail]")?.click();
  root.querySelector<HTMLElement>("[data-act=newGame]")?.focus();
  db.books = [];
  worlds(ctx);
  expect(document.activeElement?.textContent).toContain("书架还是空的");
  expect(document.activeElement?.matches(".wr-stage")).toBe(true);
});
