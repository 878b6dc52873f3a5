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
  addEventListener("beforeunload", event => {
    if (document.querySelector("dialog[open][data-unsaved]")) event.preventDefault();
  });
}
