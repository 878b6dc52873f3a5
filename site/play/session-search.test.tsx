// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { SearchHit } from "../../contract/play";
import { createScreen } from "../controls/rendering";
import { SessionSearch } from "./session-search";

test("a place stands once among those found, also when a reply has come before the next page", async () => {
  const screen = createScreen();
  const told = ["灯灭了", "灯亮着", "点灯"];
  const find = async (_text: string, offset: number) => {
    const items = told.slice(offset, offset + 2).map(
      (excerpt): SearchHit => ({
        conversation_id: "save",
        name: "夜航",
        updated_at: "",
        kind: "answer",
        message_id: excerpt,
        excerpt,
      }),
    );
    return { items, next: offset + 2 < told.length ? offset + 2 : null };
  };
  await screen.draw(<SessionSearch find={find} select={async () => true} onClose={() => {}} />);
  await screen.write("灯", "input");
  await screen.press("搜索");
  told.unshift("灯又亮了");
  await screen.press("显示更多结果");
  const rows = [...document.querySelectorAll(".l-found span")].map(row => row.textContent);
  expect(rows).toEqual(["灯灭了", "灯亮着", "点灯"]);
});
