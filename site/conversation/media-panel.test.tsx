// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { MessageRow } from "../../contract/play";
import { createScreen } from "../controls/rendering";
import { MediaPanel } from "./media-panel";
import { createPlay } from "./play-state";

vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => new Map()),
);
vi.mock("../requests/session", () => ({ useSession: () => ({ user: null }), useReturn() {} }));

test("what was to be read out of a reply gives way when the reply is written anew", async () => {
  let scene = "钟响了。";
  vi.stubGlobal("fetch", async () => Response.json({ code: 0, data: { items: [], characters: [], scene } }));
  const play = createPlay({ id: "w", isPreview: false }, false);
  const row = { id: "s:t:answer", conversation_id: "s" } as MessageRow;
  const screen = createScreen();
  const text = () => document.querySelector("textarea")?.value;
  const open = async () => {
    await screen.draw(null);
    await screen.draw(<MediaPanel play={play} kind="audio" row={row} onClose={() => {}} />);
  };
  await open();
  await screen.write("钟响了三下。");
  await open();
  expect(text()).toBe("钟响了三下。");
  scene = "钟没有响。";
  await open();
  expect(text()).toBe("钟没有响。");
});

test("a sound that can't be fetched is exported as no file, and its player hears of it", async () => {
  const item = { id: "sound", kind: "audio", type: "audio/wav", url: "/assets/stored/gone.wav", name: "钟声" };
  vi.stubGlobal("fetch", async (address: string) =>
    address === item.url
      ? new Response("", { status: 404 })
      : Response.json({ code: 0, data: { items: [item], characters: [], scene: "" } }),
  );
  const play = createPlay({ id: "w", isPreview: false }, false);
  const row = { id: "s:u:answer", conversation_id: "s" } as MessageRow;
  const screen = createScreen();
  await screen.draw(<MediaPanel play={play} kind="audio" row={row} onClose={() => {}} />);
  await screen.press("导出音频");
  expect(document.body.textContent).toContain("素材读取失败，请重试。");
});

test("a style is ordered by its own name, also where the browser has translated the page", async () => {
  vi.stubGlobal("fetch", async () =>
    Response.json({ code: 0, data: { items: [], characters: [], scene: "钟响了。" } }),
  );
  const play = createPlay({ id: "w", isPreview: false }, false);
  const row = { id: "s:v:answer", conversation_id: "s" } as MessageRow;
  await createScreen().draw(<MediaPanel play={play} kind="image" row={row} onClose={() => {}} />);
  const style = document.querySelector("select") as HTMLSelectElement;
  const chosen = style.value;
  for (const option of style.options) option.textContent = "Anime";
  expect(style.value).toBe(chosen);
});
