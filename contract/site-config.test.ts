import { expect, test } from "vitest";
import { readSiteConfig } from "./site-config";

const cases: [name: string, stored: object, read: object][] = [
  [
    "numbers as texts",
    { memory_limit: "12", pre_prompt: 5, goal_score: "viele" },
    { memory_limit: 12, pre_prompt: "5" },
  ],
  [
    "parameters, which are never converted",
    { completion_params: { top_p: "0.5", seed: 7 } },
    { completion_params: { seed: 7 } },
  ],
  ["lists", { banned_words: ["雾", 5], preset_chats: "雾" }, { banned_words: ["雾"] }],
  [
    "rows",
    { world_book: ["雾", { keywords: [5], always: "yes", scan_depth: "3", uid: 9 }] },
    { world_book: [{ keywords: ["5"], scan_depth: 3, uid: 9 }] },
  ],
  ["switches", { suggest_after_answer: "1", bgm_autoplay: 0 }, { suggest_after_answer: true, bgm_autoplay: 0 }],
  ["members of other tools", { toString: 1, extra: { a: [null] } }, { toString: 1, extra: { a: [null] } }],
];
for (const [name, stored, read] of cases)
  test(`reads ${name}`, () => expect(readSiteConfig(stored as Record<string, unknown>)).toEqual(read));
