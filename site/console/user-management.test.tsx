// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { AdminContext, createAdminData } from "./admin-data";
import { UserManagement } from "./user-management";

afterEach(() => vi.unstubAllGlobals());

test("nobody is told that no user matches when the search has failed", async () => {
  vi.stubGlobal("fetch", async (address: string) =>
    address.includes("keywords=zhou")
      ? Response.json({ code: 503, message: "稍后再试。" }, { status: 503 })
      : Response.json({ code: 0, data: { items: [], total: 0 } }),
  );
  const admin = createAdminData();
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={admin}>
      <UserManagement />
    </AdminContext>,
  );
  await vi.waitFor(() => expect(screen.text()).toContain("没有匹配的用户"));
  await screen.write("zhou", "[type=search]");
  await vi.waitFor(() => expect(admin.state.error).not.toBe(""));
  expect(screen.text()).not.toContain("没有匹配的用户");
});
