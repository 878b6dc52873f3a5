import { mediumType } from "../../contract/guest";
import { usableMediaModel } from "../../contract/model-address";
import type {
  ExportFormat,
  Office,
  OfficePost,
  OfficeStep,
  OfficeTask,
  OfficeVersion,
  TaskExport,
  TaskMedia,
  TaskSource,
  WriteBack,
  WrittenRevision,
} from "../../contract/office";
import { keepEntries, topmostDialog } from "../../kit/dialogs";
import { failureText } from "../../kit/failures";
import { entry, numberField, option, selectField, textField, tick, trimmedEntry } from "../../kit/form-fields";
import { type Acts, fill, html, type Markup } from "../../kit/markup";
import { pictureAddress } from "../../kit/picture-address";
import { withoutEmphasis } from "../../kit/reply-text";
import { redraw } from "../../kit/world-redraw";
import { button, dotted, mediaUrl } from "../../kit/world-ui";
import { withEmbeddedMedia } from "../../story/embedded-media";
import { startOf } from "../../story/plain-text";
import { citation, linesOf, renderCitations, withoutCitations } from "./citations";
import { readAgain, sourceBlock } from "./office-context";
import { showDiff } from "./office-diff";
import { documentMarkup } from "./office-document";
import { earlierDay, returnStep, validateDraft } from "./office-engine";
import { scheduleDialog, teachDialog } from "./office-flows";
import type { OfficePage, TaskTab, ViewState } from "./office-page";
import { mayReplaceDraft } from "./office-spare";
import { badge, date, modeName, userText } from "./office-view";

/** The open task, which counts only in its own workspace. */
export const openTask = ({ store, ui }: Pick<OfficePage, "store" | "ui">): OfficeTask | undefined =>
  store.tasks.find(({ id, workspaceId }) => id === ui.taskId && workspaceId === store.workspaceId);

const tabs: [key: TaskTab, label: string][] = [
  ["result", "交付草稿"],
  ["steps", "执行记录"],
  ["sources", "任务与来源"],
];

const canGoOn = ({ status }: OfficeTask): boolean => ["queued", "failed", "cancelled", "interrupted"].includes(status);

export function taskPage(task: OfficeTask, { taskTab }: Pick<ViewState, "taskTab">): Markup {
  const { id, title, mode, created, calls, budget, status, error } = task;
  const pages = { result: resultTab, steps: stepsTab, sources: sourcesTab };
  return html`<article class="of-taskpage" data-key="${id}">
    <header class="of-taskhead">
      <div>
        <button type="button" class="wr-btn text" data-act="back"><span aria-hidden="true">‹</span> <span>返回任务</span></button>
        <p role="status">${badge(status)}</p>
        <h2 class="of-title" translate="no">${title}</h2>
        <p class="l-muted">${dotted(html`<span>${modeName[mode]}</span>`, date(created), html`<span>模型调用</span> <span dir="ltr">${calls} / ${budget}</span>`)}</p>
      </div>
      <div class="ui-actions">
        ${status === "running" && button("cancel", "取消执行", id, "")}
        ${canGoOn(task) && button("retry", "继续执行", id, "primary")}
        ${button("copy", "复制任务", id, "")}
      </div>
    </header>
    ${!!error && html`<p class="ui-error" role="alert">${error}</p>`}
    <div class="of-tabs" role="tablist">${tabs.map(
      ([key, label]) =>
        html`<button type="button" role="tab" data-act="task-tab" data-id="${key}" aria-selected="${key === taskTab}" tabindex="${key === taskTab ? 0 : -1}">${label}</button>`,
    )}</div>
    ${status === "running" && html`<div class="ui-tide"></div>`}
    <div class="of-tabpage" role="tabpanel" data-key="${taskTab}">${pages[taskTab](task)}</div>
  </article>`;
}

const numberOf = ({ versions }: OfficeTask, versionId: string): number =>
  versions.findIndex(({ id }) => id === versionId) + 1;

/** Files of the user into which a text can be written back. */
const writableSources = ({ sources }: OfficeTask): TaskSource[] =>
  sources.filter(({ token, path }) => token && !/\.(docx|xlsx|pptx)$/i.test(path));

function resultTab(task: OfficeTask): Markup {
  const version = task.versions.at(-1);
  return html`<div class="of-columns">
    <section>${version ? draftSheet(task, version) : noDraft(task)}</section>
    <aside class="of-context">
      ${checkResult(task)}${writeBacks(task)}${exportList(task)}
      ${task.steps.length > 0 && html`<section><h2>执行记录</h2>${stepList(task)}</section>`}
    </aside>
  </div>`;
}

const noDraft = ({ status }: OfficeTask): Markup => html`<div class="of-nodraft">
  <h2>${status === "running" ? "正在执行任务" : "尚未生成交付草稿"}</h2>
  <p class="l-muted">各步骤的中间结果可在执行记录中查看。</p>
</div>`;

/** One primary button at a time: a task that can go on has it at its head. */
function draftSheet(task: OfficeTask, { id: versionId, origin, time }: OfficeVersion): Markup {
  const { id, flowId, media = [] } = task;
  return html`
    <header class="of-drafthead">
      <h2 class="ui-hidden">交付草稿</h2>
      <span class="l-muted">${dotted(html`<span>${origin}</span>`, date(time))}</span>
      <div class="ui-actions">
        ${button("edit-version", "编辑", id, "text")}
        ${button("diff", "版本差异", id, "text")}
        ${button("export", "导出文件", id, canGoOn(task) ? "" : "primary")}
      </div>
    </header>
    <div class="of-output" translate="no" data-long="version ${versionId}"></div>
    <div class="of-row">
      ${button("validate", "运行交付检查", id, "text")}
      ${button("teach", "教给 Bot", id, "text")}
      ${!!flowId && button("schedule", "设置定时", id, "text")}
      ${writableSources(task).length > 0 && button("apply", "比较并写回材料", id, "text")}
    </div>
    <section class="of-part">
      <header class="of-sidehead"><h3>配图与讲解</h3><div class="ui-actions">
        ${button("make-visual", "制作配图", "", "text")}${button("make-audio", "制作讲解音频", "", "text")}
      </div></header>
      ${media.map(
        item => html`<div class="of-item" data-key="${item.id}">
          <p>${dotted(userText(item.title), `稿件 v${numberOf(task, item.version)}`)}</p>
          ${button("preview-media", "预览", item.id, "text")}${button("save-media", "另存", item.id, "text")}
        </div>`,
      )}
    </section>`;
}

function checkResult(task: OfficeTask): Markup | false {
  const check = task.checks?.at(-1);
  return (
    !!check &&
    html`<section class="of-checks"><h2>上次交付检查</h2>
      ${check.rows.map(
        ({ name, ok, detail }) =>
          html`<p><span>${name}</span><span class="of-status ${ok ? "done" : "failed"}">${ok ? "通过" : "需复核"}</span><small>${detail}</small></p>`,
      )}
      <p class="l-muted"><span>检查版本</span> ${dotted(numberOf(task, check.version), date(check.time))}</p>
    </section>`
  );
}

const writeBacks = ({ applies = [] }: OfficeTask): Markup | false =>
  applies.length > 0 &&
  html`<section><h2>工作区修订</h2>${applies.map(
    ({ id, name, time, restored }) => html`<div class="of-item" data-key="${id}">
      <p>${dotted(userText(name), date(time))}</p>
      ${restored ? html`<span class="l-muted">已还原</span>` : button("restore-file", "还原原文", id, "text")}
    </div>`,
  )}</section>`;

const exportList = ({ exports }: OfficeTask): Markup | false =>
  exports.length > 0 &&
  html`<section><h2>已导出文件</h2>${exports.map(
    ({ id, name }) => html`<div class="of-item" data-key="${id}">
      <p translate="no">${name}</p>${button("reveal", "在文件夹中显示", id, "text")}
    </div>`,
  )}</section>`;

/** Each step and the log are drawn by themselves: a run changes one of them at a time, every moment. */
const stepList = ({ steps }: OfficeTask): Markup =>
  html`<div class="of-steps">${steps.map(({ id }) => html`<details data-key="${id}" data-part="${id}"></details>`)}</div>`;

function stepPart(task: OfficeTask, step: OfficeStep): Markup {
  const { id, name, instruction, depends, status, error, tools = [], model, started = 0, ended, output } = step;
  const nameOf = (stepId: string) => task.steps.find(one => one.id === stepId)?.name ?? stepId;
  const duration = ended ? `${Math.max(0, Math.round((ended - started) / 1000))} 秒` : status === "running" && "运行中";
  return html`<summary><b translate="no">${name}</b>${badge(status)}</summary>
    <div class="of-step">
      ${!!instruction && html`<p class="of-instruction" translate="no">${instruction}</p>`}
      ${depends.length > 0 && html`<p class="l-muted">前置步骤 · ${userText(depends.map(nameOf).join("、"))}</p>`}
      ${tools.length > 0 && html`<p class="l-muted">已调用插件 · ${userText(tools.map(tool => tool.name).join("、"))}</p>`}
      ${!!error && html`<p class="ui-error">${error}</p>`}
      ${!!model && html`<p class="l-muted">${dotted(html`<span>模型</span>`, userText(model), duration)}</p>`}
      ${!!output && html`<div class="of-result" translate="no" data-long="step ${id} ${ended}"></div>`}
      ${id.startsWith("bot-") && task.status !== "running" && html`<p>${button("return-step", "退回此步骤", id, "text")}</p>`}
    </div>`;
}

const stepsTab = (task: OfficeTask): Markup => html`<div class="of-record">
  ${task.steps.length > 0 && stepList(task)}
  <section class="of-part"><h3>运行日志</h3>
    <ol class="of-log" data-part="log"></ol>
  </section>
</div>`;

const logPart = ({ log }: OfficeTask): Markup =>
  html`${log.map(({ time, message }) => html`<li><time>${date(time)}</time> ${userText(message)}</li>`)}`;

function sourcesTab({ prompt, master, bots, sources }: OfficeTask): Markup {
  const models = [
    ...(master?.id ? [html`<span>主模型</span> · ${userText(`${master.name} ${master.model}`)}`] : []),
    ...bots.map(bot => userText(`${bot.name} · ${bot.connectionName ?? bot.connectionId} ${bot.model ?? ""}`)),
  ];
  return html`<div class="of-record">
    <section><h3>任务目标</h3><p class="of-goal" translate="no">${prompt}</p></section>
    <section><h3>模型配置快照</h3><p class="l-muted">${
      models.length > 0 ? models.map((model, at) => html`${at > 0 && " / "}${model}`) : "本地整理"
    }</p></section>
    <section><h3>来源快照</h3>
      ${sources.length === 0 && html`<p class="l-muted">本任务没有附加材料。</p>`}
      ${sources.map(
        ({ name, path, text }, at) => html`<details class="of-source" data-key="${at}">
          <summary><b translate="no">${citation(at + 1)} ${name}</b><span class="l-muted">${text.length} 字符</span></summary>
          <p class="l-muted">${path ? userText(path) : "粘贴材料"}</p>
          <pre translate="no" data-long="source ${at}"></pre>
        </details>`,
      )}
    </section>
  </div>`;
}

/** Draws what the open task's page leaves room for. */
export function drawParts(area: ParentNode, task: OfficeTask): void {
  for (const place of area.querySelectorAll<HTMLElement>("[data-part]")) {
    const step = task.steps.find(({ id }) => id === place.dataset.part);
    if (step) place.dataset.status = step.status;
    redraw(place, step ? stepPart(task, step) : logPart(task));
  }
  drawLongTexts(area, task);
}

/** Long texts are drawn when they can be seen, and again only when they are others. */
function drawLongTexts(area: ParentNode, task: OfficeTask): void {
  for (const element of area.querySelectorAll<HTMLElement>("[data-long]")) {
    const name = element.dataset.long ?? "";
    if (element.dataset.drawn === name || element.closest("details:not([open])")) continue;
    element.dataset.drawn = name;
    fill(element, longText(task, name));
  }
}

function longText({ versions, steps, sources }: OfficeTask, name: string): Markup {
  const [kind, id] = name.split(" ");
  if (kind === "source") return html`${numberedLines(sources[Number(id)]?.text ?? "").join("\n")}`;
  const text =
    kind === "version" ? versions.find(one => one.id === id)?.text : steps.find(one => one.id === id)?.output;
  return documentMarkup(text ?? "", renderCitations(sources));
}

/** An ideographic space keeps the numbers clear of the text. */
const numberedLines = (text: string): string[] => linesOf(text).map((line, at) => `${at + 1}\u3000${line}`);

const formats: [ExportFormat, string][] = [
  ["md", "Markdown 文稿"],
  ["docx", "Word 文档"],
  ["xlsx", "Excel 表格"],
  ["pptx", "PowerPoint 演示稿"],
  ["csv", "CSV 表格"],
  ["txt", "纯文本"],
];

export function taskActs(page: OfficePage): Acts {
  const { ctx, popup, ask, change, runs } = page;
  /** For buttons that name their task: the list of flows has them too. */
  const onNamed = (act: (task: OfficeTask) => unknown) => (id: string) => {
    const task = page.store.tasks.find(one => one.id === id);
    return task && act(task);
  };
  /** For what belongs to the open task, and to a deliverable that is there. */
  const onTask = (act: (task: OfficeTask, id: string) => unknown) => (id: string) => {
    const task = openTask(page);
    return task && act(task, id);
  };
  const onDraft = (act: (task: OfficeTask, version: OfficeVersion, id: string) => unknown) =>
    onTask((task, id) => {
      const version = task.versions.at(-1);
      return version && act(task, version, id);
    });

  return {
    cancel: id => runs.active.get(id)?.abort(),
    reveal: id => ask("reveal", { id }),
    retry: onTask(task => goOn(page, task)),
    copy: onTask(task => copyTask(page, task)),
    "return-step": onTask((task, id) => returnToStep(page, task, id)),
    cite: onTask((task, place) => showCitation(page, task, place)),
    teach: onNamed(task => teachDialog(task, page)),
    schedule: onNamed(task => scheduleDialog(task, page)),
    "edit-version": onTask(async task => {
      const isKept = await keepCorrections(page, task);
      editVersion(page, task);
      // In front of the dialog.
      if (isKept) ctx.toast("先前没有保存的修改已存为较早的版本，可在「版本差异」中查看。");
    }),
    diff: onTask(async task => {
      await keepCorrections(page, task);
      compareVersions(page, task);
    }),
    export: onDraft((task, version) => exportVersion(page, task, version)),
    apply: onDraft((task, version) => writeBack(page, task, version)),
    "make-visual": onDraft((task, version) => makeMedia(page, task, version, "image")),
    "make-audio": onDraft((task, version) => makeMedia(page, task, version, "audio")),

    validate: onDraft(async (task, version) => {
      const rows = validateDraft(version.text, task.sources);
      const check = { time: Date.now(), version: version.id, rows };
      await change(task, ({ checks = [] }) => ({ checks: [...checks, check] }));
      ctx.toast("交付检查已完成");
    }),

    "restore-file": onTask(async (task, id) => {
      const applied = task.applies?.find(one => one.id === id);
      const restored = applied && (await ask("restoreRevision", { workspaceId: task.workspaceId, revisionId: id }));
      if (!restored) return;
      if ("beside" in restored) return ctx.toast(`原文已另存为 ${restored.beside}`);
      await change(applied, { restored: true });
      ctx.toast("已还原原文");
    }),

    "preview-media": onTask((task, id) => {
      const item = mediaOf(task, id);
      popup(
        userText(item.title),
        html`<div class="of-media">${player(item)}</div>
          <details><summary>生成时的文稿</summary><p class="of-goal" translate="no">${item.copy}</p></details>`,
      );
    }),

    "save-media": onTask(async (task, id) => {
      const { title, url, version } = mediaOf(task, id);
      const file = await ask("exportMedia", {
        workspaceId: task.workspaceId,
        title,
        url: await withEmbeddedMedia(url),
      });
      if (file) await keepExport(page, task, version, file);
    }),
  };
}

/** Shows how the task is worked on, and then what came of it, unless somebody is reading one of its steps. */
export async function runInSight({ ctx, runs, ui, show, render }: OfficePage, task: OfficeTask): Promise<void> {
  // What was opened while its last run was looked into doesn't count as being read.
  if (ui.taskTab !== "steps") ui.folds = new Set([...ui.folds].filter(fold => !fold.includes(task.id)));
  show({ page: "work", taskId: task.id, taskTab: "steps" });
  await runs.launchOfficeTask(ctx, task);
  const isWatched = ui.page === "work" && ui.taskId === task.id && ui.taskTab === "steps";
  if (task.status !== "completed" || !isWatched || ctx.root.querySelector(".of-steps details[open]")) return;
  ui.taskTab = "result";
  render();
}

function goOn(page: OfficePage, task: OfficeTask): void {
  const { popup, change } = page;
  const { calls, budget } = task;
  const body = html`<div class="of-form">
    <p>已完成步骤将复用。当前已调用 ${calls} 次。</p>
    ${correctionsNote(page, task)}
    ${numberField("budget", "累计模型调用上限", Math.min(40, Math.max(budget, calls + 3)), Math.max(1, calls), 40)}
  </div>`;
  popup("继续未完成的步骤", body, "继续执行", async form => {
    await change(task, { budget: Number(entry(form, "budget")) });
    void runInSight(page, task);
  });
}

/** A run writes its draft from what its steps gave, and knows nothing of what somebody has changed in the last one. */
const correctionsNote = (page: OfficePage, { versions }: OfficeTask): Markup | false =>
  versions.slice(-1).some(version => version.origin === "人工修订" || hasUnsaved(page, version)) &&
  html`<p>新草稿不含你做过的修改，改过的版本可在「版本差异」中查看。</p>`;

/** Whether the form on a version holds a text that nobody has saved. */
const hasUnsaved = ({ ctx }: OfficePage, { id }: OfficeVersion): boolean =>
  Object.entries(ctx.db.settings.unsentEntries ?? {}).some(
    ([form, { text }]) => form.startsWith(`${id},`) && !!text?.text.trim(),
  );

const unsavedNote = (page: OfficePage, version: OfficeVersion): Markup | false =>
  hasUnsaved(page, version) && html`<p>「编辑」中还有未保存的修改，不会写进文件。</p>`;

function copyTask(page: OfficePage, task: OfficeTask): void {
  const { ctx, store, popup, show } = page;
  const { versions } = task;
  const body = html`<div class="of-form">
    ${textField("prompt", "新任务目标", { required: true, max: 6000, rows: 5, face: "hand", value: task.template ?? task.prompt })}
    ${versions.length > 0 && tick("draft", "附加上一次交付草稿，继续讨论或修订")}
  </div>`;
  const box = popup("复制任务", body, "打开新草稿", async form => {
    if (!(await mayReplaceDraft(page))) throw new Error("正在写的任务还在，没有打开新草稿。");
    const last = form.has("draft") && versions.at(-1);
    const sources = grantedSources(store, task);
    // Whoever revises a text again and again would send several as the last one.
    if (last) for (const source of sources) source.name = source.name.replace(/^上一轮(?=交付稿)/, "更早的");
    // Everybody gets it, also those who see only some of the materials.
    const key = crypto.randomUUID();
    const day = last && earlierDay(last.time);
    if (last) sources.push({ name: `上一轮交付稿${day ? `（${day}）` : ""}`, text: last.text, path: "", key });
    const own = task.bots.filter(({ id }) => store.bots.some(bot => bot.id === id));
    await ctx.writes.change(page.draft(), {
      sources: sourceBlock(sources),
      prompt: entry(form, "prompt"),
      master: task.master?.id ?? "",
      botIds: own.length > 0 ? own.map(({ id }) => id) : undefined,
      sourceScopes: Object.fromEntries(
        own.flatMap(({ id, sourceIds }) => (sourceIds ? [[id, last ? [...sourceIds, key] : sourceIds]] : [])),
      ),
      mode: task.mode,
      budget: task.budget,
      concurrency: task.concurrency,
      minutes: task.minutes,
      maxTokens: task.maxTokens,
      flowId: task.flowId || undefined,
    });
    show({ page: "work", taskId: "" });
  });
  keepEntries(ctx, box, task.id);
}

/** What a companion has read was granted to its post, and is read by that grant again. */
function grantedSources({ appointments = [] }: Office, { appointmentId, sources }: OfficeTask): TaskSource[] {
  const post = appointments.find(({ id }) => id === appointmentId);
  const files = post?.sources.filter(source => source.file === true) ?? [];
  return sources.map(source => ({ token: files.find(({ path }) => path === source.path)?.token, ...source }));
}

function returnToStep(page: OfficePage, task: OfficeTask, id: string): void {
  const step = task.steps.find(one => one.id === id);
  if (!step) return;
  const body = html`<div class="of-form">
    ${textField("wish", "修订要求", { required: true, max: 3000, rows: 5, face: "hand", value: step.instruction })}
    <p class="s-note">这个步骤及其下游会重新运行。其他已交付的岗位结果将复用。${task.sources.length > 0 && task.versions.length > 0 && "材料沿用先前读到的内容。"}</p>
    ${correctionsNote(page, task)}
  </div>`;
  const box = page.popup(html`退回 ${userText(step.name)}`, body, "退回并继续", async form => {
    await page.change(task, before => {
      const returned = structuredClone(before);
      returnStep(returned, id, entry(form, "wish"));
      return returned;
    });
    void runInSight(page, task);
  });
  keepEntries(page.ctx, box, `${task.id} ${step.id}`);
}

const keepExport = (
  { change }: OfficePage,
  task: OfficeTask,
  version: string,
  file: Omit<TaskExport, "time" | "version">,
) => change(task, ({ exports }) => ({ exports: [{ ...file, version, time: Date.now() }, ...exports] }));

function exportVersion(page: OfficePage, task: OfficeTask, version: OfficeVersion): void {
  const { ctx, popup, ask } = page;
  const plain = withoutCitations(version.text, task.sources);
  const body = html`<div class="of-form">
    ${selectField("format", "文件格式", html`${formats.map(([format, label]) => option(format, label))}`)}
    <p class="s-note">Excel 按 Markdown 表格或制表符分列。PowerPoint 按 Markdown 标题分页，长段落自动续页。</p>
    ${plain !== version.text && tick("plain", "不写入资料引用，例如 [S1:L2]")}
    ${unsavedNote(page, version)}
  </div>`;
  popup("导出交付文件", body, "选择保存位置", async form => {
    const { workspaceId, title } = task;
    const format = entry(form, "format") as ExportFormat;
    const text = entry(form, "plain") ? plain : version.text;
    const file = await ask("export", { workspaceId, title, format, text });
    if (!file) return false;
    await keepExport(page, task, version.id, file);
    return ctx.toast(`已导出 ${file.name}`);
  });
}

function showCitation({ popup }: OfficePage, { sources }: OfficeTask, place: string): void {
  const [number = 0, line = 0] = place.split(",").map(Number);
  const source = sources[number - 1];
  if (!source) return;
  const first = Math.max(0, line - 3);
  const lines = numberedLines(source.text).slice(first, line + 2);
  popup(
    userText(source.name),
    html`<p class="l-muted">来源 S${number} · 第 ${line} 行</p>
      <div class="of-lines" translate="no">${lines.map((text, at) =>
        first + at + 1 === line ? html`<p><mark>${text}</mark></p>` : html`<p>${text}</p>`,
      )}</div>`,
  );
}

/**
 * The form opens on the newest version. What was left in it on an earlier one comes to stand behind that among the
 * versions, and a rule beside it goes along into the form.
 */
async function keepCorrections({ ctx, change }: OfficePage, task: OfficeTask): Promise<boolean> {
  const { settings } = ctx.db;
  const before = task.versions;
  for (const [form, { text: left, ...others }] of Object.entries(settings.unsentEntries ?? {})) {
    const { versions } = task;
    const at = versions.slice(0, -1).findIndex(({ id }) => form.startsWith(`${id},`));
    if (at < 0) continue;
    const text = left?.text.trim();
    if (text) await change(task, () => ({ versions: task.versions.toSpliced(at + 1, 0, correctionOf(text)) }));
    const newestForm = [versions.at(-1)?.id, ...form.split(",").slice(1)].join();
    await ctx.writes.change(settings, () => {
      const forms = Object.entries(settings.unsentEntries ?? {});
      const moved = forms.map(([name, fields]) => (name === form ? [newestForm, others] : [name, fields]));
      return { unsentEntries: Object.fromEntries(moved) };
    });
  }
  return task.versions !== before;
}

const correctionOf = (text: string): OfficeVersion => ({
  id: crypto.randomUUID(),
  time: Date.now(),
  origin: "人工修订",
  text,
});

function editVersion({ ctx, store, popup, render }: OfficePage, task: OfficeTask): void {
  const version = task.versions.at(-1);
  if (!version) return;
  const post = store.appointments?.find(({ id }) => id === task.appointmentId);
  const body = html`<div class="of-form">
    ${textField("text", "正文", { required: true, max: 180_000, rows: 15, face: "book", value: version.text })}
    ${
      post &&
      html`${selectField("scope", "如何保存修改", html`${option("task", "只改本次")}${option("job", "以后这个项目也这样做")}`)}
      <div class="of-rule">${textField("rule", "要记住的工作规范", {
        max: 3000,
        rows: 2,
        face: "hand",
        placeholder: "例如：周报先列风险，再列负责人。",
      })}</div>`
    }
  </div>`;
  const box = popup("编辑交付草稿", body, "保存新版本", async form => {
    const text = trimmedEntry(form, "text");
    await ctx.writes.turn(writes => {
      const { appointments } = store;
      const { versions, appointmentRevision, bots } = task;
      const isNew = text !== "" && text !== versions.at(-1)?.text;
      const correction = isNew && correctionOf(text);
      if (post && entry(form, "scope") === "job") {
        const taught = withRule(appointments, post, trimmedEntry(form, "rule"));
        store.appointments = appointments?.map(one => (one === post ? taught : one));
        // The task goes on working by a post that it has changed itself.
        if (appointmentRevision === post.revision) {
          task.appointmentRevision = taught.revision;
          task.bots = bots.map(bot => ({ ...bot, memory: taught.preference }));
        }
      }
      // A run may add its own at any moment.
      if (correction) versions.push(correction);
      const undo = () => {
        task.versions = versions.filter(one => one !== correction);
        Object.assign(task, { appointmentRevision, bots });
        store.appointments = appointments;
      };
      return writes.saveOrUndo(undo, [task, "versions", "appointmentRevision", "bots"], [store, "appointments"]);
    });
    render();
  });
  box.classList.add("of-wide");
  keepEntries(ctx, box, version.id);
}

/** A post with one more standing rule. */
function withRule(posts: OfficePost[] = [], post: OfficePost, rule: string): OfficePost {
  if (!posts.includes(post)) throw new Error("岗位已变更，请重新打开。");
  if (!rule) throw new Error("请填写要记住的工作规范。");
  const preference = post.preference ? `${post.preference}\n${rule}` : rule;
  if (preference.length > 3000) throw new Error("岗位规范已满，请先到岗位设置整理。");
  return { ...post, preference, revision: post.revision + 1 };
}

function compareVersions({ popup }: OfficePage, { versions }: OfficeTask): void {
  if (versions.length < 2) {
    popup("版本差异", html`<p>目前共有一个版本。编辑草稿后，可在此比较前后变化。</p>`);
    return;
  }
  const choices = (chosen: number) =>
    html`${versions.map(({ origin, time }, at) => option(at, `第 ${at + 1} 版 · ${origin} · ${date(time)}`, at === chosen, "no"))}`;
  const box = popup(
    "版本差异",
    html`<div class="of-fields">
        ${selectField("before", "原版本", choices(versions.length - 2))}
        ${selectField("after", "对照版本", choices(versions.length - 1))}
      </div>
      <div class="of-compare"></div>`,
  );
  const textOf = (name: string) => versions[Number(chosenIn(box, name))]?.text ?? "";
  compareIn(box, () => showDiff(textOf("before"), textOf("after")));
}

const chosenIn = (box: HTMLElement, name: string): string =>
  box.querySelector<HTMLSelectElement>(`select[name=${name}]`)?.value ?? "";

/** Shows a comparison in a dialog, and another one whenever something else is chosen. */
function compareIn(box: HTMLDialogElement, compare: () => Markup): void {
  const draw = () => {
    const area = box.querySelector(".of-compare");
    if (area) fill(area, compare());
  };
  box.classList.add("of-wide");
  box.addEventListener("change", draw);
  draw();
}

async function writeBack(page: OfficePage, task: OfficeTask, version: OfficeVersion): Promise<void> {
  const { ctx, popup, ask, change } = page;
  const { workspaceId } = task;
  const { text } = version;
  // As they are on disk now: others write in them too.
  const reads = await Promise.allSettled(writableSources(task).map(file => readAgain(ask, workspaceId, [file])));
  const files = reads.flatMap(read => (read.status === "fulfilled" ? read.value : []));
  // Some drives take long, and whoever has gone on, or pressed again, wants nothing to open by itself.
  if (ctx.root.hidden || openTask(page) !== task || topmostDialog()) return;
  const missing = reads.flatMap(read => (read.status === "rejected" ? failureText(read.reason) : []));
  if (files.length === 0) throw new Error(missing.join(""));
  const body = html`<div class="of-form">
    ${selectField("file", "工作区原文件", html`${files.map(({ path }, at) => option(at, path, at === 0, "no"))}`)}
    ${missing.map(sentence => html`<p class="ui-error">${sentence}</p>`)}
    <p class="s-note">本次修改用当前交付稿替换所选文件的全部正文。保留原文以供还原。</p>
    ${unsavedNote(page, version)}
    <div class="of-compare"></div>
  </div>`;
  const box = popup("比较并写回材料", body, "确认差异并继续", async form => {
    const { token = "", name = "" } = files[Number(entry(form, "file"))] ?? {};
    const noted: WriteBack = { id: crypto.randomUUID(), name, hash: "", time: Date.now(), version: version.id };
    // Before the file changes: whatever ends the application then, there is a way back.
    await change(task, ({ applies = [] }) => ({ applies: [noted, ...applies] }));
    let written: WrittenRevision | null = null;
    try {
      written = await ask("applyRevision", { workspaceId, id: noted.id, token, text });
    } finally {
      if (written) await change(noted, written);
      else await change(task, ({ applies }) => ({ applies: applies?.filter(one => one !== noted) }));
    }
    if (!written) return false;
    return ctx.toast("文件修订已应用");
  });
  compareIn(box, () => {
    const file = files[Number(chosenIn(box, "file"))];
    // The host keeps the file's own line ends, so they are no difference.
    return showDiff(linesOf(file?.text ?? "").join("\n"), text);
  });
}

const mediaWords = {
  image: { service: "图像", title: "制作配图", name: "配图", copy: "要发送的画面描述" },
  audio: { service: "配音", title: "制作讲解音频", name: "讲解", copy: "要发送的讲解稿" },
};

function makeMedia(
  { ctx, popup, change }: OfficePage,
  task: OfficeTask,
  draft: OfficeVersion,
  kind: TaskMedia["kind"],
): void {
  const { id: version } = draft;
  // Whoever paints or speaks would take its citations and stars for words.
  const text = withoutEmphasis(withoutCitations(draft.text, task.sources));
  const words = mediaWords[kind];
  // A narration reads this version. A picture is described in words of its own, which are there for the next one too.
  const isPicture = kind === "image";
  const binding = usableMediaModel(ctx.db.settings, kind);
  if (!binding) {
    ctx.openSettings("models");
    ctx.toast(`请设置${words.service}服务和模型名称。`);
    return;
  }
  const body = html`<div class="of-form">
    ${textField("title", "素材名称", { required: true, max: 120, value: startOf(`${task.title} · ${words.name}`, 120) })}
    ${textField("copy", words.copy, {
      required: true,
      max: 32_000,
      rows: 8,
      face: "book",
      value: startOf(text, 32_000),
      isProposed: isPicture,
    })}
    ${kind === "audio" && textField("voice", "音色 ID", { max: 160, value: "alloy" })}
    <p class="s-note">将使用 ${userText(binding.model)} 生成。请核对上方文本，服务按所选连接计费。</p>
    <p class="of-progress" role="status"></p>
  </div>`;
  const handle = new AbortController();
  const box = popup(words.title, body, "生成", async form => {
    const [title, copy] = [trimmedEntry(form, "title"), trimmedEntry(form, "copy")];
    if (!title || !copy) throw new Error("请填写素材名称和正文。");
    const progress = box.querySelector(".of-progress") as HTMLElement;
    progress.textContent = "正在生成…";
    try {
      const { signal } = handle;
      const { dataUrl: url } = await ctx.api.generateMessageMedia(
        isPicture
          ? { signal, kind, prompt: copy }
          : { signal, kind, text: copy, voice: trimmedEntry(form, "voice") || undefined },
      );
      if (signal.aborted) return;
      const item: TaskMedia = { id: crypto.randomUUID(), kind, title, version, time: Date.now(), url, copy };
      await change(task, ({ media = [] }) => ({ media: [item, ...media] }));
      ctx.toast("素材已保存，可预览或另存。");
    } catch (error) {
      if (!handle.signal.aborted) throw error;
    } finally {
      progress.textContent = "";
    }
  });
  keepEntries(ctx, box, isPicture ? task.id : version);
  box.addEventListener("close", () => handle.abort());
}

function mediaOf({ media = [] }: OfficeTask, id: string): TaskMedia {
  const item = media.find(one => one.id === id);
  if (!item) throw new Error("找不到这份素材。");
  return item;
}

function player({ url, title }: TaskMedia): Markup {
  const type = mediumType(url) ?? "";
  const picture = /^image\/(png|jpeg|webp|gif)$/.test(type) && mediaUrl(url);
  if (picture) return html`<img src="${pictureAddress(picture)}" alt="${title}">`;
  const sound = /^audio\/(mpeg|wav|ogg|mp4)$/.test(type) && mediaUrl(url, "audio");
  if (sound) return html`<audio src="${pictureAddress(sound)}" controls></audio>`;
  throw new Error("素材无法预览。");
}
