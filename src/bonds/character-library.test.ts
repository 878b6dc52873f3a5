// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Library } from "../../contract/library";
import type { PageContext } from "../../kit/page-context";
import { smallBook } from "../../story/fixtures";
import type { CardShelf } from "./bonds-page";
import { characterLibrary } from "./character-library";

test("who types a search types on in the same field when a card comes in, and sees only what matches", () => {
  const card = (id: string, title: string) => smallBook({ id, title, catalogKind: "character" });
  const db = { saves: [], books: [card("a", "闻舟"), card("b", "林苇")] } as unknown as Library;
  const root = document.body.appendChild(document.createElement("div"));
  const shelf: CardShelf = { open: true, saveId: "", query: "" };
  const draw = () => characterLibrary({ root, db } as unknown as PageContext, db.books, shelf, draw, () => {});
  const shown = () =>
    [...root.querySelectorAll<HTMLElement>("article:not([hidden]) h3")].map(one => one.textContent?.trim());
  draw();
  const search = root.querySelector("input") as HTMLInputElement;
  search.focus();
  search.value = "闻";
  search.dispatchEvent(new InputEvent("input", { bubbles: true }));
  expect(shown()).toEqual(["闻舟"]);
  db.books.unshift(card("c", "闻舟的妹妹"), card("d", "沈砚"));
  draw();
  expect(document.activeElement).toBe(search);
  expect([search.value, ...shown()]).toEqual(["闻", "闻舟的妹妹", "闻舟"]);
});
