// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { createScreen, later } from "../controls/rendering";
import { AdminContext, createAdminData } from "./admin-data";
import { Reports } from "./reports";

afterEach(() => vi.unstubAllGlobals());

const drawReports = async () => {
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={createAdminData()}>
      <Reports />
    </AdminContext>,
  );
  return screen;
};

test("reports are shown in pages also when the service has counted none of them", async () => {
  const items = Array.from({ length: 45 }, (_, id) => ({ id, target_type: "forum", target_id: `${id}` }));
  let processed: object = { items: items.slice(0, 3), total: 0 };
  vi.stubGlobal("fetch", async (address: string) =>
    Response.json({ code: 0, data: address.includes("processed") ? processed : { items, total: 0 } }),
  );
  const screen = await drawReports();
  await vi.waitFor(() => expect(screen.text()).toMatch(/待处理（45）已处理（0）.*第 1 \/ 3 页/s));
  await screen.press("已处理（0）");
  await vi.waitFor(() => expect(screen.text()).toContain("待处理（45）已处理（3）"));
  processed = {};
  await screen.press("刷新");
  await vi.waitFor(() => expect(screen.text()).toContain("已处理（0）刷新暂无已处理举报"));
});

test("a page is turned as often as its button is pressed, however late the pages come", async () => {
  let answer = Promise.resolve();
  vi.stubGlobal("fetch", async () => {
    await answer;
    return Response.json({ code: 0, data: { items: [], total: 45 } });
  });
  const screen = await drawReports();
  await vi.waitFor(() => expect(screen.text()).toContain("第 1 / 3 页"));
  const { promise, come } = later<void>();
  answer = promise;
  await screen.press("下一页 ›");
  await screen.press("下一页 ›");
  await screen.after(come);
  await vi.waitFor(() => expect(screen.text()).toContain("第 3 / 3 页"));
});
