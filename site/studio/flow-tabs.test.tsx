// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { pressOnce } from "../../kit/press-once";
import { createScreen } from "../controls/rendering";
import { EditorContext } from "./editor-context";
import { WorkflowTab } from "./flow-tabs";
import { editorWith } from "./test-editor";
import { setConfig } from "./work-editor";

async function open() {
  const editor = editorWith({ workflow: ["起草", "润色", "校对"].map(name => ({ name, prompt: "" })) });
  const screen = createScreen();
  await screen.draw(
    <EditorContext value={editor}>
      <WorkflowTab />
    </EditorContext>,
  );
  return { editor, screen, names: () => editor.state.config.workflow.map(({ name }) => name) };
}

const others: [change: string, names: string[]][] = [
  ["removes the one above", ["润色", "校对"]],
  ["removes the one above and adds one", ["润色", "校对", "定稿"]],
  ["moves it", ["起草", "校对", "润色"]],
];
test.each(others)("who writes in a step stays in it when another window %s", async (_change, names) => {
  const { editor, screen } = await open();
  document.querySelectorAll<HTMLElement>("[aria-label=步骤名称]")[1]?.focus();
  await screen.after(() => setConfig(editor, { workflow: names.map(name => ({ name, prompt: "" })) }));
  expect((document.activeElement as HTMLInputElement).value).toBe("润色");
});

test("a double click moves a step up once, and not back with the next press", async () => {
  pressOnce();
  const { screen, names } = await open();
  for (const detail of [1, 2])
    await screen.after(() => {
      for (const type of ["mousedown", "click"])
        document
          .querySelectorAll("[aria-label=上移]")[2]
          ?.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail }));
    });
  expect(names()).toEqual(["起草", "校对", "润色"]);
});

test("by keyboard a step moves on with each press, and rests at the end", async () => {
  const { screen, names } = await open();
  document.querySelector<HTMLElement>("[aria-label=下移]")?.focus();
  for (let times = 0; times < 3; times++)
    await screen.after(() => document.activeElement?.dispatchEvent(new MouseEvent("click", { bubbles: true })));
  expect(names()).toEqual(["润色", "校对", "起草"]);
});
