import { expect, test, vi } from "vitest";
import { change } from "../controls/store";
import { createCatalogue, takeConfig } from "./catalogue-works";

test("a configuration that was pasted stays there while another one is imported", async () => {
  vi.stubGlobal("fetch", async () => Response.json({ code: 0, data: { id: "w" } }));
  const catalogue = createCatalogue();
  const [one, other] = ["甲", "乙"].map(name => JSON.stringify({ name, config: {} })) as [string, string];
  change(catalogue, { pasted: { isOpen: true, text: one } });
  await takeConfig(catalogue, other);
  expect(catalogue.state.pasted.text).toBe(one);
  await takeConfig(catalogue, one);
  expect(catalogue.state.pasted).toEqual({ isOpen: false, text: "" });
});
