import { isRecord, textOf } from "../../contract/loose-values";
import type { FormField } from "../../contract/site-config";

/** Rules of the form before the first turn, in which readers say who they are. */

/** What a row of the sheet looks like when its author leaves that open. */
interface FieldLook {
  sign: string;
  label: string;
  hint: string;
}

/** For worlds whose authors ask nothing of their own. */
const defaultPreChatFields: FormField[] = [
  { key: "name", label: "名字", required: true, placeholder: "你的角色名字", type: "input" },
  { key: "age", label: "年龄", placeholder: "如 25", type: "input" },
  { key: "job", label: "职业", placeholder: "如 剑客 / 医生 / 学生", type: "input" },
  { key: "appearance", label: "外貌", placeholder: "身高、发色、外貌特征", type: "input" },
  { key: "body", label: "体型", placeholder: "如 高挑 / 精瘦 / 魁梧", type: "input" },
];

const job: FieldLook = { sign: "⚔", label: "职业", hint: "例如：剑客、医生、学生" };
const looks = new Map<string, FieldLook>([
  ["name", { sign: "👤", label: "名字", hint: "例如：林墨、阿斯特拉" }],
  ["age", { sign: "🎂", label: "年龄", hint: "例如：25 岁" }],
  ["job", job],
  ["occupation", job],
  ["appearance", { sign: "👁", label: "外貌", hint: "发色、瞳色与独特特征" }],
  ["body", { sign: "💪", label: "体型", hint: "例如：高挑、精瘦、魁梧" }],
]);
const signs = ["👤", "🎂", "⚔", "👁", "💪"];

export function fieldLook({ key = "", label = "", placeholder }: FormField, position: number): FieldLook {
  const hint = placeholder || "请输入角色信息";
  return looks.get(key) ?? { sign: signs[position] ?? "✦", label, hint };
}

const SHORT_SHEET = 5;

/** The rows that a reader fills in: the first five, and whatever else must be filled in. */
export const sheetFields = (fields: FormField[]): FormField[] =>
  (fields.length ? fields : defaultPreChatFields)
    .filter(({ type = "" }) => !type.startsWith("html"))
    .filter(({ required }, position) => position < SHORT_SHEET || required);

/** Labels of the rows that still must be filled in. */
export const missingFields = (fields: FormField[], values: Record<string, unknown>): string[] =>
  sheetFields(fields)
    .map((field, position) => ({ ...field, label: fieldLook(field, position).label }))
    .filter(({ required, key = "" }) => required && !textOf(values[key]).trim())
    .map(({ label }) => label);

/** How a message begins the line of each row. Signs that are also letters get the selector for their coloured form. */
const sheetRows = (fields: FormField[]): [key: string, start: string][] =>
  sheetFields(fields).map((field, position) => {
    const { sign, label } = fieldLook(field, position);
    return [field.key ?? "", `${sign.replace(/[⚔👁]/u, "$&\uFE0F")} ${label}：`];
  });

/** The sheet as a first message. */
export function sheetText(fields: FormField[], values: Record<string, unknown>): string {
  const given = (key: string) => textOf(values[key]).trim().replaceAll("\n", " ");
  return ["【角色设定】", ...sheetRows(fields).map(([key, start]) => start + given(key))].join("\n");
}

/** What the sheet in a first message says, or the lines of an author's form with these values: readers also correct it there. */
export function valuesIn(
  message: string,
  fields: FormField[],
  values: Record<string, unknown> = {},
): Record<string, string> {
  const lines = message.split("\n");
  const rows = [...sheetRows(fields), ...Object.keys(values).map(key => [key, `${key}：`])];
  const written = rows.flatMap(([key = "", start = ""]) => {
    const at = lines.findIndex(one => one.startsWith(start));
    // An author may call two rows the same.
    const value = at < 0 ? undefined : lines.splice(at, 1)[0]?.slice(start.length).trim();
    // A long answer goes on below.
    return value === undefined || answerText(values[key]).trim().startsWith(`${value}\n`) ? [] : [[key, value]];
  });
  return Object.fromEntries(written);
}

/** What the form has put above the rest of a draft, as it has been corrected there. */
export function sheetIn(draft: string, fields: FormField[], values: Record<string, unknown>): string {
  const given = { ...values, ...valuesIn(draft, fields, values) };
  const sheets = [sheetText(fields, given), formText(given)];
  return sheets.find(sheet => `${draft}\n`.startsWith(`${sheet}\n`)) ?? "";
}

const jobs = ["流浪剑客", "星象术士", "赏金猎人", "宫廷医师", "机械师"];
const samples = new Map([
  ["name", ["林墨", "沈星河", "苏晚晴", "陆长风", "白霜"]],
  ["age", ["18", "21", "24", "27", "32"]],
  ["job", jobs],
  ["occupation", jobs],
  [
    "appearance",
    ["银白长发，琥珀色眼眸，眉眼清冷", "黑色短发，深蓝眼眸，左眉有一道浅疤", "栗色卷发，碧绿眼眸，笑容明亮"],
  ],
  ["body", ["高挑修长", "精瘦敏捷", "匀称挺拔", "健壮魁梧"]],
]);

/** Somebody to start from. A choice is made among the choices that there are, and what the reader has written stays. */
export function randomValues(fields: FormField[], values: Record<string, unknown>): Record<string, string> {
  const drawn = sheetFields(fields).flatMap(({ key = "", type, options = [] }): [string, string][] => {
    const list = type === "select" ? options : (samples.get(key) ?? []);
    const value = list[Math.floor(Math.random() * list.length)];
    const written = textOf(values[key]);
    const isOwn = written.trim() !== "" && !list.includes(written);
    return value === undefined || isOwn ? [] : [[key, value]];
  });
  return Object.fromEntries(drawn);
}

/** What an author's form hands over, one line for each entry. */
export function formText(data: Record<string, unknown>): string {
  return Object.entries(data)
    .slice(0, 128)
    .map(([key, value]): [string, string] => [key, answerText(value).trim()])
    .filter(([, answer]) => answer)
    .map(([key, answer]) => `${key}：${answer}`)
    .join("\n")
    .slice(0, 16_000);
}

const answerText = (value: unknown): string =>
  Array.isArray(value) ? value.filter(one => ["string", "number"].includes(typeof one)).join("、") : textOf(value);

export type FormMessage =
  /** The reader pressed the form's own button. */
  | { type: "lxy-form"; data: Record<string, unknown> }
  /** The answer to `collect`. */
  | { type: "lxy-form-values"; data: Record<string, unknown> }
  | { type: "lxy-form-height"; height: number }
  /** What the reader has entered by hand so far. */
  | { type: "lxy-form-written"; data: Record<string, unknown> };

export function readFormMessage(message: unknown): FormMessage | null {
  if (!isRecord(message)) return null;
  const { type, data, height } = message;
  if ((type === "lxy-form" || type === "lxy-form-values" || type === "lxy-form-written") && isRecord(data))
    return { type, data };
  return type === "lxy-form-height" && Number.isFinite(height) ? { type, height: Number(height) } : null;
}
