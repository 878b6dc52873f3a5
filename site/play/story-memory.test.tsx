// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { Memory } from "./story-memory";

afterEach(() => vi.unstubAllGlobals());

test("whoever goes to a place in the story is asked about a summary that they haven't saved", async () => {
  const event = {
    label: "相遇",
    evidence: "灯亮了。",
    storyTime: "",
    id: "1",
    turn: 1,
    turnId: "1",
    messageId: "reply",
  };
  const graph = {
    nodes: ["阿萝", "闻舟"].map(name => ({ id: name, name, isPlayer: false })),
    edges: [],
    events: [{ ...event, source: "阿萝", target: "闻舟" }],
  };
  const memory = { summary: "信来了。", world: "", summary_on: 1, world_on: 1, revision: 1, graph };
  vi.stubGlobal("fetch", async () => Response.json({ code: 0, data: { memory } }));
  const screen = createScreen();
  const onClose = vi.fn();
  await screen.draw(
    <>
      <p data-session-message="reply">灯亮了。</p>
      <Memory conversation="1" reach={async () => {}} onSaved={() => {}} onClose={onClose} />
    </>,
  );
  await vi.waitFor(() => expect(document.querySelector("textarea")?.value).toBe("信来了。"));
  for (const name of ["清空总结", "人物关系网", "定位剧情"]) await screen.press(name);
  await vi.waitFor(() => expect(document.querySelector("[role=alertdialog]")).not.toBe(null));
  expect(onClose).not.toHaveBeenCalled();
});
