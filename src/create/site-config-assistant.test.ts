// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { PageContext } from "../../kit/page-context";
import { smallLibrary } from "../../story/fixtures";
import { starterDraft } from "./book-edits";
import { websiteAssistant } from "./site-config-assistant";

test("a candidate goes over what another window has written since only when its author says so", async () => {
  const draft = starterDraft();
  const { book } = draft;
  const chat = async () => '{"opening":"模型写的。"}';
  const ctx = { db: smallLibrary({}), api: { chat }, save: async () => {} } as unknown as PageContext;
  let isTaken = false;
  websiteAssistant(ctx, draft, () => (isTaken = true));
  const find = <Kind extends HTMLElement>(selector: string) => document.querySelector(selector) as Kind;
  find<HTMLTextAreaElement>("[name=wish]").value = "短一点";
  find("[data-ask]").click();
  await expect.poll(() => find<HTMLTextAreaElement>("[name=review]").value).toContain("模型写的。");
  const opening = book.nodes[0] as (typeof book.nodes)[number];
  opening.text = "别的窗口写的。";
  find<HTMLFormElement>("form").requestSubmit();
  await expect.poll(() => find("dialog [role=alert]")?.textContent).toContain("开场白在别的窗口有了改动");
  expect([opening.text, isTaken]).toEqual(["别的窗口写的。", false]);
  find<HTMLFormElement>("form").requestSubmit();
  await expect.poll(() => isTaken).toBe(true);
  expect(opening.text).toBe("模型写的。");
});
