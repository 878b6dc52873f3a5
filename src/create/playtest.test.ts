// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { PageContext } from "../../kit/page-context";
import { smallBook } from "../../story/fixtures";
import { starterDraft } from "./book-edits";
import { preview } from "./playtest";

test("only a step that was made can be taken back", async () => {
  preview({ icon: () => "" } as unknown as PageContext, { ...starterDraft(), book: smallBook() });
  const button = (act: string) => document.querySelector<HTMLButtonElement>(`[data-act=${act}]`);
  (document.querySelector("[name=action]") as HTMLInputElement).value = "等船";
  button("play-manual")?.click();
  await vi.waitFor(() => expect(document.querySelector(".dlg-alert")?.textContent).toBe("请填写行动与结果"));
  button("choose")?.click();
  await vi.waitFor(() => expect(button("rewind")).toBeTruthy());
  button("rewind")?.click();
  await vi.waitFor(() => expect(button("choose")).toBeTruthy());
  expect(button("rewind")).toBeNull();
});
