const formatting = new Set("a b big code em font i nobr s small strike strong tt u".split(" "));
/** An end tag within these doesn't reach what was begun before them. */
const bounds = new Set("applet button caption marquee object table td template th foreignobject desc title".split(" "));

const MOST_OPEN = 100;

/**
 * Whether a text begins so many formats without ending them that no page should parse it: each new paragraph repeats
 * all of them, and a few thousand characters become millions of elements.
 */
export function hasRunawayTags(markup: string): boolean {
  const open: string[] = [];
  for (const [, end, written = ""] of markup.matchAll(/<(\/?)([a-z][a-z\d]*)(?![a-z\d])/gi)) {
    const name = written.toLowerCase();
    if (!formatting.has(name) && !bounds.has(name)) continue;
    if (!end) {
      if (open.push(name) > MOST_OPEN) return true;
      continue;
    }
    const begun = open.lastIndexOf(name);
    if (begun >= 0 && (bounds.has(name) || !open.slice(begun).some(one => bounds.has(one)))) open.splice(begun, 1);
  }
  return false;
}
