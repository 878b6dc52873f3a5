import { expect, test, vi } from "vitest";
import type { OpenedNovel } from "../../contract/novel";
import { keepEdits } from "./unsaved-edits";

const records = vi.hoisted(() => new Map<string, unknown>());
vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => records),
);
vi.mock("../requests/hold-name", () => ({ holdName: async () => () => {} }));

test("what was kept before a save never comes back over it, though rewritten texts still wait", async () => {
  const keeper = await keepEdits("harbour");
  const edits = { novel: { saveId: "harbour" } as OpenedNovel, told: new Map(), revisions: new Map([["1", "潮起。"]]) };
  keeper.keep({ ...edits, isSaved: true });
  // The window may end in the next moment.
  expect(records.get("harbour")).toMatchObject({ isSaved: true });
});
