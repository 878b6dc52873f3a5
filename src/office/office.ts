import type { Bond } from "../../contract/library";
import type { OfficeTask } from "../../contract/office";
import { rememberPlace, topmostDialog } from "../../kit/dialogs";
import { showFailure } from "../../kit/failures";
import { option } from "../../kit/form-fields";
import { icon } from "../../kit/icons";
import { type Acts, html, type Markup, stage } from "../../kit/markup";
import { onceAFrame } from "../../kit/once-a-frame";
import type { CompanionOffice, PageContext } from "../../kit/page-context";
import { tabByKey } from "../../kit/tabs";
import { controls, pageActions } from "../../kit/world-pagination";
import { redraw } from "../../kit/world-redraw";
import { button, dotted, empty } from "../../kit/world-ui";
import { startOf } from "../../story/plain-text";
import { withoutCitations } from "./citations";
import { listCompanionJobs } from "./office-appointments";
import { configureAppointment, hireActs, usualWorkspace } from "./office-appointments-ui";
import { type BotChats, createBotChats } from "./office-chat";
import {
  changeField,
  chooseSpace,
  composerActs,
  lookForFolder,
  moveToFolder,
  typeInField,
  workPage,
} from "./office-composer";
import { defaultConnection, officeContext } from "./office-context";
import { documentMarkup } from "./office-document";
import { flowPage, nextDue } from "./office-flows";
import { createScriptTests, type ScriptTests } from "./office-js-tests";
import { filesHere, type OfficePage, type SubPage, type TaskTab, type ViewState } from "./office-page";
import { projectActs, projectPage } from "./office-project";
import { createRuns, type OfficeRuns } from "./office-runs";
import { officeStore } from "./office-store";
import { drawParts, openTask, taskActs, taskPage } from "./office-task";
import { botsPage, pluginsPage, teamActs } from "./office-team";
import { badge, date, options, runInDialog, userText } from "./office-view";

/** The office of one window: its page, and its work, which goes on while another page is on show. */
export interface OfficeArea extends Pick<OfficeRuns, "officeBusy" | "startOfficeSchedules" | "stopOfficeJobs"> {
  office(ctx: PageContext): void;
  /** Lets companions work here. */
  connectOffice(ctx: PageContext): void;
}

export function createOffice(): OfficeArea {
  const ui: ViewState = {
    page: "work",
    taskId: "",
    taskTab: "result",
    lostSpaceId: "",
    tasks: { page: 0, query: "" },
    files: { page: 0, query: "" },
    top: 0,
    folds: new Set(),
  };
  const chats = createBotChats();
  const scriptTests = createScriptTests();
  let mounted: Mounted | undefined;
  const draw = () => mounted?.draw();
  /** A run changes more often than anybody can see. */
  const drawSoon = onceAFrame(draw);
  const runs = createRuns([chats, scriptTests], drawSoon);

  return {
    ...runs,
    office(ctx) {
      runs.recoverTasks(ctx);
      // What was opened, typed and scrolled to stays while the user is on another page.
      if (mounted && ctx.root.contains(mounted.section)) mounted.draw();
      else mounted = mount(ctx, { ui, runs, chats, scriptTests });
      mounted.lookForFolder();
    },
    connectOffice(ctx) {
      ctx.companionOffice = companionOffice(ctx, ui, runs, () => mounted);
    },
  };
}

function companionOffice(
  ctx: PageContext,
  ui: ViewState,
  runs: OfficeRuns,
  page: () => Mounted | undefined,
): CompanionOffice {
  const findBond = (bondId: string): Bond => {
    const bond = ctx.db.bonds.find(({ id, archived }) => id === bondId && !archived);
    if (!bond) throw new Error("请先恢复该角色。");
    return bond;
  };
  return {
    positions: bondId => listCompanionJobs(ctx.db, bondId),
    dispatchTask: (bondId, goal, jobId) => runs.dispatchCompanionTask(ctx, findBond(bondId), goal, { jobId }),
    lastTask(bondId) {
      const task = officeStore(ctx.db).tasks.find(({ companionBondId }) => companionBondId === bondId);
      return task && { id: task.id, title: task.title, goal: task.template ?? task.prompt };
    },
    viewCompanionTask(bondId, taskId) {
      const store = officeStore(ctx.db);
      const task = store.tasks.find(({ id, companionBondId }) => id === taskId && companionBondId === bondId);
      if (!task) throw new Error("找不到这位助手派发的任务。");
      const open = () => {
        const box = topmostDialog();
        // Somebody may be writing in it, for the project that is open now.
        if (box) return box.addEventListener("close", open, { once: true });
        const isElsewhere = store.workspaceId !== task.workspaceId;
        store.workspaceId = task.workspaceId;
        // The save queue tells the user of a failure.
        ctx.save(store, "workspaceId").catch(() => {});
        ctx.go("office");
        page()?.show({ page: "work", taskId, taskTab: "result" });
        if (isElsewhere) ui.tasks.page = ui.files.page = ui.top = 0;
      };
      if (topmostDialog()) ctx.toast("关闭这个对话框后就会打开任务。");
      open();
    },
    openCompanionHire(bondId) {
      findBond(bondId);
      ctx.go("office");
      const store = officeStore(ctx.db);
      configureAppointment(
        officeContext(ctx, store, () => page()?.draw()),
        bondId,
        usualWorkspace(store, bondId),
      );
    },
  };
}

interface MountParts {
  ui: ViewState;
  runs: OfficeRuns;
  chats: BotChats;
  scriptTests: ScriptTests;
}

interface Mounted extends Pick<OfficePage, "show"> {
  section: HTMLElement;
  draw(): void;
  lookForFolder(): void;
}

function mount(ctx: PageContext, { ui, runs, chats, scriptTests }: MountParts): Mounted {
  const store = officeStore(ctx.db);
  const page: OfficePage = {
    ...officeContext(ctx, store, draw),
    ui,
    runs,
    show(place) {
      const area = ctx.root.closest("#stage");
      if (ui.page === "work" && !ui.taskId) ui.top = area?.scrollTop ?? 0;
      Object.assign(ui, place);
      draw();
      if (area) area.scrollTop = 0;
    },
  };
  const places = html`${Object.keys(parts).map(name => html`<div class="of-${name}"></div>`)}`;
  const section = stage(ctx, places, whileWorking(runs, pageActs(page, chats, scriptTests)), field =>
    typeInField(page, field),
  );
  section.classList.add("of-page");
  section.addEventListener("change", ({ target }) => {
    const field = target as HTMLInputElement;
    changeField(page, field).catch(error => {
      draw();
      // A choice that wasn't taken doesn't hold, although somebody is still at its field.
      if (field.matches("select, [type=number]")) field.value = field.dataset.value ?? "";
      showFailure(ctx, error);
    });
  });
  section.addEventListener("keydown", event => {
    const tabs = [...section.querySelectorAll<HTMLElement>("[role=tab]")];
    const selected = tabs.indexOf(event.target as HTMLElement);
    const next = selected < 0 ? undefined : tabByKey(event.key, selected, tabs.length);
    if (next === undefined) return;
    event.preventDefault();
    const tab = tabs.at(next % tabs.length);
    tab?.click();
    tab?.focus();
  });
  // A fold tells only itself that it has been opened.
  section.addEventListener("toggle", drawTask, true);

  const folds = () => [...section.querySelectorAll<HTMLDetailsElement>("details[data-key]")];
  /** Steps of several tasks have the same keys. */
  const placeOf = (fold: HTMLElement) =>
    [".of-content > *", ".of-tabpage", "details"].map(part => fold.closest<HTMLElement>(part)?.dataset.key).join(" ");

  function drawTask(): void {
    const task = openTask(page);
    if (task) drawParts(section, task);
  }

  function draw(): void {
    // The next showing draws what has changed while another page was in front.
    if (!section.isConnected || ctx.root.hidden) return;
    const draft = page.draft();
    const { settings } = ctx.db;
    if (!settings.connections.some(({ id }) => id === draft.master))
      draft.master = defaultConnection(settings, store)?.id ?? "";
    const goOn = rememberPlace();
    for (const fold of folds()) ui.folds[fold.open ? "add" : "delete"](placeOf(fold));
    for (const [name, part] of Object.entries(parts)) {
      const place = section.querySelector(`:scope > .of-${name}`);
      if (place) redraw(place, part(page));
    }
    for (const fold of folds()) fold.open = ui.folds.has(placeOf(fold));
    showValues(section);
    drawTask();
    goOn();
  }

  draw();
  return { section, draw, show: page.show, lookForFolder: () => void lookForFolder(page) };
}

/** Nothing new begins while the office stops. */
const whileWorking = (runs: OfficeRuns, acts: Acts): Acts =>
  Object.fromEntries(
    Object.entries(acts).map(([name, act]) => [name, (...click) => (runs.isStopping() ? undefined : act(...click))]),
  );

/** Fields follow the records, also after the user has changed them, but for one in which somebody is typing. */
function showValues(section: HTMLElement): void {
  for (const field of section.querySelectorAll<HTMLInputElement>("[data-value]"))
    if (field.value !== field.dataset.value && field !== document.activeElement)
      field.value = field.dataset.value ?? "";
  for (const box of section.querySelectorAll<HTMLInputElement>("[data-checked]"))
    box.checked = box.dataset.checked === "yes";
}

const subPages: [key: SubPage, label: string, glyph: string][] = [
  ["work", "任务台", "layers"],
  ["project", "项目工具", "search"],
  ["bots", "Bot 团队", "bot"],
  ["plugins", "插件", "puzzle"],
  ["flows", "流程与定时", "history"],
  ["files", "交付成果", "file"],
];

/** What changes by itself is compared by itself: a run writes a line of its log every moment. */
const parts = { top: head, nav: navigation, content };

function head({ store }: OfficePage): Markup {
  const space = store.spaces.find(({ id }) => id === store.workspaceId);
  return html`
    <header class="ui-head">
      <h1>澜庭办公</h1>
      <span class="l-muted"><span>工作区</span> · ${space ? userText(space.name) : html`<span>临时工作台</span>`}</span>
      <div class="ui-actions">
        ${button("companion", "澜庭助手", "", "text", "bonds")}
        ${
          store.spaces.length > 0 &&
          html`<label><span class="ui-hidden">切换工作区</span><select name="workspace" data-value="${store.workspaceId}">${option("", "临时工作台")}${options(store.spaces, store.workspaceId)}</select></label>`
        }
        ${button("workspace", store.workspaceId ? "打开其他目录" : "打开工作区", "", "")}
      </div>
    </header>`;
}

function navigation({ ui }: OfficePage): Markup {
  const place = ([key, label, glyph]: (typeof subPages)[number]) =>
    html`<button type="button" data-act="page" data-id="${key}" ${key === ui.page && html`aria-current="page"`}>${icon(glyph, 16)}<span>${label}</span></button>`;
  return html`<nav class="of-tabs" aria-label="办公导航">${subPages.map(place)}</nav>`;
}

function content(page: OfficePage): Markup {
  const task = openTask(page);
  const { ui, store } = page;
  const pages: Record<SubPage, () => Markup> = {
    work: () => (task ? taskPage(task, ui) : workPage(page)),
    project: () => projectPage(page),
    bots: () => botsPage(page),
    plugins: () => pluginsPage(page),
    flows: () => flowPage(store),
    files: () => filesPage(page),
  };
  return html`<div data-key="${ui.page} ${task?.id}">${pages[ui.page]()}</div>`;
}

function filesPage(page: OfficePage): Markup {
  const files = filesHere(page);
  return html`
    <header class="of-head">
      <div><h2>交付成果</h2><p class="l-muted">打开草稿以审阅来源、比较修订或导出 Office 文件。</p></div>
    </header>
    <div class="of-files">${files.items.map(fileSheet)}</div>
    ${
      files.count > 0
        ? controls("files", files)
        : empty("暂无交付成果", "成功完成任务后，交付草稿会出现在这里。", button("page", "布置任务", "work", "primary"))
    }`;
}

/** As much of a deliverable as its sheet in the list can show. */
const OPENING_LENGTH = 500;

/** A deliverable is known by how it begins: titles are what was asked for. */
function fileSheet({ id, title, versions, sources }: OfficeTask): Markup {
  const last = versions.at(-1);
  const opening = withoutCitations(startOf(last?.text ?? "", OPENING_LENGTH), sources);
  return html`<button type="button" class="of-file" data-key="${id}" data-act="task" data-id="${id}">
    <span class="of-leaf" aria-hidden="true" translate="no"><span class="of-opening">${documentMarkup(opening, text => html`${text}`)}</span></span>
    ${icon("file", 16)}<b translate="no">${title}</b>
    <small>${last && dotted(date(last.time), html`<span>${last.origin}</span>`, html`${versions.length} <span>个版本</span>`)}</small>
  </button>`;
}

function pageActs(page: OfficePage, chats: BotChats, scriptTests: ScriptTests): Acts {
  const { ctx, store, popup, change, show } = page;
  return {
    page(key) {
      show({ page: key as SubPage, taskId: "" });
      ctx.root.querySelector<HTMLElement>(".of-nav [aria-current]")?.focus();
    },
    task: id => show({ page: "work", taskId: id, taskTab: "result" }),
    "task-tab": key => {
      page.ui.taskTab = key as TaskTab;
      page.render();
    },
    back() {
      show({ taskId: "" });
      ctx.root.closest("#stage")?.scrollTo(0, page.ui.top);
    },
    ...pageActions("files", page.ui.files, () => filesHere(page), page.render),
    workspace: () => (store.workspaceId ? chooseSpace(page) : moveToFolder(page)),
    settings: () => void ctx.openSettings("models"),
    "schedule-history": id => {
      const tasks = store.tasks.filter(({ scheduleId }) => scheduleId === id);
      const rows = tasks.map(
        ({ id: taskId, title, created, status }) =>
          html`<p>${button("open", userText(title), taskId, "text")} · ${dotted(date(created), badge(status))}</p>`,
      );
      const box = popup(
        "定时执行历史",
        tasks.length > 0 ? html`<div class="of-lines">${rows}</div>` : html`<p>尚未触发。</p>`,
      );
      runInDialog(ctx, box, {
        open(target) {
          box.close();
          show({ page: "work", taskId: target.dataset.id, taskTab: "result" });
        },
      });
    },
    "schedule-toggle": async id => {
      const schedule = store.schedules.find(one => one.id === id);
      if (!schedule) return;
      const { enabled, period, time } = schedule;
      await change(schedule, enabled ? { enabled: false } : { enabled: true, next: nextDue(period, time) });
    },
    ...composerActs(page),
    ...hireActs(page),
    ...taskActs(page),
    ...teamActs(page, chats),
    ...projectActs(page, scriptTests),
  };
}
