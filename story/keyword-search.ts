/** Engines look for longer texts so slowly that a keyword made for it would hold up the page by itself. */
const LONGEST_SEARCHED = 250;

/**
 * Tells whether keywords occur in texts. A book may carry half a million keywords for every turn of a long story; once
 * the search has looked through so many characters it finds nothing more, and the page stays responsive.
 */
export function keywordSearch(): (text: string, keyword: string) => boolean {
  let charactersLeft = 300_000_000;
  return (text, keyword) => {
    const start = keyword.slice(0, LONGEST_SEARCHED);
    charactersLeft -= text.length;
    let at = -1;
    do {
      charactersLeft -= keyword.length;
      if (charactersLeft < 0) return false;
      at = text.indexOf(start, at + 1);
    } while (at !== -1 && !text.startsWith(keyword, at));
    return at !== -1;
  };
}
