// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { AdminContext, createAdminData } from "./admin-data";
import { Reports } from "./reports";

afterEach(() => vi.unstubAllGlobals());

test("reports are shown in pages also when the service has counted none of them", async () => {
  const items = Array.from({ length: 45 }, (_, id) => ({ id, target_type: "forum", target_id: `${id}` }));
  let processed: object = { items: items.slice(0, 3), total: 0 };
  vi.stubGlobal("fetch", async (address: string) =>
    Response.json({ code: 0, data: address.includes("processed") ? processed : { items, total: 0 } }),
  );
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={createAdminData()}>
      <Reports />
    </AdminContext>,
  );
  await vi.waitFor(() => expect(screen.text()).toMatch(/待处理（45）已处理（0）.*第 1 \/ 3 页/s));
  await screen.press("已处理（0）");
  await vi.waitFor(() => expect(screen.text()).toContain("待处理（45）已处理（3）"));
  processed = {};
  await screen.press("刷新");
  await vi.waitFor(() => expect(screen.text()).toContain("已处理（0）刷新暂无已处理举报"));
});
