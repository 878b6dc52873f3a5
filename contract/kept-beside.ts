/** For what goes with a record without being part of it: made when it is first asked for, and gone with the record. */
export function keptBeside<Owner extends object, Value extends NonNullable<unknown>>(
  make: (owner: Owner) => Value,
): (owner: Owner) => Value {
  const kept = new WeakMap<Owner, Value>();
  return owner => {
    const value = kept.get(owner) ?? make(owner);
    kept.set(owner, value);
    return value;
  };
}
