// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { pressOnce } from "../../kit/press-once";
import { createScreen } from "../controls/rendering";
import { EditorContext } from "./editor-context";
import { WorkflowTab } from "./flow-tabs";
import { editorWith } from "./test-editor";

test("a double click moves a step up once, and not back with the next press", async () => {
  pressOnce();
  const editor = editorWith({ workflow: ["起草", "润色", "校对"].map(name => ({ name, prompt: "" })) });
  const screen = createScreen();
  await screen.draw(
    <EditorContext value={editor}>
      <WorkflowTab />
    </EditorContext>,
  );
  for (const detail of [1, 2])
    await screen.after(() => {
      for (const type of ["mousedown", "click"])
        document
          .querySelectorAll("[aria-label=上移]")[2]
          ?.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail }));
    });
  expect(editor.state.config.workflow.map(({ name }) => name)).toEqual(["起草", "校对", "润色"]);
});
