import { useEffect } from "react";
import { topmostDialog } from "../../kit/dialogs";
import { listen } from "../requests/listen";

/** The host asks before it closes a window that objects. */
export function useUnsaved(isUnsaved: boolean): void {
  useEffect(() => {
    if (!isUnsaved) return;
    return listen({ beforeunload: event => event.preventDefault() });
  }, [isUnsaved]);
}

/** The same for a dialog that holds unsaved words, as long as it is open. Each entry calls this once. */
export function askOverDialogs(): void {
  addEventListener("beforeunload", event => {
    if (document.querySelector(UNSAVED)) event.preventDefault();
  });
  // The way back closes such a dialog first, and one that would stay in front of the next page.
  globalThis.navigation?.addEventListener("navigate", event => {
    if (event.navigationType !== "traverse") return;
    if (!document.querySelector(UNSAVED) && besidePage().length === 0) return;
    const dialog = topmostDialog();
    if (event.cancelable) {
      event.preventDefault();
      if (dialog?.dispatchEvent(new Event("cancel", { cancelable: true }))) dialog.close();
    } else if (event.destination.sameDocument)
      // Pressed again at once, it can't be held.
      for (const one of besidePage()) one.close();
  });
}

const UNSAVED = "dialog[open][data-unsaved]";
/** Dialogs that don't go with their page: questions, and those of the frame. */
const besidePage = (): HTMLDialogElement[] =>
  [...document.querySelectorAll<HTMLDialogElement>("dialog[open]")].filter(one => !one.closest("main, .main"));
