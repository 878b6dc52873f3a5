import { expect, test } from "vitest";
import { isLonger, readWords, searchFor } from "./fields";

test("lengths are counted in characters, as people count them", () => {
  for (const letter of ["a", "啊", "👤"]) {
    expect(readWords(letter.repeat(20), 20, 20)).toBe(letter.repeat(20));
    expect(() => readWords(letter.repeat(21), 20)).toThrow("内容太长了。");
    expect(() => readWords(letter.repeat(3), 20, 4)).toThrow("内容至少需要 4 个字符。");
  }
});

test("a name stands without blanks around it, and all lines of a text keep their indents", () => {
  expect(readWords(" 　潮生 \n")).toBe("潮生");
  expect(readWords(" \n　　潮来。\n　　灯灭。\n")).toBe("　　潮来。\n　　灯灭。");
});

test("a text that is far too long is refused without being read, so that it holds up nobody", () => {
  const text = Buffer.alloc(20_000_000, "a").toString("latin1");
  const start = process.cpuUsage();
  expect(isLonger(text, 100)).toBe(true);
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(500);
});

const searches: [wanted: string, isFound: boolean][] = [
  ["", true],
  ["悬疑 / 海港", true],
  ["海港 沈砚", true],
  [" HARBOR信", true],
  ["海港 许晚舟", false],
];
test.each(searches)("looking for %j on a card", (wanted, isFound) => {
  expect(searchFor(wanted)(["Harbor信", undefined, "沈砚", "悬疑", "海港"])).toBe(isFound);
});
