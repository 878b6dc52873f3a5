// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { SessionProvider } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { OfReader, WhenReady } from "./reader";
import { createScreen, later } from "./rendering";
import { useWriting } from "./use-writing";

function Room() {
  const { fields, write, sending } = useWriting({ text: "" }, words => siteApi.post("/say", words), "room");
  return (
    <>
      <textarea value={fields.text} onChange={({ target }) => write({ text: target.value })} />
      <button type="button" onClick={() => void sending.run()}>
        发送
      </button>
    </>
  );
}

test("what still waits behind a slow message isn't said by whoever signs in meanwhile", async () => {
  localStorage.setItem("brightmoor_token", "阿满");
  const slow = later<Response>();
  const said: string[] = [];
  vi.stubGlobal("fetch", async (address: string, { headers, body }: RequestInit) => {
    const id = decodeURIComponent(new Headers(headers).get("authorization")?.slice("Bearer ".length) ?? "");
    if (address === "/api/auth/me") return Response.json({ code: 0, data: { user: { id } } });
    said.push(`${id}：${JSON.parse(String(body)).text}`);
    return slow.promise;
  });
  const screen = createScreen();
  await screen.draw(
    <SessionProvider>
      <WhenReady>
        <OfReader>
          <Room />
        </OfReader>
      </WhenReady>
    </SessionProvider>,
  );
  for (const text of ["潮来了", "灯灭了"]) {
    await screen.write(text);
    await screen.press("发送");
  }
  await screen.after(() => {
    localStorage.setItem("brightmoor_token", "闻舟");
    dispatchEvent(new StorageEvent("storage", { key: "brightmoor_token" }));
  });
  await screen.after(() => slow.come(Response.json({ code: 0, data: {} })));
  expect(said).toEqual(["阿满：潮来了"]);
});
