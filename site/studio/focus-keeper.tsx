import { useEffect, useRef } from "react";
import { useWork } from "./editor-context";

const CONTROLS = ":is(button, input, textarea, select):enabled";

/** Whoever removes the last row of a list goes on beside it: the button that was pressed has gone with the row. */
export function FocusKeeper() {
  const config = useWork(state => state.config);
  /** What had the focus last, and what that stands in, from the inside out. */
  const path = useRef<Element[]>([]);
  useEffect(() => {
    const note = ({ target }: FocusEvent) => {
      path.current = [];
      for (let one = target as Element | null; one; one = one.parentElement) path.current.push(one);
    };
    document.addEventListener("focusin", note);
    return () => document.removeEventListener("focusin", note);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a change of the work takes rows away
  useEffect(() => {
    const [focused, ...around] = path.current;
    if (!focused || focused.isConnected || document.activeElement !== document.body) return;
    const place = around.find(one => one.isConnected && one.querySelector(CONTROLS));
    [...(place?.querySelectorAll<HTMLElement>(CONTROLS) ?? [])].at(-1)?.focus({ preventScroll: true });
  }, [config]);
  return null;
}
