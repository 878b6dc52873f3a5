import { type ComponentType, use } from "react";
import { matchPath } from "react-router";
import { useLanguage } from "../languages/use-language";
import { LostAnswer } from "../requests/site-api";
import { usePageName } from "../requests/tab-title";
import { pages, type SitePage } from "./routes";

const loading = new Map<SitePage, Promise<ComponentType>>();
/** Drawn at once: `use` would show that the page is coming, and keep that there for a while. */
const loaded = new Map<SitePage, ComponentType>();

function load(page: SitePage): Promise<ComponentType> {
  const view =
    loading.get(page) ??
    page.load().catch(cause => {
      throw new LostAnswer("", cause);
    });
  loading.set(page, view);
  return view;
}

/** Whoever comes back to a page that couldn't be fetched has it asked for again. */
export function forget(page: SitePage): void {
  loading.delete(page);
  // Fetched once more, it may be another component, which would take the place of the one in use.
  loaded.delete(page);
}

export function RoutedPage({ page }: { page: SitePage }) {
  const { t } = useLanguage();
  usePageName(page.title && t(page.title));
  const View = loaded.get(page) ?? use(load(page));
  return <View />;
}

/** Fetches the page that a link leads to. */
export function loadNear({ target }: Event): void {
  const link = target instanceof Element && target.closest<HTMLAnchorElement>("a[href]");
  if (link && link.origin === location.origin) void loadAhead(link.pathname);
}

/** Fetches a page before it is drawn. */
export async function loadAhead(address: string): Promise<void> {
  const page = pages.find(({ path }) => matchPath(path, address));
  if (!page) return;
  try {
    loaded.set(page, await load(page));
  } catch {
    // Drawn, it is asked for again and says what is wrong.
    forget(page);
  }
}
