// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { createScreen, later } from "../controls/rendering";
import { AdminContext, createAdminData } from "./admin-data";
import { ForcedWords } from "./forced-words";

afterEach(() => vi.unstubAllGlobals());

test("what another keeper has added stays, also when one writes on while the list is being saved", async () => {
  let items = ["代写"];
  const answer = later<void>();
  vi.stubGlobal("fetch", async (_path: string, { body }: RequestInit) => {
    if (!body) return Response.json({ code: 0, data: { items } });
    items = JSON.parse(body as string).items;
    await answer.promise;
    return Response.json({ code: 0, data: { saved: items.length } });
  });
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={createAdminData()}>
      <ForcedWords />
    </AdminContext>,
  );
  const field = () => document.querySelector("textarea") as HTMLTextAreaElement;
  await vi.waitFor(() => expect(field().value).toBe("代写"));
  const write = (text: string) =>
    screen.after(() => {
      Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, "value")?.set?.call(field(), text);
      field().dispatchEvent(new Event("input", { bubbles: true }));
    });
  const save = async () => {
    await screen.press("💾 保存");
    await screen.after(() => document.querySelector<HTMLButtonElement>("[data-confirm]")?.click());
  };

  await write("代写，");
  await write("代写");
  items = ["代写", "刷票"];
  await screen.after(() => dispatchEvent(new Event("focus")));
  await vi.waitFor(() => expect(field().value).toBe("代写\n刷票"));
  await write("代写\n雾号");
  items = ["代写", "刷票", "卖号"];
  await save();
  await vi.waitFor(() => expect(items).toEqual(["代写", "卖号", "雾号"]));
  await write("代写\n雾号\n刷分");
  await screen.after(() => answer.come());
  await vi.waitFor(() => expect(screen.text()).toContain("💾 保存"));
  await save();
  await vi.waitFor(() => expect(items).toEqual(["代写", "卖号", "雾号", "刷分"]));

  // What was typed and taken out again doesn't come back with a save.
  const all = field().value;
  await write(`${all}，`);
  await write(all);
  items = [...items, "外挂"];
  await screen.after(() => dispatchEvent(new Event("focus")));
  await vi.waitFor(() => expect(field().value).toBe(`${all}\n外挂`));
  await save();
  expect(field().value).toBe(`${all}\n外挂`);
});
