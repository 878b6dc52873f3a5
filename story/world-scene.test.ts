import { expect, test } from "vitest";
import { actionAsRead, choiceList } from "./world-scene";

const labels = ["敲门", "离开"];
const own = "他停下。\n\n1. **合上**账本\n   - 灰很厚。\n\n2. 翻下去\n";
const actions: [action: string, reply: string, meant: string, generated?: boolean][] = [
  ["2", "1. 灯塔\n\n他停下。", "2"],
  ["1", own, "合上账本"],
  ["3.", own, "敲门"],
  ["5", own, "5"],
  ["合上账本", own, "合上账本"],
  ["1", own, "1", false],
  ["3", own, "敲门", false],
];
test.each(actions)("%j below %j means %j", (action, reply, meant, generated) =>
  expect(actionAsRead(action, { answer: reply + choiceList(labels), generated }, labels)).toBe(meant),
);
