import { useEffect } from "react";

/** A bar of the browser is lower than that. */
const LOWEST_KEYBOARD_PX = 120;

/**
 * Tells the sheets, for as long as the page is drawn, how much of the window a keyboard on the screen leaves:
 * `--l-viewport`, and the class `l-keyboard` while there is one.
 */
export function useKeyboardViewport(): void {
  useEffect(() => {
    const { body, documentElement: page } = document;
    const view = window.visualViewport;
    const measure = () => {
      // Whoever enlarges the page with two fingers sees less of it, but the window is as high as before.
      const height = view ? view.height * view.scale : innerHeight;
      page.style.setProperty("--l-viewport", `${height}px`);
      const isUp = innerHeight - height > LOWEST_KEYBOARD_PX;
      body.classList.toggle("l-keyboard", isUp);
      // An iPhone has pushed the page up for its keyboard, which now has room below the page, but not below a dialog.
      const isPushed = isUp && view?.scale === 1 && view.offsetTop > 0;
      if (isPushed && !document.querySelector("dialog:modal")) scrollTo(0, 0);
    };
    measure();
    view?.addEventListener("resize", measure);
    return () => {
      view?.removeEventListener("resize", measure);
      page.style.removeProperty("--l-viewport");
      body.classList.remove("l-keyboard");
    };
  }, []);
}
