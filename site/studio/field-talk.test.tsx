// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { ask } from "../controls/ask";
import { createScreen } from "../controls/rendering";
import { talk } from "./assist";
import { EditorContext } from "./editor-context";
import { FieldTalk } from "./field-talk";
import { editorWith } from "./test-editor";
import { setConfigField } from "./work-editor";

vi.mock("../controls/ask");
vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => new Map()),
);
vi.mock("./assist", async load => ({ ...(await load<object>()), talk: vi.fn() }));
vi.mock("./assist-card", () => ({ AiModelSelect: () => null, AssistWords: () => null, TakeBack: () => null }));

async function open(config?: object) {
  const editor = editorWith(config);
  const screen = createScreen();
  await screen.draw(
    <EditorContext value={editor}>
      <FieldTalk field="pre_text" />
    </EditorContext>,
  );
  return { editor, screen };
}

test("a proposal goes over what another window has written since only when its author says so", async () => {
  vi.mocked(talk).mockResolvedValue({ reply: "写好了。", update: { pre_text: "模型写的。" } });
  const { editor, screen } = await open({ pre_text: "旧。" });
  await screen.write("短一点");
  document.querySelector<HTMLElement>("footer button")?.focus();
  await screen.press("发送");
  // They can go on at once. With the button at rest, a blank would press another one, such as what closes the talk.
  expect(document.activeElement?.tagName).toBe("TEXTAREA");
  await screen.after(() => setConfigField(editor, "pre_text", "别的窗口写的。"));
  await screen.press("🪄 填入该字段");
  expect([editor.state.config.pre_text, vi.mocked(ask).mock.calls.length]).toEqual(["别的窗口写的。", 1]);
  vi.mocked(ask).mockResolvedValue(true);
  document.querySelector<HTMLElement>(".st-offer button")?.focus();
  await screen.press("🪄 填入该字段");
  expect(editor.state.config.pre_text).toBe("模型写的。");
  expect(document.activeElement?.tagName).toBe("TEXTAREA");
});

test("a proposal that is older than the last question knows no more than when it was made", async () => {
  vi.mocked(ask).mockClear().mockResolvedValue(false);
  vi.mocked(talk).mockResolvedValueOnce({ reply: "写好了。", update: { pre_text: "模型写的。" } });
  vi.mocked(talk).mockResolvedValueOnce(undefined);
  const { editor, screen } = await open({ pre_text: "旧。" });
  await screen.write("短一点");
  await screen.press("发送");
  await screen.after(() => setConfigField(editor, "pre_text", "别的窗口写的。"));
  await screen.write("再短一点");
  await screen.press("发送");
  await screen.press("🪄 填入该字段");
  expect([editor.state.config.pre_text, vi.mocked(ask).mock.calls.length]).toEqual(["别的窗口写的。", 1]);
});

test("what got no answer can be sent again, unless its author has begun something else", async () => {
  const { screen } = await open();
  const cases: [said: string, meanwhile: string, left: string][] = [
    ["像潮水一样慢", "", "像潮水一样慢"],
    ["像潮水一样慢", "像雾一样轻", "像雾一样轻"],
  ];
  for (const [said, meanwhile, left] of cases) {
    vi.mocked(talk).mockImplementationOnce(async () => void (await screen.write(meanwhile)));
    await screen.write(said);
    await screen.press("发送");
    expect(document.querySelector("textarea")?.value).toBe(left);
  }
  await screen.write("像潮水一样慢");
  await screen.press("发送");
  const said = vi.mocked(talk).mock.lastCall?.[2].map(({ content }) => content);
  expect(said).toEqual(["像潮水一样慢"]);
});

test("an author is told when a message is longer than a model reads", async () => {
  const { screen } = await open();
  await screen.write("海".repeat(3001));
  expect(screen.text()).toContain("一次最多 3000 字");
  expect(document.querySelector("footer button")?.matches(":disabled")).toBe(true);
});
