/**
 * Tells whether keywords occur in texts. A book may carry half a million keywords for every turn of a long story; once
 * the search has looked through so many characters it finds nothing more, and the page stays responsive.
 */
export function keywordSearch(): (text: string, keyword: string) => boolean {
  let charactersLeft = 300_000_000;
  return (text, keyword) => {
    charactersLeft -= text.length + keyword.length;
    return charactersLeft > 0 && text.includes(keyword);
  };
}
