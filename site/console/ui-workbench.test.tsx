// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { createScreen, later } from "../controls/rendering";
import { AdminContext, createAdminData } from "./admin-data";
import { UiWorkbench } from "./ui-workbench";

afterEach(() => vi.unstubAllGlobals());

async function openWorkbench() {
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={createAdminData()}>
      <UiWorkbench />
    </AdminContext>,
  );
  return screen;
}

const field = (label: string) =>
  [...document.querySelectorAll("label")].find(one => one.textContent?.startsWith(label))?.querySelector("input");

function write(label: string, text: string): void {
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field(label), text);
  field(label)?.dispatchEvent(new Event("input", { bubbles: true }));
}

test("what is typed back while the look is being saved differs from what is stored then", async () => {
  let look = { ui: { title: "屿", logo: { type: "text", front: "澜庭", back: "汐屿" } } };
  const answer = later<void>();
  vi.stubGlobal("fetch", async (_address: string, { body }: RequestInit) => {
    if (body) look = JSON.parse(body as string);
    if (body) await answer.promise;
    return Response.json({ code: 0, data: look });
  });
  const screen = await openWorkbench();
  await vi.waitFor(() => expect(field("站点标题")?.value).toBe("屿"));
  await screen.after(() => write("站点标题", "夜"));
  await screen.after(() => write("上排文字", "灯塔"));
  await screen.press("💾 保存并同步");
  await vi.waitFor(() => expect(look.ui.title).toBe("夜"));
  await screen.after(() => write("站点标题", "屿"));
  await screen.after(() => write("上排文字", "澜庭"));
  await screen.after(() => answer.come());
  await vi.waitFor(() => expect(screen.text()).toContain("💾 保存并同步"));
  expect([field("站点标题")?.value, field("上排文字")?.value]).toEqual(["屿", "澜庭"]);
});

test("what is written while the look is being read anew stays", async () => {
  const answer = later<void>();
  let isHeld = false;
  vi.stubGlobal("fetch", async () => {
    if (isHeld) await answer.promise;
    return Response.json({ code: 0, data: { ui: { title: "屿" } } });
  });
  const screen = await openWorkbench();
  await vi.waitFor(() => expect(field("站点标题")).toBeTruthy());
  await screen.after(() => write("站点标题", "灯"));
  isHeld = true;
  await screen.press("↻ 重新加载");
  await screen.after(() => document.querySelector<HTMLElement>("dialog [data-confirm]")?.click());
  await screen.after(() => write("站点标题", "夜"));
  await screen.after(() => answer.come());
  await vi.waitFor(() => expect(document.querySelector("[aria-busy=true]")).toBeNull());
  expect(field("站点标题")?.value).toBe("夜");
});

test("the sign that was chosen last stands there, whichever file arrives last, and whatever page is shown by then", async () => {
  const first = later<void>();
  vi.stubGlobal("fetch", async (_address: string, { body }: RequestInit) => {
    const name = body && atob(JSON.parse(body as string).data_url.split(",")[1]);
    if (name === "first") await first.promise;
    return Response.json({ code: 0, data: name ? { url: `/${name}.png` } : { ui: {} } });
  });
  const screen = await openWorkbench();
  await vi.waitFor(() => expect(document.querySelector(".ad-icons button")).not.toBeNull());
  const chooser = () => document.querySelector(".ad-icons input") as HTMLInputElement;
  const choose = (name: string, input = chooser()) =>
    screen.after(() => {
      Object.defineProperty(input, "files", { value: [new File([name], name)], configurable: true });
      input.dispatchEvent(new Event("change", { bubbles: true }));
    });
  const signs = () => [...document.querySelectorAll(".ad-icons img")].map(one => one.getAttribute("src"));
  await choose("first");
  await choose("second");
  await vi.waitFor(() => expect(signs()).toEqual(["/second.png"]));
  await screen.after(() => first.come());
  await screen.after(() => new Promise(done => setTimeout(done, 20)));
  expect(signs()).toEqual(["/second.png"]);

  const open = chooser();
  await screen.draw(null);
  await choose("third", open);
  await openWorkbench();
  await vi.waitFor(() => expect(signs()).toEqual(["/third.png"]));
});
