// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { SessionProvider } from "../requests/session";
import { setByokEnabled, setSelectedByokId, useByokSelection } from "./byok";
import { createScreen } from "./rendering";

const items = [
  { id: "a", type: "text", name: "书房" },
  { id: "b", name: "阁楼" },
  { id: "c", type: "tts", name: "嗓音" },
];

function Chosen({ type }: { type: "text" | "tts" | "image" }) {
  const { eff, items } = useByokSelection(type);
  return `${type}: ${eff?.name ?? "none"} of ${items.length}; `;
}

test("a reader's own model answers while such models are switched on, one for each kind", async () => {
  localStorage.setItem("brightmoor_token", "token");
  vi.stubGlobal("fetch", async (address: string) =>
    Response.json({ code: 0, data: address === "/api/auth/me" ? { user: { id: "reader" } } : { items } }),
  );
  const screen = createScreen();
  await screen.draw(
    <SessionProvider>
      <Chosen type="text" />
      <Chosen type="tts" />
      <Chosen type="image" />
    </SessionProvider>,
  );
  expect(screen.text()).toBe("text: none of 0; tts: none of 0; image: none of 0; ");
  await screen.after(() => setByokEnabled(true));
  expect(screen.text()).toBe("text: 书房 of 2; tts: 嗓音 of 1; image: none of 0; ");
  await screen.after(() => setSelectedByokId("b"));
  expect(screen.text()).toBe("text: 阁楼 of 2; tts: 嗓音 of 1; image: none of 0; ");
  // Another page has removed it from the list, or chosen what this one doesn't know.
  await screen.after(() => setSelectedByokId("gone"));
  expect(screen.text()).toBe("text: 书房 of 2; tts: 嗓音 of 1; image: none of 0; ");
});

test("what can't be read of a reader's own models leaves the chosen one answering", async () => {
  localStorage.setItem("brightmoor_token", "token");
  setByokEnabled(true);
  setSelectedByokId("b");
  let isThere = true;
  vi.stubGlobal("fetch", async (address: string) => {
    if (address === "/api/auth/me") return Response.json({ code: 0, data: { user: { id: "reader" } } });
    return isThere ? Response.json({ code: 0, data: { items } }) : Response.error();
  });
  const screen = createScreen();
  const page = (key: string) => (
    <SessionProvider key={key}>
      <Chosen type="text" />
    </SessionProvider>
  );
  await screen.draw(page("first"));
  isThere = false;
  await screen.after(() => void dispatchEvent(new Event("focus")));
  expect(screen.text()).toBe("text: 阁楼 of 2; ");
  await screen.draw(page("second"));
  expect(screen.text()).toBe("text:  of 0; ");
});
