// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { OpenedNovel } from "../../contract/novel";
import { open } from "./novel-editor";
import { type EditsKeeper, keepEdits } from "./unsaved-edits";

vi.mock("./unsaved-edits");

test("what wasn't saved when a window ended stays kept while it is shown again", async () => {
  const chapter = { id: "1", title: "一", text: "潮。", turnIds: ["a"], illustrations: [], imageCount: 0 };
  const novel: OpenedNovel = {
    saveId: "harbour",
    bookId: "tides",
    source: "",
    title: "海",
    revision: 1,
    chapters: [chapter],
    excluded: [],
    model: false,
  };
  const keep = vi.fn<EditsKeeper["keep"]>();
  vi.mocked(keepEdits).mockResolvedValue({
    left: {
      novel: { ...novel, chapters: [{ ...chapter, text: "潮水。" }] },
      told: new Map([["1", "潮。"]]),
      revisions: new Map(),
    },
    keep,
    end() {},
    leave() {},
  });
  open(async () => novel);
  await vi.waitFor(() => expect(document.querySelector<HTMLTextAreaElement>("[name=text]")?.value).toBe("潮水。"));
  expect(keep).toHaveBeenCalled();
  expect(keep).not.toHaveBeenCalledWith(null);
});
