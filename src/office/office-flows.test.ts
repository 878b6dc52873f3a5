import { afterAll, expect, test } from "vitest";
import type { OfficeSchedule, SchedulePeriod } from "../../contract/office";
import { officeFixture, source, task } from "./fixtures";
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
  const sample = task({ sources: [source("周.txt", "旧", { token: "t1", path: "周.txt" }), source("记", "贴")] });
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
    refreshSources: async (_id, tokens) =>
      tokens.map(previousToken => ({
        previousToken,
        token: "t2",
        hash: "h",
        text: "新",
        path: "周.txt",
        name: "周.txt",
      })),
  };
  return { store, schedule, sample, started, notices, parts };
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

test("one schedule never has two runs at once", async () => {
  const { store, schedule, parts } = office();
  store.tasks.push(Object.assign(task(), { scheduleId: "s", status: "running" }));
  expect(await tickSchedules(store, now, parts)).toEqual([]);
  expect(schedule.lastNote).toBe("前次任务仍在执行，本轮跳过");
});

test("a run reads its files afresh and leaves its sample as it was", async () => {
  const { store, sample, parts } = office({ liveSources: true });
  const [run] = await tickSchedules(store, now, parts);
  expect(run?.sources).toMatchObject([{ text: "新", token: "t2", previousToken: "t1" }, { text: "贴" }]);
  expect(sample.sources[0]).toMatchObject({ text: "旧", token: "t1" });
});

test("a run whose files can't be read has failed and says why", async () => {
  const { store, schedule, started, parts } = office({ liveSources: true });
  const refreshSources = () => Promise.reject(new Error("工作区不可用，请重新选择文件夹"));
  expect(await tickSchedules(store, now, { ...parts, refreshSources })).toEqual([]);
  expect(store.tasks[0]).toMatchObject({
    status: "failed",
    error: "工作区不可用，请重新选择文件夹",
    sourceRefreshRequired: true,
    log: [{ time: now, message: "读取本轮材料失败：工作区不可用，请重新选择文件夹" }],
  });
  expect(schedule.lastNote).toBe("读取材料失败，请重新授权或重新试跑");
  expect(started).toEqual([]);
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
