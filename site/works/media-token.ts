import { createContext, use } from "react";
import type { Capabilities } from "../../contract/works";
import { useLoaded } from "../controls/use-loaded";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { ipMediaUrl } from "./creative-work";

/** For all media that are shown within. */
export const MediaToken = createContext("");
export const useMediaUrl = (address: unknown): string => ipMediaUrl(address, use(MediaToken));

const RENEWED_EVERY_MS = 30 * 60 * 1000;

/** Opens private pictures of works for whoever has signed in. Without an answer it stays as it was. */
export function useMediaToken(): string {
  const { user } = useSession();
  const capabilities = useLoaded(
    () => siteApi.get<Partial<Capabilities>>("/ip/generation/capabilities"),
    user?.id ?? null,
    { everyMs: RENEWED_EVERY_MS, isReadOnce: true },
  );
  return capabilities.value?.media_token ?? "";
}
