import { createContext, type ReactNode, useContext, useEffect, useState } from "react";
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

interface Session {
  user: SiteUser | null;
  /** The service has said who it is, or that it knows nobody. */
  ready: boolean;
}

const SessionContext = createContext<Session>({ user: null, ready: false });

export const useSession = (): Session => useContext(SessionContext);

export function SessionProvider({ children }: { children: ReactNode }) {
  const [session, setSession] = useState<Session>({ user: null, ready: !readSiteToken() });
  useEffect(() => {
    if (!readSiteToken()) return;
    siteApi.get<{ user: SiteUser }>("/auth/me").then(
      ({ user }) => setSession({ user, ready: true }),
      () => {
        storeSiteToken(null);
        setSession({ user: null, ready: true });
      },
    );
  }, []);
  return <SessionContext value={session}>{children}</SessionContext>;
}
