import {
  createContext,
  type ReactNode,
  use,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useState,
} from "react";
import { createSiteSession, firstState, type SessionActions, type SessionState } from "./site-session";

export type Session = SessionState & SessionActions;

const SessionContext = createContext<Session | null>(null);

/** Every page is drawn inside the provider. */
export const useSession = (): Session => use(SessionContext) as Session;

/** Calls back when the sign-in that a session's end had opened over the page is closed: the reader goes on here. */
export function useReturn(goOn: () => void): void {
  const needsSignIn = use(SessionContext)?.needsSignIn;
  const heed = useEffectEvent(goOn);
  useEffect(() => (needsSignIn ? () => heed() : undefined), [needsSignIn]);
}

export function SessionProvider({ children }: { children: ReactNode }) {
  const [state, setState] = useState(firstState);
  const [actions] = useState(() => createSiteSession(setState));
  useLayoutEffect(() => actions.begin(), [actions]);
  const session = useMemo(() => ({ ...state, ...actions }), [state, actions]);
  return <SessionContext value={session}>{children}</SessionContext>;
}
