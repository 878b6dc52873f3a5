import { useSyncExternalStore } from "react";
import { listen } from "./listen";

/** What the reader has switched on for the whole site. Sheets know it by a class of the body. */

const SWITCHED = "ltxy-site-switch";

export function switchSite(className: string, isOn: boolean): void {
  document.body.classList.toggle(className, isOn);
  dispatchEvent(new Event(SWITCHED));
}

export const useSiteSwitch = (className: string): boolean =>
  useSyncExternalStore(followSwitches, () => document.body.classList.contains(className));

const followSwitches = (look: () => void) => listen({ [SWITCHED]: look });
