// @vitest-environment happy-dom
// @vitest-environment-options { "settings": { "enableIframePageLoading": true } }
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fieldValues } from "../story/people";
import type { PageContext } from "./page-context";
import { buildDocument, messageWidget, openSiteWidget, type WidgetUse } from "./site-widget";
import { talkThrough } from "./test-frame";

const replies: [reply: string, widget: ReturnType<typeof messageWidget>][] = [
  [
    "走吧。\n```html\n<b>一</b>\n```\n```CSS\nb{}\n```\n```json\n{}\n```\n```js\nrun()\n```",
    { html: "<b>一</b>\n", css: "b{}\n", js: "run()\n" },
  ],
  ["```\n<p>无名\n```", { html: "<p>无名\n", css: "", js: "" }],
  ["```\n1 < 2\n```", null],
  ["按下<button>门铃</button>", { html: "按下<button>门铃</button>" }],
  ["只有<b>粗体</b>", null],
];
test.each(replies)("the widget in %j", (reply, widget) => expect(messageWidget(reply)).toEqual(widget));

test("a widget's document keeps scripts whole and drops what reaches out", () => {
  const text = buildDocument(
    {
      html: '<base href="/"><iframe></iframe><meta http-equiv="refresh" content="0"><p>留下</p>',
      js: 'document.write("<p></SCRIPT>")',
    },
    { key: "</script><b>" },
  );
  const page = new DOMParser().parseFromString(text, "text/html");
  expect(page.querySelectorAll("base, iframe, meta")).toHaveLength(0);
  expect(page.querySelectorAll("script")).toHaveLength(2);
  expect(page.querySelector("p")?.textContent).toBe("留下");
  expect(page.body.querySelector("script")?.textContent).toBe('document.write("<p><\\/SCRIPT>")');
});

test("form values become texts, a few at a time", () => {
  const raw = JSON.parse('{"__proto__":"x","a":true,"list":["一",2,{}],"blank":"  ","none":null}');
  expect([...fieldValues({ ...raw, long: "长".repeat(5000) })]).toEqual([
    ["a", "true"],
    ["list", "一、2"],
    ["long", "长".repeat(4000)],
  ]);
  expect(fieldValues(["a"]).size).toBe(0);
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function opened(use: Partial<WidgetUse> = {}) {
  let count = 0;
  const api = { createWidget: vi.fn(async () => `about:blank#${++count}`), closeWidget: vi.fn(async () => true) };
  const ctx = { api, toast: vi.fn(), modal: vi.fn() };
  document.body.replaceChildren();
  const box = openSiteWidget(ctx as unknown as PageContext, { html: "<p>", ...use });
  await vi.advanceTimersByTimeAsync(0);
  const frame = box.querySelector("iframe") as HTMLIFrameElement;
  const listen = (source: unknown = frame.contentWindow) => talkThrough(source);
  const say = listen();
  const tell = (action: string, content: object = {}) => say({ type: "ltxy-widget", action, ...content });
  const press = (act: string) => box.querySelector<HTMLElement>(`[data-act=${act}]`)?.click();
  const result = () => box.querySelector("textarea")?.value;
  return {
    api,
    ctx,
    box,
    listen,
    say,
    tell,
    press,
    result,
    status: () => box.querySelector("[role=status]")?.textContent,
  };
}

test("state is kept once things are quiet, and at once on closing", async () => {
  const onState = vi.fn();
  const { box, tell, api } = await opened({ onState });
  for (let count = 1; count <= 20; count++) {
    tell("state", { state: { count: String(count) } });
    vi.advanceTimersByTime(5);
  }
  vi.advanceTimersByTime(174);
  expect(onState).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(onState.mock.calls).toEqual([[{ count: "20" }]]);
  tell("state", { state: { count: 21 } });
  tell("state", { state: { count: "22" } });
  box.close();
  expect(onState.mock.calls.slice(1)).toEqual([[{ count: "22" }]]);
  expect(api.closeWidget).toHaveBeenCalledWith("about:blank#1");
});

test("whoever uses a widget hears when it has more to keep than there is room for", async () => {
  const { tell, status } = await opened();
  tell("state", { state: Object.fromEntries([..."1234567"].map(slot => [slot, "潮".repeat(30_000)])) });
  expect(status()).toContain("可能无法恢复");
});

test("a widget that talks fast is heard now and then, and one that floods the page is stopped", async () => {
  const { box, tell, result, status } = await opened();
  const talk = (times: number) => {
    for (let count = 1; count <= times; count++) tell("candidate", { text: `${count}` });
  };
  talk(1000);
  expect(result()).toBe("100");
  vi.advanceTimersByTime(1000);
  expect([result(), box.querySelectorAll("iframe").length]).toEqual(["1000", 1]);
  vi.advanceTimersByTime(2000);
  talk(4000);
  expect([status(), box.querySelectorAll("iframe").length]).toEqual(["组件不停地发送消息，已停止运行。", 0]);
});

test("only the frame itself is listened to", async () => {
  const { listen, tell, result } = await opened();
  const candidate = { type: "ltxy-widget", action: "candidate", text: "假" };
  listen(window)(candidate);
  // Nor the frame by another way than the first.
  listen()(candidate);
  expect(result()).toBe("");
  tell("candidate", { text: "真".repeat(20_000) });
  expect(result()).toHaveLength(16_000);
});

test("a result is handed over, and a refusal leaves the dialog open", async () => {
  const onApply = vi.fn().mockRejectedValueOnce(new Error("本回合不能写入行动。"));
  const { box, say, press, status, result } = await opened({ onApply });
  say({ type: "lxy-form", data: { name: "Ann" } });
  expect(result()).toBe("name：Ann");
  press("apply");
  await vi.advanceTimersByTimeAsync(0);
  expect([box.open, status()]).toEqual([true, "本回合不能写入行动。"]);
  press("apply");
  await vi.advanceTimersByTimeAsync(0);
  expect(box.open).toBe(false);
  expect(onApply).toHaveBeenLastCalledWith("name：Ann", new Map([["name", "Ann"]]));
});

test("a document that arrives after closing is released", async () => {
  const { api, ctx } = await opened();
  let arrive = (_address: string) => {};
  api.createWidget.mockImplementationOnce(() => new Promise<string>(resolve => (arrive = resolve)));
  openSiteWidget(ctx as unknown as PageContext, { html: "<p>" }).close();
  arrive("about:blank#late");
  await vi.advanceTimersByTimeAsync(0);
  expect(api.closeWidget).toHaveBeenCalledWith("about:blank#late");
});

test("a reset empties the state and starts the widget again", async () => {
  const onState = vi.fn();
  const { api, ctx, press, box, tell } = await opened({ onState, initialState: { step: "3" } });
  // So many that the last one would be read later.
  for (let count = 0; count < 200; count++) tell("state", { state: { step: "4" } });
  press("reset");
  ctx.modal.mock.calls[0]?.[0].onConfirm();
  await vi.advanceTimersByTimeAsync(2000);
  expect(onState.mock.calls).toEqual([[{}]]);
  expect(api.createWidget).toHaveBeenLastCalledWith(expect.not.stringContaining("step"));
  expect(box.querySelectorAll("iframe")).toHaveLength(1);
});
