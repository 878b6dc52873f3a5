/**
 * Pictures and sounds come into the library as data addresses, and every save carries a copy of its book. The host keeps
 * each such text once, under its SHA-256. On disk and on the way between page and host a reference stands in its place.
 */
export const REFERENCE = "ltxy-text:";
/** A text of the library that looks like a reference keeps its meaning behind this mark. */
const ESCAPED = `${REFERENCE}=`;
const SHORTEST = 4096;

export const isReference = (text: string): boolean => text.startsWith(REFERENCE) && !text.startsWith(ESCAPED);

export const MISSING_TEXT = "资料库中的一份图片或声音缺失。";

/** A text that was cut within a sign has no UTF-8 form, in which long texts are kept. */
export const isLongText = (text: string): boolean =>
  text.length >= SHORTEST && text.startsWith("data:") && text.isWellFormed();

/** A copy of the value in which `nameOf` has replaced long texts; a text without a name stays whole. */
export const foldTexts = <T>(
  value: T,
  nameOf: (text: string) => string | null | undefined,
  isLong: (text: string) => boolean = isLongText,
): T =>
  replaceTexts(value, text => {
    if (text.startsWith(REFERENCE)) return ESCAPED + text;
    const name = isLong(text) && nameOf(text);
    return name ? REFERENCE + name : text;
  });

/** A copy with other texts. Lists and records in which nothing has changed are shared with the original. */
export function replaceTexts<T>(value: T, replace: (text: string) => string): T {
  const copyOf = (item: unknown): unknown => {
    if (typeof item === "string") return replace(item);
    if (typeof item !== "object" || item === null) return item;
    if (Array.isArray(item)) {
      let copy: unknown[] | undefined;
      for (let at = 0; at < item.length; at++) {
        const member = copyOf(item[at]);
        if (member !== item[at]) (copy ??= item.slice())[at] = member;
      }
      return copy ?? item;
    }
    let copy: Record<string, unknown> | undefined;
    for (const key in item) {
      const old = (item as Record<string, unknown>)[key];
      const member = copyOf(old);
      if (member !== old) (copy ??= { ...item })[key] = member;
    }
    return copy ?? item;
  };
  return copyOf(value) as T;
}

/** The same in place: pages hold on to the records of the library. */
export function changeTexts<T>(value: T, change: (text: string) => string): T {
  if (typeof value === "string") return change(value) as T;
  if (typeof value !== "object" || value === null) return value;
  const owner = value as Record<string, unknown>;
  for (const key in owner) {
    const old = owner[key];
    if (typeof old !== "string" && typeof old !== "object") continue;
    const member = changeTexts(old, change);
    if (member !== old) owner[key] = member;
  }
  return value;
}

/** Puts the texts back, in place. `textOf` fails for a name that it doesn't know. */
export const unfoldTexts = <T>(value: T, textOf: (name: string) => string): T =>
  changeTexts(value, text => {
    if (!text.startsWith(REFERENCE)) return text;
    return text.startsWith(ESCAPED) ? text.slice(ESCAPED.length) : textOf(text.slice(REFERENCE.length));
  });

/** Gives references other names, in place. `nameOf` fails for one that it doesn't know. */
export const renameTexts = (value: unknown, nameOf: (name: string) => string): unknown =>
  changeTexts(value, text => (isReference(text) ? REFERENCE + nameOf(text.slice(REFERENCE.length)) : text));
