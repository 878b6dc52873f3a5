// @vitest-environment happy-dom
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { SessionProvider, useSession } from "../requests/session";
import { OfReader, useKept, WhenReady } from "./reader";
import { createScreen } from "./rendering";

let visits = 0;

function Page() {
  const { user, login, refresh } = useSession();
  const [visit] = useState(() => ++visits);
  const works = useKept("works", () => [`作品 ${visit}`]);
  return (
    <>
      {user?.id} {visit} {works}
      <button type="button" onClick={() => void login("闻舟", "x")}>
        换人
      </button>
      <button type="button" onClick={() => void refresh()}>
        刷新
      </button>
    </>
  );
}

const Site = ({ hasPage = true }) => (
  <SessionProvider>
    <WhenReady>
      <OfReader>{hasPage && <Page />}</OfReader>
    </WhenReady>
  </SessionProvider>
);

test("a page waits for its reader, keeps what is theirs, and begins anew for somebody else", async () => {
  let isDown = true;
  localStorage.setItem("brightmoor_token", "a");
  vi.stubGlobal("fetch", async (address: string) => {
    if (isDown) throw new TypeError("Failed to fetch");
    const user = { id: address === "/api/auth/login" ? "闻舟" : "阿满" };
    return Response.json({ code: 0, data: { token: "b", user } });
  });
  const screen = createScreen();
  await screen.draw(<Site />);
  expect(screen.text()).toBe("网络连接中断，请恢复连接后重试。重试");
  isDown = false;
  await screen.press("重试");
  expect(screen.text()).toContain("阿满 1 作品 1");
  await screen.press("刷新");
  await screen.draw(<Site hasPage={false} />);
  await screen.draw(<Site />);
  expect(screen.text()).toContain("阿满 2 作品 1");
  await screen.press("换人");
  expect(screen.text()).toContain("闻舟 3 作品 3");
});
