// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { ChatRequest } from "../../contract/chat";
import type { PageContext } from "../../kit/page-context";
import { smallLibrary } from "../../story/fixtures";
import { localize } from "../languages/localize";
import { starterDraft } from "./book-edits";
import { aiHelp } from "./writing-help";

test("a model is told in Chinese what kind of help is meant, whatever the page speaks", async () => {
  const told: string[] = [];
  const chat = async ({ messages }: ChatRequest) => {
    told.push(String(messages.at(-1)?.content));
    return "";
  };
  const ctx = { db: smallLibrary({}), api: { chat }, save: async () => {} } as unknown as PageContext;
  const target = { title: "码头", read: () => "雾。", selected: () => undefined, write() {} };
  await localize("en");
  await aiHelp(ctx, starterDraft(), { target, about: "d", kind: "校对建议", scope: document.body });
  const find = <Kind extends HTMLElement>(selector: string) => document.querySelector(selector) as Kind;
  await expect.poll(() => find("[name=kind]").textContent).toContain("Proofreading");
  find<HTMLTextAreaElement>("[name=wish]").value = "短一点";
  find("[data-ask]").click();
  await expect.poll(() => told).toEqual([expect.stringContaining("类型：校对建议")]);
});
