import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from "react";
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

/** Null when the service doesn't know the reader, undefined until it has said so. */
type User = SiteUser | null | undefined;

const SessionContext = createContext<{ user: User }>({ user: undefined });

export const useSession = () => useContext(SessionContext);

export function SessionProvider({ children }: { children: ReactNode }) {
  const [user, setUser] = useState<User>();
  useLayoutEffect(() => void findUser().then(setUser), []);
  return <SessionContext value={{ user }}>{children}</SessionContext>;
}

async function findUser(): Promise<SiteUser | null> {
  if (!readSiteToken()) return null;
  try {
    return (await siteApi.get<{ user: SiteUser }>("/auth/me")).user;
  } catch {
    storeSiteToken(null);
    return null;
  }
}
