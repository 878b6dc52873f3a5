import { isSameTree } from "../contract/clone-tree";
import { keptBeside } from "../contract/kept-beside";
import { type Fields, isRecord, recordsOf, textOf } from "../contract/loose-values";

const keys = new WeakMap<object, string>();

/**
 * Rows of an author's lists have no ids. Pages know each by its key, wherever it stands: otherwise an author would write on
 * in the next one once another window has removed one above.
 */
export function rowKey(row: object): string {
  const key = keys.get(row) ?? crypto.randomUUID();
  keys.set(row, key);
  return key;
}

/** The list in which one row says something else. Where it has gone, nothing changes. */
export const withRow = <Row extends object>(rows: Row[], row: Row, fields: Partial<Row>): Row[] =>
  rows.map(one => {
    if (rowKey(one) !== rowKey(row)) return one;
    const next = { ...one, ...fields };
    keys.set(next, rowKey(row));
    return next;
  });

/** In settings that take the place of others, each row is known as the one that it was there. */
export function followRows(before: Fields = {}, settings: Fields = {}): void {
  for (const [name, rows] of Object.entries(settings))
    if (rows !== before[name]) followList(recordsOf(before[name]), recordsOf(rows));
}

function followList(before: Fields[], rows: Fields[]): void {
  const isStrange = (row: Fields) => !keys.has(row);
  // With each letter only one row is new, and that is known already.
  if (!rows.some(isStrange)) return;
  // Those that no page has shown yet have none, though they may stand in both lists.
  before.forEach(rowKey);
  const strange = rows.filter(isStrange);
  const known = new Set(rows.map(row => keys.get(row)));
  const left = new Set(before.filter(one => !known.has(rowKey(one))));
  const textOnce = keptBeside(textOfRow);
  /** By what a row is found again, the surest sign first. */
  const signs: ((one: Fields, row: Fields) => boolean)[] = [
    (one, row) => textOnce(one) === textOnce(row),
    (one, row) => nameOfRow(one) !== "" && nameOfRow(one) === nameOfRow(row),
    // One of its members is another, such as its name. What is being written in a row isn't for a new one in its place.
    (one, row) =>
      Object.keys({ ...one, ...row }).filter(name => !isSameTree(one[name] ?? "", row[name] ?? "")).length === 1,
  ];
  for (const isSame of signs)
    for (const row of strange) {
      if (keys.has(row)) continue;
      for (const one of left) {
        if (!isSame(one, row)) continue;
        keys.set(row, rowKey(one));
        left.delete(one);
        break;
      }
    }
}

/** Empty when it has none. */
export const nameOfRow = ({ name, label, command }: Fields): string =>
  [name, label, command].map(textOf).find(text => text.trim()) ?? "";

/** A row that has been saved has its members in another order, and empty ones beside them. */
export const textOfRow = (row: unknown): string =>
  isRecord(row)
    ? Object.entries(row)
        .filter(([, value]) => value !== "")
        .map(member => JSON.stringify(member))
        .sort()
        .join()
    : JSON.stringify(row);
