// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { ScenesRead } from "../contract/play";
import { showScenes } from "./scene-list";

test("scenes that the player has ticked all at once stay so when a model looks on", async () => {
  const section = document.createElement("section");
  const scenes = ["a", "b"].map(turnId => ({ turnId, name: turnId, beginning: "" }));
  const find = async (): Promise<ScenesRead> => ({ left: 0, scenes: [{ turnId: "a", unseen: [1] }] });
  const list = showScenes(section, { scenes, certain: [], left: 2, from: 2, find }, () => {});
  const press = (act: string) => section.querySelector<HTMLElement>(`[data-act=${act}]`)?.click();
  press("all");
  press("find");
  await expect.poll(() => section.querySelector("[data-act=find], [data-act=stop]")).toBeNull();
  expect(list.chosen()).toEqual([{ turnId: "a", unseen: [1] }, { turnId: "b" }]);
});
