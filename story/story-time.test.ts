import { expect, test } from "vitest";
import { storyTime } from "./story-time";

const times: [text: string, time: string][] = [
  ["当日清晨六点半 三更天，灯灭了", "当日清晨六点半三更天"],
  ["清晨出发，12:30到", "12:30"],
  ["二〇二六年三月初五日", "二〇二六年三月初五日"],
  ["没有时间", ""],
];
for (const [text, time] of times) test(`time of ${text}`, () => expect(storyTime(text)).toBe(time));
