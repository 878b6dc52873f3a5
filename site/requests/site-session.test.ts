import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SessionState } from "./site-session";

const TOKEN = "brightmoor_token";
/** What the browser keeps for all tabs. */
const stored = new Map<string, string>();
/** The people whom the service knows, by their tokens. */
const people = new Map<string, string>();
let isDown = false;
let asked: string[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  stored.clear();
  people.clear();
  people.set("man1", "man").set("zhou1", "zhou");
  isDown = false;
  asked = [];
  vi.stubGlobal("fetch", serve);
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

async function serve(address: string, { headers, body }: RequestInit): Promise<Response> {
  asked.push(address);
  if (isDown) return new Response("<h1>503</h1>", { status: 503 });
  const token = new Headers(headers).get("authorization")?.slice("Bearer ".length) ?? "";
  if (address === "/api/auth/login") {
    const { account } = JSON.parse(String(body));
    people.set(`${account}2`, account);
    return Response.json({ code: 0, data: { token: `${account}2`, user: { id: account } } });
  }
  const id = people.get(token);
  if (!id) return Response.json({ code: 401, msg: "请先登录" }, { status: 401 });
  return Response.json({ code: 0, data: { user: { id } } });
}

/** A page in a tab of its own, with the token that is stored then. */
async function openTab(token = stored.get(TOKEN)) {
  if (token) stored.set(TOKEN, token);
  vi.resetModules();
  const events = new EventTarget();
  vi.stubGlobal("addEventListener", events.addEventListener.bind(events));
  const [{ createSiteSession }, { siteApi }] = await Promise.all([import("./site-session"), import("./site-api")]);
  let state!: SessionState;
  const session = createSiteSession(next => {
    state = next;
  });
  session.begin();
  await settle();
  return {
    ...session,
    siteApi,
    /** Who reads, and what the page shows beside that. */
    shows: () => [
      state.user?.id ?? null,
      ...(state.ready ? [] : [state.failure || "…"]),
      ...(state.needsSignIn ? ["登录"] : []),
    ],
    /** The browser tells a tab what another one has stored. */
    hear: () => settle(() => events.dispatchEvent(Object.assign(new Event("storage"), { key: TOKEN }))),
  };
}

const settle = async (happens?: () => unknown, ms = 0) => {
  await happens?.();
  await vi.advanceTimersByTimeAsync(ms);
};

const starts: [what: string, token: string, shows: unknown[], stored: string | undefined, requests: number][] = [
  ["nobody", "", [null], undefined, 0],
  ["somebody", "man1", ["man"], "man1", 1],
  ["a token that the service has forgotten", "man0", [null], undefined, 1],
];
test.each(starts)("a page begins with %s", async (_what, token, shows, kept, requests) => {
  const tab = await openTab(token);
  expect([tab.shows(), stored.get(TOKEN), asked.length]).toEqual([shows, kept, requests]);
});

test("a service that is restarting signs nobody out", async () => {
  isDown = true;
  const tab = await openTab("man1");
  expect(tab.shows()).toEqual([null, "网络连接中断，请恢复连接后重试。"]);
  await settle(undefined, 10_000);
  isDown = false;
  await settle(undefined, 3000);
  expect([tab.shows(), stored.get(TOKEN)]).toEqual([["man"], "man1"]);
});

test("only the service's word about the session ends it, and the same person goes on in place", async () => {
  const tab = await openTab("man1");
  const act = () => settle(() => tab.siteApi.post("/apps/comments", {}).catch(() => {}));
  const look = () => settle(() => tab.siteApi.get("/rooms/messages").catch(() => {}));
  isDown = true;
  await act();
  expect(tab.shows()).toEqual(["man"]);

  isDown = false;
  people.clear();
  asked = [];
  await settle(() => Promise.allSettled([tab.siteApi.get("/x"), tab.siteApi.get("/y")]));
  expect(tab.shows()).toEqual(["man", "登录"]);
  expect(asked).toEqual(["/api/x", "/api/y", "/api/auth/me"]);
  expect(stored.has(TOKEN)).toBe(false);

  // Whoever has closed the dialog isn't asked again by what the page does alone.
  await settle(tab.putOffSignIn);
  await look();
  expect(tab.shows()).toEqual(["man"]);
  await act();
  expect(tab.shows()).toEqual(["man", "登录"]);
  await settle(() => tab.login("man", "x"));
  expect([tab.shows(), stored.get(TOKEN)]).toEqual([["man"], "man2"]);
});

test("a tab follows the others", async () => {
  const [one, other] = [await openTab("man1"), await openTab()];
  await settle(one.logout);
  await other.hear();
  expect([one.shows(), other.shows()]).toEqual([[null], [null]]);

  await settle(() => one.login("zhou", "x"));
  isDown = true;
  await other.hear();
  expect(other.shows()).toEqual([null]);
  isDown = false;
  await settle(undefined, 3000);
  expect(other.shows()).toEqual(["zhou"]);
});

test("a session that has ended in one tab is no sign-out in the others", async () => {
  const [one, other] = [await openTab("man1"), await openTab()];
  people.clear();
  await settle(() => one.siteApi.get("/x").catch(() => {}));
  await other.hear();
  expect(other.shows()).toEqual(["man", "登录"]);
  await settle(() => one.login("man", "x"));
  await other.hear();
  expect(other.shows()).toEqual(["man"]);
});
