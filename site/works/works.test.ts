// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { type CreativeWork, type WorkKind, workLanguageCodes } from "../../contract/works";
import { uiLanguageCodes } from "../languages/languages";
import { loadLanguage, workshopText } from "../languages/site-texts";
import { changedWorkFields, editableWorkFields, ipMediaUrl, isInteractiveSource } from "./creative-work";
import { readingChapterIndex, readSoFar, saveReadingPosition } from "./reading-position";
import { smallNovel } from "./test-work";
import {
  canvasPosition,
  duplicateOrRemoveRows,
  moveRow,
  rowTextLength,
  rowTitle,
  shiftRows,
  updateRow,
} from "./work-rows";

const novel = (...titles: string[]): CreativeWork =>
  smallNovel({
    content: {
      chapters: titles.map(title => ({ title, text: `${title}的正文` })),
      production: {
        chapter_briefs: Object.fromEntries(titles.map((title, index) => [String(index), `写${title}`])),
        positions: { "0": { x: 5, y: 6 } },
      },
    },
  });

const order = ({ chapters = [], production }: CreativeWork["content"]) =>
  chapters.map(({ title }, index) => `${title}:${production?.chapter_briefs?.[index]}`).join(" ");

const moves: [what: string, content: (work: CreativeWork) => CreativeWork["content"], after: string][] = [
  ["moved down", work => moveRow(work, 0, 2), "乙:写乙 丙:写丙 甲:写甲"],
  ["moved outside the list", work => moveRow(work, 0, 3), "甲:写甲 乙:写乙 丙:写丙"],
  ["doubled", work => duplicateOrRemoveRows(work, [1], "duplicate"), "甲:写甲 乙:写乙 乙:写乙 丙:写丙"],
  ["removed", work => duplicateOrRemoveRows(work, [0], "remove"), "乙:写乙 丙:写丙"],
  ["shifted up as a block", work => shiftRows(work, [1, 2], -1).content, "乙:写乙 丙:写丙 甲:写甲"],
  ["shifted against the edge", work => shiftRows(work, [0, 1], -1).content, "甲:写甲 乙:写乙 丙:写丙"],
];
test.each(moves)("a chapter that is %s takes along what it is to tell", (_, change, after) => {
  expect(order(change(novel("甲", "乙", "丙")))).toBe(after);
});

test("the selection follows its rows, cards go back into the grid, and an edit leaves them where they are", () => {
  const work = novel("甲", "乙", "丙");
  const { content, indices } = shiftRows(work, [1, 2], -1);
  expect(indices).toEqual([0, 1]);
  expect(canvasPosition({ content }, 5)).toEqual({ x: 420, y: 440 });
  expect(canvasPosition({ content }, 0)).toEqual({ x: 80, y: 90 });
  const edited = updateRow(work, 1, { text: "潮水💧" });
  expect(canvasPosition({ content: edited }, 0)).toEqual({ x: 5, y: 6 });
  expect(edited.chapters?.[0]).toBe(work.content.chapters?.[0]);
  expect(rowTextLength(edited.chapters?.[1])).toBe(3);
});

test("a scene that says something else loses its voice, and the film no longer fits", () => {
  const scene = {
    caption: "退潮。",
    image_url: "/a",
    audio_url: "/b",
    video_url: "",
    duration: 5,
    camera: "still",
  } as const;
  const film = { kind: "motion_comic" as const, content: { scenes: [scene], rendered_video_url: "/film.mp4" } };
  expect(updateRow(film, 0, { caption: "涨潮。" })).toMatchObject({
    scenes: [{ audio_url: "" }],
    rendered_video_url: "",
  });
  expect(updateRow(film, 0, { caption: "退潮。", duration: 9 }).scenes?.[0]).toMatchObject({ audio_url: "/b" });
});

const titles: [title: string, index: number, kind: WorkKind, shown: string][] = [
  ["", 2, "novel", "章节 03"],
  ["", 119, "motion_comic", "镜头 120"],
  ["准假条", 0, "novel", "准假条"],
];
test.each(titles)("the title %j of row %i in a %s reads %s", (title, index, kind, shown) => {
  expect(rowTitle({ title, text: "" }, index, kind)).toBe(shown);
});

test("what changed in a work is laid over another state of it, without its version", () => {
  const before = novel("甲");
  const served = { ...before, version: 4, title: "潮汐表" };
  const after = { ...before, version: 9, summary: "船离岸的时候没有声音。" };
  expect(changedWorkFields(before, after, served)).toEqual({ ...served, summary: after.summary });
  expect(editableWorkFields(after)).not.toHaveProperty("id");
});

const sources: [source: unknown, expected: unknown, fits: boolean][] = [
  [{ id: "xiyu", source_type: "interactive" }, undefined, false],
  [{ id: 7, source_type: "interactive" }, "7", true],
  [{ id: 7, source_type: "interactive" }, "8", false],
  [{ id: "a" }, undefined, false],
  [{ app_id: "a", char_card: 0 }, undefined, true],
  [{ app_id: "a", char_card: "1", source_type: "interactive" }, undefined, false],
  [{ source_type: "interactive" }, undefined, false],
];
test.each(sources)("%j, expected as %j, may become a novel: %s", (source, expected, fits) => {
  expect(isInteractiveSource(source, expected)).toBe(fits);
});

const addresses: [address: unknown, token: string, allowed: string][] = [
  [" /uploads/ip-1.png?ip_access=old#top ", "key", "/uploads/ip-1.png?ip_access=key"],
  [" /uploads/ip-1.png#top ", "", "/uploads/ip-1.png#top"],
  ["//elsewhere.example/uploads/ip-1.png", "key", ""],
  ["https://elsewhere.example/uploads/ip-1.png", "key", "https://elsewhere.example/uploads/ip-1.png"],
  ["/assets/mist-harbor.webp", "key", "/assets/mist-harbor.webp"],
  ["/assets/../uploads/ip-1.png", "key", "/uploads/ip-1.png?ip_access=key"],
  ["data:image/png;base64,AAAA", "key", ""],
  ["javascript:alert(1)", "", ""],
  [null, "", ""],
];
test.each(addresses)("the address %j with the token %j becomes %j", (address, token, allowed) => {
  expect(ipMediaUrl(address, token)).toBe(allowed);
});

afterEach(() => {
  localStorage.clear();
  vi.restoreAllMocks();
});

const openings: [search: string, stored: number | undefined, chapter: number][] = [
  ["?chapter=3", 0, 1],
  ["?chapter=0", 1, 0],
  ["?chapter=two", 1, 0],
  ["?chapter=", 1, 0],
  ["", 9, 1],
  ["", 1, 1],
  ["", undefined, 0],
];
test.each(openings)("a novel of two chapters at %j, left in chapter %s, opens at %i", (search, stored, chapter) => {
  const work = novel("甲", "乙");
  if (stored !== undefined) saveReadingPosition(work, stored);
  expect(readingChapterIndex(work, search)).toBe(chapter);
  expect(readingChapterIndex({ ...work, id: "n2" }, "")).toBe(0);
});

test("a novel goes on in the chapter in which it was left, also when its author has put others before that", () => {
  saveReadingPosition(novel("甲", "乙"), 0, 0.5);
  const revised = novel("序", "甲", "乙");
  expect([readingChapterIndex(revised, ""), readSoFar(revised, 1)]).toEqual([1, 0.5]);
  expect(readingChapterIndex(novel("别名", "乙"), "")).toBe(0);
});

test("works are written in the languages of the interface", () => {
  expect(workLanguageCodes).toEqual(uiLanguageCodes);
});

test("the workshop speaks the page's language, and Chinese where it knows no other text", async () => {
  await loadLanguage("en");
  expect(workshopText("保存项目", "en")).toBe("Save project");
  expect(workshopText("保存项目", "zh-CN")).toBe("保存项目");
  document.documentElement.lang = "en";
  expect(workshopText("为镜头 ")).toBe("Shot ");
  expect(workshopText("为镜头")).toBe("为镜头");
  document.documentElement.lang = "zh-Hans";
  expect(workshopText("为镜头 ")).toBe("为镜头 ");
});
