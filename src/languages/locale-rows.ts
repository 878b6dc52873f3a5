/**
 * Labels by language from a table of text: a row for each Chinese label, with its translations in the order of the
 * languages. Labels that are translated alike share a row, as in "作品书架~书架".
 */
export function readRows<Language extends string>(
  languages: readonly Language[],
  rows: string,
): Record<Language, Map<string, string>> {
  const labels = languages.map((language): [Language, Map<string, string>] => [language, new Map()]);
  for (const row of rows.trim().split("\n")) {
    const [keys = "", ...translations] = row.split("|");
    for (const key of keys.split("~"))
      for (const [index, [, map]] of labels.entries()) map.set(key, translations[index] ?? "");
  }
  return Object.fromEntries(labels) as Record<Language, Map<string, string>>;
}
