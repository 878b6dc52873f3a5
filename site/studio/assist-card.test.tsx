// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { ask } from "../controls/ask";
import { createScreen } from "../controls/rendering";
import { AiAssistCard, TakeBack } from "./assist-card";
import { EditorContext } from "./editor-context";
import { editorWith } from "./test-editor";
import { replaceWords, setConfigField } from "./work-editor";

vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => new Map()),
);
vi.mock("../controls/ask", () => ({ ask: vi.fn() }));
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

test("a model's answer that comes while its author is asked about an older one stays", async () => {
  const editor = editorWith();
  const put = (config: object) => replaceWords(editor, { app: {}, config }, "已填入。");
  put({ pre_text: "旧方案" });
  setConfigField(editor, "pre_text", "旧方案，改过");
  vi.mocked(ask).mockImplementation(async () => {
    put({ post_text: "新方案" });
    return true;
  });
  const screen = createScreen();
  await screen.draw(
    <EditorContext value={editor}>
      <TakeBack />
    </EditorContext>,
  );
  await screen.press("撤销");
  expect(editor.state.config).toMatchObject({ pre_text: "旧方案，改过", post_text: "新方案" });
});
