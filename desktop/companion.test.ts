import { beforeEach, expect, test } from "vitest";
import type { CompanionJob } from "../contract/bridge";
import { homeUrl } from "./channels";
import { registerCompanion } from "./companion";
import type { AppWindow, ChannelHandler, Platform } from "./platform/types";

const PANEL = "ltxy://app/src/companion.html";

interface FakeWindow {
  window: AppWindow;
  told: { channel: string; payload: unknown }[];
}

function fakeWindow(): FakeWindow {
  const told: FakeWindow["told"] = [];
  const listeners = new Map<string, () => void>();
  const window = {
    isClosed: false,
    on: (event: string, listener: () => void) => listeners.set(event, listener),
    tell: (channel: string, payload: unknown) => told.push({ channel, payload }),
    load: async () => {},
    show: async () => {},
    focus: async () => {},
    async destroy() {
      this.isClosed = true;
      listeners.get("closed")?.();
    },
  };
  return { window: window as unknown as AppWindow, told };
}

let main: FakeWindow;
let panels: FakeWindow[];
let handlers: Map<string, ChannelHandler>;

beforeEach(() => {
  main = fakeWindow();
  panels = [];
  handlers = new Map();
  const handle = (channel: string, handler: ChannelHandler) => void handlers.set(channel, handler);
  const open = async () => {
    const panel = fakeWindow();
    panels.push(panel);
    return panel.window;
  };
  registerCompanion({
    ipc: { handle },
    platform: { handle, open } as unknown as Platform,
    mainWindow: () => main.window,
    whenPageGoes: () => {},
  });
});

const fromMain = async (channel: string, ...args: unknown[]) =>
  handlers.get(channel)?.({ channel, window: main.window, frame: { url: homeUrl, isMain: true } }, ...args);
const fromPanel = async (channel: string, ...args: unknown[]) => {
  const { window } = panels.at(-1) as FakeWindow;
  return handlers.get(channel)?.({ channel, window, frame: { url: PANEL, isMain: true } }, ...args);
};
const lastJob = () => main.told.findLast(({ channel }) => channel === "companion:request")?.payload as CompanionJob;

test("a request waits for the main window's answer, one at a time", async () => {
  await fromMain("companion:open", { id: "wen", name: "闻舟" });
  const reply = fromPanel("companion:request", "chat", "在吗？");
  await expect(fromPanel("companion:request", "positions")).rejects.toThrow("请稍候再试。");
  expect(lastJob()).toMatchObject({ bondId: "wen", op: "chat", input: "在吗？" });
  await fromMain("companion:done", { id: "another", value: "不是我" });
  await fromMain("companion:done", { id: lastJob().id, value: "在。" });
  expect(await reply).toBe("在。");
});

test("the late answer of a stopped job completes no newer one", async () => {
  await fromMain("companion:open", { id: "wen", name: "闻舟" });
  const stopped = expect(fromPanel("companion:request", "chat", "一")).rejects.toThrow("已结束本次操作。");
  const late = lastJob().id;
  await fromPanel("companion:stop");
  await stopped;
  expect(main.told.at(-1)).toEqual({ channel: "companion:abort", payload: late });
  const newer = fromPanel("companion:request", "chat", "二");
  await fromMain("companion:done", { id: late, value: "一的回答" });
  await fromMain("companion:done", { id: lastJob().id, value: "二的回答" });
  expect(await newer).toBe("二的回答");
});

test("a panel for another bond replaces the first, whose reply goes on without it", async () => {
  await fromMain("companion:open", { id: "wen", name: "闻舟" });
  const ended = expect(fromPanel("companion:request", "chat", "在吗？")).rejects.toThrow("已结束本次操作。");
  await fromMain("companion:open", { id: "lin", name: "林苇" });
  await ended;
  expect(main.told.map(({ channel }) => channel)).toEqual(["companion:request"]);
  expect(panels[0]?.window.isClosed).toBe(true);
  expect(await fromPanel("companion:state")).toMatchObject({ name: "林苇" });
  await fromMain("companion:open", { id: "lin", name: "小林" });
  expect(panels).toHaveLength(2);
  expect(panels[1]?.told).toEqual([{ channel: "companion:profile", payload: { id: "lin", name: "小林" } }]);
});

test.each([
  ["chat", []],
  ["speak", ["companion:abort"]],
])("of a panel that closes, only a reply goes on: %s", async (op, told) => {
  await fromMain("companion:open", { id: "wen", name: "闻舟" });
  const ended = expect(fromPanel("companion:request", op, "在吗？")).rejects.toThrow("已结束本次操作。");
  await panels[0]?.window.destroy();
  await ended;
  expect(main.told.map(({ channel }) => channel)).toEqual(["companion:request", ...told]);
});

test("what has changed of somebody reaches their panel, and no other one", async () => {
  const opening = fromMain("companion:open", { id: "wen", name: "闻舟", startVoice: true });
  await fromMain("companion:tell", { id: "wen", name: "小闻" });
  await opening;
  expect(await fromPanel("companion:state")).toEqual({ id: "wen", name: "小闻", startVoice: true });
  await fromMain("companion:tell", { id: "lin", name: "林苇" });
  await fromMain("companion:tell", { id: "wen", name: "阿舟" });
  expect(panels[0]?.told).toEqual([{ channel: "companion:profile", payload: { id: "wen", name: "阿舟" } }]);
  expect(await fromPanel("companion:state")).toMatchObject({ name: "阿舟" });
});

const refusals: [op: string, input: unknown, message: string][] = [
  ["delete", "", "未知操作。"],
  ["toString", "", "未知操作。"],
  ["chat", "字".repeat(32_001), "输入内容过长。"],
  ["chat", {}, "输入内容过长。"],
  ["transcribe", new Uint8Array(0), "语音片段过长或为空。"],
  ["taskForJob", { jobId: "a", goal: " " }, "请选择岗位并填写任务。"],
  ["taskForJob", null, "请选择岗位并填写任务。"],
];
test.each(refusals)("%s with unfit input is refused before the main window hears of it", async (op, input, message) => {
  await fromMain("companion:open", { id: "wen", name: "闻舟" });
  await expect(fromPanel("companion:request", op, input)).rejects.toThrow(message);
  expect(main.told).toEqual([]);
});

test("nobody but the panel's own page may ask", async () => {
  await fromMain("companion:open", { id: "wen", name: "闻舟" });
  const ask = handlers.get("companion:state");
  const frames = [
    { window: main.window, frame: { url: homeUrl, isMain: true } },
    { window: panels[0]?.window as AppWindow, frame: { url: PANEL, isMain: false } },
    { window: panels[0]?.window as AppWindow, frame: { url: `${PANEL}?x`, isMain: true } },
  ];
  for (const sender of frames)
    expect(() => ask?.({ channel: "companion:state", ...sender })).toThrow("助手窗口未就绪。");
});
