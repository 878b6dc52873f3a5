import { expect, test } from "vitest";
import type { StoryNode } from "../contract/library";
import { smallBook, smallSave } from "../story/fixtures";
import { fieldsFromQuery, localAction, updateInputs } from "./replica-play-saves";

const choiceOnly = smallBook({ narration: { mode: "choice" } });
const actions: [text: string, played: string | undefined][] = [
  [" 1、 ", "上船"],
  [" 上船 ", "上船"],
  ["2", undefined],
  ["看海", undefined],
];
test.each(actions)("%j plays %j", (text, played) => {
  expect(localAction(smallSave(), text)?.label).toBe(played);
  const closed = () => localAction(smallSave([""], { book: choiceOnly }), text)?.label;
  if (played) expect(closed()).toBe(played);
  else expect(closed).toThrow("请选择当前回合的行动：上船");
});

test("a choice whose label is a number is played by that label, and others by their place", () => {
  const choices = ["1949", "1911", "1"].map(label => ({ label, to: "lamp" }));
  const [quay, lamp] = choiceOnly.nodes as [StoryNode, StoryNode];
  const save = smallSave([""], { book: { ...choiceOnly, nodes: [{ ...quay, choices }, lamp] } });
  expect(["1911", "1", "2", "２．"].map(text => localAction(save, text)?.label)).toEqual(["1911", "1", "1911", "1911"]);
});

test("a choice is played below the lines that say who the player is, but only with the first action", () => {
  const sheet = "【角色设定】\n👤 名字：林舟\n🎂 年龄：\n";
  for (const text of [`${sheet}上船`, `${sheet}1`, "name：林舟\n上船"])
    expect([[""], ["", ""]].map(turns => localAction(smallSave(turns), text)?.label)).toEqual(["上船", undefined]);
  expect(localAction(smallSave(), `${sheet}看海\n上船`)).toBeUndefined();
});

test("what players say of themselves is kept under the book's own fields", () => {
  const book = smallBook({ identityFields: [{ id: "f", label: "来处", sourceKey: "from" }] });
  const save = smallSave([""], { book, identityFields: [{ id: "f", label: "来处", value: "北堤" }] });
  const given = { from: ["外岛", 4, {}], 名字: " 阿澄 ", long: "雾".repeat(5000), empty: " ", __proto__: null };
  updateInputs(save, { ...given, ...Object.fromEntries(Array.from({ length: 200 }, (_, at) => [`k${at}`, "x"])) });
  expect(save.identity).toBe("阿澄");
  expect(save.identityFields?.slice(0, 2)).toEqual([
    { id: "f", label: "来处", value: "外岛、4" },
    { id: "名字", label: "名字", value: "阿澄" },
  ]);
  expect(save.identityFields?.[2]?.value).toHaveLength(4000);
  expect(save.identityFields).toHaveLength(127);
});

test("lines of the first action say who the player is", () => {
  const book = smallBook({ identityFields: [{ id: "f", label: "来处" }] });
  const text = "姓名： 林舟\n来处:北堤\n时间：夜里\n来处：外岛\nname：\r";
  expect(fieldsFromQuery(text, { book })).toEqual({ 姓名: "林舟", 来处: "外岛" });
  const identityFields = [{ id: "trade", label: "trade", value: "卖花" }];
  expect(fieldsFromQuery("trade：修伞", { book, identityFields })).toEqual({ trade: "修伞" });
});
