// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import type { OpenedChapter, OpenedNovel } from "../../contract/novel";
import { open } from "./novel-editor";
import { type EditsKeeper, keepEdits, type UnsavedEdits } from "./unsaved-edits";

vi.mock("./unsaved-edits");
afterEach(() => document.body.replaceChildren());

const chapterOf = (id: string, text: string): OpenedChapter => ({
  id,
  title: id,
  text,
  turnIds: [id],
  illustrations: [{ turnId: id, id: "lamp", name: "灯", included: true }],
  imageCount: 1,
});

/** Opens a novel of two chapters, of which an earlier window has left these texts and rewritten ones. */
async function openLeft(text: string, revisions: [id: string, text: string][] = [], older: Partial<UnsavedEdits> = {}) {
  const chapters = [chapterOf("1", "潮。"), chapterOf("2", "岸。")];
  const novel: OpenedNovel = {
    saveId: "harbour",
    bookId: "tides",
    source: "",
    title: "海",
    revision: 1,
    chapters,
    excluded: [],
    model: false,
  };
  const keep = vi.fn<EditsKeeper["keep"]>();
  const end = vi.fn();
  vi.mocked(keepEdits).mockResolvedValue({
    left: {
      novel: { ...novel, chapters: [chapterOf("1", text), chapterOf("2", "岸。")] },
      told: new Map(chapters.map(({ id, text }) => [id, text])),
      revisions: new Map(revisions),
      ...older,
    },
    keep,
    end,
    leave() {},
  });
  open(async () => novel);
  const shown = () => document.querySelector("textarea")?.value;
  await vi.waitFor(() => expect(shown()).toBe(text));
  return { keep, end, texts: () => keep.mock.lastCall?.[0]?.novel.chapters.map(one => one.text) };
}

test("what wasn't saved stays kept while it is shown again, and until its writer gives it up", async () => {
  const { keep, end } = await openLeft("潮水。");
  expect(keep).toHaveBeenCalled();
  expect(keep).not.toHaveBeenCalledWith(null);
  document.querySelector("dialog")?.close();
  expect(end).not.toHaveBeenCalled();
});

test("a picture that has come to the story since stands beside what wasn't saved", async () => {
  const chapters = [{ ...chapterOf("1", "潮水。"), illustrations: [], imageCount: 0 }, chapterOf("2", "岸。")];
  await openLeft("潮水。", [], { novel: { title: "海", revision: 1, chapters } as unknown as OpenedNovel });
  expect(document.querySelector(".novel-count")?.textContent).toContain("1 幅");
});

test("a novel of which only a rewritten chapter was left is saved, and the chapter stays kept", async () => {
  const { keep } = await openLeft("潮。", [["1", "潮起。"]], { isSaved: true });
  expect(document.querySelector("[role=status]")?.textContent).toContain("可直接编辑");
  expect(document.querySelector(".novel-revised")?.textContent).toBe("潮起。");
  expect(keep).toHaveBeenCalled();
  expect(keep).not.toHaveBeenCalledWith(null);
});

test("what has come of a chapter isn't said of the next one", async () => {
  await openLeft("潮。", [["1", "潮起。"]], { isSaved: true });
  const status = document.querySelector("[role=status]");
  document.querySelector<HTMLElement>("[data-act=drop]")?.click();
  expect(status?.textContent).toBe("已舍弃本章修订。");
  document.querySelectorAll<HTMLElement>("[role=option]")[1]?.click();
  expect(status?.textContent).toBe("");
});

test("rewritten texts take the place of unsaved words only when their writer says so", async () => {
  const press = (act: string) => document.querySelector<HTMLElement>(`[data-act=${act}]`)?.click();
  const { texts } = await openLeft("潮水。", [
    ["1", "潮起。"],
    ["2", "岸远。"],
  ]);
  press("take-all");
  press("stay");
  await vi.waitFor(() => expect(document.querySelector(".novel-question")).toBeNull());
  expect(texts()).toEqual(["潮水。", "岸。"]);
  press("take-all");
  press("go");
  await vi.waitFor(() => expect(texts()).toEqual(["潮起。", "岸远。"]));
});

test("what wasn't saved stands over or beside what another window has saved since", async () => {
  const illustrations = [{ turnId: "1", id: "lamp", name: "灯", included: false }];
  const chapters = [
    { ...chapterOf("1", "潮水。"), title: "潮起", illustrations },
    { ...chapterOf("2", "岸边。"), title: "旧题" },
  ];
  const told = new Map([
    ["1", "潮。"],
    ["2", "旧岸。"],
    ["title 1", "1"],
    ["title 2", "旧题"],
  ]);
  const novel = { revision: 0, chapters } as OpenedNovel;
  const { texts } = await openLeft("潮水。", [["2", "远岸。"]], { novel, told, own: new Set(["2"]) });
  expect(texts()).toEqual(["潮水。", "岸。"]);
  const rows = document.querySelectorAll<HTMLElement>("[role=option]");
  expect([...rows].map(row => row.textContent)).toEqual(["1　潮起", "2　2修订"]);
  const count = document.querySelector(".novel-count");
  expect(count?.textContent).toContain("0 幅");
  rows[1]?.click();
  expect(count?.textContent).toContain("1 幅");
  const beside = () => document.querySelector(".novel-revised")?.textContent;
  expect(beside()).toBe("岸边。\n\n远岸。");
  // A model could write its text again, but nobody theirs.
  const field = document.querySelector("textarea") as HTMLTextAreaElement;
  field.value = "岸，";
  field.dispatchEvent(new Event("input"));
  expect(beside()).toBe("岸边。\n\n远岸。");
  document.querySelector<HTMLElement>("[data-act=drop]")?.click();
  expect([beside(), document.querySelector(".novel-question")]).toEqual(["岸边。\n\n远岸。", expect.anything()]);
});

test("what wasn't saved is there again when the story has taken its chapter back", async () => {
  const chapters = [
    chapterOf("1", "潮水。"),
    chapterOf("2", "岸。"),
    chapterOf("3", "我写的。"),
    chapterOf("4", "灯。"),
  ];
  const told = new Map([
    ["1", "潮。"],
    ["2", "岸。"],
    ["3", "船。"],
    ["4", "灯。"],
  ]);
  const novel = { revision: 1, chapters } as OpenedNovel;
  const { keep, texts } = await openLeft("潮水。", [["4", "灯火。"]], { novel, told });
  expect(texts()).toEqual(["潮水。", "岸。"]);
  expect([...(keep.mock.lastCall?.[0]?.revisions ?? [])]).toEqual([["2", "我写的。"]]);
});
