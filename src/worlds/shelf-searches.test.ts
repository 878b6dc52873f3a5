import { expect, test } from "vitest";
import type { Library } from "../../contract/library";
import { createWrites } from "../../library/writes";
import { changeShelfSearch, describeCriteria, type ShelfSearch, shelfCriteria } from "./shelf-searches";

function shelf(names: string[] = [], save = async () => {}) {
  const settings: Record<string, unknown> = {};
  if (names.length) settings.shelfSearches = names.map(name => ({ id: name, name, criteria: shelfCriteria({}) }));
  const db = { settings } as unknown as Library;
  return { db, writes: createWrites(db, save), settings };
}
const namesOn = ({ settings }: { settings: Record<string, unknown> }) =>
  (settings.shelfSearches as ShelfSearch[] | undefined)?.map(({ name }) => name);

const five = ["一", "二", "三", "四", "五"];
const refused: [what: string, stored: string[], change: Parameters<typeof changeShelfSearch>[1], message: string][] = [
  ["a blank name", [], { name: " 　", criteria: {} }, "请填写 1 至 40 个字的搜索名称。"],
  ["41 characters", [], { name: "字".repeat(41), criteria: {} }, "请填写 1 至 40 个字的搜索名称。"],
  ["a name in use", ["一", "二"], { id: "二", name: "一", criteria: {} }, "已有同名搜索，请换个名称。"],
  ["a sixth search", five, { name: "六", criteria: {} }, "已保存五组搜索。请选择要替换的一组。"],
  ["replacing one that is gone", ["一"], { id: "二", name: "二", criteria: {} }, "这组搜索已删除。"],
  ["removing one that is gone", ["一"], { id: "二", remove: true }, "这组搜索已删除。"],
];
test.each(refused)("refuses %s", async (_what, stored, change, message) => {
  const ctx = shelf(stored);
  await expect(changeShelfSearch(ctx, change)).rejects.toThrow(message);
  expect(namesOn(ctx) ?? []).toEqual(stored);
});

test("a search is replaced in its place, under its own name too", async () => {
  const ctx = shelf(five);
  await changeShelfSearch(ctx, { id: "二", name: " 二 ", criteria: { search: "雾" } });
  expect(namesOn(ctx)).toEqual(five);
  expect((ctx.settings.shelfSearches as ShelfSearch[])[1]).toMatchObject({ id: "二", criteria: { search: "雾" } });
});

test("quick changes build on one another, and one that can't be saved leaves nothing behind", async () => {
  let saves = 0;
  const ctx = shelf([], async () => {
    saves += 1;
    if (saves === 2) throw new Error("磁盘已满。");
  });
  const results = await Promise.allSettled(
    ["一", "二", "三"].map(name => changeShelfSearch(ctx, { name, criteria: {} })),
  );
  expect(results.map(({ status }) => status)).toEqual(["fulfilled", "rejected", "fulfilled"]);
  expect(namesOn(ctx)).toEqual(["一", "三"]);
});

test("criteria are described in words", () => {
  const describe = (criteria: unknown) => String(describeCriteria(shelfCriteria(criteria))).replace(/<[^>]*>/g, "");
  expect(describe(null)).toBe("全部作品 · 推荐顺序");
  expect(describe({ search: "雾", filter: "收藏", tag: "海港", sort: "最近游玩" })).toBe(
    "“雾” · 收藏 · 海港 · 最近游玩",
  );
});
