// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { SiteConfig, Turn } from "../../contract/library";
import type { PageContext } from "../../kit/page-context";
import { createWrites } from "../../library/writes";
import { smallLibrary } from "../../story/fixtures";
import { memoryRounds } from "../../story/narrator";
import { startSave } from "../../story/world-engine";
import { starterDraft } from "./book-edits";
import { create } from "./create";
import { showVersion } from "./publish-draft";

function openDraft(siteConfig: SiteConfig) {
  const draft = starterDraft();
  draft.book.siteConfig = siteConfig;
  const db = smallLibrary({ drafts: [draft] });
  db.settings.authorEditor = { draftId: draft.id, tab: "site-other" };
  const root = document.body.appendChild(document.createElement("div"));
  create({ root, db, save: async () => {} } as unknown as PageContext);
  const rows = [...root.querySelectorAll<HTMLDetailsElement>("[data-row]")];
  const open = (row?: HTMLDetailsElement) => {
    if (row) row.open = true;
    row?.dispatchEvent(new Event("toggle"));
  };
  return { draft, root, rows, open };
}

/** Opens a form of the world's rules. */
function openForm(root: HTMLElement, name: string, id = ""): HTMLFormElement {
  for (const button of ["[data-act=advanced]", "[data-id=structure]", `[data-act=rules-${name}][data-id="${id}"]`])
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

test("what was written in several lines elsewhere keeps them where it is corrected", () => {
  const { rows, open } = openDraft({ regex_replaces: [{ pattern: "潮来\n灯灭" }] });
  open(rows[0]);
  // A box for one line would run them together.
  expect(rows[0]?.querySelector("textarea[data-path$=pattern]")?.textContent).toBe("潮来\n灯灭");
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

test("rules that their author looks through and applies stay as they were written", async () => {
  const { draft, root } = openDraft({});
  const rounds = memoryRounds(draft.book);
  const poem = "　　潮来，\n　　灯灭。";
  const words = ["Smith, John", "堤、岸"];
  const identityFields = [{ id: "job", label: "职业", options: ["剑客，擅长轻功", "医生"], required: false }];
  const worldEntries = [{ id: "quay", name: "北堤", text: poem, hidden: poem, aliases: words, keywords: words }];
  const narration = { mode: "mixed", style: poem, structure: poem } as const;
  Object.assign(draft.book, { identityFields, worldEntries, narration, instructions: poem });
  for (const [name, id] of [["identity", "job"], ["entry", "quay"], ["narration"]] as const) {
    openForm(root, name, id).requestSubmit();
    await vi.waitFor(() => expect(document.querySelector("dialog")).toBeNull());
  }
  expect(draft.book).toMatchObject({ identityFields, worldEntries, narration, instructions: poem });
  expect(memoryRounds(draft.book)).toBe(rounds);
});

test("an older work that was pasted to be converted is there again when its form was closed by mistake", () => {
  const { root } = openDraft({});
  const field = () => openForm(root, "legacy").elements.namedItem("json") as HTMLTextAreaElement;
  const pasted = field();
  pasted.value = '{"description":"雾港"}';
  pasted.closest("dialog")?.close();
  expect(field().value).toBe('{"description":"雾港"}');
});

test("a playthrough is moved as it is when its author agrees, however long they think", async () => {
  const { book } = starterDraft();
  const save = startSave(book, "一", "旅人", "opening");
  const db = smallLibrary({ books: [book, { ...structuredClone(book), version: "1.0.1" }], saves: [save] });
  showVersion({ db, writes: createWrites(db, async () => {}), toast() {} } as unknown as PageContext, book);
  document.querySelector<HTMLElement>("[data-move]")?.click();
  save.turns.push({ ...(save.turns[0] as Turn), id: "next", text: "船来了。" });
  document.querySelector<HTMLElement>("dialog [value=move]")?.click();
  await vi.waitFor(() => expect(db.saves[1]?.turns.at(-1)?.text).toBe("船来了。"));
});
