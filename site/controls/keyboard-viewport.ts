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
      const height = view?.height ?? innerHeight;
      page.style.setProperty("--l-viewport", `${height}px`);
      body.classList.toggle("l-keyboard", innerHeight - height > LOWEST_KEYBOARD_PX);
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
