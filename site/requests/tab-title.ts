import { useEffect } from "react";

/** The browser's tab says the page's own name before that of the site. The document keeps both. */
function show(names: { pageName?: string; siteName?: string }): void {
  const { dataset } = document.documentElement;
  Object.assign(dataset, { siteName: dataset.siteName ?? document.title, ...names });
  document.title = [dataset.pageName, dataset.siteName].filter(Boolean).join(" · ");
}

export const nameSite = (siteName: string): void => show({ siteName });

/** For as long as the page is drawn. Without a name, it leaves the tab to what it draws. */
export function usePageName(name: string): void {
  useEffect(() => {
    if (!name) return;
    show({ pageName: name });
    return () => show({ pageName: "" });
  }, [name]);
}
