// @vitest-environment happy-dom
import { expect, test } from "vitest";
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
