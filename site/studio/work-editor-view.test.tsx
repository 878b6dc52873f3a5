// @vitest-environment happy-dom
import { MemoryRouter } from "react-router";
import { expect, test, vi } from "vitest";
import type { DraftView } from "../../contract/studio";
import { testService } from "../../service/test-service";
import { createScreen } from "../controls/rendering";
import { change } from "../controls/store";
import { createEditor } from "./work-editor";
import { WorkEditorView } from "./work-editor-view";

vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => new Map()),
);
vi.mock("../requests/session", () => ({ useSession: () => ({ user: null }), useReturn() {} }));

test("a work that was deleted elsewhere isn't called saved", async () => {
  const service = testService();
  const { id } = await service.ask<{ id: string }>("POST /my/apps", { name: "雾港" });
  const editor = createEditor("u", await service.ask<DraftView>(`GET /my/apps/${id}`));
  vi.stubGlobal("fetch", () => Promise.reject(new TypeError("Failed to fetch")));
  const screen = createScreen();
  await screen.draw(
    <MemoryRouter>
      <WorkEditorView editor={editor} />
    </MemoryRouter>,
  );
  expect(screen.text()).toContain("当前内容已保存。");
  await screen.after(() => change(editor, { isGone: true }));
  expect(screen.text()).toContain("作品已被删除");
  expect(screen.text()).not.toContain("当前内容已保存。");
});
