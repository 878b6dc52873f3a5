// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { PageContext } from "../../kit/page-context";
import { createWrites } from "../../library/writes";
import { smallLibrary } from "../../story/fixtures";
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
