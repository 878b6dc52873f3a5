// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createScreen, later } from "../controls/rendering";
import { EditorContext } from "./editor-context";
import { PublishDialog } from "./publishing";
import { editorWith } from "./test-editor";

test("a dialog that was opened again during a publication stays, and says that the work is out", async () => {
  vi.spyOn(console, "error").mockReturnValue(); // nothing is kept here
  const editor = editorWith({ suggested_questions: [], pre_chat_form: [] });
  const out = later<void>();
  vi.stubGlobal("fetch", async (path: string) => {
    if (path.endsWith("/publish")) await out.promise;
    return Response.json({ code: 0, data: editor.state.saved });
  });
  const screen = createScreen();
  const onClose = vi.fn();
  const open = (key: string) =>
    screen.draw(
      <EditorContext value={editor}>
        <PublishDialog key={key} onClose={onClose} />
      </EditorContext>,
    );
  await open("first");
  await screen.press("发布");
  await open("second");
  await screen.after(() => out.come());
  await vi.waitFor(() => expect(screen.text()).toContain("通过后出现在"));
  expect(onClose).not.toHaveBeenCalled();
});
