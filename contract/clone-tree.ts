/**
 * A copy of lists and records that shares their texts: a book with 40 MB of pictures is copied in a moment,
 * and the pictures stay in memory once.
 */
export function cloneTree<T>(value: T): T {
  if (Array.isArray(value)) return value.map(cloneTree) as T;
  if (value === null || typeof value !== "object") return value;
  const copy: Record<string, unknown> = {};
  for (const [key, member] of Object.entries(value)) {
    if (key === "__proto__")
      Object.defineProperty(copy, key, {
        value: cloneTree(member),
        enumerable: true,
        configurable: true,
        writable: true,
      });
    else copy[key] = cloneTree(member);
  }
  return copy as T;
}

/** Members in another order count as a change, since checksums depend on it. */
export function isSameTree(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  const keys = Object.keys(a);
  const otherKeys = Object.keys(b);
  return (
    keys.length === otherKeys.length &&
    keys.every(
      (key, at) =>
        key === otherKeys[at] && isSameTree((a as Record<string, unknown>)[key], (b as Record<string, unknown>)[key]),
    )
  );
}
