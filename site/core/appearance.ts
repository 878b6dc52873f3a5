import type { Appearance } from "../../contract/guest";
import { siteApi } from "./site-api";

/** Pages look as the reader has asked for in the application's settings, also when that changes meanwhile. */
export async function followAppearance(): Promise<void> {
  addEventListener("focus", () => void adoptAppearance());
  await adoptAppearance();
}

async function adoptAppearance(): Promise<void> {
  // Without an answer everything stays as it is.
  const wanted = await siteApi.get<Appearance>("/user/appearance").catch(() => null);
  if (!wanted) return;
  const { classList } = document.documentElement;
  classList.toggle("reduce-motion", wanted.reduceMotion);
  classList.toggle("high-contrast", wanted.highContrast);
}
