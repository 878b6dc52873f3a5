import { expect, test } from "vitest";
import { withoutThinking } from "./plain-text";
import { thinkingFilter } from "./thinking-filter";

const answers: [answer: string, story: string][] = [
  ["雾散了。<think>他该说什么？</THINK>灯亮着。", "雾散了。灯亮着。"],
  ["<think>一</think><think>二</think>三 < 四 <thin", "三 < 四 <thin"],
  ["船靠岸。<think>还没想完 </thin", "船靠岸。"],
  ["没有推理", "没有推理"],
];
for (const [answer, story] of answers)
  test(`"${answer}" in pieces of every size`, () => {
    expect(withoutThinking(answer)).toBe(story);
    for (let size = 1; size <= answer.length; size++) {
      let told = "";
      const filter = thinkingFilter(text => {
        told += text;
      });
      for (let at = 0; at < answer.length; at += size) filter.push(answer.slice(at, at + size));
      filter.end();
      expect(told).toBe(story);
    }
  });
