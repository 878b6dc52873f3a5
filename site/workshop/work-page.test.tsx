// @vitest-environment happy-dom
import { MemoryRouter, Route, Routes, useLocation } from "react-router";
import { afterEach, expect, test, vi } from "vitest";
import type { PublicWork } from "../../contract/works";
import { createScreen } from "../controls/rendering";
import { LanguageProvider } from "../languages/use-language";
import { SessionProvider } from "../requests/session";
import { adaptationTargets } from "../works/creative-work";
import { IpWorkPage } from "./work-page";

const work = {
  id: "c1",
  kind: "comic",
  title: "海上没有门牌",
  language: "fr",
  owner_id: "somebody",
  author_name: "闻舟",
  allow_derivatives: true,
  content: { pages: [] },
} as unknown as PublicWork;

function Address() {
  const { pathname, search } = useLocation();
  return pathname + search;
}

async function open(shown: Partial<PublicWork> = {}, imports?: { code: number; data?: unknown }) {
  localStorage.setItem("brightmoor_token", "token");
  vi.stubGlobal("fetch", async (address: string) => {
    if (address === "/api/auth/me") return Response.json({ code: 0, data: { user: { id: "reader" } } });
    if (address === "/api/ip/import-work") return Response.json(imports);
    return Response.json({ code: 0, data: { work: { ...work, ...shown } } });
  });
  const screen = createScreen();
  await screen.draw(
    <MemoryRouter initialEntries={["/stories/c1"]}>
      <LanguageProvider>
        <SessionProvider>
          <Routes>
            <Route path="/stories/:id" element={<IpWorkPage />} />
            <Route path="*" element={<Address />} />
          </Routes>
        </SessionProvider>
      </LanguageProvider>
    </MemoryRouter>,
  );
  return screen;
}
const button = () => [...document.querySelectorAll("button")].find(one => one.textContent?.startsWith("导入"));

afterEach(() => {
  document.body.replaceChildren();
  delete adaptationTargets.comic;
});

test("a work is shown as what it is, whatever shelf its address names", async () => {
  const screen = await open();
  expect(document.querySelector("a")?.getAttribute("href")).toBe("/comics");
  expect(screen.text()).toContain("Français");
  expect(document.querySelector("time")).toBeNull();
  expect(button()).toBeUndefined();
});

test("where a kind can be turned into another, only works that are open to it are", async () => {
  adaptationTargets.comic = "novel";
  const closed = await open({ allow_derivatives: false });
  expect(button()?.disabled).toBe(true);
  expect(closed.text()).toContain("该来源尚未开放改编");
  document.body.replaceChildren();

  const refused = await open({}, { code: 500 });
  await refused.press("导入 · 小说");
  expect(refused.text()).toContain("导入未完成，请重试或检查原作改编权限。");
  document.body.replaceChildren();

  const taken = await open({ allow_derivatives: false, owner_id: "reader" }, { code: 0, data: { work: { id: "n1" } } });
  await taken.press("导入 · 小说");
  expect(taken.text()).toBe("/workshop?kind=novel&work=n1");
});
