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
