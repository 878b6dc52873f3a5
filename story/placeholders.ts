import type { Book, IdentityValue } from "../contract/library";
import { textOf } from "../contract/loose-values";

/** Puts values in the place of `{{key}}`; an unknown key stays as written. */
export const interpolate = (template: unknown, values: Map<string, string>): string => templateFiller(values)(template);

/** The same for many templates. A book may name a long answer a million times; what is too much stays as written. */
export function templateFiller(values: Map<string, string>): (template: unknown) => string {
  let charactersLeft = 1_000_000;
  return template =>
    textOf(template).replace(/\{\{([^{}]+)\}\}/g, (written, key: string) => {
      const value = values.get(key.trim()) ?? written;
      charactersLeft -= value.length;
      return charactersLeft < 0 ? written : value;
    });
}

/** An opening text as it is read outside a save: a gap stands for what the player has not said of themselves. */
export function readableOpening(text: string, { identityFields = [] }: Book, answers: IdentityValue[] = []): string {
  const values = new Map<string, string>();
  for (const { id, sourceKey = id, defaultValue } of identityFields) {
    const value = answers.find(answer => answer.id === id)?.value || defaultValue || "……";
    for (const key of [id, sourceKey]) values.set(key, value);
  }
  return interpolate(text, values);
}
