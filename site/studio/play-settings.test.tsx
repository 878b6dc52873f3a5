// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { createScreen } from "../controls/rendering";
import { EditorContext } from "./editor-context";
import { PlayRules } from "./play-settings";
import { editorWith } from "./test-editor";

test("the link to a published character leads to it while its author writes the next version", async () => {
  const editor = editorWith({ banned_words: [] });
  Object.assign(editor.state.app, { char_card: 1, status: "draft", public_status: "published" });
  const screen = createScreen();
  await screen.draw(
    <EditorContext value={editor}>
      <PlayRules />
    </EditorContext>,
  );
  expect(document.querySelector<HTMLInputElement>("#work-link")?.value).toContain("/xiyu?character=w");
});
