// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { SiteConfig } from "../../contract/library";
import type { PageContext } from "../../kit/page-context";
import { smallLibrary } from "../../story/fixtures";
import { starterDraft } from "./book-edits";
import { create } from "./create";

function openDraft(siteConfig: SiteConfig) {
  const draft = starterDraft();
  draft.book.siteConfig = siteConfig;
  const db = smallLibrary({ drafts: [draft] });
  db.settings.authorEditor = { draftId: draft.id, tab: "site-other" };
  const root = document.body.appendChild(document.createElement("div"));
  create({ root, db, save: async () => {} } as unknown as PageContext);
  const rows = [...root.querySelectorAll<HTMLDetailsElement>("[data-row^=quick_commands]")];
  const open = (row?: HTMLDetailsElement) => {
    if (row) row.open = true;
    row?.dispatchEvent(new Event("toggle"));
  };
  return { draft, root, rows, open };
}

/** Opens a form of the world's rules. */
function openForm(root: HTMLElement, name: string): HTMLFormElement {
  for (const button of ["[data-act=advanced]", "[data-id=structure]", `[data-act=rules-${name}]`])
    root.querySelector<HTMLElement>(button)?.click();
  return document.querySelector("dialog form") as HTMLFormElement;
}

test("the heading of a row goes back with a name that was written there at once", () => {
  const { root, rows, open } = openDraft({ quick_commands: [{ command: "/设定", content: "" }] });
  const heading = () => rows[0]?.querySelector("summary")?.textContent;
  open(rows[0]);
  const name = root.querySelector("details input") as HTMLInputElement;
  name.value = "/帮助";
  name.dispatchEvent(new Event("input", { bubbles: true }));
  expect(heading()).toBe("/帮助");
  root.querySelector<HTMLElement>("[data-act=undo]")?.click();
  expect([name.value, heading()]).toEqual(["/设定", "/设定"]);
});

test("a row opens and others stay open right after another window has saved", () => {
  const { draft, rows, open } = openDraft({ quick_commands: [{ command: "/甲" }, { command: "/乙" }] });
  open(rows[0]);
  draft.book = structuredClone(draft.book);
  open(rows[1]);
  expect(rows.map(row => row.isConnected && row.querySelector("input")?.value)).toEqual(["/甲", "/乙"]);
});

test("what another window saves while an author sets up the narration stays, beside what they write", () => {
  const { draft, root } = openDraft({ memory_limit: 15 });
  const form = openForm(root, "narration");
  draft.book = { ...structuredClone(draft.book), siteConfig: { memory_limit: 30 }, language: "en" };
  (form.elements.namedItem("style") as HTMLInputElement).value = "冷峻";
  form.requestSubmit();
  expect(draft.book).toMatchObject({ siteConfig: { memory_limit: 30 }, language: "en", narration: { style: "冷峻" } });
});

test("an older work that was pasted to be converted is there again when its form was closed by mistake", () => {
  const { root } = openDraft({});
  const field = () => openForm(root, "legacy").elements.namedItem("json") as HTMLTextAreaElement;
  const pasted = field();
  pasted.value = '{"description":"雾港"}';
  pasted.closest("dialog")?.close();
  expect(field().value).toBe('{"description":"雾港"}');
});
