// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { Settings } from "../contract/library";
import { shortMoment } from "./dates";
import { keepEntries } from "./dialogs";
import { textField } from "./form-fields";
import { html, stage } from "./markup";
import type { PageContext } from "./page-context";
import { controls, pageActions, pageState, paginate } from "./world-pagination";
import { button, dialog, mediaUrl, versionLabel, when } from "./world-ui";

const context = () => {
  const toast = vi.fn();
  const root = document.createElement("div");
  document.body.replaceChildren(root);
  return { ctx: { toast, root } as unknown as PageContext, toast, root };
};

const addresses: [address: unknown, kinds: string, isAllowed: boolean][] = [
  ["./assets/mist-harbor.webp", "image", true],
  ["/assets/a.webp", "image", true],
  ["assets/../desktop/main.js", "image", false],
  ["https://example.com/a.png", "image", false],
  ["data:image/png;base64,AAAA", "image", true],
  ["data:audio/mpeg;base64,AAAA", "image", false],
  ["data:audio/mpeg;base64,AAAA", "image|audio", true],
  ['data:image/png;base64,AA"><script>', "image", false],
  ["data:image/svg+xml,<svg>", "image", false],
  [{}, "image", false],
];
test.each(addresses)("media address %j for %s: %s", (address, kinds, isAllowed) =>
  expect(mediaUrl(address, kinds)).toBe(isAllowed ? address : ""),
);

test("a title can't become markup", () => {
  const { ctx, root } = context();
  stage(ctx, html`<b>${'<img src="x" onerror="x()">'}</b>${button("go", "<i>", '"><i>')}`, {});
  expect(root.querySelectorAll("img, i")).toHaveLength(0);
});

test("a click runs its act with the id, and a failure becomes a notice", async () => {
  const { ctx, toast, root } = context();
  const open = vi.fn();
  stage(ctx, html`${button("open", "开", "7")}${button("fail", "败")}${button("toString", "无")}`, {
    open,
    fail: () => Promise.reject(new Error("Error invoking remote method 'a:b': Error: 未能打开。")),
  });
  for (const each of root.querySelectorAll("button")) each.click();
  await vi.waitFor(() => expect(toast).toHaveBeenCalledWith("未能打开。", "error"));
  expect(open.mock.calls[0]?.[0]).toBe("7");
});

test("a dialog whose handler fails stays open with its entries", async () => {
  const box = dialog("命名", html`<input name="name" value="雾">`, () => Promise.reject(new Error("请填写名称")));
  box.querySelector("form")?.dispatchEvent(new Event("submit", { cancelable: true }));
  await vi.waitFor(() => expect(box.querySelector("[role=alert]")?.textContent).toBe("请填写名称"));
  expect(box.open).toBe(true);
  expect(box.querySelector<HTMLButtonElement>("[type=submit]")?.disabled).toBe(false);
});

test("a form that was closed by mistake has also the words of a field that belongs to a choice", () => {
  const settings = {};
  const ctx = { db: { settings }, save: async () => {} } as unknown as PageContext;
  const open = () => {
    const choice = html`<select name="kind"><option>摘录</option><option>汇总</option></select>`;
    const box = dialog("新建", html`${choice}<input name="group" style="display: none">`, () => {});
    const field = (name: string) => box.querySelector(`[name=${name}]`) as HTMLInputElement;
    const [kind, group] = [field("kind"), field("group")];
    kind.addEventListener("change", () => group.style.removeProperty("display"));
    keepEntries(ctx, box, "");
    return { box, kind, group };
  };
  const first = open();
  first.kind.value = "汇总";
  first.kind.dispatchEvent(new Event("change"));
  first.group.value = "码头";
  first.box.close();
  const { kind, group } = open();
  expect([kind.value, group.value, group.checkVisibility()]).toEqual(["汇总", "码头", true]);
});

test("what is typed into a form outlives the application's sudden end, until it is sent", async () => {
  const settings: Pick<Settings, "unsentEntries"> = {};
  const open = () => {
    const box = dialog("记忆", html`<textarea name="text"></textarea>`, () => {});
    keepEntries({ db: { settings }, save: async () => {} }, box, "bond");
    return { box, field: box.querySelector("textarea") as HTMLTextAreaElement };
  };
  const first = open();
  first.field.value = "她数了台阶";
  first.field.dispatchEvent(new Event("input", { bubbles: true }));
  const { box, field } = open();
  expect(field.value).toBe("她数了台阶");
  box.querySelector("form")?.dispatchEvent(new Event("submit", { cancelable: true }));
  await vi.waitFor(() => expect(box.open).toBe(false));
  expect(settings.unsentEntries).toEqual({});
});

test("ticks come back with the words that they were made for, each at its own label, and never a pledge", () => {
  const ctx = { db: { settings: {} }, save: async () => {} } as unknown as PageContext;
  const open = (...tools: string[]) => {
    const boxes = tools.map(
      tool => html`<label><input type="checkbox" name="tool" value="yes" checked>${tool}</label>`,
    );
    const pledge = html`<label><input type="checkbox" name="pledge" required>核实过</label>`;
    const box = dialog("岗位", html`<input name="name">${boxes}${pledge}`, () => {});
    keepEntries(ctx, box, "bot");
    const fields = [...box.querySelectorAll("input")];
    return { box, fields, ticks: () => fields.slice(1).map(({ checked }) => checked) };
  };
  const first = open("摘录", "统计");
  for (const field of first.fields.slice(1)) field.checked = !field.checked;
  first.box.close();
  const second = open("摘录", "统计");
  expect(second.ticks()).toEqual([true, true, false]);
  for (const field of second.fields.slice(2)) field.checked = !field.checked;
  Object.assign(second.fields[0] ?? {}, { value: "写信" });
  second.box.close();
  expect(open("检索", "摘录", "统计").ticks()).toEqual([true, true, false, false]);
});

test("words of a closed form don't cover what was stored in its field since, and wait until that has gone", () => {
  const ctx = { db: { settings: {} }, save: async () => {} } as unknown as PageContext;
  const open = (rules: string) => {
    const box = dialog("岗位", html`<textarea name="rules">${rules}</textarea>`, () => {});
    keepEntries(ctx, box, "post");
    return { box, field: box.querySelector("textarea") as HTMLTextAreaElement };
  };
  const first = open("先列风险");
  first.field.value = "先列风险和负责人";
  first.box.close();
  const second = open("先列风险");
  expect(second.field.value).toBe("先列风险和负责人");
  second.box.close();
  const third = open("先列风险\n不用表格");
  expect(third.field.value).toBe("先列风险\n不用表格");
  third.box.close();
  expect(open("").field.value).toBe("先列风险和负责人");
});

test("a name that was typed over a proposed one comes back also when another one is proposed by then", () => {
  const ctx = { db: { settings: {} }, save: async () => {} } as unknown as PageContext;
  const open = (value: string) => {
    const box = dialog("粘贴材料", textField("name", "名称", { value, isProposed: true }), () => {});
    keepEntries(ctx, box, "");
    return { box, field: box.querySelector("input") as HTMLInputElement };
  };
  const { box, field } = open("材料 1");
  field.value = "会议记录";
  box.close();
  expect(open("材料 2").field.value).toBe("会议记录");
});

test("a list at its newest page follows new rows, and paging back stays put", () => {
  const rows = Array.from({ length: 51 }, (_, at) => at + 1);
  const state = pageState({}, true);
  const page = () => paginate(rows, state, (row, term) => String(row).includes(term));
  expect(page().items).toEqual([51]);
  const acts = pageActions("history", state, page, () => {});
  acts["history-first"]?.("", document.body, new MouseEvent("click"));
  expect(page().items).toHaveLength(50);
  acts["history-next"]?.("", document.body, new MouseEvent("click"));
  rows.push(...rows);
  expect(page().page).toBe(2);
  expect(String(controls("shelf", page()))).toContain("3 / 3");
});

test("labels of versions and times", () => {
  expect([versionLabel("2026-03-01T08:00"), versionLabel(2), versionLabel(undefined)]).toEqual([
    "2026-03-01",
    "v2",
    "v",
  ]);
  const times = ["never", `${new Date().getFullYear()}-03-01T08:05:00`, "2024-12-31T08:05:00"];
  expect(times.map(when)).toEqual(["", "3月1日 08:05", "2024年12月31日 08:05"]);
  expect(times.slice(1).map(time => shortMoment(new Date(time)))).toEqual(["03/01 08:05", "2024/12/31 08:05"]);
});
