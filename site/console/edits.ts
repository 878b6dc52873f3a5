import { isRecord } from "../../contract/loose-values";

/**
 * What somebody is changing of a record, member by member, and of the records in it too. It lies over what is stored, which
 * can be loaded anew beneath it.
 */
export type Edits = Record<string, unknown>;

export function laidOver<Value extends object>(stored: Value, edits: Edits): Value {
  const changed = Object.entries(edits).map(([name, value]) => {
    const before = (stored as Edits)[name];
    return [name, isRecord(before) && isRecord(value) ? { ...before, ...value } : value];
  });
  return { ...stored, ...Object.fromEntries(changed) };
}

/** Without what is stored by now. */
export function remaining(stored: object, edits: Edits): Edits {
  const left = Object.entries(edits).flatMap(([name, value]) => {
    const before = (stored as Edits)[name];
    if (!isRecord(before) || !isRecord(value)) return value === before ? [] : [[name, value]];
    const inner = remaining(before, value);
    return Object.keys(inner).length > 0 ? [[name, inner]] : [];
  });
  return Object.fromEntries(left);
}

/** Words of a list, as somebody types them: one a line, or parted by commas and semicolons. */
export const wordsOf = (text: string): string[] =>
  text
    .split(/[\r\n,，;；]+/)
    .map(word => word.trim())
    .filter(Boolean);

/** Does to a list what somebody has done to an earlier state of it: what they added and took out. */
export function mergedWords(list: string[], before: string[], after: string[]): string[] {
  if (list.join("\n") === before.join("\n")) return after;
  const added = after.filter(word => !before.includes(word) && !list.includes(word));
  return [...list.filter(word => after.includes(word) || !before.includes(word)), ...added];
}
