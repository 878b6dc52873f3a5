// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { PageContext } from "../../kit/page-context";
import { createWrites } from "../../library/writes";
import { updateDraft } from "../../service/replica-studio-drafts";
import { importCardConfig } from "../../story/character-card";
import { smallLibrary } from "../../story/fixtures";
import { openingOf } from "../../story/world-engine";
import { mountCharacterStudio } from "./card-studio";

test("however often the authors' page has been drawn, a press makes one card, and leads back to its button", async () => {
  const db = smallLibrary();
  const ctx = { db, writes: createWrites(db, async () => {}), save: async () => {} } as unknown as PageContext;
  const host = document.body.appendChild(document.createElement("div"));
  const press = (act: string) => {
    const button = host.querySelector<HTMLElement>(`[data-act=${act}]`);
    button?.focus();
    button?.click();
    return button;
  };
  const isOpen = (count: number) => expect.poll(() => document.querySelectorAll("dialog[open]").length).toBe(count);
  for (let time = 0; time < 3; time++) mountCharacterStudio(ctx, host);
  press("new-card");
  await isOpen(1);
  expect(db.drafts.length).toBe(1);
  document.querySelector("dialog")?.close();
  const card = press("edit-card");
  await isOpen(1);
  document.querySelector("dialog")?.close();
  expect(card?.isConnected).toBe(true);
});

test("a card that begins with its greeting begins with the corrected one, though its person was corrected before", () => {
  const draft = importCardConfig('{"char_card":true,"config":{"ai_opening_statements":"旧的问候。"}}');
  const db = { ...smallLibrary(), drafts: [draft] };
  const ctx = { db, save: async () => {} } as unknown as PageContext;
  const host = document.body.appendChild(document.createElement("div"));
  mountCharacterStudio(ctx, host);
  host.querySelector<HTMLElement>("[data-act=edit-card]")?.click();
  const persona = document.querySelector("dialog [name=persona]") as HTMLTextAreaElement;
  persona.value = "守灯人。";
  persona.dispatchEvent(new Event("input", { bubbles: true }));
  document.querySelector("dialog")?.close();
  const saved = updateDraft(ctx, draft, { config: { ai_opening_statements: "新的问候。" } });
  expect([saved?.book.characters[0]?.description, saved && openingOf(saved.book)?.text]).toEqual([
    "守灯人。",
    "新的问候。",
  ]);
});

test("a new portrait takes the place of the old one behind the card's story too", async () => {
  vi.stubGlobal("createImageBitmap", async () => ({ close() {} }));
  const draft = importCardConfig('{"char_card":true,"config":{}}');
  const old = "data:image/png;base64,AAAA";
  Object.assign(draft.book, { cover: old, siteConfig: { ...draft.book.siteConfig, bg_image: old } });
  const ctx = { db: smallLibrary({ drafts: [draft] }), save: async () => {} } as unknown as PageContext;
  const host = document.body.appendChild(document.createElement("div"));
  mountCharacterStudio(ctx, host);
  host.querySelector<HTMLElement>("[data-act=edit-card]")?.click();
  const picker = document.querySelector("dialog [type=file]") as HTMLInputElement;
  Object.defineProperty(picker, "files", { value: [new File(["new"], "new.png", { type: "image/png" })] });
  picker.dispatchEvent(new Event("change", { bubbles: true }));
  await expect.poll(() => draft.book.cover).not.toBe(old);
  document.querySelector("dialog")?.close();
  expect(draft.book.siteConfig?.bg_image).toBe(draft.book.cover);
});
