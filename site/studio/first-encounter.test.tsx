// @vitest-environment happy-dom
import { MemoryRouter } from "react-router";
import { expect, test, vi } from "vitest";
import { createScreen, later } from "../controls/rendering";
import { StudioCatalogPage } from "./catalogue";
import { createCatalogue } from "./catalogue-works";

vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => new Map()),
);
vi.mock("../requests/session", () => ({ useSession: () => ({ user: { id: "u" } }), useReturn() {} }));

test("whoever comes back while a work is being made can't make it twice, and finds it in the list", async () => {
  const made = later<string>();
  const works: object[] = [];
  vi.stubGlobal("fetch", async (_path: string, { method = "GET" } = {}) => {
    if (method === "GET") return Response.json({ code: 0, data: { apps: works } });
    const name = await made.promise;
    works.push({ id: name, name, shelf_title: name, author: "", collection: "", tags: [] });
    return Response.json({ code: 0, data: { id: name } });
  });
  const screen = createScreen();
  const catalogue = createCatalogue();
  const open = () =>
    screen.draw(
      <MemoryRouter>
        <StudioCatalogPage catalogue={catalogue} />
      </MemoryRouter>,
    );
  await open();
  const fields = [...document.querySelectorAll("form [name]")].map(
    field => `form [name=${field.getAttribute("name")}]`,
  );
  for (const field of fields) await screen.write("灯房", field);
  await screen.press("预览两条时间线");
  await screen.press("保存草稿并打开剧情编辑器");
  await screen.draw(null);
  await open();
  expect(document.querySelector("form")?.inert).toBe(true);
  expect(document.querySelector("form button")?.textContent).toBe("正在保存…");
  await screen.after(() => made.come("退信簿"));
  expect(fields.map(field => document.querySelector<HTMLInputElement>(field)?.value).join("")).toBe("");
  expect(screen.text()).toContain("退信簿");
});
