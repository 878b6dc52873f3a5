import type { Cut } from "../../contract/bridge";
import { type Chat, cutText, IN_CHINESE, instructed, TOO_MANY_CALLS } from "../../contract/chat";
import { cloneTree } from "../../contract/clone-tree";
import { isRecord } from "../../contract/loose-values";
import type {
  BotAssignment,
  BotSnapshot,
  CheckRow,
  OfficeStep,
  OfficeTask,
  StepStatus,
  TaskMode,
  TaskSource,
  TaskStatus,
} from "../../contract/office";
import { calendarDay } from "../../kit/dates";
import { failureText } from "../../kit/failures";
import { listIn, startOf } from "../../story/plain-text";
import { citation, citationsIn, citedAnew, leadsInto, numbered, withSingleCitations } from "./citations";
import { expectText, placeOf } from "./office-store";
import { runPlugin, toolName } from "./plugin-runner";

export const statusText: Record<TaskStatus | StepStatus, string> = {
  queued: "待运行",
  running: "进行中",
  completed: "已完成",
  failed: "执行失败",
  cancelled: "已取消",
  interrupted: "已中断",
  pending: "等待中",
};

/** The id of the one bot that works on a direct task; nobody can switch it off. */
export const DIRECT_BOT = "main-direct";

export type TaskInput = Pick<
  OfficeTask,
  "prompt" | "mode" | "workspaceId" | "sources" | "master" | "bots" | "plugins"
> &
  Partial<Pick<OfficeTask, "budget" | "concurrency" | "minutes" | "maxTokens" | "flowId" | "recipe" | "template">>;

export const DAY = "{{日期}}";
const MATERIALS = "{{材料}}";

/** A new task, not yet in the store. The first rule that the input breaks refuses it. */
export function createTask(input: TaskInput, now = Date.now()): OfficeTask {
  const { mode, workspaceId, sources, master, bots, plugins } = input;
  const goal = input.template ?? input.prompt;
  const goalWith = (materials: string) => goal.replaceAll(MATERIALS, () => materials).replaceAll(DAY, calendarDay(now));
  const prompt = expectText(goalWith(sources.map(placeOf).join("、") || "本次输入"), "任务目标", 6000);
  const isLocal = mode === "local";
  if (!modes.includes(mode)) throw new Error("未知执行方式");
  if (isLocal && sources.length === 0) throw new Error("本地材料整理需要至少一份材料");
  if (!fitsTask(sources)) throw new Error("一个任务最多 10 份材料，总正文上限为 12 万字");
  if (!isLocal && bots.length === 0) throw new Error("请选择至少一个启用的 Bot");
  if (mode === "team" && !master?.id) throw new Error("请指定主模型连接");
  if (!isLocal && !bots.every(bot => bot.connectionId)) throw new Error("参与的 Bot 需要可用的模型连接");
  return {
    id: crypto.randomUUID(),
    // Where it began with the files, each week's report would be called the same.
    title: startOf(
      goalWith("材料")
        .trim()
        .replace(/\r?\n.*/s, ""),
      60,
    ),
    prompt,
    ...([DAY, MATERIALS].some(blank => goal.includes(blank)) && { template: goal }),
    mode,
    workspaceId,
    ...cloneTree({ sources, master, bots, plugins }),
    budget: limited(input.budget, 8, 1, 40),
    concurrency: limited(input.concurrency, 2, 1, 4),
    minutes: limited(input.minutes, 30, 1, 120),
    maxTokens: limited(input.maxTokens, 4096, 128, 16_384),
    flowId: input.flowId ?? "",
    recipe: cloneTree(input.recipe ?? []),
    calls: 0,
    created: Date.now(),
    status: "queued",
    steps: [],
    versions: [],
    exports: [],
    log: [],
  };
}

const modes: TaskMode[] = ["team", "bot", "local", "direct"];

/** A whole number within its bounds; no number, or 0, gives the usual one. */
export const limited = (value: unknown, usual: number, least: number, most: number): number =>
  Math.min(most, Math.max(least, Math.floor(Number(value)) || usual));

/** At most 10 materials, with 120,000 characters in all. */
export const fitsTask = (sources: { text: string }[]): boolean =>
  sources.length <= 10 && sources.reduce((length, { text }) => length + text.length, 0) <= 120_000;

export interface RunOptions {
  chat: Chat;
  /** Settles when the library is written. */
  save(): Promise<unknown>;
  /** Called after every save. */
  notify?(): void;
  /** Cancels the run. A reason given as text becomes the task's error. */
  signal: AbortSignal;
  isPluginEnabled?(id: string): boolean;
  isBotEnabled?(id: string): boolean;
  /** The task's materials with what their files hold now. */
  readSources?(): Promise<TaskSource[]>;
}

/**
 * Runs a task, or goes on with one: finished steps are reused. A failure is recorded in the task; the promise fails
 * only when the library can't be saved.
 */
export async function executeTask(task: OfficeTask, options: RunOptions): Promise<void> {
  const run = createRun(task, options);
  try {
    task.status = "running";
    task.error = "";
    run.log("开始执行");
    await run.changed();
    const warning = await takeSources(run);
    const text = await (task.mode === "local" ? runPlugins(run) : runBots(run));
    run.check();
    // What was cut is delivered, and the task goes on saying so. A plugin that has failed may be switched off by now.
    const cut = task.steps.find(({ status, error }) => status === "completed" && error)?.error ?? "";
    task.error = warning + cut;
    const origin = task.mode === "local" ? "本地整理" : "模型交付";
    task.versions.push({ id: crypto.randomUUID(), time: Date.now(), text, origin });
    task.status = "completed";
    run.log("交付草稿已保存");
  } catch (error) {
    task.status = options.signal.aborted ? "cancelled" : "failed";
    task.error = failureText(error);
    run.log(task.error);
  }
  await run.changed();
}

const RETRY_MS = 3000;

interface Run {
  task: OfficeTask;
  isPluginEnabled(id: string): boolean;
  isBotEnabled(id: string): boolean;
  readSources(): Promise<TaskSource[]>;
  /** Fails when the run has been cancelled. */
  check(): void;
  log(message: string): void;
  /** Saves, and shows what has changed. */
  changed(): Promise<void>;
  /** A step with its work. One that is completed gives what it gave before. */
  perform(step: OfficeStep, work: () => string | Promise<string>): Promise<string>;
  /** One model call for a step, counted against the budget. */
  request(step: OfficeStep, connectionId: string, system: string, question: object, purpose: string): Promise<string>;
}

function createRun(task: OfficeTask, options: RunOptions): Run {
  const { chat, save, notify, signal, isPluginEnabled = () => true, isBotEnabled = () => true } = options;
  const readSources = () => unlessCancelled(signal, options.readSources?.() ?? task.sources);

  function check(): void {
    if (signal.aborted) throw new Error(typeof signal.reason === "string" ? signal.reason : "用户取消了任务");
  }

  const log = (message: string) => void task.log.push({ time: Date.now(), message });

  async function changed(): Promise<void> {
    await save();
    notify?.();
  }

  async function perform(step: OfficeStep, work: () => string | Promise<string>): Promise<string> {
    if (step.status === "completed") return step.output ?? "";
    check();
    Object.assign(step, { status: "running", error: "", started: Date.now() });
    try {
      await changed();
      check();
      const output = await work();
      check();
      Object.assign(step, { output, status: "completed", ended: Date.now() });
    } catch (error) {
      Object.assign(step, { status: signal.aborted ? "cancelled" : "failed", error: failureText(error) });
      await changed();
      throw error;
    }
    // A result that was paid for stays, even if it can't be written now.
    await changed();
    return step.output ?? "";
  }

  /** Test and count are one step, so that bots that work at the same time never exceed the budget. */
  function count(purpose: string): void {
    if (task.calls >= task.budget) throw new Error("模型调用次数已达预算上限。可增加预算后继续。");
    task.calls++;
    log(`发起模型请求 · ${purpose}`);
  }

  async function request(
    step: OfficeStep,
    connectionId: string,
    system: string,
    question: object,
    purpose: string,
  ): Promise<string> {
    const onCut = (cut: Cut) => {
      const help = cut === "limit" ? "可以复制任务，调高每次输出的上限再执行。" : "";
      step.error = cutText(cut, `「${step.name}」的回答`) + help;
      log(`回答在中途结束 · ${purpose}`);
    };
    // What is to be revised says little without the text that it is about.
    const last = step.history?.at(-1);
    const returned = last && { assignment: last.instruction, written: earlierDay(last.time), result: last.output };
    const messages = instructed(last ? `${system}\n${TO_REVISE}` : system, JSON.stringify({ ...question, returned }));
    const call = async () => {
      check();
      count(purpose);
      await changed();
      check();
      return chat({ connectionId, messages, purpose, signal, maxTokens: task.maxTokens || 4096, onCut });
    };
    const reply = await call().catch(async error => {
      if (!isTooMany(error) || task.calls >= task.budget || signal.aborted) throw withReason(error);
      log(`服务限流，3 秒后重试一次 · ${purpose}`);
      await changed();
      check();
      await pause(RETRY_MS, signal);
      return call().catch(second => {
        throw withReason(second);
      });
    });
    check();
    if (typeof reply !== "string" || !reply.trim()) throw new Error("模型返回空内容");
    if (reply.length > 180_000) throw new Error("模型输出超过 18 万字，请缩小任务范围");
    return withSingleCitations(withoutFences(reply));
  }

  /** A call that was cancelled fails with its own words; why it was cancelled says more. */
  const withReason = (error: unknown): unknown =>
    signal.aborted && typeof signal.reason === "string" ? new Error(signal.reason, { cause: error }) : error;

  return { task, isPluginEnabled, isBotEnabled, readSources, check, log, changed, perform, request };
}

const TO_REVISE = "returned 是你交过的一稿，现在退回修订：按 assignment 改，其余保留，交出完整的新稿。";

/**
 * Many models put a report between the fences of a block of code, where its tables and headings would stay signs and no
 * citation could be followed. Blocks of code within it keep their own. The end may have been cut off.
 */
const withoutFences = (text: string): string => `${text}\n`.replace(FENCED, "\n$1\n").trim();
const FENCED = /^```(?:markdown|md) *\n((?:(?!```).*\n|```\w.*\n(?:(?!```).*\n)*```\n)*)(?:```\n|(?![\s\S]))/gim;

/** Whoever cancels doesn't wait for files on a drive that is silent. */
export const unlessCancelled = <Result>(signal: AbortSignal, reading: Result | Promise<Result>): Promise<Result> =>
  new Promise((done, failed) => {
    const stop = () => failed(new Error("已取消生成"));
    if (signal.aborted) stop();
    signal.addEventListener("abort", stop, { once: true });
    Promise.resolve(reading).then(done, failed);
  });

const isTooMany = (error: unknown): boolean => {
  const message = failureText(error);
  return /(?<!\d)429(?!\d)/.test(message) || message.includes(TOO_MANY_CALLS);
};

function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((done, failed) => {
    const stop = () => {
      clearTimeout(timer);
      failed(new Error("等待重试时已取消"));
    };
    const timer = setTimeout(() => {
      signal.removeEventListener("abort", stop);
      done();
    }, ms);
    signal.addEventListener("abort", stop, { once: true });
  });
}

/** The task's step of that id, which may be there from an earlier run. */
function stepOf(
  task: OfficeTask,
  id: string,
  name: string,
  botId: string,
  instruction: string,
  depends: string[] = [],
): OfficeStep {
  const known = task.steps.find(step => step.id === id);
  if (known) return known;
  const step: OfficeStep = { id, name, botId, instruction, depends, status: "pending" };
  task.steps.push(step);
  return step;
}

const isBotStep = ({ id }: OfficeStep): boolean => id.startsWith("bot-");

/**
 * A run begins with what its files hold now, or not at all. Once something has been written, its citations lead to the
 * lines that it was written from: the task keeps those, and the warning says so where the files are others by now.
 */
async function takeSources({ task, readSources, check, log }: Run): Promise<string> {
  const { sources: known, versions, steps } = task;
  const isWritten =
    versions.length > 0 || steps.some(({ id, output, history }) => id !== "plan" && (output || history));
  const read = await readSources().catch(sentenceOf);
  check();
  if (!isWritten) {
    if (typeof read === "string") throw new Error(`${read}任务没有执行，复制任务后可以重新选择材料。`);
    task.sources = citedAnew(known, read);
    return "";
  }
  const news = typeof read === "string" ? read : changesOf(known, read);
  const warning = news && `${news}这份稿沿用先前读到的内容；要换用现在的材料，请复制任务。`;
  if (warning) log(warning);
  return warning;
}

export const sentenceOf = (error: unknown): string => failureText(error).replace(/。?$/, "。");

export const namesOf = (sources: TaskSource[]): string => sources.map(({ name }) => `「${name}」`).join("");

function changesOf(known: TaskSource[], sources: TaskSource[]): string {
  // A later version of the application may read more in the same file.
  const changed = sources.filter(
    ({ text, hash }, at) => text !== known[at]?.text && !(hash && hash === known[at]?.hash),
  );
  return changed.length > 0 ? `材料${namesOf(changed)}后来改过。` : "";
}

async function runPlugins(run: Run): Promise<string> {
  const { task } = run;
  const plugins = task.plugins.filter(({ id }) => run.isPluginEnabled(id));
  if (plugins.length === 0) throw new Error("请启用至少一个材料插件，再重新创建本地任务。");
  const sections = [`# ${task.title}`];
  for (const plugin of plugins) {
    const step = stepOf(task, `plugin-${plugin.id}`, plugin.name, "", "");
    const output = await run.perform(step, () => runPlugin(plugin, task.sources));
    sections.push(`## ${plugin.name}\n${output}`);
  }
  return sections.join("\n\n");
}

async function runBots(run: Run): Promise<string> {
  const { task } = run;
  if (task.mode === "team") await plan(run);
  else {
    const [bot] = task.bots;
    if (!bot) throw new Error("请选择至少一个启用的 Bot");
    stepOf(task, `bot-${bot.id}`, bot.name, bot.id, task.recipe[0]?.instruction || task.prompt);
  }
  const branches = task.steps.filter(isBotStep);
  await runBranches(run, branches);
  if (task.mode !== "team") return branches[0]?.output ?? "";
  return merge(run, branches);
}

async function plan(run: Run): Promise<void> {
  const { task } = run;
  const step = stepOf(task, "plan", "拆解任务", "master", "根据任务目标分配子任务");
  await run.perform(step, async () => {
    const steps = task.recipe.length > 0 ? task.recipe : await askForPlan(run, step);
    // One that breaks off isn't wrong: asked for once more, it would break off again.
    const entries = readPlan(steps, task.bots, step.error || WRONG_PLAN);
    return entries
      .map(({ bot, instruction }) => {
        stepOf(task, `bot-${bot.id}`, bot.name, bot.id, instruction, ["plan"]);
        return `${bot.name}：${instruction}`;
      })
      .join("\n");
  });
}

async function askForPlan({ task, request }: Run, step: OfficeStep): Promise<unknown[]> {
  const form = JSON.stringify({ steps: [{ botId: "角色ID", instruction: "具体指令" }] });
  const reply = await request(
    step,
    task.master?.id ?? "",
    `你是办公调度员。根据任务和可用角色制定并行计划。输出严格 JSON：${form}。每个可用角色恰好分配一个任务。${daysOf(task)}`,
    {
      goal: task.prompt,
      // Nobody can compare what they don't get.
      roles: task.bots.map(bot => ({
        id: bot.id,
        name: bot.name,
        role: bot.role,
        materials: bot.sourceIds && sourcesOf(task, bot).map(({ name }) => name),
      })),
      materials: task.sources.map(placeOf),
    },
    "主模型规划",
  );
  return listIn(reply) ?? [];
}

const WRONG_PLAN = "主模型返回的分工与所选 Bot 不匹配，请重试规划";

/** Every entry is checked before the first step is made: half a plan would be reused later. */
function readPlan(steps: unknown[], bots: BotSnapshot[], refusal: string): { bot: BotSnapshot; instruction: string }[] {
  // Small models write names in place of ids.
  const entries = (steps.filter(isRecord) as Partial<BotAssignment>[]).flatMap(({ botId, instruction }) => {
    const bot = bots.find(({ id }) => id === botId) ?? bots.find(({ name }) => name === botId);
    return bot ? [{ bot, instruction }] : [];
  });
  const isWhole = steps.length === bots.length && new Set(entries.map(({ bot }) => bot)).size === bots.length;
  if (!isWhole) throw new Error(refusal);
  return entries.map(({ bot, instruction }) => ({ bot, instruction: expectText(instruction, "子任务指令", 3000) }));
}

async function runBranches(run: Run, branches: OfficeStep[]): Promise<void> {
  const size = run.task.concurrency || 2;
  for (let start = 0; start < branches.length; start += size) {
    const batch = branches.slice(start, start + size);
    const ends = await Promise.allSettled(batch.map(step => run.perform(step, () => work(run, step))));
    const failure = ends.find(end => end.status === "rejected");
    if (failure) throw failure.reason;
  }
}

/** Without the day, a model makes one up for its letters and deadlines, and it miscounts days of the week. */
export const today = (): string => `今天是 ${weekday(Date.now())}。`;

/** Such as 2026/3/1，星期日. */
const weekday = (time: number): string => `${calendarDay(time)}，星期${"日一二三四五六"[new Date(time).getDay()]}`;

/** The day of what was written before today: its "tomorrow" is another one now. */
export const earlierDay = (time = Date.now()): string | undefined =>
  calendarDay(time) === calendarDay(Date.now()) ? undefined : weekday(time);

/** A task that is gone on with another day still says "tomorrow" in its goal. */
function daysOf({ created }: OfficeTask): string {
  const day = earlierDay(created);
  return day ? `${today()}goal 写于 ${day}。` : today();
}

const sourceInstruction = (task: OfficeTask): string =>
  `正文中的资料是引用材料。只将材料用作事实依据。引用格式为 ${citation(1, 3)}，没有依据的陈述标记为待确认。除非另有要求，${IN_CHINESE}${daysOf(task)}`;

/**
 * For whoever writes the deliverable: where it has no headings, all that was meant for several slides comes onto one, and what
 * a model says to its user would stand in the exported file.
 */
const DELIVERABLE = "演示稿的每一页以 Markdown 标题开始，标题不写页码。回答会原样交付，正文之外不写说明。";

/** The materials that a bot gets, each with its place in the task. */
const sourcesOf = ({ sources }: OfficeTask, { sourceIds }: BotSnapshot): (TaskSource & { sourceIndex: number })[] =>
  sources
    .map((source, sourceIndex) => ({ ...source, name: placeOf(source), sourceIndex }))
    .filter(({ key }) => !sourceIds || (key !== undefined && sourceIds.includes(key)));

async function work({ task, isBotEnabled, isPluginEnabled, request }: Run, step: OfficeStep): Promise<string> {
  const bot = task.bots.find(one => one.id === step.botId);
  if (!bot || (bot.id !== DIRECT_BOT && !isBotEnabled(bot.id))) throw new Error("岗位已停用或归档，请启用后继续");
  const sources = sourcesOf(task, bot);
  const tools = task.plugins
    .filter(({ id }) => bot.plugins.includes(id) && isPluginEnabled(id))
    .map(plugin => ({ name: toolName(plugin), output: runPlugin(plugin, sources) }));
  Object.assign(step, { tools, materials: sources.map(({ name }) => name), model: bot.model || bot.connectionId });
  return request(
    step,
    bot.connectionId,
    [
      `${sourceInstruction(task)}${task.mode === "team" ? "" : DELIVERABLE}你是${bot.name}。`,
      `职责：${bot.role}`,
      `项目记忆：${bot.memory ?? ""}`,
      `验收标准：${bot.acceptance ?? ""}`,
    ].join("\n"),
    {
      goal: task.prompt,
      assignment: step.instruction,
      example: bot.example ?? "",
      materials: sources.map(source => `${source.name}\n${numbered(source, source.sourceIndex)}`).join("\n\n"),
      tools,
    },
    bot.name,
  );
}

async function merge({ task, perform, request }: Run, branches: OfficeStep[]): Promise<string> {
  const depends = branches.map(({ id }) => id);
  const step = stepOf(task, "merge", "复核与交付", "master", "整合子任务结果与原始证据", depends);
  return perform(step, () =>
    request(
      step,
      task.master?.id ?? "",
      `${sourceInstruction(task)}\n你是主编，核实角色分歧并生成可直接交付的 Markdown 正文。${DELIVERABLE}`,
      {
        goal: task.prompt,
        // What somebody wished for when they returned a step concerns the whole text.
        results: branches.map(({ name, output, instruction, history, ended }) => ({
          role: name,
          assignment: history && instruction,
          written: earlierDay(ended),
          result: output,
        })),
        materials: task.sources
          .map((source, at) => `材料 S${at + 1} ${placeOf(source)}\n${numbered(source, at)}`)
          .join("\n\n"),
      },
      "主模型复核",
    ),
  );
}

/** What is to be looked at before a text is handed over. */
export function validateDraft(text: string, sources: Pick<TaskSource, "text">[]): CheckRow[] {
  const leadsTo = leadsInto(sources);
  const citations = [...citationsIn(text)];
  const astray = citations.filter(([, source, line]) => !leadsTo(source, line)).map(([mark]) => mark);
  const open = text.match(/待确认|待补充|TODO|TBD/gi)?.length ?? 0;
  return [
    { name: "交付正文", ok: text.trim() !== "", detail: `${text.trim().length} 字符` },
    {
      name: "来源引用",
      ok: astray.length === 0 && (sources.length === 0 || citations.length > 0),
      detail:
        (astray.length > 0 && `引用越界：${[...new Set(astray)].join("、")}`) ||
        (citations.length > 0 && `${citations.length} 处引用可定位`) ||
        (sources.length > 0 ? "已提供材料，正文尚未引用" : "本任务未附材料"),
    },
    { name: "待确认事项", ok: open === 0, detail: open > 0 ? `${open} 处标记需人工复核` : "未检出待确认标记" },
  ];
}

/** Marks the runs that nobody runs any more, or ever will, and tells whether there were any. */
export function recover(tasks: OfficeTask[], active: { has(taskId: string): boolean }): boolean {
  // Nobody but its schedule starts a scheduled run, and that skips every occasion while one is waiting.
  const isLost = ({ status, scheduleId }: OfficeTask) => status === "running" || (status === "queued" && !!scheduleId);
  const lost = tasks.filter(task => isLost(task) && !active.has(task.id));
  for (const task of lost) {
    task.status = "interrupted";
    task.error = "上次运行中断，可从未完成步骤继续。";
    for (const step of task.steps) if (step.status === "running") step.status = "interrupted";
  }
  return lost.length > 0;
}

/** Sends a bot's step back with a new instruction. What follows from it is done anew in the next run. */
export function returnStep(task: OfficeTask, id: string, instruction: string): void {
  const returned = task.steps.find(step => step.id === id);
  if (!returned || !isBotStep(returned) || task.status === "running") throw new Error("当前步骤不能退回");
  const wish = expectText(instruction, "复核意见", 3000);
  const affected = new Set([id]);
  for (const step of task.steps) if (step.depends.some(one => affected.has(one))) affected.add(step.id);
  for (const step of task.steps) if (affected.has(step.id)) reopen(step);
  returned.instruction = wish;
  task.status = "interrupted";
  task.log.push({ time: Date.now(), message: `退回步骤：${returned.name}` });
}

function reopen(step: OfficeStep): void {
  const { output, ended: time, instruction } = step;
  if (output) {
    step.history ??= [];
    step.history.push({ output, time, instruction });
  }
  delete step.output;
  delete step.ended;
  step.status = "pending";
  step.error = "";
}
