// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { PageContext } from "../../kit/page-context";
import { smallLibrary } from "../../story/fixtures";
import { starterDraft } from "./book-edits";
import { create } from "./create";

test("the heading of a row goes back with a name that was written there at once", () => {
  const draft = starterDraft();
  draft.book.siteConfig = { quick_commands: [{ command: "/设定", content: "" }] };
  const db = smallLibrary({ drafts: [draft] });
  db.settings.authorEditor = { draftId: draft.id, tab: "site-other" };
  const root = document.body.appendChild(document.createElement("div"));
  create({ root, db, save: async () => {} } as unknown as PageContext);
  const row = root.querySelector("[data-row^=quick_commands]") as HTMLDetailsElement;
  const heading = () => row.querySelector("summary")?.textContent;
  row.open = true;
  row.dispatchEvent(new Event("toggle"));
  const name = row.querySelector("input") as HTMLInputElement;
  name.value = "/帮助";
  name.dispatchEvent(new Event("input", { bubbles: true }));
  expect(heading()).toBe("/帮助");
  root.querySelector<HTMLElement>("[data-act=undo]")?.click();
  expect([name.value, heading()]).toEqual(["/设定", "/设定"]);
});
