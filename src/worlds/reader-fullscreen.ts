import { html, type Markup } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { newestTurn } from "./reader-scroll";

interface Screen {
  isFull: boolean;
}

/** One watch for each page. */
const screens = new WeakMap<Document, Screen>();

export function watchFullscreen(ctx: PageContext): Screen {
  const known = screens.get(document);
  if (known) return known;
  const screen = { isFull: false };
  screens.set(document, screen);
  let hasEvent = false;
  const follow = (isFull: boolean) => {
    screen.isFull = isFull;
    for (const layout of document.querySelectorAll<HTMLElement>(".ordinary")) {
      layout.classList.toggle("immersive", isFull);
      // What the keyboard is on stays in sight. The bar above the page goes, and takes the focus with it.
      const held = document.activeElement;
      if (held?.checkVisibility({ visibilityProperty: true })) held.scrollIntoView({ block: "nearest" });
      else newestTurn(layout)?.focus({ preventScroll: true });
    }
    for (const button of document.querySelectorAll<HTMLElement>("[data-act=immersive]")) {
      button.title = fullscreenTitle(isFull);
      button.ariaPressed = String(isFull);
      button.textContent = fullscreenLabel(isFull);
    }
  };
  ctx.api.onFullscreen(isFull => {
    hasEvent = true;
    follow(isFull);
  });
  ctx.api
    .fullscreen()
    .then(isFull => !hasEvent && follow(isFull))
    .catch(() => {});
  return screen;
}

export const fullscreenButton = (isFull: boolean): Markup =>
  html`<button type="button" class="wr-btn text" data-act="immersive" aria-pressed="${isFull}" title="${fullscreenTitle(isFull)}">${fullscreenLabel(isFull)}</button>`;

const fullscreenLabel = (isFull: boolean) => (isFull ? "退出全屏" : "纯净模式");

const fullscreenTitle = (isFull: boolean) => (isFull ? "退出全屏（Esc / F11）" : "进入全屏阅读（F11）");
