import { cloneTree } from "./clone-tree";

// Books come from files, sites and other people's tools. These read values that nobody has checked.

/** The members of a record that came from a book or a file and hasn't been checked. */
export type Fields = Record<string, unknown>;

/** What somebody has written as JSON. The refusal says in their words what is wrong with it. */
export function parseJson(text: string, refusal: string): unknown {
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new Error(refusal, { cause });
  }
}

export const isRecord = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value);

export const isRecords = (value: unknown): value is Fields[] => Array.isArray(value) && value.every(isRecord);

/** The members of a loose value; none where it is no record. */
export const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});

/** The records of a loose list; none where it isn't one. */
export const recordsOf = (value: unknown): Fields[] => (Array.isArray(value) ? value.filter(isRecord) : []);

export const haveDistinctIds = (records: Fields[]): boolean =>
  new Set(records.map(record => record.id)).size === records.length;

/** The text form of a loose value; records, lists and absent values have none. */
export const textOf = (value: unknown): string =>
  value === null || value === undefined || typeof value === "object" ? "" : String(value);

/** What a model says in place of a text: many write a long one as a list of lines, or a record of what it tells. */
export function inLines(value: unknown): string {
  if (Array.isArray(value)) return value.map(inLines).join("\n");
  if (!isRecord(value)) return textOf(value);
  return Object.entries(value)
    .map(([name, told]) => `${name}：${typeof told === "object" ? "\n" : ""}${inLines(told)}`)
    .join("\n");
}

export const isText = (value: unknown, most: number): value is string =>
  typeof value === "string" && value.length <= most;

/** A text in which there is something to read. */
export const isFilledText = (value: unknown, most = 250): value is string => isText(value, most) && value.trim() !== "";

/** An id or a flag's name, by which records are looked up. */
export const isKey = (value: unknown): value is string => isFilledText(value, 128) && !isReserved(value);

/** Whether an assignment under that name would reach what every record has from the language. */
export const isReserved = (name: string): boolean => ["__proto__", "constructor", "prototype"].includes(name);

export const isFlagValue = (value: unknown): boolean =>
  value === null || typeof value === "boolean" || Number.isFinite(value) || isText(value, 1000);

export const isWhole = (value: unknown, from: number, to: number): boolean =>
  Number.isInteger(value) && (value as number) >= from && (value as number) <= to;

/** A deep copy of the named members that the record has, in the order of the names; empty for what is no record. */
export function pick(value: unknown, keys: string[]): Fields {
  const kept: Fields = {};
  if (isRecord(value)) for (const key of keys) if (value[key] !== undefined) kept[key] = cloneTree(value[key]);
  return kept;
}

/** The value of a loose number, numeric texts included; 0 for everything else. */
export function numberOf(value: unknown): number {
  const number = Number(textOf(value));
  return Number.isFinite(number) ? number : 0;
}
