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
  if (Array.isArray(a))
    return Array.isArray(b) && a.length === b.length && a.every((one, at) => isSameTree(one, b[at]));
  const names = Object.keys(a);
  const others = Object.keys(b);
  if (names.length !== others.length || Array.isArray(b)) return false;
  // A large library comes through here many thousand times at a save, where a loop takes half the time of a callback.
  for (let at = 0; at < names.length; at++) {
    const name = names[at] as keyof typeof a;
    if (name !== others[at] || !isSameTree(a[name], b[name])) return false;
  }
  return true;
}
