import { expect, test } from "vitest";
import type { FormField } from "../../contract/site-config";
import { formText, missingFields, randomValues, sheetFields, sheetIn, sheetText, valuesIn } from "./intro-form";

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

test("the sheet becomes a first message with the rows that were asked, and takes over what is corrected there", () => {
  const sheet = sheetText([], { name: " 程砚 ", job: "邮差" });
  expect(sheet).toBe("【角色设定】\n👤 名字：程砚\n🎂 年龄：\n⚔️ 职业：邮差\n👁️ 外貌：\n💪 体型：");
  expect(valuesIn(`${sheet.replace("程砚", "程岩")}\n我推开门。`, [])).toMatchObject({
    name: "程岩",
    age: "",
    job: "邮差",
  });
  expect(valuesIn("我推开门。", [])).toEqual({});

  const asked = [
    { key: "occupation" },
    { key: "brought", label: "行囊" },
    { key: "left", label: "行囊" },
    { key: "note", type: "html", label: "说明" },
  ];
  const given = { occupation: "邮差", brought: "半块端砚\n秃笔", left: "一封信" };
  const own = sheetText(asked, given);
  expect(own).toBe("【角色设定】\n⚔️ 职业：邮差\n🎂 行囊：半块端砚 秃笔\n⚔️ 行囊：一封信");
  expect(valuesIn(own, asked)).toEqual({ ...given, brought: "半块端砚 秃笔" });
});

test("what an author's form has put into the first message can be corrected there, too", () => {
  const given = { name: "程岩", past: "生在渡口。\n后来守灯。", days: ["晴", "雾"] };
  const message = `${formText(given).replace("程岩", "程砚")}\n我推开门。`;
  expect({ ...given, ...valuesIn(message, [], given) }).toEqual({ ...given, name: "程砚", days: "晴、雾" });
});

test("the form is found above what else stands in a draft, also when it was corrected there", () => {
  const given = { name: "程岩", days: ["晴", "雾"] };
  for (const sheet of [sheetText([], given), formText(given)]) {
    const corrected = sheet.replace("程岩", "程砚");
    for (const draft of [corrected, `${corrected}\n我推开门。`]) expect(sheetIn(draft, [], given)).toBe(corrected);
    expect(sheetIn(`我推开门。\n${sheet}`, [], given)).toBe("");
  }
  expect(sheetIn("我推开门。", [], {})).toBe("");
});

test("what an author's form hands over becomes a line for each answer", () => {
  expect(formText({ 姓名: "程砚", 行囊: ["信", 2, { 灯: 1 }], 空: " ", 记录: {}, 怕黑: false })).toBe(
    "姓名：程砚\n行囊：信、2\n怕黑：false",
  );
  expect(formText({ 长: "潮".repeat(20_000) })).toHaveLength(16_000);
});
