import { type Fields, isRecord, recordsOf, textOf } from "../contract/loose-values";

const keys = new WeakMap<object, string>();

/** What authors put into a row. Its choices come with a new one, and often a name. */
export const written = ["name", "content", "prompt", "keywords", "keys", "command", "pattern", "replacement", "image"];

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
  const known = new Set(rows.map(row => keys.get(row)));
  // With each letter only one row is new, and that is known already.
  if (known.size === rows.length && !known.has(undefined)) return;
  // Those that no page has shown yet have none, though they may stand in both lists.
  before.forEach(rowKey);
  const there = new Set(before);
  known.clear();
  // One that comes back beside what has become of it is a row of its own, or an author would write in both.
  for (const row of rows.toSorted((one, other) => Number(there.has(other)) - Number(there.has(one))))
    if (known.has(keys.get(row))) keys.delete(row);
    else known.add(keys.get(row));
  const strange = rows.filter(row => !keys.has(row));
  const left = new Set(before.filter(one => !known.has(rowKey(one))));
  const names = [...new Set([...left, ...strange].flatMap(Object.keys))];
  /** The members of both lists by number: thousands of long ones couldn't each be compared with all others. */
  const numbers = new Map<unknown, number>();
  const numberOf = (member: unknown) => {
    const text = typeof member === "object" ? JSON.stringify(member) : member;
    const number = numbers.get(text) ?? numbers.size;
    numbers.set(text, number);
    return number;
  };
  const membersOf = (row: Fields, but?: string) =>
    names.map(name => (name === but ? "any" : numberOf(row[name] ?? ""))).join();
  const places = new Map([before, rows].flatMap(list => list.map((row, at) => [row, at] as const)));
  /** By what a row is found again, the surest sign first. */
  const signs: ((row: Fields) => string[])[] = [
    row => [membersOf(row)],
    row => [nameOfRow(row)].filter(Boolean),
    // One of its members is another, such as its name. What is being written in a row isn't for a new one in its place.
    row => names.map(name => membersOf(row, name)),
    // Its name is another, and more: one of its texts is still the same, where it stood.
    row => written.filter(name => row[name]).map(name => [places.get(row), name, numberOf(row[name])].join()),
  ];
  for (const signsOf of signs) {
    const found = new Map<string, Fields[]>();
    for (const one of left)
      for (const sign of signsOf(one)) {
        const others = found.get(sign);
        if (others) others.push(one);
        else found.set(sign, [one]);
      }
    for (const row of strange) {
      if (keys.has(row)) continue;
      const one = signsOf(row)
        .flatMap(sign => found.get(sign) ?? [])
        .find(one => left.has(one));
      if (!one) continue;
      keys.set(row, rowKey(one));
      left.delete(one);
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
