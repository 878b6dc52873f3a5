import { focusPage } from "../../kit/dialogs";
import { icon } from "../../kit/icons";
import { element, html } from "../../kit/markup";
import type { PageContext, PageKey } from "../../kit/page-context";
import { speak } from "../../kit/speak";
import type { Page } from "./area";

interface PageSwitch {
  /** Gives false, and does nothing, for a key without a page. */
  show(key: PageKey): boolean;
  /** Draws the page in front again. */
  refresh(): void;
  active(): PageKey;
}

interface SwitchParts {
  ctx: PageContext;
  pages: Page[];
  render(key: PageKey, ctx: PageContext): void;
  rail: HTMLElement;
  stage: HTMLElement;
  navigate(key: PageKey): void;
}

/** Gives each page a button in the rail and a section of the stage, of which one shows. */
export function createPageSwitch({ ctx, pages, render, rail, stage, navigate }: SwitchParts): PageSwitch {
  const rootByPage = new Map<PageKey, HTMLElement>();
  const scrollByPage = new Map<PageKey, number>();
  let active: PageKey = "worlds";
  let shown = ctx;

  for (const { key, label } of pages) {
    const link = element(html`
      <button type="button" class="rail-link" id="page-${key}" data-page="${key}" title="${label}" aria-label="${label}">
        ${icon(key)}<span>${label}</span>
      </button>`);
    link.addEventListener("click", () => {
      navigate(key);
      // The focus stays on the button, and a page of its own window names itself.
      if (link.ariaCurrent) speak(link.ariaLabel ?? "");
      // Over a story that fills the screen the rail is hidden.
      if (!link.checkVisibility({ visibilityProperty: true })) focusPage();
    });
    rail.append(link);
    const section = element(html`<section class="module" data-module="${key}" hidden></section>`);
    stage.append(section);
    rootByPage.set(key, section);
  }
  ctx.root = rootByPage.get(active) ?? stage;

  return {
    show(key) {
      const section = rootByPage.get(key);
      if (!section) return false;
      // Before the first page there is nothing to measure, and measuring would lay out the window once more.
      if (shown !== ctx) scrollByPage.set(active, stage.scrollTop);
      active = key;
      for (const [other, area] of rootByPage) area.hidden = other !== key;
      // Nobody could stop it from another page.
      for (const medium of stage.querySelectorAll<HTMLMediaElement>("[hidden] :is(audio, video)")) medium.pause();
      for (const link of rail.querySelectorAll<HTMLElement>(".rail-link")) {
        if (link.dataset.page === key) link.setAttribute("aria-current", "page");
        else link.removeAttribute("aria-current");
      }
      document.documentElement.dataset.surface = key;
      // Its name follows the language with that of the button.
      stage.setAttribute("aria-labelledby", `page-${key}`);
      const pageContext: PageContext = { ...ctx, root: section, refresh: () => render(key, pageContext) };
      shown = pageContext;
      shown.refresh();
      section.classList.remove("enter");
      requestAnimationFrame(() => section.classList.add("enter"));
      if (scrollByPage.size > 0) stage.scrollTop = scrollByPage.get(key) ?? 0;
      return true;
    },
    refresh: () => shown.refresh(),
    active: () => active,
  };
}
