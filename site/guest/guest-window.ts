import { isGuestPage } from "../../contract/guest";
import { storeSiteToken } from "../requests/site-token";

/** Makes the page at home in its window. Called once, before anything is drawn. */
export function enterWindow(): void {
  // The one local user needs no proof of who they are.
  storeSiteToken("abcd-offline-guest");
  takeOverSave();
  confine();
}

/** The window was opened from a save: its play page goes on there. */
function takeOverSave(): void {
  const address = new URL(location.href);
  const { searchParams, pathname } = address;
  const save = searchParams.get("desktopSave");
  if (save === null) return;
  const [, routeId] = /^\/play\/([^/]+)$/.exec(pathname) ?? [];
  if (save && routeId && !searchParams.has("preview"))
    localStorage.setItem(`bm_play_conv_${decodeURIComponent(routeId)}`, save);
  searchParams.delete("desktopSave");
  history.replaceState(history.state, "", address);
}

/** The host closes the window and shows the one from which it was opened. */
export const returnToDesktop = (): void => location.replace("/__return");

/** The window shows its one page. Whatever leads elsewhere leads back to the desktop: the host closes the window. */
function confine(): void {
  const isPlayWindow = "readerWindow" in globalThis;
  const ownPage = (address: string | URL): URL | null => {
    const url = URL.parse(address, document.baseURI);
    return url?.origin === location.origin && isGuestPage(url.pathname) ? url : null;
  };
  const stays = (address: string | URL) => ownPage(address) !== null;

  for (const name of ["pushState", "replaceState"] as const) {
    const change = history[name].bind(history);
    history[name] = (state, unused, url) => {
      const page = url === null || url === undefined ? undefined : ownPage(url);
      if (page === null) returnToDesktop();
      // The host opens the studio in a window of its own, and this one stays.
      else if (isPlayWindow && page?.pathname.startsWith("/studio")) location.assign(page);
      else change(state, unused, url);
    };
  }
  addEventListener("popstate", () => {
    if (!stays(location.href)) returnToDesktop();
  });
  document.addEventListener(
    "click",
    event => {
      const link = (event.target as Element).closest("a[href]");
      const address = link?.getAttribute("href") ?? "";
      if (!link || event.defaultPrevented || stays(address)) return;
      if (link.getAttribute("download") || /^(?:blob|data):/i.test(address)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      returnToDesktop();
    },
    true,
  );
}
