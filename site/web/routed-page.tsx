import { type ComponentType, use } from "react";
import { matchPath } from "react-router";
import { useLanguage } from "../languages/use-language";
import { LostAnswer } from "../requests/site-api";
import { usePageName } from "../requests/tab-title";
import { pages, type SitePage } from "./routes";

/** One that has come is drawn at once: `use` would show that it is coming, and keep that there for a while. */
const views = new Map<SitePage, ComponentType | Promise<ComponentType>>();

function load(page: SitePage): ComponentType | Promise<ComponentType> {
  const view =
    views.get(page) ??
    page.load().then(
      View => {
        views.set(page, View);
        return View;
      },
      cause => {
        throw new LostAnswer("", cause);
      },
    );
  views.set(page, view);
  return view;
}

/** Whoever comes back to a page that couldn't be fetched has it asked for again. */
export const forget = (page: SitePage): unknown => views.delete(page);

export function RoutedPage({ page }: { page: SitePage }) {
  const { t } = useLanguage();
  usePageName(page.title && t(page.title));
  const view = load(page);
  const View = view instanceof Promise ? use(view) : view;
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
  // Drawn, it is asked for again and says what is wrong.
  if (page) await Promise.resolve(load(page)).catch(() => forget(page));
}
