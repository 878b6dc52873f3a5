// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { change } from "../controls/store";
import { DraftBox } from "./draft-box";
import { MessageEditor } from "./message-editor";
import { createPlay } from "./play-state";

vi.mock("./kept-edit", () => ({ noteEditing: () => () => {} }));

test.each([
  ["点", "输入消息"],
  ["", "修改回复"],
])("a correction that opens by itself leaves whoever writes on in the draft: %j", async (draft, label) => {
  const play = createPlay({ id: "w", isPreview: false });
  const screen = createScreen();
  await screen.draw(
    <>
      <MessageEditor play={play} rows={3} saveLabel="保存" />
      <DraftBox play={play} />
    </>,
  );
  await screen.after(() => change(play, { opening: { state: "ready" }, draft }));
  document.getElementById("l-draft")?.focus();
  const editing = {
    id: "1",
    kind: "answer",
    text: "门开了。",
    before: "门",
    isOthers: false,
    isSaving: false,
  } as const;
  await screen.after(() => change(play, { editing }));
  expect(document.activeElement?.getAttribute("aria-label")).toBe(label);
});
