// @vitest-environment happy-dom
import { beforeAll, expect, test } from "vitest";
import type { MessageRow, PlayConfig } from "../../contract/play";
import { choiceList } from "../../story/world-scene";
import { prepareRichText } from "../texts/message";
import { createDisplayTexts } from "./display-text";
import { renumberedChoices } from "./numbered-choices";

beforeAll(prepareRichText);

const labels = ["敲门", "离开"];
const open = choiceList(labels);
const own = "他停下。\n\n1. **合上**账本\n\n2. 翻下去\n   再翻一页\n";
const replies: [answer: string, meant: Record<number, string>, generated?: boolean][] = [
  [`1. 灯塔\n\n他停下。${open}`, {}],
  [own + open, { 1: "合上账本", 2: "翻下去\n再翻一页", 3: "敲门", 4: "离开" }],
  [`1. 灯塔\n\n他停下。\n\n2. 翻下去${open}`, { 2: "翻下去", 3: "敲门", 4: "离开" }],
  [own + open, { 1: "", 2: "", 3: "敲门", 4: "离开" }, false],
  // The story's own aren't repeated below a reply to a corrected action.
  [own, { 1: "合上账本", 2: "翻下去\n再翻一页" }],
  ["1. 翻下去\n   再翻一页\n2. 走", { 1: "翻下去\n再翻一页", 2: "走" }],
  ["1. 翻下去\n3. 走", { 1: "翻下去", 3: "走" }],
  ["他停下。", {}],
];
test.each(replies)("below %j the numbers mean %j", (answer, meant, generated) => {
  const messages = [{ answer, generated } as MessageRow];
  const config = { suggested_questions: labels } as PlayConfig;
  const meanings = renumberedChoices({ messages, config, texts: createDisplayTexts([]) });
  expect(Object.fromEntries(meanings)).toEqual(meant);
});
