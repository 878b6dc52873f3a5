import { type Appearance, appearanceOf, type Settings } from "../contract/library";

/** Between the pages of the application's own address. */
const CHANNEL = "appearance";

/** Shows this page as the user has asked for in the settings, and reads nothing aloud in it when they want no sound. */
export function applyAppearance({ reduceMotion, highContrast, muted }: Partial<Appearance>): void {
  const { classList } = document.documentElement;
  classList.toggle("reduce-motion", !!reduceMotion);
  classList.toggle("high-contrast", !!highContrast);
  classList.toggle("muted", !!muted);
  // The system's voice is no part of the window's sound.
  if (muted) speechSynthesis.cancel();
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
