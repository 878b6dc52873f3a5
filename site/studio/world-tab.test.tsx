// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { ask } from "../controls/ask";
import { createScreen } from "../controls/rendering";
import { EditorContext } from "./editor-context";
import { editorWith } from "./test-editor";
import { setConfig } from "./work-editor";
import { WorldTab } from "./world-tab";

vi.mock("./assist-card", () => ({ AiAssistCard: () => null }));
vi.mock("../controls/ask", () => ({ ask: vi.fn() }));

test("who writes in an entry of a long world book stays in it when another window removes the first", async () => {
  const editor = editorWith({
    completion_params: {},
    world_book: Array.from({ length: 10 }, (_, at) => ({ name: `岛${at}` })),
  });
  const screen = createScreen();
  await screen.draw(
    <EditorContext value={editor}>
      <WorldTab />
    </EditorContext>,
  );
  await screen.press("＋ 新增");
  document.querySelector<HTMLElement>(".st-entry [aria-label=条目名]")?.focus();
  await screen.after(() => setConfig(editor, { world_book: structuredClone(editor.state.config.world_book.slice(1)) }));
  expect((document.activeElement as HTMLInputElement).value).toBe("条目 11");
});

test("a keyword that nobody has confirmed is in the entry when the browser goes back to another page", async () => {
  const editor = editorWith({ completion_params: {} });
  const screen = createScreen();
  await screen.draw(
    <EditorContext value={editor}>
      <WorldTab />
    </EditorContext>,
  );
  await screen.press("＋ 新增");
  await screen.write("灯塔", "[aria-label=触发关键词]");
  await screen.draw(null);
  expect(editor.state.config.world_book).toMatchObject([{ keywords: "灯塔" }]);
});

test("an entry that comes while its author is asked whether all shall go stays", async () => {
  const editor = editorWith({ completion_params: {}, world_book: [{ name: "灯塔" }, { name: "渡口" }] });
  vi.mocked(ask).mockImplementation(async () => {
    const { world_book } = editor.state.config;
    setConfig(editor, { world_book: structuredClone([{ name: "雾" }, ...world_book]) });
    return true;
  });
  const screen = createScreen();
  await screen.draw(
    <EditorContext value={editor}>
      <WorldTab />
    </EditorContext>,
  );
  await screen.press("删除全部");
  expect(editor.state.config.world_book).toEqual([{ name: "雾" }]);
});
