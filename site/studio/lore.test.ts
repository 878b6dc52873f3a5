import { expect, test } from "vitest";
import { loreGroups, loreMatches } from "./lore";

test("each folder of a world book stands once, also those that only entries name", () => {
  const world_book = [{ name: "灯塔", category: "地点" }, { name: "沈阿满" }, { category: " " }];
  expect(loreGroups({ world_categories: ["人物", "默认分类", " "], world_book })).toEqual(["默认分类", "人物", "地点"]);
});

const row = { name: "灯塔", category: "地点", keys: ["白礁", "Light"], content: "礁上只有一座。" };
const cases: [folder: string, query: string, found: boolean][] = [
  ["", " ", true],
  ["地点", "礁上", true],
  ["人物", "礁上", false],
  ["", "LIGHT", true],
  ["", "渡船", false],
];
test.each(cases)("in folder %j, %j finds the entry: %j", (folder, query, found) => {
  expect(loreMatches(row, folder, query)).toBe(found);
});
