import { languageOf } from "../../kit/text-language";

const WRITTEN = '[translate="no"]:not(textarea, input, select, option)';

/** Sets what readers and authors wrote in the typeface of its own language, now and whenever it changes. */
export function keepTextFaces(page: HTMLElement): void {
  const observer = new MutationObserver(changes => {
    const texts = new Set<Element>();
    for (const { target, addedNodes } of changes) {
      for (const node of [target, ...addedNodes]) {
        const around = (node instanceof Element ? node : node.parentElement)?.closest(WRITTEN);
        if (around) texts.add(around);
      }
      for (const node of addedNodes)
        if (node instanceof Element) for (const text of node.querySelectorAll(WRITTEN)) texts.add(text);
    }
    for (const text of texts) {
      const language = languageOf(text.textContent ?? "");
      if (language && text.getAttribute("lang") !== language) text.setAttribute("lang", language);
    }
  });
  observer.observe(page, { childList: true, characterData: true, subtree: true });
}
