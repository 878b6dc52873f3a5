// @vitest-environment happy-dom
import { MemoryRouter } from "react-router";
import { afterEach, expect, test, vi } from "vitest";
import { OfReader } from "../controls/reader";
import { createScreen, later } from "../controls/rendering";
import { SessionProvider } from "../requests/session";
import { ChatRooms } from "./chat-rooms";

afterEach(() => vi.unstubAllGlobals());

const rooms = (
  <SessionProvider>
    <MemoryRouter>
      <ChatRooms />
    </MemoryRouter>
  </SessionProvider>
);
const answer = (data: object) => Response.json({ code: 0, data });

test("a room isn't taken for a talk of two before the rooms are there, and tells only what came of the last press", async () => {
  localStorage.setItem("brightmoor_token", "a");
  const lists = later<Response>();
  vi.stubGlobal("fetch", async (path: string, { method = "GET" }: RequestInit = {}) => {
    if (path === "/api/auth/me") return answer({ user: { id: "wen", name: "闻舟" } });
    if (path === "/api/rooms") return lists.promise;
    if (path.startsWith("/api/user/search")) return answer({ items: [{ id: "man", name: "阿满", level: 1 }] });
    if (method === "POST") return Response.json({ code: 403, msg: "对方没有接受你的好友申请。" }, { status: 403 });
    return answer({ items: [] });
  });
  const screen = createScreen();
  const entry = { pathname: "/chat", state: { reader: "wen", room: "hall" } };
  const draw = (isThere = true) =>
    screen.draw(
      <SessionProvider>
        <MemoryRouter initialEntries={[entry]}>
          <OfReader>{isThere && <ChatRooms />}</OfReader>
        </MemoryRouter>
      </SessionProvider>,
    );
  await draw();
  const title = () => document.querySelector(".l-room-talk h1")?.textContent;
  expect(title()).toBe("会话");
  await screen.after(() => lists.come(answer({ publics: [{ id: "hall", name: "潮汐大厅" }], directs: [] })));
  expect(title()).toBe("👥 潮汐大厅");

  const field = "[aria-label=搜索用户名添加好友]";
  await screen.write("阿满", field);
  await screen.press("搜索");
  await screen.press("＋ 加好友");
  expect(screen.text()).toContain("对方没有接受");
  await screen.press("搜索");
  expect(screen.text()).not.toContain("对方没有接受");
  // What was typed waits for whoever looks at another page.
  await draw(false);
  await draw();
  expect(document.querySelector<HTMLInputElement>(field)?.value).toBe("阿满");
});

test("whom somebody finds while another is still being added stays in sight", async () => {
  const added = later<Response>();
  vi.stubGlobal("fetch", async (path: string, { method = "GET" }: RequestInit = {}) => {
    if (path === "/api/auth/me") return answer({ user: { id: "wen", name: "闻舟" } });
    const name = new URL(path, "http://site").searchParams.get("keywords");
    if (name) return answer({ items: [{ id: name, name, level: 1 }] });
    return method === "POST" ? added.promise : answer({ items: [], publics: [], directs: [] });
  });
  const screen = createScreen();
  await screen.draw(rooms);
  const find = async (name: string) => {
    await screen.write(name, "[aria-label=搜索用户名添加好友]");
    await screen.press("搜索");
  };
  await find("阿满");
  await screen.press("＋ 加好友");
  await find("秦禾");
  await screen.after(() => added.come(answer({})));
  expect(document.querySelector(".l-room-found")?.textContent).toContain("秦禾");
});
