// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { rulesFor } from "../../story/site-regex";
import { createScreen } from "../controls/rendering";
import { EditorContext } from "./editor-context";
import { RegexScripts } from "./regex-scripts";
import { editorWith } from "./test-editor";

vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => new Map()),
);

test("an author reads of a script that it is too long to be applied", async () => {
  const editor = editorWith({ regex_replaces: [{ pattern: "甲", replacement: "乙".repeat(4000) }] });
  const screen = createScreen();
  await screen.draw(
    <EditorContext value={editor}>
      <RegexScripts />
    </EditorContext>,
  );
  const outcome = () => [rulesFor(editor.state.config, "ai").length, !!document.querySelector("[role=alert]")];
  expect(outcome()).toEqual([1, false]);
  await screen.write("乙".repeat(4001), "[aria-label=替换文本]");
  expect(outcome()).toEqual([0, true]);
});
