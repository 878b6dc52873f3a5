import { type ComponentType, use } from "react";
import { matchPath } from "react-router";
import { useLanguage } from "../languages/use-language";
import { usePageName } from "../requests/tab-title";
import { pages, type SitePage } from "./routes";

const loading = new Map<SitePage, Promise<ComponentType>>();

/** Once asked for, a page is there for good; one that couldn't be fetched is asked for again. */
function load(page: SitePage): Promise<ComponentType> {
  let view = loading.get(page);
  if (!view) {
    view = page.load();
    loading.set(page, view);
    view.catch(() => loading.delete(page));
  }
  return view;
}

export function RoutedPage({ page }: { page: SitePage }) {
  const { t } = useLanguage();
  usePageName(page.title && t(page.title));
  const View = use(load(page));
  return <View />;
}

/** Fetches the page that a link leads to. */
export function loadNear({ target }: Event): void {
  const link = target instanceof Element && target.closest<HTMLAnchorElement>("a[href]");
  if (!link || link.origin !== location.origin) return;
  const page = pages.find(({ path }) => matchPath(path, link.pathname));
  // Pressed, it is asked for again and says what is wrong.
  if (page) load(page).catch(() => {});
}
