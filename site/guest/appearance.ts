import type { Appearance } from "../../contract/library";
import { applyAppearance } from "../../kit/appearance";
import { followOthers } from "../requests/news";
import { siteApi } from "../requests/site-api";
import { guestHost } from "./guest-host";

/** Pages look as the reader has asked for in the application's settings, also when that changes meanwhile. */
export async function followAppearance(): Promise<void> {
  followOthers(guestHost(), adoptAppearance, ({ kind }) => kind === "settings");
  await adoptAppearance();
}

async function adoptAppearance(): Promise<void> {
  // Without an answer everything stays as it is.
  const wanted = await siteApi.get<Appearance>("/user/appearance").catch(() => null);
  if (wanted) applyAppearance(wanted);
}
