// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { AdminContext, createAdminData } from "./admin-data";
import { Feedback } from "./feedback";

afterEach(() => vi.unstubAllGlobals());

test("nobody is told that there is no feedback when it didn't come", async () => {
  const items = [{ id: "1", status: "closed", content: "谢谢", category: "其他", created_at: 1 }];
  vi.stubGlobal("fetch", async (address: string) =>
    address.includes("pending")
      ? Response.json({ code: 503, message: "稍后再试。" }, { status: 503 })
      : Response.json({ code: 0, data: { items: address.includes("resolved") ? [] : items } }),
  );
  const admin = createAdminData();
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={admin}>
      <Feedback />
    </AdminContext>,
  );
  await vi.waitFor(() => expect(screen.text()).toContain("谢谢"));
  const choose = (status: string) =>
    screen.after(() => {
      const field = document.querySelector("select") as HTMLSelectElement;
      field.value = status;
      field.dispatchEvent(new Event("change", { bubbles: true }));
    });
  await choose("resolved");
  await vi.waitFor(() => expect(screen.text()).toContain("暂无反馈"));
  await choose("pending");
  await vi.waitFor(() => expect(admin.state.error).not.toBe(""));
  expect(screen.text()).not.toContain("暂无反馈");
});
