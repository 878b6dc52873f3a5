import { html, nothing, trusted } from "../../kit/markup";
import { redraw } from "../../kit/world-redraw";
import { plainProse } from "./prose";
import type { showRichMessage } from "./rich-message";

let showRich: typeof showRichMessage | undefined;
let loading: Promise<void> | undefined;

/**
 * Fetches what reads Markdown and HTML. A page whose texts are plain prose is on the screen sooner without it; others
 * wait for it before they are drawn.
 */
export const prepareRichText = (): Promise<void> =>
  (loading ??= import("./rich-message").then(
    module => {
      showRich = module.showRichMessage;
    },
    error => {
      loading = undefined; // the next text that needs it tries again
      throw error;
    },
  ));

/** What a message box is to show, while that can't be drawn yet. */
const wanted = new WeakMap<HTMLElement, string>();

/** Draws a message, and on later calls only what has changed since. */
export const showMessage: typeof showRichMessage = (box, text, options = {}) => {
  wanted.set(box, text);
  const plain = plainProse(text);
  if (plain !== null) redraw(box, html`${trusted(plain)}${options.after ?? nothing}`);
  else if (showRich) showRich(box, text, options);
  else {
    const show = () => {
      if (wanted.get(box) !== text) return;
      if (showRich) showRich(box, text, options);
      // It couldn't be fetched. Better with its marks than not at all.
      else redraw(box, html`<p>${text}</p>${options.after ?? nothing}`);
    };
    void prepareRichText().then(show, show);
  }
};
