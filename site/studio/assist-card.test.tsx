// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { AiAssistCard } from "./assist-card";
import { EditorContext } from "./editor-context";
import { editorWith } from "./test-editor";

vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => new Map()),
);
vi.mock("../requests/session", () => ({ useSession: () => ({ user: null }), useReturn() {} }));

test("an assistant that was unfolded stays so on the other tabs", async () => {
  vi.stubGlobal("fetch", async () => Response.json({ code: 0, data: { items: [] } }));
  const editor = editorWith();
  const screen = createScreen();
  const open = () =>
    screen.draw(
      <EditorContext key={crypto.randomUUID()} value={editor}>
        <AiAssistCard />
      </EditorContext>,
    );
  const isFolded = () => document.querySelector("section")?.hasAttribute("data-folded");
  await open();
  expect(isFolded()).toBe(true);
  await screen.press("💠 全向辅助");
  await open();
  expect(isFolded()).toBe(false);
});
