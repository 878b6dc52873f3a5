/**
 * For whoever asks once more for a part of the site that couldn't be fetched: browsers keep such a failure for as long as
 * the page is open. While the site can't be reached, the old page stays.
 */
export const beginAnew = (): Promise<void> =>
  fetch(location.href, { method: "HEAD", cache: "no-store" }).then(
    () => location.reload(),
    () => {},
  );
