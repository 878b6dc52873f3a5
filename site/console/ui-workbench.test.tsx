// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { createScreen, later } from "../controls/rendering";
import { AdminContext, createAdminData } from "./admin-data";
import { UiWorkbench } from "./ui-workbench";

afterEach(() => vi.unstubAllGlobals());

test("what is typed back while the look is being saved differs from what is stored then", async () => {
  let look = { ui: { title: "屿", logo: { type: "text", front: "澜庭", back: "汐屿" } } };
  const answer = later<void>();
  vi.stubGlobal("fetch", async (_address: string, { body }: RequestInit) => {
    if (body) look = JSON.parse(body as string);
    if (body) await answer.promise;
    return Response.json({ code: 0, data: look });
  });
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={createAdminData()}>
      <UiWorkbench />
    </AdminContext>,
  );
  const field = (label: string) =>
    [...document.querySelectorAll("label")].find(one => one.textContent?.startsWith(label))?.querySelector("input");
  const write = (label: string, text: string) =>
    screen.after(() => {
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field(label), text);
      field(label)?.dispatchEvent(new Event("input", { bubbles: true }));
    });
  await vi.waitFor(() => expect(field("站点标题")?.value).toBe("屿"));
  await write("站点标题", "夜");
  await write("上排文字", "灯塔");
  await screen.press("💾 保存并同步");
  await vi.waitFor(() => expect(look.ui.title).toBe("夜"));
  await write("站点标题", "屿");
  await write("上排文字", "澜庭");
  await screen.after(() => answer.come());
  await vi.waitFor(() => expect(screen.text()).toContain("💾 保存并同步"));
  expect([field("站点标题")?.value, field("上排文字")?.value]).toEqual(["屿", "澜庭"]);
});
