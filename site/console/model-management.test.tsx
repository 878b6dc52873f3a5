// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import type { KeptModel } from "../../contract/administration";
import { createScreen, later } from "../controls/rendering";
import { AdminContext, createAdminData } from "./admin-data";
import { ModelManagement } from "./model-management";
import { QuestionDialog } from "./question-dialog";

afterEach(() => vi.unstubAllGlobals());

test("a model shows what was saved, by whomever and though the list can't be read anew, and goes when another keeper has deleted it", async () => {
  let models = ["雾", "潮"].map(id => ({ id, label: id, model: id, price: 1, is_recommend: false }) as KeptModel);
  let isBroken = false;
  const answer = later<void>();
  vi.stubGlobal("fetch", async (_path: string, { body }: RequestInit) => {
    if (isBroken) throw new TypeError("Failed to fetch");
    if (!body) return Response.json({ code: 0, data: { models } });
    const { id, price } = JSON.parse(body as string);
    models = models.map(one => (one.id === id ? { ...one, price } : one));
    isBroken = true;
    await answer.promise;
    return Response.json({ code: 0, data: {} });
  });
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={createAdminData()}>
      <ModelManagement />
    </AdminContext>,
  );
  const prices = () => [...document.querySelectorAll<HTMLInputElement>("tbody [type=number]")].map(one => one.value);
  await vi.waitFor(() => expect(prices()).toEqual(["1", "1"]));
  const [price] = document.querySelectorAll("tbody [type=number]");
  const type = (text: string) =>
    screen.after(() => {
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(price, text);
      price?.dispatchEvent(new Event("input", { bubbles: true }));
    });
  // Typed back to how it was, it follows what another keeper saves.
  await type("10");
  await type("1");
  models = models.with(0, { ...models[0], price: 3 } as KeptModel);
  await screen.after(() => dispatchEvent(new Event("focus")));
  await vi.waitFor(() => expect(prices()).toEqual(["3", "1"]));
  await type("7.50");
  await screen.press("保存");
  // Typed back while it is being saved, it differs from what is stored then.
  await type("3");
  await screen.after(() => answer.come());
  const changed = () => document.querySelectorAll("tr.changed").length;
  await vi.waitFor(() => expect([prices(), changed()]).toEqual([["3", "1"], 1]));
  await type("7.5");
  expect(changed()).toBe(0);

  isBroken = false;
  models = models.slice(1);
  await screen.press("保存");
  await vi.waitFor(() => expect(prices()).toEqual(["1"]));
});

test("a new model's name is there again for whoever closes the question for its price, until the model is added", async () => {
  const sent: object[] = [];
  vi.stubGlobal("fetch", async (_path: string, { body }: RequestInit) => {
    if (body) sent.push(JSON.parse(body as string));
    return Response.json({ code: 0, data: { models: [] } });
  });
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={createAdminData()}>
      <ModelManagement />
      <QuestionDialog />
    </AdminContext>,
  );
  const field = () => document.querySelector("dialog input") as HTMLInputElement;
  await screen.press("＋ 新增语言模型");
  await screen.after(() => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field(), "雾潮-3");
    field().dispatchEvent(new Event("input", { bubbles: true }));
  });
  await screen.press("确定");
  await screen.press("取消");
  await screen.press("＋ 新增语言模型");
  expect(field().value).toBe("雾潮-3");
  await screen.press("确定");
  await screen.press("确定");
  expect(sent).toMatchObject([{ model: "雾潮-3", price: 0.05 }]);
  await screen.press("＋ 新增语言模型");
  expect(field().value).toBe("");
});

test("the next service's address and price can be typed while the models of one are being added", async () => {
  const added = later<void>();
  vi.stubGlobal("fetch", async (path: string) => {
    if (path.endsWith("/batch")) await added.promise;
    return Response.json({
      code: 0,
      data: { items: [{ model: "雾", label: "雾" }], service: "雾港", total: 1, added: 1 },
    });
  });
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={createAdminData()}>
      <ModelManagement />
    </AdminContext>,
  );
  await screen.write("https://fog.example", "[aria-label=接口地址]");
  await screen.write("fog", "[aria-label='API Key']");
  await screen.press("🔍 扫描");
  await screen.after(() => document.querySelector<HTMLInputElement>(".ad-chips input")?.click());
  await screen.press("＋ 添加选中（1）");
  await screen.write("https://tide.example", "[aria-label=接口地址]");
  await screen.write("0.2", "[placeholder=单价]");
  await screen.after(() => added.come());
  await vi.waitFor(() => expect(screen.text()).not.toContain("雾港"));
  const fields = [...document.querySelectorAll<HTMLInputElement>(".ad-scan input")].map(one => one.value);
  expect(fields).toEqual(["https://tide.example", "fog", "0.2"]);
});
