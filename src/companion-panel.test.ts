// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";

test("what is being written to somebody stays when the panel opens anew, also when it has been said before", async () => {
  const letters = ["在吗", "在。", "灯呢？", "带了。"];
  const history = letters.map((text, at) => ({ id: `${at}`, role: at % 2 ? "character" : "user", text }));
  const profile = { id: "wen", name: "闻舟", history };
  const open = async () => {
    vi.resetModules();
    document.body.replaceChildren();
    vi.stubGlobal("companion", { profile: async () => profile, onProfile() {} });
    await import("./companion-panel");
    await expect.poll(() => document.querySelector("h1")?.textContent).toBe("闻舟");
    return document.querySelector("textarea") as HTMLTextAreaElement;
  };
  const input = await open();
  input.value = "在吗";
  input.dispatchEvent(new Event("input"));
  expect((await open()).value).toBe("在吗");
  // Sent before the panel was closed, it has been answered since.
  for (const text of ["在吗", "在的。"]) history.push({ id: text, role: text === "在吗" ? "user" : "character", text });
  expect((await open()).value).toBe("");
});
