import { afterEach, expect, test, vi } from "vitest";
import type { ChatRequest } from "../../contract/chat";
import type { OfficeTask } from "../../contract/office";
import { bot, connection as master, source } from "./fixtures";
import {
  createTask,
  executeTask,
  type RunOptions,
  recover,
  returnStep,
  type TaskInput,
  validateDraft,
} from "./office-engine";
import { officeStore } from "./office-store";

afterEach(() => void vi.useRealTimers());

const { plugins } = officeStore({ office: {} });

const input = (more: Partial<TaskInput> = {}): TaskInput => ({
  prompt: "写一份周报\n给例会",
  mode: "team",
  workspaceId: "",
  master,
  plugins: [],
  sources: [source("潮位.csv", "一\n二")],
  bots: ["甲", "乙", "丙"].map(id => bot(id)),
  ...more,
});

/** A model that plans as it should and signs everything else with the purpose. */
function standIn(answer?: (request: ChatRequest, call: number) => unknown) {
  const requests: ChatRequest[] = [];
  const chat = async (request: ChatRequest) => {
    requests.push(request);
    const own = await answer?.(request, requests.length);
    if (own !== undefined) return own as string;
    const question = JSON.parse(request.messages[1]?.content ?? "");
    if (request.purpose !== "主模型规划") return ` ${request.purpose}的稿 [S1:L2] `;
    const steps = question.roles.map(({ id, name }: Record<string, string>, at: number) => ({
      botId: at === 0 ? name : id,
      instruction: `请${id}`,
    }));
    return `\`\`\`json\n${JSON.stringify(steps)}\n\`\`\``;
  };
  return { requests, chat, purposes: () => requests.map(request => request.purpose) };
}

const run = (task: OfficeTask, chat: RunOptions["chat"], more: Partial<RunOptions> = {}) =>
  executeTask(task, { chat, save: async () => {}, signal: new AbortController().signal, ...more });

test("a team plans, works and merges, and a budget that ran out costs only the rest", async () => {
  const task = createTask(input({ budget: 4 }));
  const model = standIn();
  await run(task, model.chat);
  expect(task).toMatchObject({
    title: "写一份周报",
    status: "failed",
    error: "模型调用次数已达预算上限。可增加预算后继续。",
    calls: 4,
  });
  expect(task.steps.map(({ id, status }) => [id, status])).toEqual([
    ["plan", "completed"],
    ["bot-甲", "completed"],
    ["bot-乙", "completed"],
    ["bot-丙", "completed"],
    ["merge", "failed"],
  ]);
  task.budget = 5;
  await run(task, model.chat);
  expect(model.purposes()).toEqual(["主模型规划", "甲员", "乙员", "丙员", "主模型复核"]);
  expect(task).toMatchObject({ status: "completed", error: "", calls: 5 });
  expect(task.versions).toMatchObject([{ text: "主模型复核的稿 [S1:L2]", origin: "模型交付" }]);
  const [, branch, , , merge] = model.requests;
  expect(JSON.parse(branch?.messages[1]?.content ?? "")).toMatchObject({
    assignment: "请甲",
    materials: "潮位.csv\n[S1:L1] 一\n[S1:L2] 二",
  });
  expect(JSON.parse(merge?.messages[1]?.content ?? "").results[2]).toEqual({
    role: "丙员",
    result: "丙员的稿 [S1:L2]",
  });
});

const laterFiles: [name: string, readSources: RunOptions["readSources"], warning: RegExp | ""][] = [
  ["are the same", async () => [source("潮位.csv", "一\n二")], ""],
  ["are read otherwise by now", async () => [source("潮位.csv", "一\n二（批注）", { hash: "甲" })], ""],
  ["have changed", async () => [source("潮位.csv", "三", { hash: "乙" })], /^材料「潮位.csv」后来改过。这份稿沿用先前/],
  ["have gone", () => Promise.reject(new Error("读不到")), /^读不到。这份稿沿用先前/],
];
test.each(laterFiles)(
  "work that goes on keeps the lines that it cites, whose files %s",
  async (_name, files, warning) => {
    const sources = [source("潮位.csv", "一\n二", { hash: "甲" })];
    const task = createTask(input({ budget: 3, sources }));
    const model = standIn();
    await run(task, model.chat);
    task.budget = 6;
    await run(task, model.chat, { readSources: files });
    expect([task.status, task.sources[0]?.text]).toEqual(["completed", "一\n二"]);
    expect(task.error).toMatch(warning || /^$/);
  },
);

test("a text that is returned before there is a deliverable keeps the lines that it cites, too", async () => {
  const task = createTask(input({ budget: 2, bots: [bot("甲")] }));
  const model = standIn();
  await run(task, model.chat);
  returnStep(task, "bot-甲", "再短些");
  task.budget = 4;
  await run(task, model.chat, { readSources: async () => [source("潮位.csv", "零\n一\n二")] });
  expect(JSON.parse(model.requests[2]?.messages[1]?.content ?? "")).toMatchObject({
    materials: "潮位.csv\n[S1:L1] 一\n[S1:L2] 二",
    returned: { result: "甲员的稿 [S1:L2]" },
  });
});

const plans: [name: string, reply: string, error: RegExp][] = [
  [
    "one bot twice",
    '{"steps":[{"botId":"甲","instruction":"一"},{"botId":"甲","instruction":"二"}]}',
    /分工与所选 Bot/,
  ],
  [
    "a bot too many",
    '{"steps":[{"botId":"甲","instruction":"一"},{"botId":"乙","instruction":"二"},{}]}',
    /分工与所选/,
  ],
  [
    "an empty instruction",
    '{"steps":[{"botId":"甲","instruction":"一"},{"botId":"乙","instruction":" "}]}',
    /子任务指令/,
  ],
  ["no JSON", "好的，我来安排。", /分工与所选 Bot/],
  ["no record", "null", /分工与所选 Bot/],
  ["nothing", "  ", /^模型返回空内容$/],
  ["too much", "长".repeat(180_001), /超过 18 万字/],
];
test.each(plans)("a plan with %s makes no step", async (_name, reply, error) => {
  const task = createTask(input({ bots: [bot("甲"), bot("乙")] }));
  await run(task, standIn(() => reply).chat);
  expect(task.error).toMatch(error);
  expect(task.steps.map(step => step.id)).toEqual(["plan"]);
});

test("a plan that breaks off is told from a wrong one", async () => {
  const task = createTask(input({ bots: [bot("甲")] }));
  const model = standIn(({ onCut }) => {
    onCut?.("limit");
    return '{"steps":[{"botId":"甲","instr';
  });
  await run(task, model.chat);
  expect(task.error).toMatch(/^「拆解任务」的回答达到了模型的输出上限/);
});

test("a taught team needs no plan from the model", async () => {
  const recipe = [{ botId: "甲", instruction: "先列风险" }];
  const model = standIn();
  const task = createTask(input({ bots: [bot("甲")], recipe }));
  await run(task, model.chat);
  expect(model.purposes()).toEqual(["甲员", "主模型复核"]);
  const foreign = createTask(input({ bots: [bot("乙")], recipe }));
  await run(foreign, model.chat);
  expect(foreign.error).toMatch(/分工与所选 Bot/);
});

test("a service with too many calls is asked once more after three seconds", async () => {
  vi.useFakeTimers();
  const busy = "Error invoking remote method 'model:run': Error: 供应商限流或额度不足，请稍后重试。";
  const model = standIn((_request, call) => {
    if (call === 1) throw new Error(busy);
  });
  const task = createTask(input({ mode: "bot", budget: 2 }));
  const done = run(task, model.chat);
  await vi.advanceTimersByTimeAsync(2999);
  expect(model.requests).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(1);
  await done;
  expect(task).toMatchObject({ status: "completed", calls: 2 });

  const poor = createTask(input({ mode: "bot", budget: 1 }));
  await run(poor, standIn(() => Promise.reject(new Error(busy))).chat);
  expect(poor).toMatchObject({ status: "failed", error: "供应商限流或额度不足，请稍后重试。", calls: 1 });

  const handle = new AbortController();
  const stopped = createTask(input({ mode: "bot" }));
  const ending = run(stopped, standIn(() => Promise.reject(new Error("HTTP 429"))).chat, { signal: handle.signal });
  await vi.advanceTimersByTimeAsync(1000);
  handle.abort();
  await ending;
  expect(stopped).toMatchObject({ status: "cancelled", error: "等待重试时已取消", calls: 1 });
});

test("a batch waits for all its bots, and a failure holds back the next one", async () => {
  const ends: string[] = [];
  const model = standIn(async ({ purpose = "" }) => {
    if (purpose === "甲员") throw new Error("甲不在");
    if (purpose === "乙员") await new Promise(done => setTimeout(done, 20));
    ends.push(purpose);
    return undefined;
  });
  const task = createTask(input({ concurrency: 2 }));
  await run(task, model.chat);
  expect(ends).toEqual(["主模型规划", "乙员"]);
  expect(task.error).toBe("甲不在");
  expect(task.steps.map(step => step.status)).toEqual(["completed", "failed", "completed", "pending"]);
});

test("what was written on an earlier day is told with it, whoever goes on with it", async () => {
  vi.useFakeTimers({ now: new Date("2026-01-05T17:58"), toFake: ["Date"] });
  const task = createTask(input({ bots: [bot("甲")], budget: 2 }));
  const model = standIn();
  await run(task, model.chat);
  vi.setSystemTime(new Date("2026-01-06T08:30"));
  task.budget = 9;
  await run(task, model.chat);
  returnStep(task, "bot-甲", "改短");
  vi.setSystemTime(new Date("2026-01-07T08:30"));
  await run(task, model.chat);
  const [, , merge, branch, again] = model.requests.map(({ messages }) => JSON.parse(messages[1]?.content ?? ""));
  expect(merge.results[0].written).toBe("2026/1/5，星期一");
  expect(model.requests[2]?.messages[0]?.content).toContain("今天是 2026/1/6，星期二。goal 写于 2026/1/5，星期一。");
  expect(branch.returned.written).toBe("2026/1/5，星期一");
  expect(again).toMatchObject({ returned: { written: "2026/1/6，星期二" } });
  expect(again.results[0].written).toBeUndefined();
});

test("an answer that the limit has cut off is delivered, and the task goes on saying so", async () => {
  const task = createTask(input({ bots: [bot("甲")], budget: 2 }));
  const model = standIn(({ purpose, onCut }) => void (purpose === "甲员" && onCut?.("limit")));
  await run(task, model.chat);
  expect(task).toMatchObject({ status: "failed", error: expect.stringContaining("预算") });
  task.budget = 9;
  await run(task, model.chat);
  expect(task).toMatchObject({
    status: "completed",
    error: expect.stringContaining("「甲员」的回答达到了模型的输出上限"),
  });
  expect(task.versions).toMatchObject([{ text: "主模型复核的稿 [S1:L2]" }]);
  expect(task.log.map(({ message }) => message)).toContain("回答在中途结束 · 甲员");
});

const cancels: [reason: string | undefined, during: boolean, error: string][] = [
  [undefined, false, "用户取消了任务"],
  [undefined, true, "操作已停止。"],
  ["任务用时达到上限", false, "任务用时达到上限"],
  ["任务用时达到上限", true, "任务用时达到上限"],
];
test.each(cancels)("cancelled with %s, during the call: %s", async (reason, during, error) => {
  const handle = new AbortController();
  const task = createTask(input({ mode: "bot" }));
  const model = standIn(() => {
    handle.abort(reason);
    if (during) throw new DOMException("操作已停止。", "AbortError");
  });
  await run(task, model.chat, { signal: handle.signal });
  expect(task).toMatchObject({ status: "cancelled", error });
  expect(task.steps).toMatchObject([{ status: "cancelled", error }]);
});

const replies: [reply: string, text: string][] = [
  ["```markdown\n# 潮\n\n```sh\nls\n```\n\n- 灯\n```", "# 潮\n\n```sh\nls\n```\n\n- 灯"],
  ["```md\n# 潮\n\n- 灯被截", "# 潮\n\n- 灯被截"],
  ["如下：\n```markdown\n| 灯 |\n|---|\n| 1 |\n```\n以上。", "如下：\n\n| 灯 |\n|---|\n| 1 |\n\n以上。"],
  ["```sh\nls\n```", "```sh\nls\n```"],
  ["低潮 [S1:L3-L5]，见 [S1:L2, 4；S2:L1]。", "低潮 [S1:L3]-[S1:L5]，见 [S1:L2][S1:L4][S2:L1]。"],
  ["低潮【S1:L3】，见［S1：L2、S2：L1］（S1: L4）。", "低潮[S1:L3]，见[S1:L2][S2:L1][S1:L4]。"],
  ["低潮 [S1:L3 S2:L4]，见 [S1:L2, S2]。", "低潮 [S1:L3] [S2:L4]，见 [S1:L2][S2:L1]。"],
];
test.each(replies)("a model that answers %j delivers %j", async (reply, text) => {
  const task = createTask(input({ mode: "bot" }));
  await run(task, async () => reply);
  expect(task.versions[0]?.text).toBe(text);
});

test("a bot sees its own materials under their numbers, with its plugins' evidence", async () => {
  const sources = [source("甲.txt", "一", { key: "a" }), source("乙.txt", "预算 42", { key: "b" })];
  const reviewer = bot("核", { sourceIds: ["b"], plugins: ["numbers", "stats"], memory: "先列风险" });
  const task = createTask(input({ mode: "bot", sources, bots: [reviewer], plugins }));
  const model = standIn();
  await run(task, model.chat, { isPluginEnabled: id => id !== "stats" });
  const [system, user] = model.requests[0]?.messages ?? [];
  expect(system?.content).toContain("项目记忆：先列风险\n");
  expect(JSON.parse(user?.content ?? "")).toMatchObject({
    materials: "乙.txt\n[S2:L1] 预算 42",
    tools: [{ name: "数字与日期", output: "[S2:L1] 预算 42" }],
  });
  expect(task.steps[0]).toMatchObject({ materials: ["乙.txt"], model: "m" });
  const closed = createTask(input({ mode: "bot" }));
  await run(closed, model.chat, { isBotEnabled: () => false });
  expect(closed.error).toBe("岗位已停用或归档，请启用后继续");
});

test("the lead hands out its work by the materials that each bot gets", async () => {
  const sources = [source("甲.txt", "一", { key: "a" }), source("乙.txt", "二", { key: "b" })];
  const model = standIn();
  await run(createTask(input({ sources, bots: [bot("甲"), bot("乙", { sourceIds: ["b"] })] })), model.chat);
  const { roles } = JSON.parse(model.requests[0]?.messages[1]?.content ?? "");
  expect(roles.map(({ materials }: { materials?: string[] }) => materials)).toEqual([undefined, ["乙.txt"]]);
});

test("the materials that an exported deliverable cites are taken for none of the task that reads it", async () => {
  const files = ["周报", "上次的稿"].map((name, at) =>
    source(name, "低潮 [S1:L1]", { path: at === 0 ? "周报.md" : "" }),
  );
  const model = standIn();
  const team = [bot("甲", { plugins: ["outline"] })];
  await run(createTask(input({ mode: "bot", sources: files, bots: team, plugins: plugins.slice(0, 1) })), model.chat);
  const { materials, tools } = JSON.parse(model.requests[0]?.messages[1]?.content ?? "");
  expect(materials).toBe("周报.md\n[S1:L1] 低潮\n\n上次的稿\n[S2:L1] 低潮 [S1:L1]");
  expect(tools[0].output).toBe("[S1:L1] 低潮\n[S2:L1] 低潮 [S1:L1]");
});

test("everybody who works on a task is told the folders of its files, which may say the year", async () => {
  const model = standIn();
  const sources = [source("台账.csv", "签约 9", { path: "2025年/台账.csv" })];
  await run(createTask(input({ sources })), model.chat);
  for (const { messages } of model.requests) expect(messages[1]?.content).toContain("2025年/台账.csv");
});

test("whoever writes the deliverable is told where a slide begins", async () => {
  const model = standIn();
  await run(createTask(input()), model.chat);
  await run(createTask(input({ mode: "direct", bots: [bot("丁")] })), model.chat, { isBotEnabled: () => true });
  const told = model.requests.filter(({ messages }) =>
    messages[0]?.content.includes("演示稿的每一页以 Markdown 标题开始"),
  );
  expect(told.map(({ purpose }) => purpose)).toEqual(["主模型复核", "丁员"]);
});

test("a local task asks nobody", async () => {
  const task = createTask(input({ mode: "local", bots: [], master: null, plugins: plugins.slice(0, 2) }));
  await run(task, standIn().chat);
  expect(task).toMatchObject({ status: "completed", calls: 0 });
  expect(task.versions[0]).toMatchObject({
    text: "# 写一份周报\n\n## 首行摘录\n[S1:L1] 一\n[S1:L2] 二\n\n## 数字与日期\n未找到匹配行。",
    origin: "本地整理",
  });
});

test("a plugin that failed and was switched off leaves no failure on what is delivered", async () => {
  const sources = [source("潮位.csv", '部门,金额\n"财务,1')];
  const task = createTask(input({ mode: "local", bots: [], master: null, plugins, sources }));
  await run(task, standIn().chat);
  expect(task).toMatchObject({ status: "failed", error: "CSV 引号未闭合" });
  await run(task, standIn().chat, { isPluginEnabled: id => !id.startsWith("csv") });
  expect(task).toMatchObject({ status: "completed", error: "" });
});

test("what was paid for stays when it can't be written, and the run says so", async () => {
  let isFull = false;
  const save = async () => {
    if (isFull) throw new Error("磁盘空间不足");
  };
  const task = createTask(input({ mode: "bot" }));
  const model = standIn(() => void (isFull = true));
  await expect(run(task, model.chat, { save })).rejects.toThrow("磁盘空间不足");
  expect(task).toMatchObject({ status: "failed", steps: [{ status: "completed" }] });
  isFull = false;
  await run(task, standIn().chat, { save });
  expect(task).toMatchObject({ status: "completed", calls: 1 });
});

test("a returned step is done anew with what follows from it, and the rest is kept", async () => {
  const task = createTask(input({ bots: [bot("甲"), bot("乙")] }));
  const model = standIn();
  await run(task, model.chat);
  for (const id of ["plan", "merge", "none"]) expect(() => returnStep(task, id, "再来")).toThrow("当前步骤不能退回");
  expect(() => returnStep(task, "bot-乙", " ")).toThrow("复核意见为空或超过 3000 字");
  expect(task.status).toBe("completed");
  returnStep(task, "bot-乙", "先列日期");
  expect(task).toMatchObject({
    status: "interrupted",
    steps: [{}, { status: "completed" }, { status: "pending" }, {}],
  });
  expect(task.steps[2]?.history).toMatchObject([{ output: "乙员的稿 [S1:L2]", instruction: "请乙" }]);
  await run(task, model.chat);
  expect(model.purposes().slice(4)).toEqual(["乙员", "主模型复核"]);
  const questions = model.requests.map(({ messages }) => JSON.parse(messages[1]?.content ?? ""));
  expect(questions[2]).not.toHaveProperty("returned");
  expect(questions[4]).toMatchObject({
    assignment: "先列日期",
    returned: { assignment: "请乙", result: "乙员的稿 [S1:L2]" },
  });
  // The lead revises its text too, and knows what somebody wished for.
  expect(questions[5]).toMatchObject({
    results: [{ role: "甲员" }, { role: "乙员", assignment: "先列日期" }],
    returned: { result: task.versions[0]?.text },
  });
  expect(task.versions).toHaveLength(2);
});

test("a run that nobody runs any more is interrupted", () => {
  const tasks = [1, 2, 3, 4].map(() => createTask(input()));
  const [lost, mine, , scheduled] = tasks as [OfficeTask, OfficeTask, OfficeTask, OfficeTask];
  scheduled.scheduleId = "s";
  for (const task of [lost, mine])
    Object.assign(task, { status: "running", steps: [{ status: "running" }, { status: "completed" }] });
  expect(recover(tasks, new Set([mine.id]))).toBe(true);
  expect(tasks.map(task => task.status)).toEqual(["interrupted", "running", "queued", "interrupted"]);
  expect(lost.steps.map(step => step.status)).toEqual(["interrupted", "completed"]);
  expect(recover(tasks, new Set([mine.id]))).toBe(false);
});

const refusals: [more: Partial<TaskInput>, error: string][] = [
  [{ prompt: " " }, "任务目标为空或超过 6000 字"],
  [{ prompt: "长".repeat(6001) }, "任务目标为空或超过 6000 字"],
  [{ mode: "other" as "team" }, "未知执行方式"],
  [{ mode: "local", sources: [] }, "本地材料整理需要至少一份材料"],
  [{ sources: Array(11).fill(source("a", "")) }, "一个任务最多 10 份材料，总正文上限为 12 万字"],
  [{ sources: Array(2).fill(source("a", "长".repeat(60_001))) }, "一个任务最多 10 份材料，总正文上限为 12 万字"],
  [{ bots: [] }, "请选择至少一个启用的 Bot"],
  [{ master: null }, "请指定主模型连接"],
  [{ bots: [bot("甲", { connectionId: "" })] }, "参与的 Bot 需要可用的模型连接"],
];
test.each(refusals)("a task is refused with %o", (more, error) => {
  expect(() => createTask(input(more))).toThrow(error);
});

test("limits are kept within their bounds", () => {
  const limits = { budget: 99, concurrency: 0, minutes: -3, maxTokens: Number.NaN };
  expect(createTask(input(limits))).toMatchObject({ budget: 40, concurrency: 2, minutes: 1, maxTokens: 4096 });
  expect(createTask(input({ prompt: `${"周".repeat(59)}🌊` })).title).toBe("周".repeat(59));
});

const drafts: [text: string, sources: number, citations: [ok: boolean, detail: string], open: string][] = [
  ["甲 [S1] 乙 [S1:L2]", 1, [true, "2 处引用可定位"], "未检出待确认标记"],
  ["甲 [S3:L2] [S1:L0] [S3:L2] todo", 2, [false, "引用越界：[S3:L2]、[S1:L0]"], "1 处标记需人工复核"],
  ["甲 [S1:L3]", 1, [false, "引用越界：[S1:L3]"], "未检出待确认标记"],
  ["待确认 TBD", 1, [false, "已提供材料，正文尚未引用"], "2 处标记需人工复核"],
  ["甲", 0, [true, "本任务未附材料"], "未检出待确认标记"],
];
test.each(drafts)("the check of %s with %i materials", (text, count, [ok, detail], open) => {
  const [body, citations, marks] = validateDraft(text, Array(count).fill({ text: "一\r\n二" }));
  expect(body).toEqual({ name: "交付正文", ok: true, detail: `${text.length} 字符` });
  expect(citations).toMatchObject({ ok, detail });
  expect(marks?.detail).toBe(open);
});
