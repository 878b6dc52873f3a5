import type { Appearance } from "../../contract/library";
import { applyAppearance } from "../../kit/appearance";
import { siteApi } from "../requests/site-api";

/** Pages look as the reader has asked for in the application's settings, also when that changes meanwhile. */
export async function followAppearance(): Promise<void> {
  addEventListener("focus", () => void adoptAppearance());
  await adoptAppearance();
}

async function adoptAppearance(): Promise<void> {
  // Without an answer everything stays as it is.
  const wanted = await siteApi.get<Appearance>("/user/appearance").catch(() => null);
  if (wanted) applyAppearance(wanted);
}
