import { expect, test } from "vitest";
import { smallSave } from "../story/fixtures";
import { searchConversations } from "./conversation-search";

const found = (text: string, q: string) => searchConversations([smallSave([{ text, encounters: [] }])], { q }).items[0];

const texts: [text: string, term: string, excerpt: string | undefined][] = [
  ["雾里\n\n  有 Lamp 灯", " 有  lamp ", "雾里 有 Lamp 灯"],
  ["<p class='灯'>甲</p><script>灯</script>乙&amp;丙", "&", "甲 乙&丙"],
  ["甲<script>灯</script>乙", "灯", undefined],
  ["甲<!-- 灯", "灯", undefined],
  ["甲<style>灯</styles>灯", "灯", undefined],
  ["1 < 灯", "灯", "1 < 灯"],
  ["&emsp;&emsp;她*低声*说：**灯**灭了", "低声说：灯", "她低声说：灯灭了"],
  [`${"甲".repeat(50)}灯${"乙".repeat(80)}`, "灯", `…${"甲".repeat(38)}灯${"乙".repeat(65)}…`],
];
test.each(texts)("in %.30j, %j reads %.20j", (text, term, excerpt) =>
  expect(found(`${text}`, term)?.excerpt.replace(/ 1\. 上船$/, "")).toBe(excerpt),
);

test("the latest turn comes first, each message once, and pages end where the hits do", () => {
  const save = smallSave(Array(20).fill("灯，还是灯"), { name: "灯塔" });
  for (const turn of save.turns.slice(1)) turn.action = "看灯";
  const pages = [0, 30].map(offset => searchConversations([save], { q: "灯", offset: String(offset) }));
  expect(pages.map(({ items, next }) => [items.length, next])).toEqual([
    [30, 30],
    [10, null],
  ]);
  expect(pages[0]?.items.slice(0, 3).map(({ kind, message_id }) => [kind, message_id])).toEqual([
    ["title", null],
    ["query", "save|turn-19|query"],
    ["answer", "save|turn-19|answer"],
  ]);
  const exact = searchConversations([smallSave(Array(30).fill("灯"), { name: "雾" })], { q: "灯" });
  expect([exact.items.length, exact.next]).toEqual([30, null]);
});

test("a search without an end in sight is refused", () => {
  for (const q of ["", " \n", "雾".repeat(129)]) expect(() => searchConversations([], { q })).toThrow("1 至 128");
  for (const offset of [-1, "1.5", "x"])
    expect(() => searchConversations([], { q: "雾", offset })).toThrow("搜索页码无效。");
});

test("a text full of opened tags is read in time", () => {
  const text = "<a-".repeat(200_000) + "<script".repeat(50_000) + "<!--".repeat(50_000);
  const start = process.cpuUsage();
  found(text, "灯");
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(2000);
});
