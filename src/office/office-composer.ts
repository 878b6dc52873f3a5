import type { Settings } from "../../contract/library";
import type {
  BotAssignment,
  Office,
  OfficeBot,
  OfficeTask,
  TaskDraft,
  TaskMode,
  TaskSource,
} from "../../contract/office";
import { keepEntries } from "../../kit/dialogs";
import { entries, entry, numberField, option, textField, tick, trimmedEntry } from "../../kit/form-fields";
import { icon } from "../../kit/icons";
import { type Acts, html, type Markup } from "../../kit/markup";
import { rowKey } from "../../kit/row-keys";
import { controls, pageActions } from "../../kit/world-pagination";
import { button, dotted } from "../../kit/world-ui";
import { citedAnew } from "./citations";
import { projectName } from "./office-appointments";
import { appointmentCards } from "./office-appointments-ui";
import { defaultConnection, draftOf, withoutSource, withSources } from "./office-context";
import { createTask, DIRECT_BOT, limited, type TaskInput } from "./office-engine";
import { type OfficePage, tasksHere } from "./office-page";
import { installedIn } from "./office-plugins";
import { mayReplaceDraft, maySpare } from "./office-spare";
import { freshDraft, memoryOf, templates, workspaceKey } from "./office-store";
import { runInSight } from "./office-task";
import { badge, date, modeName, options, ticked, userText } from "./office-view";

const TYPING_MS = 400;

const enabledBots = ({ bots }: Office): OfficeBot[] => bots.filter(bot => bot.enabled);

/** The bots that take part in a draft's task, in the order in which they were chosen. */
function chosenBots(store: Office, { mode, botIds }: TaskDraft): OfficeBot[] {
  const bots = enabledBots(store);
  const ids = botIds ?? bots.slice(0, 2).map(({ id }) => id);
  return ids.slice(0, mode === "bot" ? 1 : undefined).flatMap(id => bots.find(bot => bot.id === id) ?? []);
}

export function workPage(page: OfficePage): Markup {
  return html`<div class="of-columns">${composer(page)}${sideColumn(page)}</div>`;
}

/** Each task has its own field for the goal: another project may be opened while somebody is still writing in the last one's. */
function composer({ ctx, store, draft: current }: OfficePage): Markup {
  const draft = current();
  const { mode, sources } = draft;
  const isLocal = mode === "local";
  const { connections } = ctx.db.settings;
  const hasModel = isLocal || connections.length > 0;
  const flow = store.flows.find(({ id }) => id === draft.flowId);
  // A local task is made of them alone, and what was taught is tried on new ones.
  const needsMaterials = sources.length === 0 && (isLocal || !!flow);
  const next = !hasModel ? "settings" : needsMaterials ? "attach" : "launch";
  const kindOf = (act: string) => (act === next ? "primary" : "");
  return html`<section class="of-compose">
    <h2 class="ui-hidden">布置任务</h2>
    <label data-key="${rowKey(draft)}"><span class="ui-hidden">任务目标</span>
      <textarea class="ui-sheet" name="prompt" data-submit="launch" maxlength="6000" data-value="${draft.prompt}" placeholder="要完成什么工作？写下目标、读者和交付要求。"></textarea>
    </label>
    ${
      // The bots do what they were taught in it, whatever the goal says by now.
      flow &&
      html`<div class="of-row">
        <span class="of-pill"><span>岗位流程 · ${userText(flow.name)}</span><button type="button" data-act="leave-flow" aria-label="不用岗位流程 ${flow.name}">×</button></span>
      </div>`
    }
    <div class="of-row">${[...templates.keys()].map(label => button("template", label, label, "text"))}</div>
    <div class="of-row">
      ${button("attach", "选择材料", "", kindOf("attach"), "plus")}
      ${button("paste", "粘贴材料", "", "")}
      <span class="l-muted" dir="ltr">${sources.length} / 10 份</span>
    </div>
    ${
      sources.length > 0 &&
      html`<div class="of-row">${sources.map(
        ({ name, key }) =>
          html`<span class="of-pill"><span translate="no">${name}</span><button type="button" data-act="remove-source" data-id="${key}" aria-label="移除材料 ${name}">×</button></span>`,
      )}</div>`
    }
    <div class="of-controls">
      <label class="ui-field"><span>执行方式</span><select name="mode" data-value="${mode}">${(
        ["team", "direct", "bot", "local"] as const
      ).map(key => option(key, modeName[key], key === mode))}</select></label>
      ${
        !isLocal &&
        html`<label class="ui-field"><span><span>主模型</span> / <span>默认连接</span></span><select name="master" data-value="${draft.master}">${option("", "选择模型连接")}${options(connections, draft.master)}</select></label>
        <label class="ui-field"><span>调用次数上限</span><input type="number" name="budget" min="1" max="40" data-value="${draft.budget || 8}"></label>`
      }
    </div>
    ${participants(store, draft)}
    <div class="of-run">
      ${
        hasModel
          ? html`<span class="l-muted">${isLocal ? "无需模型连接" : dotted(html`<span>仅向参与的模型发送本任务材料</span>`, costNote(store, draft))}</span>`
          : button("settings", "配置模型连接", "", "primary")
      }
      <button type="button" class="wr-btn ${kindOf("launch")}" data-act="launch"><span>开始执行</span>${icon("arrow-right", 16)}</button>
    </div>
  </section>`;
}

/** Each bot is asked once, and the lead hands out the work and puts it together. */
function costNote(store: Office, draft: TaskDraft): string {
  const bots = chosenBots(store, draft);
  const calls = draft.mode === "team" ? bots.length + (taughtRecipe(store, draft, bots) ? 1 : 2) : 1;
  return calls > draft.budget ? `预计调用 ${calls} 次，超过上限` : `预计调用 ${calls} 次`;
}

/**
 * Who does what in the draft's flow. Where others take part than those who were taught, or one of them was told nothing, the
 * lead hands out the work.
 */
function taughtRecipe({ flows }: Office, { flowId }: TaskDraft, bots: OfficeBot[]): BotAssignment[] | undefined {
  const recipe = flows.find(({ id }) => id === flowId)?.recipe ?? [];
  const isTold = ({ id }: OfficeBot) => recipe.some(({ botId, instruction }) => botId === id && instruction.trim());
  const isForAll = recipe.length === bots.length && bots.every(isTold);
  return isForAll && bots.length > 0 ? recipe : undefined;
}

function participants(store: Office, draft: TaskDraft): Markup {
  const { mode } = draft;
  if (mode === "local")
    return html`<p class="of-row l-muted">仅在本机执行已启用的材料插件，输出原文摘录、统计和来源行。</p>`;
  if (mode === "direct") return html`<div class="of-row">${button("limits", "模型与预算", "", "text")}</div>`;
  const chosen = chosenBots(store, draft);
  const type = mode === "bot" ? "radio" : "checkbox";
  return html`<fieldset class="of-bots" data-key="${type}">
    <legend class="ui-hidden">参与 Bot</legend>
    ${enabledBots(store).map(bot => {
      const isChosen = chosen.includes(bot);
      return html`<label data-key="${bot.id}"><input type="${type}" name="bot" value="${bot.id}" data-checked="${isChosen ? "yes" : "no"}" ${ticked(isChosen)}><span translate="no">${bot.name}</span></label>`;
    })}
    ${button("limits", "模型、材料与预算", "", "text")}
  </fieldset>`;
}

function sideColumn(page: OfficePage): Markup {
  const { ctx, store, ui } = page;
  const space = store.spaces.find(({ id }) => id === store.workspaceId);
  const isGone = !!space && !space.revoked && ui.lostSpaceId === space.id;
  const tasks = tasksHere(page);
  return html`<aside class="of-context">
    <section>
      <h2>工作区概况</h2>
      <p class="l-muted">${space ? html`<span translate="no" class="of-path">${space.path}</span>` : "打开本地目录，即可选择文件作为任务材料。"}</p>
      ${isGone && html`<p class="ui-error">现在找不到这个目录。请连接它所在的磁盘；如果已搬走或改名，点「选择材料」指出它现在的位置。</p>`}
      <dl>
        <dt>可用 Bot</dt><dd>${enabledBots(store).length}</dd>
        <dt>已启用插件</dt><dd>${installedIn(store).length}</dd>
      </dl>
      <button type="button" class="wr-btn text" data-act="page" data-id="bots"><span>管理 Bot 团队</span>${icon("arrow-right", 15)}</button>
    </section>
    ${appointmentCards(store, ctx.db.bonds, store.workspaceId)}
    <section>
      <header class="of-sidehead"><h2>最近任务</h2><span class="l-muted" dir="ltr">${tasks.count} 项</span></header>
      ${
        tasks.count === 0 &&
        html`<h3>还没有任务记录</h3><p class="l-muted">执行任务后，可在这里查看步骤和交付成果。</p>`
      }
      ${tasks.items.map(taskRow)}
      ${controls("tasks", tasks)}
    </section>
  </aside>`;
}

const taskRow = ({ id, title, mode, created, status }: OfficeTask): Markup =>
  html`<button type="button" class="of-task" data-key="${id}" data-act="task" data-id="${id}">
    ${icon(mode === "local" ? "file" : "layers", 16)}<b translate="no">${title}</b>${badge(status)}
    <small>${dotted(html`<span>${modeName[mode]}</span>`, date(created))}</small>
  </button>`;

/** What the draft says, bound to the connections, bots and plugins of this moment. */
export function taskInputs(settings: Settings, store: Office, draft: TaskDraft): TaskInput {
  const { workspaceId } = store;
  const { mode, sources, budget, flowId, concurrency, minutes, maxTokens, sourceScopes = {} } = draft;
  const master = settings.connections.find(({ id }) => id === draft.master) ?? defaultConnection(settings, store);
  const flow = store.flows.find(({ id }) => id === flowId);
  const direct: OfficeBot = {
    id: DIRECT_BOT,
    name: "主 Agent",
    role: "直接完成办公任务并引用来源。",
    plugins: [],
    connectionId: "",
    enabled: true,
  };
  const bots = mode === "local" ? [] : mode === "direct" ? [direct] : chosenBots(store, draft);
  return {
    mode,
    workspaceId,
    sources,
    budget,
    flowId,
    recipe: taughtRecipe(store, draft, bots),
    concurrency,
    minutes,
    maxTokens,
    prompt: draft.prompt,
    master: master ? { id: master.id, name: master.name, model: master.model, baseUrl: master.baseUrl } : null,
    bots: bots.map(bot => {
      const connection = bot.connectionId ? settings.connections.find(({ id }) => id === bot.connectionId) : master;
      if (!connection) throw new Error(`请为 ${bot.name} 配置模型连接，或选择任务主模型`);
      return {
        ...bot,
        connectionId: connection.id,
        connectionName: connection.name,
        model: connection.model,
        baseUrl: connection.baseUrl,
        ...(sourceScopes[bot.id] && { sourceIds: sourceScopes[bot.id] }),
        memory: memoryOf(store, workspaceId, bot.id),
      };
    }),
    plugins: installedIn(store).filter(({ id }) => !flow?.pluginIds.length || flow.pluginIds.includes(id)),
  };
}

export function composerActs(page: OfficePage): Acts {
  const { ctx, store, popup, ask, draft, change, show } = page;
  const addSources = (target: TaskDraft, sources: TaskSource[]) =>
    change(target, before => withSources(before, sources));
  return {
    ...pageActions("tasks", page.ui.tasks, () => tasksHere(page), page.render),
    async template(label) {
      if (!(await maySpare(page, [draft().prompt], "替换任务目标？", "替换"))) return;
      await change(draft(), { prompt: templates.get(label) ?? "" });
      ctx.root.querySelector<HTMLElement>("[name=prompt]")?.focus();
    },
    async attach() {
      // Its drive may be connected by now.
      await lookForFolder(page);
      const hasFolder = store.workspaceId !== "" && page.ui.lostSpaceId !== store.workspaceId;
      if (!hasFolder && !(await moveToFolder(page))) return;
      const { workspaceId } = store;
      const chosen = await ask("chooseSources", { workspaceId });
      // The task that was being written may have begun meanwhile.
      if (chosen.length > 0) await addSources(draftOf(store, workspaceId), chosen);
    },
    paste() {
      const target = draft();
      const body = html`<div class="of-form">
        ${textField("name", "材料名称", {
          required: true,
          max: 120,
          value: `材料 ${target.sources.length + 1}`,
          isProposed: true,
        })}
        ${textField("text", "正文", {
          required: true,
          max: 120_000,
          rows: 9,
          face: "book",
          placeholder: "粘贴会议记录、数据或项目资料",
        })}
      </div>`;
      const box = popup("粘贴材料", body, "添加材料", async form => {
        const text = trimmedEntry(form, "text");
        if (!text) throw new Error("请输入材料正文");
        const name = trimmedEntry(form, "name") || "手动材料";
        await addSources(target, [{ name, text, path: "" }]);
      });
      keepEntries(ctx, box, store.workspaceId);
    },
    async "remove-source"(key) {
      const target = draft();
      const source = target.sources.find(one => one.key === key);
      if (!source || !(await maySpare(page, source.path ? [] : [source.text], "移除这份材料？", "移除"))) return;
      await change(target, before => withoutSource(before, key));
    },
    "leave-flow": () => change(draft(), { flowId: undefined }),
    limits: () => limitsDialog(page),
    launch: () => page.runs.trackJob(launch(page)),
    "use-flow": async id => {
      const flow = store.flows.find(one => one.id === id);
      if (!flow || !(await mayReplaceDraft(page))) return;
      const { mode, prompt, botIds } = flow;
      // The choices of materials went with the materials.
      const fresh = { ...freshDraft(), mode, prompt, botIds: [...botIds], flowId: id, sourceScopes: undefined };
      await ctx.writes.change(draft(), fresh);
      show({ page: "work", taskId: "" });
    },
  };
}

async function launch(page: OfficePage): Promise<void> {
  const { ctx, store, change } = page;
  const { workspaceId } = store;
  const launched: OfficeTask[] = [];
  // A second click finds a fresh draft, whose empty goal is refused.
  await change(store, () => {
    const task = createTask(taskInputs(ctx.db.settings, store, draftOf(store, workspaceId)));
    launched.push(task);
    const drafts = { ...store.drafts, [workspaceKey(workspaceId)]: freshDraft() };
    return { tasks: [task, ...store.tasks], drafts };
  });
  // Whoever comes back to the list finds it there.
  page.ui.tasks.page = 0;
  // The click has done its part; the run counts for itself.
  for (const task of launched) void runInSight(page, task);
}

/**
 * A library from another computer, a renamed folder, or a drive that isn't connected: the host knows of no such place until
 * it is there again.
 */
export async function lookForFolder({ store, ui, ask, render }: OfficePage): Promise<void> {
  const { workspaceId } = store;
  if (!workspaceId) return;
  const state = await ask("checkWorkspace", { workspaceId }).catch(() => "granted");
  const lostSpaceId = state === "granted" ? "" : workspaceId;
  if (store.workspaceId !== workspaceId || ui.lostSpaceId === lostSpaceId) return;
  ui.lostSpaceId = lostSpaceId;
  render();
}

/** Lets the user choose a folder, and takes the task being composed along when none waits there. */
export async function moveToFolder(page: OfficePage): Promise<boolean> {
  const { store, draft, change, ctx } = page;
  const { workspaceId } = store;
  const isEmpty = ({ prompt, sources }: TaskDraft) => !prompt && sources.length === 0;
  let isTaken = false;
  const isChosen = await chooseSpace(page, workspaceId, there => {
    isTaken = isEmpty(draftOf(store, there));
    const here = draftOf(store, workspaceId);
    // Somebody may be writing in it: what stays behind is a copy.
    return isTaken ? { [workspaceKey(workspaceId)]: structuredClone(here), [workspaceKey(there)]: here } : {};
  });
  if (!isChosen) return false;
  const { sources } = draft();
  // Files stay with their folder.
  const taken = sources.filter(({ path }) => !path);
  if (isTaken) await change(draft(), { sources: citedAnew(sources, taken) });
  else if (store.workspaceId !== workspaceId && !isEmpty(draftOf(store, workspaceId)))
    ctx.toast(`这个目录里有一项没写完的任务。刚才写的留在「${projectName(store, workspaceId)}」，可在右上角切换回去。`);
  return store.workspaceId !== "";
}

/** Grants a folder and goes there. A workspace that lost its folder goes on in the one chosen. */
export async function chooseSpace(
  page: OfficePage,
  again = "",
  moveDraft = (_there: string): Office["drafts"] => ({}),
): Promise<boolean> {
  const { store, ask, ctx } = page;
  const space = await ask("chooseWorkspace", again ? { workspaceId: again } : undefined);
  if (!space) return false;
  await ctx.writes.change(store, () => {
    const isKnown = store.spaces.some(({ id }) => id === space.id);
    return {
      workspaceId: space.id,
      spaces: isKnown
        ? store.spaces.map(one => (one.id === space.id ? { ...space, revoked: false } : one))
        : [...store.spaces, space],
      drafts: { ...store.drafts, ...moveDraft(space.id) },
    };
  });
  enterSpace(page);
  return true;
}

/** Another project begins with its newest tasks, however far the last one's were paged. */
function enterSpace({ ui, show }: OfficePage): void {
  ui.tasks.page = ui.files.page = 0;
  show({ taskId: "", lostSpaceId: "", top: 0 });
}

function limitsDialog({ ctx, store, popup, change, draft: current }: OfficePage): void {
  const draft = current();
  const { connections } = ctx.db.settings;
  const chosen = chosenBots(store, draft);
  const bots = store.bots.filter(bot => chosen.includes(bot));
  const offered = draft.sources.flatMap(({ key }) => key ?? []);
  const body = html`<div class="of-form">
    <p class="l-muted">主模型可见全部所选材料。以下勾选项分别交给对应的 Bot。</p>
    ${bots.map(bot => {
      const connection = connections.find(({ id }) => id === (bot.connectionId || draft.master));
      const scope = draft.sourceScopes?.[bot.id];
      return html`<fieldset class="of-scope">
        <legend>${dotted(userText(bot.name), connection ? userText(`${connection.name} / ${connection.model} · ${connection.baseUrl}`) : "未绑定模型")}</legend>
        ${draft.sources.length === 0 && html`<p class="l-muted">无附加材料</p>`}
        ${draft.sources.map(({ key = "", name }) => tick(bot.id, userText(name), !scope || scope.includes(key), key))}
      </fieldset>`;
    })}
    <div class="of-fields">
      ${numberField("concurrency", "并发岗位数", draft.concurrency ?? 2, 1, 4)}
      ${numberField("minutes", "总时长（分钟）", draft.minutes ?? 30, 1, 120)}
      ${numberField("maxTokens", "每次输出 token 上限", draft.maxTokens ?? 4096, 128, 16_384)}
    </div>
  </div>`;
  popup("模型、材料与预算", body, "应用设置", async form => {
    const sourceScopes = { ...draft.sourceScopes };
    for (const { id } of offered.length > 0 ? bots : []) {
      const given = entries(form, id);
      const withheld = offered.filter(key => !given.includes(key));
      // Whatever else is added goes to everybody, also while this is being chosen.
      if (withheld.length === 0) delete sourceScopes[id];
      else sourceScopes[id] = draft.sources.flatMap(({ key }) => (key && !withheld.includes(key) ? key : []));
    }
    await change(draft, ({ sources }) => ({
      // Their keys may be new.
      sources,
      sourceScopes,
      concurrency: Number(entry(form, "concurrency")),
      minutes: Number(entry(form, "minutes")),
      maxTokens: Number(entry(form, "maxTokens")),
    }));
  });
}

/** Takes over what was chosen in a field of the page. */
export async function changeField(page: OfficePage, field: HTMLInputElement | HTMLSelectElement): Promise<void> {
  const { ctx, store, draft: current, change } = page;
  const draft = current();
  const { name, value } = field;
  if (name === "workspace") {
    await ctx.writes.change(store, { workspaceId: value });
    enterSpace(page);
    await lookForFolder(page);
  } else if (name === "mode") {
    const first = (draft.botIds ?? enabledBots(store).map(({ id }) => id)).slice(0, 1);
    await change(draft, { mode: value as TaskMode, ...(value === "bot" && { botIds: first }) });
  } else if (name === "master") {
    draft.master = store.master = value;
    await ctx.save(store, "master", "drafts");
    page.render();
    // Without a choice the default connection leads.
    field.value = draft.master;
  } else if (name === "budget") {
    const budget = limited(value, 8, 1, 40);
    field.value = String(budget);
    await change(draft, { budget });
  } else if (name === "bot") {
    const boxes = field.closest("fieldset")?.querySelectorAll<HTMLInputElement>("[name=bot]:checked") ?? [];
    await change(draft, { botIds: [...boxes].map(box => box.value) });
  } else if (name === "prompt") await ctx.save(draft, "prompt");
}

/** What is typed is part of the draft at once, and is written when the writer pauses: nobody may come to leave the field. */
export function typeInField({ ctx, store, ui }: OfficePage, field: HTMLInputElement): void {
  const { name, value } = field;
  if (name !== "prompt") return;
  // Until the page is drawn, another project's field may still stand there.
  const key = field.closest<HTMLElement>("[data-key]")?.dataset.key;
  const target = Object.values(store.drafts ?? {}).find(one => rowKey(one) === key);
  if (!target) return;
  target.prompt = value;
  clearTimeout(ui.typing);
  // The save queue tells the user of a failure.
  ui.typing = setTimeout(() => void ctx.save(target, "prompt").catch(() => {}), TYPING_MS);
}
