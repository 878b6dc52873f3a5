/*
 * Chapters and planned ones have no ids, and others are added, moved and deleted while somebody works on one. So each record
 * is known as a state of its row, wherever that stands.
 */

const keys = new WeakMap<object, number>();
let newest = 0;

/** The same for all states of a row. */
export function rowKey(row: object): number {
  const key = keys.get(row) ?? ++newest;
  keys.set(row, key);
  return key;
}

/** The row with something else in it. A plain copy is another row. */
export function writtenIn<Row extends object>(row: Row, changes: Partial<Row>): Row {
  const written = { ...row, ...changes };
  keys.set(written, rowKey(row));
  return written;
}

/** Rows as they are now elsewhere, such as in another tab: each as the record that is known here, or as a new state of it. */
export function meetRows<Row extends object>(rows: Row[], known: Row[] = []): Row[] {
  const left = new Set(known);
  const before = new Map<Row, Row>();
  function find(isIt: (one: Row, row: Row) => boolean): void {
    for (const row of rows) {
      const one = before.has(row) ? undefined : [...left].find(one => isIt(one, row));
      if (one && left.delete(one)) before.set(row, one);
    }
  }
  find(isSame);
  find(hasCommon);
  // Those of which nothing is left have been written anew, unless others were added or deleted.
  if (left.size === rows.length - before.size) find(() => true);
  return rows.map(row => {
    const one = before.get(row);
    return one ? (isSame(one, row) ? one : writtenIn(one, row)) : row;
  });
}

const isSame = (a: object, b: object): boolean =>
  Object.entries({ ...a, ...b }).every(([name]) => a[name as keyof object] === b[name as keyof object]);

/** Empty texts say nothing. */
const hasCommon = (a: object, b: object): boolean =>
  Object.entries(a).some(([name, value]) => !!value && value === b[name as keyof object]);
