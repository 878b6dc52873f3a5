// @vitest-environment happy-dom
import { MemoryRouter, useLocation } from "react-router";
import { afterEach, expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { LanguageProvider } from "../languages/use-language";
import { SessionProvider } from "../requests/session";
import { SaveToNovelButton } from "./save-to-novel-button";

const world = { app_id: "harbour", source_type: "interactive", char_card: 0 };
const sent: unknown[] = [];

function Address() {
  const { pathname, search } = useLocation();
  return pathname + search;
}

async function open(sourceApp: unknown, entry?: object) {
  localStorage.setItem("brightmoor_token", "token");
  const answers: Record<string, unknown> = {
    "/api/auth/me": { user: { id: "reader" } },
    "/api/ip/sources": { apps: [], archives: [], conversations: entry ? [{ ...world, id: "c1", ...entry }] : [] },
    "/api/ip/import-save": { work: { id: "n 1" } },
  };
  vi.stubGlobal("fetch", async (address: string, { body }: RequestInit) => {
    if (body) sent.push(JSON.parse(String(body)));
    return Response.json({ code: 0, data: answers[address] });
  });
  const screen = createScreen();
  await screen.draw(
    <MemoryRouter>
      <LanguageProvider>
        <SessionProvider>
          <SaveToNovelButton conversationId="c1" title="第二周目" sourceApp={sourceApp} expectedAppId="harbour" />
        </SessionProvider>
      </LanguageProvider>
      <Address />
    </MemoryRouter>,
  );
  return screen;
}
afterEach(() => document.body.replaceChildren());

test("a talk with a character has no such button", async () => {
  expect((await open({ ...world, char_card: 1 })).text()).toBe("/");
});

const closed: [what: string, entry: object | undefined, told: string][] = [
  ["a conversation that isn't listed", undefined, "请选择有权改编的来源"],
  ["a world that isn't open to adaptation", { can_import: false }, "原作品尚未开放改编"],
];
test.each(closed)("%s can't be imported", async (_, entry, told) => {
  const screen = await open(world, entry);
  await screen.press("导入 · 小说");
  expect(screen.text()).toContain(told);
  expect(document.querySelector("input")?.disabled).toBe(true);
});

test("with the rights confirmed, a conversation becomes a novel and opens in the workshop", async () => {
  const screen = await open(world, { can_import: true });
  await screen.press("导入 · 小说");
  await screen.press("导入");
  expect(sent).toEqual([]);
  await screen.after(() => document.querySelector("input")?.click());
  await screen.press("导入");
  expect(sent).toMatchObject([{ conversation_id: "c1", title: "第二周目", rights_confirmed: true }]);
  expect(screen.text()).toContain("/workshop?kind=novel&work=n%201");
});
