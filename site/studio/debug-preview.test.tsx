// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { change } from "../controls/store";
import { DebugPreview } from "./debug-preview";
import { EditorContext } from "./editor-context";
import { editorWith } from "./test-editor";

vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => new Map()),
);

test("a trial asks the model that is shown, also when the chosen one has been taken away", async () => {
  const asked: (string | undefined)[] = [];
  vi.stubGlobal("fetch", async (_path: string, { body }: { body: string }) => {
    asked.push(JSON.parse(body).model_name);
    return new Response("");
  });
  const editor = editorWith();
  const pen = { id: "pen", model: "pen", label: "笔", price: 0 };
  change(editor, { models: [pen] as typeof editor.state.models });
  const screen = createScreen();
  const open = () =>
    screen.draw(
      <EditorContext key={crypto.randomUUID()} value={editor}>
        <DebugPreview />
      </EditorContext>,
    );
  const select = () => document.querySelector("select") as HTMLSelectElement;
  await open();
  await screen.write("数一数窗户");
  await screen.after(() => {
    select().value = "pen";
    select().dispatchEvent(new Event("change", { bubbles: true }));
  });
  // Its author has looked at the draft as readers see it.
  await open();
  await screen.press("调试");
  await screen.after(() => change(editor, { models: [] }));
  await screen.press("调试");
  expect([asked, select().value]).toEqual([["pen", undefined], ""]);
});
