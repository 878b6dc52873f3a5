import { createContext, type ReactNode, useContext } from "react";
import { siteApi } from "./site-api";
import { readSiteToken, storeSiteToken } from "./site-token";

/** Whom the service takes the reader for. In a guest window it is always the one local user. */
interface SiteUser {
  id: string;
  name: string;
  nickname: string;
  /** An address or a single sign, or empty. */
  avatar: string;
  role: string;
  level: number;
  points: number;
}

/** Nobody when the service doesn't know the reader. */
const SessionContext = createContext<{ user: SiteUser | null }>({ user: null });

export const useSession = () => useContext(SessionContext);

export async function findUser(): Promise<SiteUser | null> {
  if (!readSiteToken()) return null;
  try {
    return (await siteApi.get<{ user: SiteUser }>("/auth/me")).user;
  } catch {
    storeSiteToken(null);
    return null;
  }
}

export const SessionProvider = ({ user, children }: { user: SiteUser | null; children: ReactNode }) => (
  <SessionContext value={{ user }}>{children}</SessionContext>
);
