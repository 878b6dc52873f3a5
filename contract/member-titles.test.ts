import { expect, test } from "vitest";
import { badgeOfTitle, frameClassOf, levelProgress } from "./member-titles";

test.each([
  [0, 1, 0, 100, "初露锋芒"],
  [100, 2, 0, 100, "初露锋芒"],
  [1999, 15, 199, 200, "小有所成"],
  [971_800, 100, 0, 51_200, "超凡入圣"],
])("%i points of experience are level %i, %i of %i", (exp, level, cur, need, name) => {
  expect(levelProgress(exp)).toMatchObject({ level, cur, need, pct: cur / need, title: { name } });
});

test("beyond the last level the share stops at one", () => {
  expect(levelProgress(5_000_000)).toMatchObject({ level: 100, pct: 1 });
});

test.each([
  ["t1", 1, "初露锋芒"],
  ["t15", 10, "超凡入圣"],
  ["t0", 1, "初露锋芒"],
  ["toString", 1, "初露锋芒"],
  [undefined, 1, "初露锋芒"],
  ["tshare", "share", "分享达人"],
])("the title %s has badge %s", (key, badge, name) => {
  expect(badgeOfTitle(key)).toMatchObject({ badge, name });
});

test.each([
  ["f1", "r0"],
  ["f0", "r0"],
  ["f12", "r9"],
  ["fsuper", "fs"],
  ["fnoble", "fn"],
  ["other", "r0"],
  [undefined, "r0"],
])("the frame %s has the class %s", (key, name) => {
  expect(frameClassOf(key)).toBe(name);
});
