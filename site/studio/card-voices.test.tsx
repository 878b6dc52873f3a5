// @vitest-environment happy-dom
import type { ReactNode } from "react";
import { expect, test, vi } from "vitest";
import { createScreen, later } from "../controls/rendering";
import { CardVoices } from "./card-voices";
import { EditorContext } from "./editor-context";
import { editorWith } from "./test-editor";
import { setConfigField, tellFailure } from "./work-editor";

vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => new Map()),
);

test("a voice that is ready takes the place of the one that stood there, not of one chosen meanwhile", async () => {
  const made = later<Response>();
  vi.stubGlobal("fetch", async (path: string) =>
    path.endsWith("/voice-design") ? (await made.promise).clone() : Response.json({ code: 0, data: { items: [] } }),
  );
  const editor = editorWith({ char_voice_id: "female-yujie" });
  const screen = createScreen();
  const show = (tab: ReactNode) => screen.draw(<EditorContext value={editor}>{tab}</EditorContext>);
  await show(<CardVoices />);
  await screen.write("像潮水一样慢", "input[placeholder^='例如：温柔']");
  await screen.write("你好。", "input[placeholder^='例如：你好']");
  await screen.press("✨ 生成音色并试听");
  // Nobody has a second one made because they have looked at another tab.
  await show(null);
  await show(<CardVoices />);
  expect(screen.text()).toContain("生成中…");
  await screen.after(() => setConfigField(editor, "char_voice_id", "female-shaonv"));
  await screen.after(() => made.come(Response.json({ code: 0, data: { voice_id: "tide" } })));
  expect(screen.text()).toContain("音色设计成功：tide");
  expect(editor.state.config.char_voice_id).toBe("female-shaonv");
  await screen.press("✨ 生成音色并试听");
  expect(editor.state.config.char_voice_id).toBe("tide");
});

test("whoever takes a voice of theirs reads no more that a recording was too large", async () => {
  vi.stubGlobal("fetch", async () => Response.json({ code: 0, data: { items: [{ voice_id: "tide" }] } }));
  const editor = editorWith();
  const screen = createScreen();
  await screen.draw(
    <EditorContext value={editor}>
      <CardVoices />
    </EditorContext>,
  );
  await screen.after(() => tellFailure(editor, new Error("音频不能超过 20MB")));
  await screen.press("使用");
  expect(editor.state).toMatchObject({ notice: "已使用音色 tide…", error: "" });
});
