import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { OfficePost, OfficeSchedule, OfficeTask } from "../../contract/office";
import { bond, type Fixture, officeFixture, source, task } from "./fixtures";
import { makeCompanionTask } from "./office-appointments";
import { createRuns } from "./office-runs";

beforeEach(() => void vi.useFakeTimers({ now: new Date("2026-01-05T09:00:10") }));
afterEach(() => void vi.useRealTimers());

/** A model that never answers and stops when it is told to. */
const silent = ({ signal }: { signal?: AbortSignal }) =>
  new Promise<string>((_done, failed) => {
    signal?.addEventListener("abort", () => failed(new DOMException("操作已停止。", "AbortError")));
  });

const runs = () => createRuns([], () => {});

test("a task runs once at a time and ends when its time is up", async () => {
  const { ctx } = officeFixture({}, silent);
  const one = task({ minutes: 1 });
  const work = runs();
  const run = work.launchOfficeTask(ctx, one);
  expect(work.launchOfficeTask(ctx, one)).toBeUndefined();
  await vi.advanceTimersByTimeAsync(59_999);
  expect([one.status, work.officeBusy()]).toEqual(["running", true]);
  await vi.advanceTimersByTimeAsync(1);
  await run;
  expect(one).toMatchObject({ status: "cancelled", error: "任务用时达到上限" });
  expect(work.officeBusy()).toBe(false);
});

test("a stop ends everything and waits for it, and nothing begins until the next start", async () => {
  const { ctx, store } = officeFixture({}, silent);
  const [one, two] = [task(), task()];
  store.tasks = [one, two];
  const work = runs();
  void work.launchOfficeTask(ctx, one);
  await vi.advanceTimersByTimeAsync(10);
  await work.stopOfficeJobs();
  expect(one).toMatchObject({ status: "cancelled", error: "已暂停办公任务" });
  await work.launchOfficeTask(ctx, two);
  expect(two).toMatchObject({ status: "interrupted", error: "任务已暂停，重新打开后可继续。" });
  work.startOfficeSchedules(ctx);
  expect(work.isStopping()).toBe(false);
  await work.stopOfficeJobs();
});

test("schedules start what is due while the window is open", async () => {
  const { ctx, store, notices } = officeFixture();
  const sample = task();
  const lost = Object.assign(task(), { status: "running" });
  store.tasks = [sample, lost];
  const schedule: OfficeSchedule = {
    id: "s",
    workspaceId: "",
    sample: sample.id,
    name: "周报",
    period: "hourly",
    time: "09:00",
    missed: "skip",
    liveSources: false,
    next: Date.now() + 45_000,
    enabled: true,
  };
  store.schedules = [schedule];
  const work = runs();
  work.startOfficeSchedules(ctx);
  expect(lost.status).toBe("interrupted");
  await vi.advanceTimersByTimeAsync(59_000);
  expect(notices).toEqual([]);
  await vi.advanceTimersByTimeAsync(2000);
  expect(notices).toEqual(["已启动 1 项定时任务"]);
  expect(store.tasks[0]).toMatchObject({ scheduleId: "s", status: "completed" });
  await work.stopOfficeJobs();
});

const reading: [name: string, more: Partial<OfficeTask>, text: string][] = [
  ["a task", {}, "新"],
  ["a scheduled task", { scheduleId: "fresh" }, "新"],
  ["a scheduled task that repeats its trial", { scheduleId: "same" }, "旧"],
];
test.each(reading)("%s works on what its files hold by then, where that is wanted", async (_name, more, text) => {
  const { ctx, store } = officeFixture({ refreshSources: () => [{ token: "t2", text: "新" }] });
  store.schedules = ["fresh", "same"].map(id => ({ id, liveSources: id === "fresh" }) as OfficeSchedule);
  const one = Object.assign(task({ sources: [source("周.md", "旧", { token: "t1", path: "周.md" })] }), more);
  await runs().launchOfficeTask(ctx, one);
  expect(one).toMatchObject({ status: "completed", sources: [{ name: "周.md", text }] });
});

test("files that have gone stop a task before its model is asked, and its schedule says so too", async () => {
  const { ctx, store } = officeFixture({
    refreshSources() {
      throw new Error("文件或文件夹已不在原处。");
    },
  });
  store.schedules = [{ id: "fresh", liveSources: true } as OfficeSchedule];
  const files = ["周.md", "月.md"].map(path => source(path, "旧", { token: path, path }));
  const one = task({ sources: [source("记", "贴"), ...files] });
  await runs().launchOfficeTask(ctx, Object.assign(one, { scheduleId: "fresh" }));
  expect(one).toMatchObject({ status: "failed", calls: 0, sources: [{ text: "贴" }, { text: "旧" }, { text: "旧" }] });
  expect(one.error).toMatch("读不到材料「周.md」「月.md」：文件或文件夹已不在原处。任务没有执行");
  expect(store.schedules[0]?.lastNote).toBe("读取材料失败，请重新授权或重新试跑");
});

test("whoever cancels doesn't wait for a drive that is silent", async () => {
  const { ctx } = officeFixture({ refreshSources: () => new Promise(() => {}) });
  const one = task({ sources: [source("周.md", "旧", { token: "t1", path: "周.md" })] });
  const work = runs();
  const run = work.launchOfficeTask(ctx, one);
  await vi.advanceTimersByTimeAsync(0);
  work.active.get(one.id)?.abort();
  await run;
  expect(one).toMatchObject({ status: "cancelled", error: "用户取消了任务", calls: 0 });
});

const post: OfficePost = {
  id: "p",
  revision: 1,
  bondId: "wen",
  workspaceId: "",
  name: "纪要",
  role: "整理",
  preference: "",
  connectionId: "",
  plugins: [],
  sources: [],
};
const CHANGED_POST = "岗位或资料授权有变更，请用当前岗位重新派单。";
const CHANGED_MODEL = "绑定的模型或地址已变更。复制任务后可用新配置重跑，或还原连接后继续。";
const changes: [name: string, change: (fixture: Fixture) => unknown, error: string][] = [
  [
    "a new name of the connection",
    ({ ctx }) => Object.assign(ctx.db.settings.connections[0] ?? {}, { name: "新" }),
    "",
  ],
  ["another model", ({ ctx }) => Object.assign(ctx.db.settings.connections[0] ?? {}, { model: "n" }), CHANGED_MODEL],
  ["no connection", ({ ctx }) => ctx.db.settings.connections.splice(0), CHANGED_MODEL],
  ["a changed post", ({ store }) => (store.appointments = [{ ...post, revision: 2 }]), CHANGED_POST],
  ["a dismissed post", ({ store }) => (store.appointments = []), CHANGED_POST],
  ["an archived companion", ({ ctx }) => (ctx.db.bonds = [bond({ archived: true })]), CHANGED_POST],
  [
    "a file without its grant",
    ({ store }) => (store.appointments = [{ ...post, sources: [{ file: true, name: "周", path: "周" }] }]),
    CHANGED_POST,
  ],
];
test.each(changes)("a companion's task goes no further with %s", async (_name, change, error) => {
  const fixture = officeFixture();
  const { ctx, store } = fixture;
  store.appointments = [post];
  const work = runs();
  const { id } = await work.dispatchCompanionTask(ctx, bond(), "写纪要");
  change(fixture);
  await vi.advanceTimersByTimeAsync(10);
  expect(store.tasks.find(one => one.id === id)?.error).toBe(error);
});

test("a companion's task that begins later than it was dispatched reads its post's files by then", async () => {
  let text = "旧";
  const { ctx, store } = officeFixture({
    refreshSources: () => [{ previousToken: "t1", token: "t2", name: "周.md", path: "周.md", text }],
  });
  store.appointments = [{ ...post, sources: [{ file: true, name: "周.md", path: "周.md", token: "t1" }] }];
  const extraSources = [{ name: "本次", text: "加" }];
  const one = await makeCompanionTask(ctx, store, bond(), "写纪要", { extraSources });
  text = "新";
  await runs().launchOfficeTask(ctx, one);
  expect(one.sources).toEqual([
    { name: "周.md", text: "新", path: "周.md" },
    { name: "本次", text: "加", path: "" },
  ]);
});

test("a dispatched task that can't be saved leaves nothing behind", async () => {
  const { ctx, store, breakSaves } = officeFixture();
  breakSaves(true);
  await expect(runs().dispatchCompanionTask(ctx, bond(), "写纪要")).rejects.toThrow("磁盘空间不足");
  expect(store.tasks).toEqual([]);
});
