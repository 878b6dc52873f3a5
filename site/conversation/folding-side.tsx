import { useState } from "react";
import { flushSync } from "react-dom";
import { useWayBack } from "../controls/way-back";
import { recall, remember } from "../requests/page-memory";

export interface SideState {
  isFolded: boolean;
  /** In a narrow window it lies over the conversation. */
  isOpen: boolean;
  open(isOpen: boolean): void;
  fold(isFolded: boolean): void;
}

/** The list of conversations beside one. Under this key the browser remembers whether it is folded. */
export function useSide(key: string): SideState {
  const [isFolded, setFolded] = useState(() => recall(key) === "1");
  const [isOpen, open] = useState(false);
  useWayBack(isOpen, () => open(false));
  return {
    isFolded,
    isOpen,
    open,
    fold(isFolded) {
      remember(key, isFolded ? "1" : "0");
      flushSync(() => setFolded(isFolded));
      // The button that was pressed is gone, and this one takes it back.
      document.querySelector<HTMLElement>(isFolded ? ".l-unfold" : "[data-fold]")?.focus();
    },
  };
}

export const UnfoldButton = ({ side, title }: { side: SideState; title: string }) => (
  <button type="button" className="l-unfold" title={title} aria-label={title} onClick={() => side.fold(false)}>
    »
  </button>
);

/** What lies under the open side bar; a click on it closes that. */
export const SideMask = ({ side }: { side: SideState }) =>
  side.isOpen && <div className="l-mask" aria-hidden="true" onClick={() => side.open(false)} />;
