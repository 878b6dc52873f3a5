// @vitest-environment happy-dom
import { MemoryRouter } from "react-router";
import { expect, test, vi } from "vitest";
import { ask } from "../controls/ask";
import { createScreen } from "../controls/rendering";
import { StudioCatalogPage } from "./catalogue";
import { createCatalogue } from "./catalogue-works";

vi.mock("../controls/ask");
vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => new Map()),
);
vi.mock("./kept-drafts", () => ({ readLeftDrafts: async () => [], dropAllDrafts: async () => {} }));
vi.mock("../requests/session", () => ({ useSession: () => ({ user: { id: "u" } }), useReturn() {} }));

test("a work that was deleted elsewhere goes from the list without a complaint, and one that must stay says why", async () => {
  const refusal = "请在书架管理这部作品。";
  let works = ["灯房", "雾港"].map(name => ({
    id: name,
    name,
    shelf_title: name,
    author: "",
    collection: "",
    tags: [],
  }));
  vi.stubGlobal("fetch", async (_path: string, { method = "GET" } = {}) =>
    Response.json(method === "GET" ? { code: 0, data: { apps: works } } : { code: 400, msg: refusal }),
  );
  vi.mocked(ask).mockResolvedValue(true);
  const screen = createScreen();
  await screen.draw(
    <MemoryRouter>
      <StudioCatalogPage catalogue={createCatalogue()} />
    </MemoryRouter>,
  );
  works = works.slice(1);
  await screen.press("删除");
  await expect.poll(screen.text).not.toContain("灯房");
  expect(screen.text()).not.toContain(refusal);
  await screen.press("删除");
  await expect.poll(screen.text).toContain(refusal);
});
