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
  // The way back would take it along with its page. It closes the dialog in front first, as many use it on a phone.
  globalThis.navigation?.addEventListener("navigate", event => {
    if (event.navigationType !== "traverse" || !event.cancelable || !isUnsaved()) return;
    event.preventDefault();
    const dialog = [...document.querySelectorAll("dialog")].findLast(({ open }) => open);
    if (dialog?.dispatchEvent(new Event("cancel", { cancelable: true }))) dialog.close();
  });
}
