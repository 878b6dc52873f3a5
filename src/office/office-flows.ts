import type { Office, OfficeFlow, OfficeSchedule, OfficeStep, OfficeTask, SchedulePeriod } from "../../contract/office";
import { calendarDay } from "../../kit/dates";
import { keepEntries } from "../../kit/dialogs";
import { entries, entry, option, selectField, textField, tick, trimmedEntry } from "../../kit/form-fields";
import { html, type Markup, trusted } from "../../kit/markup";
import { button, dotted } from "../../kit/world-ui";
import { startOf } from "../../story/plain-text";
import type { OfficeContext } from "./office-context";
import { createTask, DAY } from "./office-engine";
import { date, userText } from "./office-view";

const HOUR_MS = 3_600_000;
/** Whoever comes later has missed the occasion. */
const LATE_MS = 90_000;

/** The next occasion after a moment. The clock on the wall counts, also over a change of summer time. */
export function nextDue(period: SchedulePeriod, time: string, from = Date.now()): number {
  if (period === "hourly") return from + HOUR_MS;
  const [hour, minute] = time.split(":").map(Number);
  const today = new Date(from);
  const after = (days: number) => new Date(today.getFullYear(), today.getMonth(), today.getDate() + days, hour, minute);
  const days = after(0).getTime() > from ? 0 : 1;
  if (period === "daily") return after(days).getTime();
  const untilMonday = (8 - after(days).getDay()) % 7;
  return after(days + untilMonday).getTime();
}

/** Its occasion has come, or was set by a clock that went ahead: its time comes sooner now. */
export const isDue = ({ enabled, period, time, next }: OfficeSchedule, now: number): boolean =>
  enabled && (next <= now || next > nextDue(period, time, now));

export interface TickParts {
  save(): Promise<unknown>;
  run(task: OfficeTask): void;
  notify(message: string): void;
}

/** Starts what is due, and gives the tasks that it started. */
export async function tickSchedules(store: Office, now: number, parts: TickParts): Promise<OfficeTask[]> {
  const ready: OfficeTask[] = [];
  try {
    for (const schedule of store.schedules) {
      if (!isDue(schedule, now)) continue;
      if (schedule.next > now) {
        schedule.next = nextDue(schedule.period, schedule.time, now);
        continue;
      }
      const task = takeOccasion(store, schedule, now);
      if (task) ready.push(task);
    }
    await parts.save();
  } catch (error) {
    // Left queued, they would keep their schedules from ever running again.
    for (const task of ready) task.status = "interrupted";
    throw error;
  }
  for (const task of ready) parts.run(task);
  if (ready.length > 0) parts.notify(`已启动 ${ready.length} 项定时任务`);
  return ready;
}

function takeOccasion(store: Office, schedule: OfficeSchedule, now: number): OfficeTask | null {
  const isLate = now - schedule.next > LATE_MS;
  // An occasion that is passed over is gone: after a long pause there is one run at most.
  schedule.next = nextDue(schedule.period, schedule.time, now);
  const sample = store.tasks.find(task => task.id === schedule.sample);
  const pass = (note: string) => {
    schedule.lastNote = note;
    return null;
  };
  if (isLate && schedule.missed === "skip") return pass("错过本轮，按设置跳过");
  if (store.tasks.some(task => task.scheduleId === schedule.id && ["queued", "running"].includes(task.status)))
    return pass("前次任务仍在执行，本轮跳过");
  if (!sample) {
    schedule.enabled = false;
    return pass("样本任务已移除，计划已暂停");
  }
  const task = createTask({ ...sample, template: sample.template ?? templateOf(store, sample) }, now);
  task.scheduleId = schedule.id;
  task.title = `${schedule.name} · ${calendarDay(now)}`;
  schedule.lastNote = isLate ? "已补跑一次" : "已触发";
  schedule.last = now;
  store.tasks = [task, ...store.tasks];
  return task;
}

/** Samples from earlier versions hold the day of their own run where their flow leaves a blank for it. */
function templateOf({ flows }: Office, { flowId, prompt, created }: OfficeTask): string | undefined {
  const flow = flows.find(({ id }) => id === flowId);
  const day = new RegExp(`${calendarDay(created)}(?!\\d)`, "g");
  return flow?.prompt.includes(DAY) ? prompt.replace(day, DAY) : undefined;
}

const MOST_PROPOSED = 3;

export function flowPage(store: Office): Markup {
  const isHere = ({ workspaceId }: { workspaceId: string }) => workspaceId === store.workspaceId;
  const [flows, schedules] = [store.flows.filter(isHere), store.schedules.filter(isHere)];
  const delivered = store.tasks.filter(task => isHere(task) && task.status === "completed");
  const tried = delivered.filter(({ flowId }) => flows.some(({ id }) => id === flowId));
  return html`
    <header class="of-head">
      <div><h2>岗位流程与定时</h2><p class="l-muted">从已完成任务提取步骤。使用新样本试跑通过后可定时执行。</p></div>
    </header>
    <section class="of-part">
      <h3>岗位流程</h3>
      ${
        flows.length === 0 &&
        html`<p class="l-muted of-none">打开一个成功任务，选择「教给 Bot」以创建岗位流程。</p>
          ${delivered.length === 0 && button("page", "布置任务", "work", "primary")}
          ${delivered.slice(0, MOST_PROPOSED).map(task => taskRow(task, "teach", "教给 Bot"))}`
      }
      ${flows.map(flow => flowRow(store, flow))}
    </section>
    <section class="of-part">
      <h3>定时任务</h3>
      ${
        schedules.length === 0 &&
        html`<p class="l-muted of-none">完成流程试跑后，可在交付页设置计划。</p>
          ${tried.slice(0, MOST_PROPOSED).map(task => taskRow(task, "schedule", "设置定时"))}`
      }
      ${schedules.map(scheduleRow)}
    </section>`;
}

/** A task with which the next step can be done here. */
const taskRow = ({ id, title, created }: OfficeTask, act: string, label: string): Markup =>
  html`<div class="ui-line" data-key="${id}">
    <div><b translate="no">${title}</b><small>${date(created)}</small></div>
    <div class="ui-actions">${button(act, label, id, "small")}</div>
  </div>`;

function flowRow(store: Office, { id, name, release, mode, botIds }: OfficeFlow): Markup {
  const bots = botIds.map(botId => store.bots.find(bot => bot.id === botId)?.name ?? botId);
  return html`<div class="ui-line" data-key="${id}">
    <div><b translate="no">${name}</b><small>${dotted(
      `v${release || 1}`,
      mode === "local" ? html`<span>本地工具</span>` : userText(bots.join("、")),
    )}</small></div>
    <div class="ui-actions">${button("use-flow", "用新材料试跑", id, "small")}</div>
  </div>`;
}

function scheduleRow({ id, name, enabled, next, lastNote }: OfficeSchedule): Markup {
  const state = enabled ? html`<span>下次</span> ${date(next)}` : html`<span class="la-fixed">已暂停</span>`;
  return html`<div class="ui-line" data-key="${id}">
    <div><b translate="no">${name}</b><small>${dotted(state, html`<span>${lastNote || "尚未触发"}</span>`)}</small></div>
    <div class="ui-actions">
      ${button("schedule-history", "运行记录", id, "text")}
      ${button("schedule-toggle", enabled ? "暂停" : "启用", id, "text")}
    </div>
  </div>`;
}

const isWorker = ({ id }: OfficeStep): boolean => id.startsWith("bot-") || id.startsWith("plugin-");

export function teachDialog(task: OfficeTask, { ctx, store, popup, change }: OfficeContext): void {
  const workers = task.steps.filter(isWorker);
  const body = html`<div class="of-form">
    ${textField("name", "流程名称", { required: true, max: 60 })}
    ${textField("prompt", "工作要求模板", {
      required: true,
      max: 2000,
      rows: 3,
      face: "hand",
      value: "根据 {{材料}} 整理 {{日期}} 的工作报告，引用来源并列出待确认事项。",
    })}
    <p class="s-note">保留的步骤和职责将纳入流程。请用参数替换个人名称和文件路径。</p>
    ${workers.map(step => workerRow(task, step))}
  </div>`;
  const box = popup("教给 Bot 一项工作", body, "保存流程", async form => {
    const chosen = new Set(entries(form, "step"));
    const kept = workers.filter(({ id }) => chosen.has(id));
    if (kept.length === 0) throw new Error("至少选择一个步骤");
    const prompt = trimmedEntry(form, "prompt");
    if (!prompt.includes("{{材料}}")) throw new Error("保留 {{材料}} 便于换用新样本");
    const name = trimmedEntry(form, "name");
    if (!name) throw new Error("请填写流程名称。");
    const { mode, workspaceId } = task;
    const earlier = store.flows.find(flow => flow.name === name && flow.workspaceId === workspaceId);
    const recipe = kept
      .filter(({ botId }) => botId)
      .map(({ id, botId }) => ({ botId, instruction: entry(form, `instruction ${id}`) }));
    const flow: OfficeFlow = {
      id: crypto.randomUUID(),
      release: earlier ? (earlier.release || 1) + 1 : 1,
      name,
      workspaceId,
      mode,
      prompt,
      recipe,
      trainingTask: task.id,
      botIds: recipe.map(({ botId }) => botId),
      pluginIds: kept.filter(({ botId }) => !botId).map(({ id }) => id.slice("plugin-".length)),
    };
    await change(store, ({ flows }) => ({ flows: [flow, ...flows] }));
    ctx.toast("流程已保存，可在「流程与定时」中用新材料试跑。");
  });
  keepEntries(ctx, box, task.id);
}

function workerRow(task: OfficeTask, { id, name, botId }: OfficeStep): Markup {
  const role = task.bots.find(bot => bot.id === botId)?.role || "整理材料并引用来源";
  return html`<div class="of-worker">
    ${tick("step", userText(name), true, id)}
    ${botId && html`<textarea name="instruction ${id}" class="ui-sheet" rows="2" maxlength="1000" aria-label="${name}">${startOf(role, 1000)}</textarea>`}
  </div>`;
}

export function scheduleDialog(task: OfficeTask, { ctx, store, popup, change }: OfficeContext): void {
  const flow = store.flows.find(one => one.id === task.flowId);
  if (!flow) throw new Error("请先教会 Bot 一项工作，再用新样本试跑");
  const taught = store.tasks.find(one => one.id === flow.trainingTask)?.sources ?? [];
  // Each report looks at some of the same files, such as last year's figures.
  const isNewSample = task.sources.some(({ text }) => !taught.some(one => one.text === text));
  if (!isNewSample) throw new Error("定时前需要用不同于教学材料的新样本完成试跑");
  const body = html`<div class="of-form">
    <p>使用本次试跑的材料快照、岗位及模型配置。每次最多 ${task.budget} 次模型调用，成果保存在任务台。应用关闭期间不会运行。</p>
    ${task.sources.some(({ token }) => token) && tick("liveSources", "每轮重新读取已授权的文件材料，粘贴内容沿用本次快照", true)}
    ${textField("name", "计划名称", { required: true, max: 60, value: flow.name })}
    <div class="of-fields">
      ${selectField("period", "频率", html`${option("daily", "每天")}${option("weekly", "每周一")}${option("hourly", "每小时")}`)}
      <label class="ui-field"><span>本地时间（每天或每周）</span><input type="time" name="time" value="09:00" ${trusted("required")}></label>
      ${selectField("missed", "错过时", html`${option("skip", "跳过并记录")}${option("once", "补跑最近一次")}`)}
    </div>
  </div>`;
  const box = popup("设置定时任务", body, "启用定时任务", async form => {
    const name = trimmedEntry(form, "name");
    if (!name) throw new Error("请填写计划名称。");
    const period = entry(form, "period") as SchedulePeriod;
    const time = entry(form, "time");
    const schedule: OfficeSchedule = {
      id: crypto.randomUUID(),
      workspaceId: task.workspaceId,
      sample: task.id,
      name,
      period,
      time,
      missed: entry(form, "missed") as OfficeSchedule["missed"],
      liveSources: form.has("liveSources"),
      next: nextDue(period, time),
      enabled: true,
    };
    await change(store, ({ schedules }) => ({ schedules: [...schedules, schedule] }));
    ctx.toast(`定时任务已启用，下次执行 ${date(schedule.next)}。`);
  });
  keepEntries(ctx, box, task.id);
}
