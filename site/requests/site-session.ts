import type { SignedIn, SiteUser } from "../../contract/online";
import { claimMarks } from "./own-marks";
import { apiRequest, describeRequestError, onRefusal, type Refusal, RequestFailure } from "./site-api";
import {
  changeReader,
  dropDeadToken,
  onOtherToken,
  readSiteToken,
  storeSiteToken,
  takeStoredToken,
} from "./site-token";

export interface SessionState {
  /** Null when nobody is signed in. In a guest window it is always the one local user. */
  user: SiteUser | null;
  /** Who reads the page is known, and stays so. */
  ready: boolean;
  /** Why that can't be known yet. The page goes on asking by itself. */
  failure: string;
  /**
   * The session has ended by itself. Everything stays on the page, `user` too, and whoever signs in over it as the same
   * person goes on where they were.
   */
  needsSignIn: boolean;
}

export interface SessionActions {
  login(account: string, password: string): Promise<SiteUser>;
  register(
    email: string,
    password: string,
    name: string,
    ref: string | undefined,
    age_verified: boolean,
  ): Promise<SiteUser>;
  logout(): void;
  /** Reads the user again, after something that has changed points or name. */
  refresh(): Promise<SiteUser>;
  /** Asks at once who the reader is. */
  retry(): void;
  /** Puts `needsSignIn` off until the reader does something that needs it. */
  putOffSignIn(): void;
}

const RETRY_MS = 3000;

export const firstState: SessionState = { user: null, ready: false, failure: "", needsSignIn: false };

/** Who reads the page. `begin` finds that out, follows what happens in other tabs, and gives what ends both. */
export function createSiteSession(show: (state: SessionState) => void): SessionActions & { begin(): () => void } {
  let state = firstState;
  /** What the service is being asked. An answer to anything older doesn't count. */
  let question: object | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let hasEnded = false;
  let refreshes = 0;

  function set(fields: Partial<SessionState>): void {
    state = { ...state, ...fields };
    show(state);
  }

  function ask(): { isOpen(): boolean } {
    clearTimeout(timer);
    const mine = { isOpen: () => question === mine };
    question = mine;
    return mine;
  }

  function close(): void {
    clearTimeout(timer);
    question = null;
  }

  function decide(token: string, user: SiteUser | null): void {
    close();
    hasEnded = false;
    if (user?.id !== state.user?.id) changeReader();
    if (token !== readSiteToken()) storeSiteToken(token || null);
    if (user) claimMarks(user.id);
    set({ user, ready: true, failure: "", needsSignIn: false });
  }

  function start(): void {
    const token = readSiteToken();
    if (token) void identify(token);
    else decide("", null);
  }

  /** Takes over the one whose token it is. While the service can't say, it is asked again and again. */
  async function identify(token: string): Promise<void> {
    const { isOpen } = ask();
    try {
      const user = await whoHas(token);
      if (!isOpen()) return;
      if (user) decide(token, user);
      else if (state.ready) close();
      else {
        dropDeadToken();
        takeStoredToken();
        start();
      }
    } catch (error) {
      if (!isOpen()) return;
      set({ failure: describeRequestError(error) });
      timer = setTimeout(() => void identify(token), RETRY_MS);
    }
  }

  /** The page was refused, or another tab has signed out. The service says whether the session still holds. */
  async function doubt(isSignedOut: boolean): Promise<void> {
    const { isOpen } = ask();
    const user = await whoHas(readSiteToken()).catch(() => undefined);
    if (!isOpen()) return;
    close();
    if (user === null) {
      hasEnded = true;
      dropDeadToken();
      set({ needsSignIn: true });
    } else if (isSignedOut) decide("", null);
    else if (user) set({ user });
  }

  function heedRefusal({ token, isAction }: Refusal): void {
    if (!state.user || token !== readSiteToken()) return;
    if (hasEnded) {
      if (isAction) set({ needsSignIn: true });
    } else if (!question) void doubt(false);
  }

  function heedOtherTab(stored: string): void {
    if (stored) void identify(stored);
    // What has ended here has ended there as well.
    else if (state.user && !hasEnded) void doubt(true);
  }

  async function enter(path: string, body: object): Promise<SiteUser> {
    const { token, user } = await apiRequest<SignedIn>(path, { method: "POST", body, token: "" });
    decide(token, user);
    return user;
  }

  return {
    begin() {
      const ends = [onRefusal(heedRefusal), onOtherToken(heedOtherTab), close];
      start();
      return () => {
        for (const end of ends) end();
      };
    },
    login: (account, password) => enter("/auth/login", { account, password }),
    register: (email, password, name, ref, age_verified) =>
      enter("/auth/register", { email, password, name, ref, age_verified }),
    logout: () => decide("", null),
    async refresh() {
      const token = readSiteToken();
      const number = ++refreshes;
      const { user } = await apiRequest<{ user: SiteUser }>("/auth/me");
      // A late answer is older than what has been changed since.
      if (token === readSiteToken() && number === refreshes) set({ user });
      return user;
    },
    retry: start,
    putOffSignIn: () => set({ needsSignIn: false }),
  };
}

/** Null when the service doesn't know the token. */
async function whoHas(token: string): Promise<SiteUser | null> {
  try {
    return (await apiRequest<{ user: SiteUser }>("/auth/me", { token })).user;
  } catch (error) {
    if (error instanceof RequestFailure && error.code === 401) return null;
    throw error;
  }
}
