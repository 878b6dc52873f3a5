// @vitest-environment happy-dom
import { useState } from "react";
import { expect, test } from "vitest";
import type { RelationshipGraph } from "../../contract/play";
import { createScreen } from "../controls/rendering";
import { everybody, NetworkView } from "./network-view";

const event = {
  label: "相遇",
  evidence: "阿萝看见了闻舟。",
  storyTime: "",
  id: "1",
  turn: 1,
  turnId: "1",
  messageId: "",
};
const graph: RelationshipGraph = {
  nodes: ["阿萝", "闻舟"].map(name => ({ id: name, name, isPlayer: false })),
  edges: [{ source: "阿萝", target: "闻舟", count: 1, label: "相遇" }],
  events: [{ ...event, source: "阿萝", target: "闻舟" }],
};

function People() {
  const [view, setView] = useState(everybody);
  return <NetworkView graph={graph} view={view} onView={setView} onReveal={() => {}} />;
}

test("whoever chooses somebody in the chart goes on there, and finds it again as large as it was", async () => {
  const screen = createScreen();
  await screen.draw(<People />);
  await screen.press("+");
  const person = document.querySelector("[aria-label=聚焦人物：闻舟]");
  await screen.after(() => person?.dispatchEvent(new MouseEvent("click", { bubbles: true })));
  expect(document.activeElement?.getAttribute("aria-label")).toBe("当前人物：闻舟");
  await screen.press("关系全图");
  expect(screen.text()).toContain("2×");
});
