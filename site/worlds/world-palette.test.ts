import { expect, test } from "vitest";
import { worldPaletteFor, worldStyleVars } from "./world-palette";

test("a world's words choose its palette, else its id does, always the same one", () => {
  expect(worldPaletteFor({ id: "1", name: "星际旅人" })).toMatchObject({ id: "astral", seed: 49 });
  expect(worldPaletteFor({ id: "1", name: "信", tags: [{ name: "校园" }] }).id).toBe("jade");
  // A sign outside the basic plane counts once.
  expect(worldPaletteFor({ id: "1", name: "信" }).id).toBe("jade");
  expect(worldPaletteFor({ id: "𠮷" }).seed).toBe(0xd842);
  expect(worldPaletteFor({})).toEqual(worldPaletteFor({ id: "澜庭汐屿" }));
});

const covers: [cover: string, value: string][] = [
  ["/media/a.mov", 'url("/media/a.mov")'],
  ["/media/a.MP4?x", "none"],
  ["//elsewhere/a.png", "none"],
  ["data:image/png;base64,AA", "none"],
];
test.each(covers)("the cover %s as a style is %s", (cover, value) => {
  expect(worldStyleVars({ cover })).toMatchObject({ "--l-world-cover": value });
});
