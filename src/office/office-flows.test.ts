import { afterAll, expect, test } from "vitest";
import type { OfficeFlow, OfficeSchedule, SchedulePeriod } from "../../contract/office";
import { officeFixture, task } from "./fixtures";
import { nextDue, type TickParts, tickSchedules } from "./office-flows";

const zone = process.env.TZ;
// The times below are read in it too.
process.env.TZ = "Europe/Berlin";
afterAll(() => {
  if (zone === undefined) delete process.env.TZ;
  else process.env.TZ = zone;
});

const dates: [period: SchedulePeriod, from: string, next: string][] = [
  ["daily", "2026-01-05T08:59:30", "2026-01-05T09:00"],
  ["daily", "2026-01-05T09:00", "2026-01-06T09:00"],
  ["daily", "2026-03-28T10:00", "2026-03-29T09:00"], // the night in which summer time begins
  ["weekly", "2026-01-05T08:00", "2026-01-05T09:00"],
  ["weekly", "2026-01-05T10:00", "2026-01-12T09:00"],
  ["weekly", "2026-01-04T10:00", "2026-01-05T09:00"],
  ["weekly", "2026-03-27T10:00", "2026-03-30T09:00"],
  ["hourly", "2026-01-05T08:20", "2026-01-05T09:20"],
];
test.each(dates)("%s at nine, after %s, is %s", (period, from, next) => {
  expect(new Date(nextDue(period, "09:00", new Date(from).getTime()))).toEqual(new Date(next));
});

const now = new Date("2026-01-05T09:00:30").getTime();

function office(more: Partial<OfficeSchedule> = {}) {
  const { store } = officeFixture();
  const sample = task();
  store.tasks = [sample];
  const schedule: OfficeSchedule = {
    id: "s",
    workspaceId: "",
    sample: sample.id,
    name: "周报",
    period: "weekly",
    time: "09:00",
    missed: "skip",
    liveSources: false,
    next: now - 30_000,
    enabled: true,
    ...more,
  };
  store.schedules = [schedule];
  const started: string[] = [];
  const notices: string[] = [];
  const parts: TickParts = {
    save: async () => {},
    run: one => started.push(one.title),
    notify: message => notices.push(message),
  };
  return { store, schedule, started, notices, parts };
}

const occasions: [name: string, more: Partial<OfficeSchedule>, note: string | undefined, runs: number][] = [
  ["in time", {}, "已触发", 1],
  ["missed, to be skipped", { next: now - 300_000 }, "错过本轮，按设置跳过", 0],
  ["missed, to be made up for", { next: now - 300_000, missed: "once" }, "已补跑一次", 1],
  ["without its sample", { sample: "gone" }, "样本任务已移除，计划已暂停", 0],
  ["paused", { enabled: false }, undefined, 0],
  ["not due yet", { next: now + 1 }, undefined, 0],
];
test.each(occasions)("an occasion %s", async (_name, more, note, runs) => {
  const { store, schedule, started, notices, parts } = office(more);
  expect(await tickSchedules(store, now, parts)).toHaveLength(runs);
  expect(schedule.lastNote).toBe(note);
  expect(started).toEqual(Array(runs).fill("周报 · 2026/1/5"));
  expect(notices).toEqual(Array(runs).fill("已启动 1 项定时任务"));
  if (note) expect(new Date(schedule.next)).toEqual(new Date("2026-01-12T09:00"));
  expect(store.tasks).toHaveLength(1 + runs);
});

test("an occasion that was set while the clock was ahead comes at its usual time", async () => {
  const { store, schedule, parts } = office({ next: new Date("2027-01-04T09:00").getTime() });
  expect(await tickSchedules(store, now, parts)).toEqual([]);
  expect(new Date(schedule.next)).toEqual(new Date("2026-01-12T09:00"));
});

test("each run of a schedule is asked for its own day", async () => {
  const { store, schedule, parts } = office();
  const sample = Object.assign(task({ prompt: "整理 {{日期}} 的日报" }), { id: schedule.sample });
  store.tasks = [sample];
  await tickSchedules(store, now, parts);
  expect(store.tasks[0]?.prompt).toBe("整理 2026/1/5 的日报");
  expect(sample.prompt).not.toMatch(/2026|日期/);
});

test("a sample that only knows the day of its own run asks for the others too", async () => {
  const { store, schedule, parts } = office();
  const [created, flowId] = [new Date("2025-12-03T10:00").getTime(), "report"];
  store.flows = [{ id: flowId, prompt: "整理 {{日期}} 的日报" } as OfficeFlow];
  store.tasks = [
    Object.assign(task({ prompt: "整理 2025/12/3 的日报，2025/12/31 截止", flowId }), { id: schedule.sample, created }),
  ];
  await tickSchedules(store, now, parts);
  expect(store.tasks[0]?.prompt).toBe("整理 2026/1/5 的日报，2025/12/31 截止");
});

test("one schedule never has two runs at once", async () => {
  const { store, schedule, parts } = office();
  store.tasks.push(Object.assign(task(), { scheduleId: "s", status: "running" }));
  expect(await tickSchedules(store, now, parts)).toEqual([]);
  expect(schedule.lastNote).toBe("前次任务仍在执行，本轮跳过");
});

test("a run that was never started doesn't hold back the next one", async () => {
  const { store, schedule, started, parts } = office();
  const save = () => Promise.reject(new Error("磁盘空间不足"));
  await expect(tickSchedules(store, now, { ...parts, save })).rejects.toThrow("磁盘空间不足");
  expect(store.tasks[0]?.status).toBe("interrupted");
  schedule.next = now;
  await tickSchedules(store, now, parts);
  expect(started).toHaveLength(1);
});
