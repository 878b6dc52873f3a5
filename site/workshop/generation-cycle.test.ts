import { expect, test } from "vitest";
import type { Chapter, GenerationJob } from "../../contract/works";
import { rowKey } from "../../kit/row-keys";
import { smallNovel } from "../works/test-work";
import { resultsInPlace } from "./generation-cycle";

const [first, second, third]: Chapter[] = ["船", "雾", "灯"].map(text => ({ title: "", text }));
const made = { title: "", text: "雾起。" };
const job = { result: { content: { chapters: [null, made, null] } } } as GenerationJob;
const before = [first, second, third] as Chapter[];

const cases: [what: string, now: (Chapter | undefined)[], place: number][] = [
  ["still there", before, 1],
  ["moved", [second, first, third], 0],
  ["deleted", [first, third], 2],
];
test.each(cases)("what was made for a chapter without a title finds it: %s", (_, now, place) => {
  const work = smallNovel({ content: { chapters: now as Chapter[] } });
  expect(resultsInPlace(work, job, before.map(rowKey)).indexOf(made)).toBe(place);
});
