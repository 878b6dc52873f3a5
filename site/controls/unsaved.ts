import { useEffect } from "react";

/** The host asks before it closes a window that objects. */
export function useUnsaved(isUnsaved: boolean): void {
  useEffect(() => {
    if (!isUnsaved) return;
    const object = (event: Event) => event.preventDefault();
    addEventListener("beforeunload", object);
    return () => removeEventListener("beforeunload", object);
  }, [isUnsaved]);
}

/** The same for a dialog that holds unsaved words, as long as it is open. Each entry calls this once. */
export function askOverDialogs(): void {
  const isUnsaved = () => !!document.querySelector("dialog[open][data-unsaved]");
  addEventListener("beforeunload", event => {
    if (isUnsaved()) event.preventDefault();
  });
  // The way back would take it along with its page, and leave one that stands beside the page in front of another. It
  // closes the dialog in front first, as many use it on a phone.
  const isInTheWay = () => isUnsaved() || !!document.querySelector("body > dialog[open]");
  globalThis.navigation?.addEventListener("navigate", event => {
    if (event.navigationType !== "traverse" || !event.cancelable || !isInTheWay()) return;
    event.preventDefault();
    const dialog = [...document.querySelectorAll("dialog")].findLast(({ open }) => open);
    if (dialog?.dispatchEvent(new Event("cancel", { cancelable: true }))) dialog.close();
  });
}
