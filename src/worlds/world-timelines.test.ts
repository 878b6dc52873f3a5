// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Save } from "../../contract/library";
import { element } from "../../kit/markup";
import { smallBook, smallSave } from "../../story/fixtures";
import { branchFrom } from "../../story/world-engine";
import { timelineRail, turnRow, worldTimelines } from "./world-timelines";

function played(name: string, turns = 4): Save {
  const save = smallSave(Array.from({ length: turns }, (_, index) => ({ id: `${name}-${index}` })));
  return Object.assign(save, { id: name, name });
}
const branch = (source: Save, index: number, name: string) =>
  Object.assign(branchFrom(source, source.turns[index]?.id ?? "", name), { id: name });

const flat = (text: string | null | undefined) => (text ?? "").replace(/\s+/g, " ").trim();
const rail = (saves: Save[], current: Save) =>
  [...element(timelineRail(worldTimelines(saves, current), current)).querySelectorAll("li")].map(
    entry => `${entry.getAttribute("style")} ${flat(entry.textContent)}`,
  );
const marks = (saves: Save[], current: Save) =>
  current.turns.map((turn, index) => {
    const row = element(turnRow(current, { turn, index, checkpoints: [] }, worldTimelines(saves, current)));
    const acts = [...row.querySelectorAll<HTMLElement>(".wr-tools-line [data-act]")].map(one => one.dataset.act);
    const told = [...row.querySelectorAll(".rt-marks, .rt-child-links")].map(mark => flat(mark.textContent));
    return [...told, ...acts].join(" ");
  });

test("a branch stands below its source, and both rows tell where they part", () => {
  const source = played("甲");
  const child = branch(source, 2, "乙");
  const archived = Object.assign(branch(child, 1, "丙"), { archived: true });
  const saves = [archived, child, source, played("丁", 1)];
  expect(rail(saves, source)).toEqual([
    "--depth:0 甲 独立开局当前",
    "--depth:1 乙 分自 甲 · 第 3 回合",
    "--depth:2 丙 分自 乙 · 第 2 回合 · 已归档",
    "--depth:0 丁 独立开局",
  ]);
  expect(marks(saves, source)).toEqual([
    "开场 review branch",
    "review replay branch",
    "分歧点 由此分出乙 review replay branch",
    "当前回合 review replay branch",
  ]);
  expect(marks(saves, child)).toEqual([
    "继承自来源时间线 开场 review branch",
    "分歧点 继承自来源时间线 由此分出丙 review replay branch",
    "当前回合 分歧点 review replay branch",
  ]);
});

test("a branch outlives its source, and a ring of parents is listed once", () => {
  const source = played("甲");
  const orphan = branch(source, 1, "乙");
  const [one, two] = [played("丙", 1), played("丁", 1)];
  one.parent = { saveId: "丁", turnId: "", name: "丁" };
  two.parent = { saveId: "丙", turnId: "", name: "丙" };
  expect(rail([orphan, one, two], orphan)).toEqual([
    "--depth:0 乙 分自 甲 · 第 2 回合 · 来源存档缺失当前",
    "--depth:0 丙 分自 丁",
    "--depth:1 丁 分自 丙",
  ]);
});

test("other worlds, deleted saves and saves without turns aren't listed", () => {
  const current = played("甲");
  const other = smallSave([""], { id: "other", book: smallBook({ id: "elsewhere" }) });
  const deleted = Object.assign(played("乙"), { replicaDeleted: true });
  expect(rail([other, deleted, played("丙", 0), current], current)).toHaveLength(1);
});
