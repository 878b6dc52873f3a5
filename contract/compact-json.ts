/**
 * The one text form of a record: stored, compared and hashed everywhere in this form.
 * Members stand in the record's own order, without white space.
 */
export function compactJson(value: unknown): string {
  return JSON.stringify(value);
}
