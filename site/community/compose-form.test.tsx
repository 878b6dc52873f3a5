// @vitest-environment happy-dom
import { createRef } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { createScreen, later } from "../controls/rendering";
import { useEdits } from "../controls/use-edits";
import { ComposeForm, emptyPost, type NewPost } from "./compose-form";

afterEach(() => vi.unstubAllGlobals());

function Forum({ visit }: { visit: number }) {
  const written = useEdits<NewPost>(emptyPost);
  const parts = {
    written,
    sections: [],
    marked: "",
    onSection() {},
    onPublished() {},
    ref: createRef<HTMLInputElement>(),
  };
  return <ComposeForm key={visit} {...parts} />;
}

test("whoever comes back while a post is on its way, and writes on, can go back to what they have posted", async () => {
  const posted = later<Response>();
  vi.stubGlobal("fetch", () => posted.promise);
  const screen = createScreen();
  const title = () => document.querySelector("input")?.value;
  await screen.draw(<Forum visit={1} />);
  await screen.write("潮", "input");
  await screen.press("发布");
  await screen.draw(<Forum visit={2} />);
  await screen.write("潮水", "input");
  await screen.after(() => posted.come(Response.json({ code: 0, data: { id: "1" } })));
  expect(title()).toBe("潮水");
  await screen.write("潮", "input");
  expect(title()).toBe("潮");
});
