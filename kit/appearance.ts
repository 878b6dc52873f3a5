import { type Appearance, appearanceOf, type Settings } from "../contract/library";

/** Between the pages of the application's own address. */
const CHANNEL = "appearance";

/** Shows this page as the user has asked for in the settings. */
export function applyAppearance({ reduceMotion, highContrast }: Partial<Appearance>): void {
  const { classList } = document.documentElement;
  classList.toggle("reduce-motion", !!reduceMotion);
  classList.toggle("high-contrast", !!highContrast);
}

/** Lets the assistant's small window, if it is open, look the same. */
export function spreadAppearance(settings: Settings): void {
  const channel = new BroadcastChannel(CHANNEL);
  channel.postMessage(appearanceOf(settings));
  channel.close();
}

export function followAppearance(): void {
  new BroadcastChannel(CHANNEL).addEventListener("message", ({ data }) => applyAppearance(data));
}
