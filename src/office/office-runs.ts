import type { Chat } from "../../contract/chat";
import type { Bond } from "../../contract/library";
import type { Office, OfficeTask, TaskSource } from "../../contract/office";
import { showFailure } from "../../kit/failures";
import type { PageContext } from "../../kit/page-context";
import { type DispatchOptions, isPostSound, makeCompanionTask, readPostSources } from "./office-appointments";
import { readAgain, sourceBlock } from "./office-context";
import { executeTask, recover } from "./office-engine";
import { isDue, tickSchedules } from "./office-flows";
import { officeStore, pluginEnabled } from "./office-store";

const TICK_MS = 30_000;
const MINUTE_MS = 60_000;

/** Work that the office does beside its tasks. */
export interface SideWork {
  isBusy(): boolean;
  /** Cancels what runs and settles when it has ended. */
  stop(): Promise<unknown>;
}

/** The office's work in flight. It belongs to the window: it goes on while another page is on show. */
export interface OfficeRuns {
  /** What cancels a task, by the ids of the tasks that this window runs. */
  active: Map<string, AbortController>;
  isStopping(): boolean;
  officeBusy(): boolean;
  /** Counts a promise as office work until it settles. */
  trackJob<Result>(job: Promise<Result>): Promise<Result>;
  /** Gives the run, which settles when it has ended; nothing when the task is running already. */
  launchOfficeTask(ctx: PageContext, task: OfficeTask): Promise<void> | undefined;
  dispatchCompanionTask(
    ctx: PageContext,
    bond: Bond,
    prompt: string,
    options?: DispatchOptions,
  ): Promise<Pick<OfficeTask, "id" | "title">>;
  startOfficeSchedules(ctx: PageContext): void;
  /** Settles when nothing of the office is in flight any more. */
  stopOfficeJobs(): Promise<void>;
  /** Marks what an earlier window has left running. */
  recoverTasks(ctx: PageContext): void;
}

export function createRuns(sideWork: SideWork[], showTask: () => void): OfficeRuns {
  const active = new Map<string, AbortController>();
  const jobs = new Set<Promise<unknown>>();
  let isStopping = false;
  let timer: ReturnType<typeof setInterval> | undefined;
  let scheduleCheck: Promise<unknown> | undefined;

  function trackJob<Result>(job: Promise<Result>): Promise<Result> {
    jobs.add(job);
    const forget = () => jobs.delete(job);
    job.then(forget, forget);
    return job;
  }

  function launchOfficeTask(ctx: PageContext, task: OfficeTask): Promise<void> | undefined {
    if (active.has(task.id)) return undefined;
    if (isStopping) {
      Object.assign(task, { status: "interrupted", error: "任务已暂停，重新打开后可继续。" });
      return trackJob(ctx.save(task, "status", "error"));
    }
    const handle = new AbortController();
    active.set(task.id, handle);
    return trackJob(run(ctx, task, handle));
  }

  async function run(ctx: PageContext, task: OfficeTask, handle: AbortController): Promise<void> {
    const store = officeStore(ctx.db);
    const limit = setTimeout(() => handle.abort("任务用时达到上限"), (task.minutes || 30) * MINUTE_MS);
    try {
      await executeTask(task, {
        chat: checkedChat(ctx, store, task),
        save: () => ctx.save(task),
        notify: showTask,
        signal: handle.signal,
        isPluginEnabled: id => pluginEnabled(store, id, task.workspaceId),
        isBotEnabled: id => store.bots.some(bot => bot.id === id && bot.enabled),
        readSources: () => readSources(ctx, store, task),
      });
    } catch (error) {
      showFailure(ctx, error);
    }
    clearTimeout(limit);
    active.delete(task.id);
    showTask();
  }

  function recoverTasks(ctx: PageContext): void {
    const store = officeStore(ctx.db);
    if (recover(store.tasks, active)) ctx.save(store, "tasks").catch(error => showFailure(ctx, error));
  }

  async function tick(ctx: PageContext): Promise<void> {
    const store = officeStore(ctx.db);
    const now = Date.now();
    if (isStopping || scheduleCheck || !store.schedules.some(schedule => isDue(schedule, now))) return;
    try {
      await (scheduleCheck = tickSchedules(store, now, {
        save: () => ctx.save(store, "schedules", "tasks"),
        run: task => void launchOfficeTask(ctx, task),
        notify: message => ctx.toast(message),
      }));
      showTask();
    } catch (error) {
      showFailure(ctx, error);
    } finally {
      scheduleCheck = undefined;
    }
  }

  return {
    active,
    isStopping: () => isStopping,
    officeBusy: () => jobs.size > 0 || scheduleCheck !== undefined || sideWork.some(work => work.isBusy()),
    trackJob,
    launchOfficeTask,
    recoverTasks,
    async dispatchCompanionTask(ctx, bond, prompt, options) {
      const store = officeStore(ctx.db);
      const task = await makeCompanionTask(ctx, store, bond, prompt, options);
      await ctx.writes.change(store, ({ tasks }) => ({ tasks: [task, ...tasks] }));
      void launchOfficeTask(ctx, task);
      return { id: task.id, title: task.title };
    },
    startOfficeSchedules(ctx) {
      clearInterval(timer);
      isStopping = false;
      recoverTasks(ctx);
      void tick(ctx);
      timer = setInterval(() => void tick(ctx), TICK_MS);
    },
    async stopOfficeJobs() {
      isStopping = true;
      clearInterval(timer);
      for (const handle of active.values()) handle.abort("已暂停办公任务");
      await Promise.allSettled([...sideWork.map(work => work.stop()), scheduleCheck]);
      // What runs may begin more, such as the save of a run that was refused.
      while (jobs.size > 0) await Promise.allSettled(jobs);
    },
  };
}

/** A task's materials with what their files hold now. A post's files are read by its grants. */
async function readSources(ctx: PageContext, store: Office, task: OfficeTask): Promise<TaskSource[]> {
  const { workspaceId, sources, scheduleId, appointmentId } = task;
  const schedule = store.schedules.find(({ id }) => id === scheduleId);
  const post = store.appointments?.find(({ id }) => id === appointmentId);
  // Whoever works for a post that has changed is refused the model.
  if ((schedule && !schedule.liveSources) || (appointmentId && !isPostSound(ctx.db, store, task))) return sources;
  try {
    const granted = post ? await readPostSources(ctx, store, post) : [];
    return sourceBlock([...granted, ...(await readAgain(ctx.api.office, workspaceId, sources.slice(granted.length)))]);
  } catch (error) {
    if (schedule) await ctx.writes.change(schedule, { lastNote: "读取材料失败，请重新授权或重新试跑" });
    throw error;
  }
}

/** A model call that is made only while everything that the task is bound to is still as it was. */
function checkedChat({ api, db }: PageContext, store: Office, task: OfficeTask): Chat {
  const { master, bots } = task;
  const snapshots = [...(master ? [{ ...master, connectionId: master.id }] : []), ...bots];
  return async request => {
    if (task.appointmentId && !isPostSound(db, store, task))
      throw new Error("岗位或资料授权有变更，请用当前岗位重新派单。");
    const connection = db.settings.connections.find(({ id }) => id === request.connectionId);
    const bound = snapshots.find(({ connectionId }) => connectionId === request.connectionId);
    if (!connection || !bound || connection.model !== bound.model || connection.baseUrl !== bound.baseUrl)
      throw new Error("绑定的模型或地址已变更。复制任务后可用新配置重跑，或还原连接后继续。");
    return api.chat(request);
  };
}
