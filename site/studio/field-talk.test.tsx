// @vitest-environment happy-dom
import type { ReactNode } from "react";
import { expect, test, vi } from "vitest";
import { ask } from "../controls/ask";
import { createScreen } from "../controls/rendering";
import { talk } from "./assist";
import { EditorContext } from "./editor-context";
import { FieldTalk } from "./field-talk";
import { editorWith } from "./test-editor";
import { setConfigField, setWish } from "./work-editor";

vi.mock("../controls/ask");
vi.mock("./wishes");
vi.mock("./assist", async load => ({ ...(await load<object>()), talk: vi.fn() }));
vi.mock("./assist-card", () => ({ AiModelSelect: () => null, AssistWords: () => null, TakeBack: () => null }));

test("a proposal goes over what another window has written since only when its author says so", async () => {
  vi.mocked(talk).mockResolvedValue({ reply: "写好了。", update: { pre_text: "模型写的。" } });
  const editor = editorWith({ pre_text: "旧。" });
  const screen = createScreen();
  await screen.draw(
    <EditorContext value={editor}>
      <FieldTalk field="pre_text" />
    </EditorContext>,
  );
  await screen.after(() => setWish(editor, "pre_text", "短一点"));
  await screen.press("发送");
  await screen.after(() => setConfigField(editor, "pre_text", "别的窗口写的。"));
  await screen.press("🪄 填入该字段");
  expect([editor.state.config.pre_text, vi.mocked(ask).mock.calls.length]).toEqual(["别的窗口写的。", 1]);
  vi.mocked(ask).mockResolvedValue(true);
  await screen.press("🪄 填入该字段");
  expect(editor.state.config.pre_text).toBe("模型写的。");
});

test("whoever closes it after a failure finds their words again", async () => {
  vi.mocked(talk).mockResolvedValue(undefined);
  const editor = editorWith();
  const screen = createScreen();
  const draw = (talk: ReactNode) => screen.draw(<EditorContext value={editor}>{talk}</EditorContext>);
  await draw(<FieldTalk field="pre_text" />);
  await screen.after(() => setWish(editor, "pre_text", "像潮水一样慢"));
  await screen.press("发送");
  expect(editor.state.wishes.pre_text).toBe("");
  await draw(null);
  expect(editor.state.wishes.pre_text).toBe("像潮水一样慢");
});
