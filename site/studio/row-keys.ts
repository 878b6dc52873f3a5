import { useState } from "react";

/**
 * Rows have no ids. Each keeps its key while it is written, and while others come and go: otherwise an author would write on
 * in another row once a second window has removed one above.
 */
export function useRowKeys(rows: readonly object[]): number[] {
  const [known, setKnown] = useState(() => ({ rows, keys: [...rows.keys()] }));
  if (known.rows === rows) return known.keys;
  const keys = known.rows.length === rows.length ? known.keys : keysAfter(known.rows, known.keys, rows);
  setKnown({ rows, keys });
  return keys;
}

/** The next row that is added gets the one after it. */
export const newestKey = (keys: number[]): number => Math.max(-1, ...keys);

/** Rows that say the same are told apart by their order. */
function keysAfter(before: readonly object[], keys: number[], rows: readonly object[]): number[] {
  const free = new Map<string, number[]>();
  for (const [at, key] of keys.entries()) {
    const text = JSON.stringify(before[at]);
    free.set(text, [...(free.get(text) ?? []), key]);
  }
  let last = newestKey(keys);
  return rows.map(row => free.get(JSON.stringify(row))?.shift() ?? ++last);
}
