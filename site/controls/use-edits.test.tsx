// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { createScreen } from "./rendering";
import { useEdits } from "./use-edits";

const empty = { title: "" };

function Announcement() {
  const { fields, edit, drop } = useEdits(empty);
  return (
    <>
      <input value={fields.title} onInput={({ currentTarget }) => edit({ title: currentTarget.value })} />
      <button type="button" onClick={() => drop({ title: "停服" }, empty)}>
        已发布
      </button>
    </>
  );
}

test("whoever has written on behind something new that was saved can go back to it", async () => {
  const screen = createScreen();
  await screen.draw(<Announcement />);
  const written = () => document.querySelector("input")?.value;
  await screen.write("停服通知", "input");
  await screen.press("已发布");
  await screen.write("停服", "input");
  expect(written()).toBe("停服");
  await screen.press("已发布");
  expect(written()).toBe("");
});
