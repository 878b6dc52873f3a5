// @vitest-environment happy-dom
import { MemoryRouter } from "react-router";
import { expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { SessionProvider } from "../requests/session";
import { ModelBar } from "./model-bar";

test("the model that was chosen last stands there, in whichever tab that was", async () => {
  localStorage.setItem("brightmoor_token", "token");
  const items = ["雾", "潮"].map(id => ({ id, name: id, model: id, type: "text" }));
  vi.stubGlobal("fetch", async (address: string) =>
    Response.json({ code: 0, data: address.endsWith("/auth/me") ? { user: { id: "reader" } } : { items } }),
  );
  const screen = createScreen();
  await screen.draw(
    <MemoryRouter>
      <SessionProvider>
        <ModelBar />
      </SessionProvider>
    </MemoryRouter>,
  );
  const select = () => document.querySelector("select") as HTMLSelectElement;
  await vi.waitFor(() => expect(select().value).toBe("雾"));
  await screen.after(() => {
    select().value = "潮";
    select().dispatchEvent(new Event("change", { bubbles: true }));
  });
  expect([select().value, localStorage.getItem("bm_byok_id_text")]).toEqual(["潮", "潮"]);
  localStorage.setItem("bm_byok_id_text", "雾");
  await screen.after(() => dispatchEvent(new Event("storage")));
  expect(select().value).toBe("雾");
});
