import { expect, test } from "vitest";
import type { FormField } from "../../contract/site-config";
import { formText, missingFields, randomValues, sheetFields, sheetText, valuesIn } from "./intro-form";

const own: FormField[] = [
  ...["甲", "乙", "丙", "丁", "戊", "己"].map(label => ({ key: label, label })),
  { key: "oath", label: "誓言", required: true },
  { key: "note", type: "html", label: "说明", required: true },
];

test("every row that must be filled in is on the sheet, and none that only explains", () => {
  expect(sheetFields(own).map(({ label }) => label)).toEqual(["甲", "乙", "丙", "丁", "戊", "誓言"]);
  expect(missingFields(own, { oath: "  " })).toEqual(["誓言"]);
  expect(missingFields([], {})).toEqual(["名字"]);
});

test("a sheet by chance chooses among the choices of its author, and leaves what its reader wrote", () => {
  const fields = [
    { key: "job", type: "select", options: ["守灯人"] },
    { key: "gate" },
    { key: "age" },
    { key: "name" },
  ];
  const { job, age, ...others } = randomValues(fields, { name: "程砚", age: "18" });
  expect([job, others]).toEqual(["守灯人", {}]);
  expect(Number(age)).toBeGreaterThan(0);
});

test("the sheet becomes a first message, and takes over what is corrected there", () => {
  expect(sheetText({ name: " 程砚 ", occupation: "邮差" })).toBe(
    "【角色设定】\n👤 名字：程砚\n🎂 年龄：\n⚔️ 职业：邮差\n👁️ 外貌：\n💪 体型：",
  );
  const message = `${sheetText({ name: "程岩", age: "18", job: "邮差" }).replace("程岩", "程砚").replace("18", "")}\n我推开门。`;
  expect(valuesIn(message, [])).toMatchObject({ name: "程砚", age: "", job: "邮差" });
  expect(valuesIn(message, [{ key: "occupation" }])).toMatchObject({ occupation: "邮差" });
  expect(valuesIn("我推开门。", [])).toEqual({});
});

test("what an author's form has put into the first message can be corrected there, too", () => {
  const given = { name: "程岩", past: "生在渡口。\n后来守灯。", days: ["晴", "雾"] };
  const message = `${formText(given).replace("程岩", "程砚")}\n我推开门。`;
  expect({ ...given, ...valuesIn(message, [], given) }).toEqual({ ...given, name: "程砚", days: "晴、雾" });
});

test("what an author's form hands over becomes a line for each answer", () => {
  expect(formText({ 姓名: "程砚", 行囊: ["信", 2, { 灯: 1 }], 空: " ", 记录: {}, 怕黑: false })).toBe(
    "姓名：程砚\n行囊：信、2\n怕黑：false",
  );
  expect(formText({ 长: "潮".repeat(20_000) })).toHaveLength(16_000);
});
