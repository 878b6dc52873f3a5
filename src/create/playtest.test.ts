// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { PageContext } from "../../kit/page-context";
import { pressOnce } from "../../kit/press-once";
import { smallBook } from "../../story/fixtures";
import { starterDraft } from "./book-edits";
import { preview } from "./playtest";

test("each press takes back one step, and only one that was made", async () => {
  pressOnce();
  preview({ icon: () => "" } as unknown as PageContext, { ...starterDraft(), book: smallBook() });
  const button = (act: string) => document.querySelector<HTMLButtonElement>(`[data-act=${act}]`);
  const fill = (name: string, text: string) => {
    (document.querySelector(`[name=${name}]`) as HTMLInputElement).value = text;
  };
  fill("action", "等船");
  button("play-manual")?.click();
  await vi.waitFor(() => expect(document.querySelector(".dlg-alert")?.textContent).toBe("请填写行动与结果"));
  fill("result", "船来了。");
  button("play-manual")?.click();
  await vi.waitFor(() => expect(button("rewind")).toBeTruthy());
  button("choose")?.click();
  await vi.waitFor(() => expect(button("choose")).toBeNull());
  for (const detail of [1, 2]) {
    expect(button("rewind")).toBeTruthy();
    for (const type of ["mousedown", "click"])
      button("rewind")?.dispatchEvent(new MouseEvent(type, { bubbles: true, detail }));
    await vi.waitFor(() => expect(button("choose")).toBeTruthy());
  }
  await vi.waitFor(() => expect(button("rewind")).toBeNull());
});
