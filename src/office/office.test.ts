// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test } from "vitest";
import type { ChatRequest } from "../../contract/chat";
import type { Library } from "../../contract/library";
import { changed } from "../../contract/library-changes";
import type { Office, OfficeFlow, OfficePost, OfficeTask, TaskDraft, TaskSource } from "../../contract/office";
import { icon } from "../../kit/icons";
import { createLibraryLink } from "../shell/library-link";
import { createSaveQueue } from "../shell/save-queue";
import { type Fixture, officeFixture, source, task } from "./fixtures";
import { createOffice, type OfficeArea } from "./office";
import { isPostSound } from "./office-appointments";
import { withSources } from "./office-context";

/** The library as it would be after a restart. */
let disk: unknown;
let area: OfficeArea;
let fixture: Fixture;
let answers: Parameters<typeof officeFixture>[0];
let requests: ChatRequest[];
let reply: (request: ChatRequest) => Promise<string>;

beforeEach(async () => {
  requests = [];
  reply = async ({ purpose }) => `${purpose}的稿`;
  const chat = (request: ChatRequest) => {
    requests.push(request);
    return reply(request);
  };
  answers = { refreshSources: () => [{ token: "later", text: "新" }] };
  fixture = officeFixture(answers, chat, saveToDisk);
  await fixture.ctx.save();
  area = createOffice();
  const root = document.createElement("section");
  document.body.replaceChildren(root);
  Object.assign(fixture.ctx, { root, icon, go: () => area.office(fixture.ctx) });
  area.office(fixture.ctx);
  await settled();
});
afterEach(async () => {
  await area.stopOfficeJobs();
  // Whoever saves names what has changed; what nobody names would be lost with the window.
  expect(withoutDefaults((disk as { office: Office }).office)).toEqual(withoutDefaults(fixture.store));
});

/** As the window saves: only what has changed comes here. */
function saveToDisk(db: Library, checkDisk: () => void) {
  let stored: unknown;
  const link = createLibraryLink({
    load: () => Promise.reject(new Error("Nothing is loaded here.")),
    async save(change, common) {
      checkDisk();
      stored = changed(common?.revision ? stored : null, JSON.parse(JSON.stringify(change)));
      // What an earlier test has typed may be saved only now.
      if (db === fixture.ctx.db) disk = stored;
      return { revision: "known", names: {}, gone: [] };
    },
  });
  const queue = createSaveQueue(
    touched => link.save(db, touched),
    () => {},
  );
  return queue.save;
}

/** What drawing the page adds comes again after a restart: an empty draft, the connection that leads it, its materials' keys. */
const withoutDefaults = (store: Office) => ({
  ...JSON.parse(JSON.stringify(store)),
  drafts: Object.values(store.drafts ?? {})
    .filter(({ prompt }) => prompt)
    .map(draft => ({ ...draft, master: "", sources: draft.sources.map(one => ({ ...one, key: "" })) })),
});

const find = <Kind extends HTMLElement>(selector: string) => document.querySelector(selector) as Kind;

/** Nothing here waits for anything but the page's next frame. */
async function settled(): Promise<void> {
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
}

async function click(selector: string): Promise<void> {
  find(selector).click();
  await settled();
}

async function enter(name: string, value: string): Promise<void> {
  const field = find<HTMLInputElement>(`[name="${name}"]`);
  field.value = value;
  field.dispatchEvent(new Event("input", { bubbles: true }));
  field.dispatchEvent(new Event("change", { bubbles: true }));
  await settled();
}

async function submit(): Promise<void> {
  find<HTMLFormElement>("dialog:last-of-type form").dispatchEvent(new Event("submit", { cancelable: true }));
  await settled();
}

/** The task page of a task that is there already. */
async function open(one: OfficeTask): Promise<OfficeTask> {
  fixture.store.tasks = [one];
  await fixture.ctx.save();
  area.office(fixture.ctx);
  await click(`[data-act=task][data-id="${one.id}"]`);
  return one;
}

test("a start that can't be saved leaves the draft as it was, and the next click works", async () => {
  const { store, breakSaves, notices } = fixture;
  await enter("mode", "bot");
  await enter("prompt", "写周报");
  breakSaves(true);
  find("[data-act=launch]").click();
  await null;
  // Another window asks for something meanwhile, and the page is drawn.
  area.office(fixture.ctx);
  await settled();
  expect(store.tasks).toEqual([]);
  expect(find<HTMLTextAreaElement>("[name=prompt]").value).toBe("写周报");
  expect(notices).toContain("磁盘空间不足");
  // A choice that isn't taken isn't shown either.
  find("[name=mode]").focus();
  await enter("mode", "team");
  expect(find<HTMLSelectElement>("[name=mode]").value).toBe("bot");
  breakSaves(false);
  // Two clicks of one moment start one task.
  find("[data-act=launch]").click();
  await click("[data-act=launch]");
  expect(store.tasks.map(({ prompt, status }) => [prompt, status])).toEqual([["写周报", "completed"]]);
});

test("a step that can't be sent back stays as it was handed in", async () => {
  const step = { id: "bot-research", name: "编辑", botId: "research", instruction: "写", depends: [], output: "稿" };
  const done = await open(Object.assign(task(), { status: "completed", steps: [{ ...step, status: "completed" }] }));
  fixture.breakSaves(true);
  await click("[data-act=return-step]");
  await submit();
  expect(done).toMatchObject({ status: "completed", steps: [step] });
  fixture.breakSaves(false);
  await submit();
  expect(done.steps[0]?.history).toMatchObject([{ output: "稿" }]);
});

test("whoever chooses no model sees at once which one leads", async () => {
  const field = find<HTMLSelectElement>("[name=master]");
  field.focus();
  await enter("master", "");
  expect(field.value).toBe("lead");
});

test("whoever still writes when another folder is chosen doesn't write over the goal that waits there", async () => {
  const { store } = fixture;
  store.drafts = { ...store.drafts, folder: { prompt: "核对预算", mode: "team", sources: [], budget: 8 } };
  await enter("prompt", "写周报");
  let choose = (_space: unknown) => {};
  Object.assign(answers ?? {}, { chooseWorkspace: () => new Promise(done => (choose = done)) });
  await click("[data-act=workspace]");
  find("[name=prompt]").focus();
  const field = find<HTMLTextAreaElement>("[name=prompt]");
  choose({ id: "folder", name: "预算", path: "/预算" });
  // The page hasn't been drawn yet.
  while (store.workspaceId !== "folder") await Promise.resolve();
  field.value = "写周报，一页";
  field.dispatchEvent(new Event("input", { bubbles: true }));
  await settled();
  expect(find<HTMLTextAreaElement>("[name=prompt]").value).toBe("核对预算");
  expect(Object.values(store.drafts).map(({ prompt }) => prompt)).toEqual(["写周报，一页", "核对预算"]);
});

test("whoever still writes when an empty folder is chosen goes on in the same field, and what stays behind is a copy", async () => {
  const { store } = fixture;
  let choose = (_space: unknown) => {};
  Object.assign(answers ?? {}, { chooseWorkspace: () => new Promise(done => (choose = done)) });
  await click("[data-act=workspace]");
  find("[name=prompt]").focus();
  await enter("prompt", "写周报");
  const field = document.activeElement;
  choose({ id: "folder", name: "预算", path: "/预算" });
  await settled();
  expect(document.activeElement).toBe(field);
  await enter("prompt", "写周报，一页");
  expect(Object.values(store.drafts ?? {}).map(({ prompt }) => prompt)).toEqual(["写周报", "写周报，一页"]);
});

test("a goal is on disk once its writer pauses, though the field was never left", async () => {
  const field = find<HTMLTextAreaElement>("[name=prompt]");
  field.value = "写一份长长的周报";
  field.dispatchEvent(new Event("input", { bubbles: true }));
  await expect.poll(() => JSON.stringify(disk)).toContain("写一份长长的周报");
});

test("what was written for a task gives way to another text only when its writer agrees", async () => {
  const goal = () => fixture.store.drafts?._?.prompt;
  await enter("prompt", "写给董事会的三页说明");
  await click("[data-act=template]");
  expect(goal()).toBe("写给董事会的三页说明");
  await click("dialog [data-close]");
  expect(goal()).toBe("写给董事会的三页说明");
  await click("[data-act=template]");
  await submit();
  const first = goal();
  expect(first).toContain("项目周报");
  // Of a ready-made text nothing is lost.
  await click("[data-act=template][data-id=核对数据与风险]");
  expect(goal()).not.toBe(first);
});

test("a flow stands beside the goal, whatever is written there, until it is taken away", async () => {
  const { store, ctx } = fixture;
  const bots = { botIds: ["research"], recipe: [{ botId: "research", instruction: "先列风险" }], pluginIds: [] };
  const flow = {
    id: "tide",
    name: "潮汐周报",
    workspaceId: "",
    mode: "bot",
    prompt: "根据 {{材料}} 整理周报",
    ...bots,
  };
  store.flows = [flow as unknown as OfficeFlow];
  await ctx.save();
  await click(".of-tabs [data-id=flows]");
  await click("[data-act=use-flow]");
  await enter("prompt", "核对预算");
  expect(find(".of-compose .of-pill").textContent).toContain("潮汐周报");
  await click("[data-act=leave-flow]");
  expect(document.querySelector(".of-compose .of-pill")).toBeNull();
  await click("[data-act=launch]");
  expect(store.tasks).toMatchObject([{ prompt: "核对预算", flowId: "", recipe: [] }]);
});

test("whoever gets all materials also gets those that come later; whoever doesn't keeps the choice", async () => {
  const { store } = fixture;
  const draft = store.drafts?._ ?? fixture.store.drafts?._;
  Object.assign(draft ?? {}, { sources: ["甲", "乙"].map(name => ({ ...source(name, name), path: name })) });
  await click("[data-act=limits]");
  find<HTMLInputElement>("dialog [name=review]").checked = false;
  // It was being chosen when the form was opened.
  if (draft) await fixture.ctx.writes.change(draft, withSources(draft, [source("丙", "丙", { path: "丙" })]));
  await submit();
  const keys = () => draft?.sources.slice(1).map(({ key }) => key);
  expect(draft?.sourceScopes).toEqual({ review: keys() });

  await click("[data-act=paste]");
  await enter("text", "三");
  await submit();
  // The second press comes before the first one's material has left the page.
  const removing = document.querySelectorAll<HTMLElement>("[data-act=remove-source]");
  for (const at of [1, 2]) removing[at]?.click();
  await settled();
  expect(draft?.sources.map(({ text }) => text)).toEqual(["甲", "三"]);
  const third = draft?.sources.at(-1);
  expect(draft?.sourceScopes).toEqual({ review: [third?.key] });

  const bots = [{ ...task().bots[0], id: "review", sourceIds: [third?.key ?? ""] }] as OfficeTask["bots"];
  await open(task({ sources: draft?.sources, bots, maxTokens: 9000, prompt: "{{日期}} 的日报" }));
  await click("[data-act=copy]");
  await submit();
  expect(store.drafts?._).toMatchObject({
    ...{ sourceScopes: { review: [third?.key] }, maxTokens: 9000 },
    // Of the day on which the copy is run.
    prompt: "{{日期}} 的日报",
  });
  // Which still stands in the task.
  await click("[data-act=template]");
  expect(store.drafts?._?.prompt).toContain("项目周报");
});

test("a folder on a drive that isn't connected is said to be gone, and used as soon as it is back", async () => {
  const { store, ctx } = fixture;
  const asked: string[] = [];
  let state = "missing";
  Object.assign(answers ?? {}, {
    checkWorkspace: () => state,
    chooseWorkspace: () => void asked.push("folder"),
    chooseSources() {
      asked.push("files");
      return [];
    },
  });
  store.spaces = [{ id: "shared", name: "共享", path: "Z:\\共享" }];
  store.workspaceId = "shared";
  await ctx.save();
  area.office(ctx);
  await settled();
  expect(find(".of-context").textContent).toContain("现在找不到这个目录");
  await click("[data-act=attach]");
  state = "granted";
  await click("[data-act=attach]");
  expect(asked).toEqual(["folder", "files"]);
  expect(find(".of-context").textContent).not.toContain("找不到");

  // Whoever goes on in another folder takes along what isn't a file of this one.
  state = "missing";
  const note = source("电话", "周五交");
  Object.assign(store.drafts?.shared ?? {}, { sources: [source("台账", "9", { path: "台账" }), note] });
  Object.assign(answers ?? {}, { chooseWorkspace: () => ({ id: "desk", name: "桌面", path: "C:\\桌面" }) });
  await click("[data-act=attach]");
  expect(store.drafts?.desk?.sources).toEqual([note]);
});

test("a project's folder is looked for when somebody goes there, and before its tools ask for another one", async () => {
  const { store, ctx } = fixture;
  let state = "missing";
  // Any other question would fail.
  Object.assign(answers ?? {}, { checkWorkspace: () => state, gitInfo: () => ({ note: "普通目录" }) });
  store.spaces = [{ id: "shared", name: "共享", path: "Z:\\共享" }];
  await ctx.save();
  area.office(ctx);
  await enter("workspace", "shared");
  expect(find(".of-context").textContent).toContain("现在找不到这个目录");
  state = "granted";
  await click(".of-tabs [data-id=project]");
  await click("[data-act=git]");
  expect(store.projectRuns).toMatchObject([{ output: "普通目录" }]);
});

test("the tasks of another project, and those after a start, are shown from the newest one", async () => {
  const { store, ctx } = fixture;
  const names = Array.from({ length: 8 }, (_, at) => `第 ${at + 1} 项`);
  store.spaces = [{ id: "w", name: "海塘", path: "/海塘" }];
  store.tasks = ["", "w"].flatMap(workspaceId => names.map(prompt => task({ workspaceId, prompt })));
  await ctx.save();
  area.office(ctx);
  const newest = () => find(".of-task b").textContent;
  await click("[data-act=tasks-next]");
  expect(newest()).toBe("第 7 项");
  await enter("workspace", "w");
  expect(newest()).toBe("第 1 项");
  await click("[data-act=tasks-next]");
  await enter("prompt", "写周报");
  await click("[data-act=launch]");
  await click("[data-act=back]");
  expect(newest()).toBe("写周报");
});

test("whoever comes back from a task goes on in the list, and whoever has copied one sees the copy", async () => {
  document.body.id = "stage";
  await open(task());
  for (const [leave, top] of [
    ["[data-act=back]", 300],
    ["[data-act=copy]", 0],
  ] as const) {
    await click(".of-tabs [data-id=work]");
    document.body.scrollTop = 300;
    await click("[data-act=task]");
    expect(document.body.scrollTop).toBe(0);
    await click(leave);
    if (document.querySelector("dialog")) await submit();
    expect(document.body.scrollTop).toBe(top);
  }
});

test("what is pasted from another task, or found in its deliverable, cites none of the materials of the next one", async () => {
  const { store, ctx } = fixture;
  const text = "收入 9 万 [S1:L1]";
  store.tasks = [Object.assign(task(), { versions: [{ id: "v", time: 0, text, origin: "模型交付" }] })];
  store.projectRuns = [{ id: "r", workspaceId: "", title: "检索 · 收入", output: `周报.md:3　${text}`, time: 0 }];
  await ctx.save();
  await click("[data-act=paste]");
  await enter("text", text);
  await submit();
  await click(".of-tabs [data-id=project]");
  await click("[data-act=use-record]");
  const texts = () => store.drafts?._?.sources.map(source => source.text);
  expect(texts()).toEqual(["收入 9 万", "周报.md:3　收入 9 万"]);
  // It is still there to be pasted again.
  await click("[data-act=remove-source]");
  expect(texts()).toHaveLength(1);
});

test("whoever paints a deliverable or reads it out gets none of its citations", async () => {
  const chosen = { connectionId: "lead", model: "m" };
  fixture.ctx.db.settings.mediaModels = { image: chosen, audio: chosen };
  const versions = [{ id: "v", time: 0, text: "收入 **9 万** [S1:L1]。", origin: "模型交付" }];
  await open(Object.assign(task(), { status: "completed", versions }));
  for (const act of ["make-visual", "make-audio"]) {
    await click(`[data-act=${act}]`);
    expect(find<HTMLTextAreaElement>("dialog [name=copy]").value).toBe("收入 9 万。");
    find<HTMLDialogElement>("dialog").close();
  }
});

test("a copy of a companion's task reads the files of its post, as long as they are granted", async () => {
  const { store } = fixture;
  const sources = [{ file: true, name: "周.md", path: "周.md", token: "t" }];
  store.appointments = [{ id: "post", bondId: "wen", sources } as unknown as OfficePost];
  await open(Object.assign(task({ sources: [source("周.md", "旧", { path: "周.md" })] }), { appointmentId: "post" }));
  await click("[data-act=copy]");
  await submit();
  expect(store.drafts?._?.sources).toMatchObject([source("周.md", "旧", { path: "周.md", token: "t" })]);
});

test("a report that looks at some of the same files each week can be scheduled", async () => {
  const { store, notices } = fixture;
  const lastYear = source("去年.csv", "签约 8 万");
  const lastWeek = source("本年.csv", "签约 9 万");
  const taught = task({ sources: [lastYear, lastWeek] });
  store.flows = [{ id: "f", name: "周报", trainingTask: taught.id } as OfficeFlow];
  const mayFollow = async (sources: TaskSource[]) => {
    const tried = task({ flowId: "f", sources });
    tried.versions = [{ id: "v", time: 0, text: "稿", origin: "模型交付" }];
    await open(tried);
    store.tasks.push(taught);
    await click("[data-act=schedule]");
    return find("dialog [name=period]") !== null;
  };
  expect(await mayFollow([lastWeek, lastYear])).toBe(false);
  expect(notices).toContain("定时前需要用不同于教学材料的新样本完成试跑");
  expect(await mayFollow([lastYear, source("本年.csv", "签约 7 万")])).toBe(true);
  await fixture.ctx.save();
});

test("a task goes on by the post that it has taught", async () => {
  const { store, ctx } = fixture;
  const post = { id: "post", bondId: "wen", revision: 4, preference: "", sources: [] } as unknown as OfficePost;
  store.appointments = [post];
  const one = Object.assign(task(), { appointmentId: "post", appointmentRevision: 4, companionBondId: "wen" });
  one.versions = [{ id: "v", time: 0, text: "稿", origin: "模型交付" }];
  await open(one);
  await click("[data-act=edit-version]");
  await enter("scope", "job");
  await enter("rule", "先列风险");
  await submit();
  expect(store.appointments).toMatchObject([{ preference: "先列风险", revision: 5 }]);
  expect(isPostSound(ctx.db, store, one)).toBe(true);
  expect(one.bots).toMatchObject([{ memory: "先列风险" }]);
});

test("a draft that comes while a corrected one waits to be saved stays", async () => {
  const one = task();
  one.versions = [{ id: "v", time: 0, text: "稿", origin: "模型交付" }];
  await open(one);
  await click("[data-act=edit-version]");
  await enter("text", "改过的稿");
  let end = () => {};
  const earlier = fixture.ctx.writes.turn(() => new Promise<void>(done => (end = done)));
  await submit();
  one.versions.push({ id: "w", time: 0, text: "新稿", origin: "模型交付" });
  end();
  await earlier;
  await settled();
  expect(one.versions.map(({ text }) => text)).toEqual(["稿", "新稿", "改过的稿"]);
});

test("what was written on a draft and not saved stands behind it once there is a newer one", async () => {
  fixture.store.appointments = [{ id: "post", bondId: "wen", preference: "", sources: [] } as unknown as OfficePost];
  const one = Object.assign(task(), { appointmentId: "post" });
  one.versions = [{ id: "v", time: 0, text: "稿", origin: "模型交付" }];
  await open(one);
  await click("[data-act=edit-version]");
  await enter("text", "改了一个下午");
  await enter("scope", "job");
  await enter("rule", "先列风险");
  one.versions.push({ id: "w", time: 0, text: "新稿", origin: "模型交付" });
  await fixture.ctx.save(one);
  await click("dialog [data-close]");
  await click("[data-act=diff]");
  expect(one.versions.map(({ text }) => text)).toEqual(["稿", "改了一个下午", "新稿"]);
  expect(find("dialog .of-diff").textContent).toContain("新稿");
  await click("dialog [data-close]");
  await click("[data-act=edit-version]");
  expect(one.versions).toHaveLength(3);
  expect([...document.querySelectorAll("dialog textarea")].map(field => (field as HTMLTextAreaElement).value)).toEqual([
    "新稿",
    "先列风险",
  ]);
  await click("dialog [data-close]");
  // So does a rule beside which nothing was corrected.
  one.versions.push({ id: "x", time: 0, text: "第三稿", origin: "模型交付" });
  await click("[data-act=edit-version]");
  expect([one.versions.length, find<HTMLTextAreaElement>("dialog [name=rule]").value]).toEqual([4, "先列风险"]);
  await click("dialog [data-close]");
  await fixture.ctx.save(one);
});

test("what was written on a draft and not saved outlasts the post that had made it", async () => {
  const { store, ctx } = fixture;
  store.appointments = [{ id: "post", bondId: "wen", preference: "", sources: [] } as unknown as OfficePost];
  const one = Object.assign(task(), { appointmentId: "post" });
  one.versions = [{ id: "v", time: 0, text: "稿", origin: "模型交付" }];
  await open(one);
  await click("[data-act=edit-version]");
  await enter("text", "改了一个下午");
  await click("dialog [data-close]");
  await ctx.writes.change(store, { appointments: [] });
  await click("[data-act=edit-version]");
  expect(find<HTMLTextAreaElement>("dialog [name=text]").value).toBe("改了一个下午");
  await submit();
  expect(one.versions.at(-1)?.text).toBe("改了一个下午");
});

test("whoever changed a draft is told which file and which new draft go without it", async () => {
  const one = task({ sources: [source("周.md", "旧", { path: "周.md", token: "t" })] });
  one.versions = [{ id: "v", time: 0, text: "稿", origin: "模型交付" }];
  one.status = "failed";
  await open(one);
  const told = async () => {
    const notes = [];
    for (const act of ["export", "apply", "retry"]) {
      await click(`[data-act=${act}]`);
      notes.push(/未保存的修改|不含你做过的修改/.exec(find("dialog").textContent ?? "")?.[0]);
      await click("dialog [data-close]");
    }
    return notes;
  };
  expect(await told()).toEqual([undefined, undefined, undefined]);
  await click("[data-act=edit-version]");
  await enter("text", "改过的稿");
  await click("dialog [data-close]");
  expect(await told()).toEqual(["未保存的修改", "未保存的修改", "不含你做过的修改"]);
  await click("[data-act=edit-version]");
  await submit();
  expect(one.versions.at(-1)?.text).toBe("改过的稿");
  expect(await told()).toEqual([undefined, undefined, "不含你做过的修改"]);
});

test("whoever writes a deliverable back hears which of its files can't be read", async () => {
  const sources = ["周", "月"].map(name => source(`${name}.md`, "旧", { path: `${name}.md`, token: name }));
  const one = task({ sources });
  one.versions = [{ id: "v", time: 0, text: "稿", origin: "模型交付" }];
  await open(one);
  Object.assign(answers ?? {}, {
    refreshSources({ tokens: [token] }: { tokens: string[] }) {
      if (token === "周") throw new Error("文件或文件夹已不在原处。");
      return [{ token, text: "新" }];
    },
  });
  await click("[data-act=apply]");
  expect([...find<HTMLSelectElement>("[name=file]").options].map(({ text }) => text)).toEqual(["月.md"]);
  expect(find("dialog").textContent).toContain("读不到材料「周.md」：文件或文件夹已不在原处。");
});

test("a comparison whose file was long in coming opens once, and not where somebody has gone on", async () => {
  const one = task({ sources: [source("周.md", "旧", { path: "周.md", token: "t" })] });
  one.versions = [{ id: "v", time: 0, text: "稿", origin: "模型交付" }];
  await open(one);
  let read: ((_files: unknown) => void)[] = [];
  Object.assign(answers ?? {}, { refreshSources: () => new Promise(done => read.push(done)) });
  const arrive = async () => {
    for (const done of read) done([{ token: "later", text: "新" }]);
    read = [];
    await settled();
    return document.querySelectorAll("dialog").length;
  };
  await click("[data-act=apply]");
  await click("[data-act=apply]");
  expect(await arrive()).toBe(1);
  await click("dialog [data-close]");
  await click("[data-act=apply]");
  await click(".of-tabs [data-id=bots]");
  expect(await arrive()).toBe(0);
});

test("a run's log disturbs nobody who reads along", async () => {
  let say = (_text: string) => {};
  reply = () => new Promise(done => (say = done));
  const one = await open(task({ mode: "bot" }));
  Object.assign(one, { status: "failed" });
  area.office(fixture.ctx);
  await click("[data-act=retry]");
  await submit();
  const fold = find<HTMLDetailsElement>(".of-record details");
  fold.open = true;
  fold.querySelector("summary")?.focus();
  say("## 周报\n完 [S1:L2]");
  await settled();
  expect(one.status).toBe("completed");
  expect(find(".of-record details")).toBe(fold);
  expect(fold.open).toBe(true);
  expect(document.activeElement?.tagName).toBe("SUMMARY");
  expect(find(".of-log").textContent).toContain("交付草稿已保存");
});

test("a step that was opened stands open after a look at another page, and the same step of another task doesn't", async () => {
  const step = { id: "plan", name: "拆解任务", botId: "", instruction: "", depends: [], status: "completed" as const };
  const tasks = [task(), task()].map(one => Object.assign(one, { steps: [{ ...step }] }));
  await open(tasks[0] as OfficeTask);
  fixture.store.tasks = tasks;
  await fixture.ctx.save();
  await click("[data-act=task-tab][data-id=steps]");
  find<HTMLDetailsElement>(".of-steps details").open = true;
  const isOpen = async (id: string | undefined) => {
    await click(".of-tabs [data-id=work]");
    await click(`[data-act=task][data-id="${id}"]`);
    await click("[data-act=task-tab][data-id=steps]");
    return find<HTMLDetailsElement>(".of-steps details").open;
  };
  expect(await isOpen(tasks[1]?.id)).toBe(false);
  expect(await isOpen(tasks[0]?.id)).toBe(true);
  // Another one's run closes nothing here.
  await click("[data-act=task-tab][data-id=result]");
  await click("[data-act=back]");
  await enter("prompt", "写周报");
  await click("[data-act=launch]");
  expect(await isOpen(tasks[0]?.id)).toBe(true);
});

test("markup in a deliverable is shown as it was written", async () => {
  const text = "<img src=x onerror=alert(1)>\n\n[甲](https://example.com) **[S1:L1]** [S1:L9]\n\n> > 引";
  const one = task();
  one.versions = [{ id: "v", time: 0, text, origin: "模型交付" }];
  await open(one);
  const output = find(".of-output");
  expect(output.querySelector("img, a")).toBeNull();
  expect(output.textContent).toContain("<img src=x onerror=alert(1)>");
  expect([...output.querySelectorAll(".of-cite")].map(cite => cite.textContent)).toEqual(["[S1:L1]"]);
});

test("a text that was added to a post's form outlives the window, until the post is saved with it", async () => {
  const hire = async () => {
    await click("[data-act=hire]");
    await submit();
  };
  await hire();
  await click("[data-act=add-note]");
  find<HTMLInputElement>("dialog:last-of-type [name=name]").value = "值班表";
  find<HTMLInputElement>("dialog:last-of-type [name=text]").value = "周一闻舟";
  await submit();
  expect(JSON.stringify((disk as Library).settings)).toContain("周一闻舟");
  await click("[data-act=add-note]");
  find<HTMLInputElement>("dialog:last-of-type [name=name]").value = "工资表";
  find<HTMLInputElement>("dialog:last-of-type [name=text]").value = "闻舟 9 千";
  await submit();
  // What its writer has thought better of is granted to nobody.
  find<HTMLInputElement>("dialog [name=grant][value='1']").click();
  find<HTMLDialogElement>("dialog:last-of-type").close();
  await settled();
  await hire();
  await submit();
  expect(fixture.store.appointments?.[0]?.sources).toEqual([{ name: "值班表", text: "周一闻舟" }]);
  expect((disk as Library).settings.unsentEntries).toEqual({});
});

test("a file that was chosen for a post waits in the form of its project, or its loss is told", async () => {
  const { store, ctx } = fixture;
  store.spaces = ["w", "v"].map(id => ({ id, name: id, path: id }));
  store.workspaceId = "w";
  await ctx.save();
  document.body.insertAdjacentHTML("beforeend", "<div id=notices></div>");
  let choose = (_files: unknown) => {};
  Object.assign(answers ?? {}, { chooseSources: () => new Promise(done => (choose = done)) });
  const offered = () => find(".of-grants").textContent;
  const choosing = async () => {
    await click("[data-act=hire]");
    await submit();
    await click("[data-act=choose-files]");
  };
  await choosing();
  choose([{ token: "t", name: "周.md", path: "周.md" }]);
  await settled();
  await enter("workspace", "v");
  expect(offered()).toBe("");
  await enter("workspace", "w");
  expect(offered()).toBe("周.md");
  find<HTMLDialogElement>("dialog").close();
  await choosing();
  expect(offered()).toBe("周.md");
  await submit();
  choose([{ token: "t", name: "月.md", path: "月.md" }]);
  await settled();
  expect(find("#notices").textContent).toContain("没有加入");
  expect(store.appointments).toMatchObject([{ workspaceId: "w", sources: [{ path: "周.md" }] }]);
});

test("a post's files are told apart by their folders", async () => {
  const sources = ["2025/台账.xlsx", "2026/台账.xlsx"].map(path => ({
    file: true,
    name: "台账.xlsx",
    path,
    token: path,
  }));
  const post = { id: "post", bondId: "wen", workspaceId: "", name: "周报", role: "写", plugins: [], sources };
  fixture.store.appointments = [post as unknown as OfficePost];
  await fixture.ctx.save();
  area.office(fixture.ctx);
  await click("[data-act=edit-hire]");
  expect(find(".of-grants").textContent).toContain("2025/台账.xlsx2026/台账.xlsx");
});

const question = () => find<HTMLTextAreaElement>("dialog [name=message]");

test("a question that finds no answer comes back to the one who asked, also after the next start", async () => {
  const { store, ctx } = fixture;
  ctx.db.settings.generationLanguage = "English";
  Object.assign(store.bots[0] ?? {}, { acceptance: "每条一行" });
  await click(".of-tabs [data-id=bots]");
  await click("[data-act=bot-chat]");
  reply = () => Promise.reject(new Error("服务没有回应"));
  await enter("message", "先列什么？");
  await click("[data-act=send]");
  expect(question().value).toBe("先列什么？");
  expect(find("dialog .of-progress").textContent).toBe("服务没有回应");
  expect(store.conversations?.["_:research"]).toEqual([]);
  expect((disk as { office: Office }).office.unsentMessages).toEqual({ "_:research": "先列什么？" });
  reply = async () => "风险。";
  await click("[data-act=send]");
  expect(store.conversations?.["_:research"]).toMatchObject([
    { content: "先列什么？" },
    { content: "风险。", model: "m" },
  ]);
  const told = requests.at(-1)?.messages[0]?.content;
  expect(told).not.toContain("简体中文");
  expect(told).toContain("验收标准：每条一行");
  expect(question().value).toBe("");
});

test("a question that comes back waits for the word that is being composed", async () => {
  let refuse = (_error: Error) => {};
  reply = () => new Promise((_, reject) => (refuse = reject));
  await click(".of-tabs [data-id=bots]");
  await click("[data-act=bot-chat]");
  await enter("message", "先列什么？");
  await click("[data-act=send]");
  question().dispatchEvent(new Event("compositionstart"));
  await enter("message", "feng");
  refuse(new Error("服务没有回应"));
  await settled();
  expect(question().value).toBe("feng");
  await enter("message", "风险");
  question().dispatchEvent(new Event("compositionend"));
  await settled();
  expect(question().value).toBe("先列什么？\n风险");
});

test("a bot is asked about what a file holds now, not when it was chosen", async () => {
  const file = source("周.md", "旧", { path: "周.md", token: "t" });
  Object.assign(fixture.store.drafts?._ ?? {}, { sources: [file, source("上一轮交付稿", "低潮 [S1:L1]")] });
  await click(".of-tabs [data-id=bots]");
  await click("[data-act=bot-chat]");
  find<HTMLInputElement>("dialog [name=attach]").checked = true;
  await enter("message", "先列什么？");
  reply = async () => "先列风险【S1:L1】。详见 [S1:L1]。";
  await click("[data-act=send]");
  expect(requests.at(-1)?.messages.at(-1)?.content).toContain("[S1:L1] 新");
  expect(requests.at(-1)?.messages.at(-1)?.content).toContain('[S2:L1] 低潮"');

  Object.assign(fixture.store.drafts?._ ?? {}, { sources: [file] });
  // A task of it has the conversation alone, in whose lines nobody would find what is cited.
  await click("[data-act=to-task]");
  expect(fixture.store.drafts?._?.sources[0]?.text).toBe("你：先列什么？\n\n资料研究员：先列风险。详见《周》。");
});

test("what a bot has cited leads into no other file that it is asked about later", async () => {
  const { store } = fixture;
  await click(".of-tabs [data-id=bots]");
  const ask = async (name: string, text = "收入 9 万元") => {
    Object.assign(store.drafts?._ ?? {}, { sources: [source(name, text)] });
    await click("[data-act=bot-chat]");
    find<HTMLInputElement>("dialog [name=attach]").checked = true;
    await enter("message", "收入多少？");
    await click("[data-act=send]");
    await click("dialog [data-close]");
    return requests.at(-1)?.messages.at(-2)?.content;
  };
  reply = async () => "9 万元 [S1:L1]。";
  await ask("上周.md");
  expect(await ask("上周.md")).toBe("9 万元 [S1:L1]。");
  expect(await ask("本周.md")).toBe("9 万元。");
  expect(await ask("本周.md", "收入待定")).toBe("9 万元。");
});

test("a bot is told on which day somebody has spoken of tomorrow", async () => {
  const time = new Date("2026-01-05T16:30").getTime();
  fixture.store.conversations = { "_:research": [{ role: "user", content: "明天对账。", time, sources: [] }] };
  await click(".of-tabs [data-id=bots]");
  await click("[data-act=bot-chat]");
  await enter("message", "对完了吗？");
  await click("[data-act=send]");
  const asked = requests
    .at(-1)
    ?.messages.slice(1)
    .map(({ content }) => content);
  expect(asked).toEqual(["（2026/1/5，星期一）明天对账。", "对完了吗？"]);
});

test("a bot's card counts no plugin that was uninstalled", async () => {
  const { store } = fixture;
  await click("[data-act=page][data-id=bots]");
  const counted = () => /(\d+) 个插件/.exec(find(".of-bot[data-key=research]").textContent ?? "")?.[1];
  expect(counted()).toBe("2");
  await click("[data-act=page][data-id=plugins]");
  await click("[data-act=toggle-plugin][data-id=outline]");
  await click("dialog [data-act=uninstall]");
  await submit();
  expect(store.plugins.some(({ id }) => id === "outline")).toBe(false);
  await click("[data-act=page][data-id=bots]");
  expect(counted()).toBe("1");
});

test("what was written about one project into a bot's dialog stays out of another", async () => {
  const { store } = fixture;
  store.spaces = [{ id: "w", name: "海塘", path: "/海塘" }];
  await fixture.ctx.save();
  area.office(fixture.ctx);
  await click(".of-tabs [data-id=bots]");
  const memory = () => find<HTMLTextAreaElement>("dialog [name^=memory]");
  await click("[data-act=edit-bot][data-id=research]");
  memory().value = "预算三百万。";
  await click("dialog [data-close]");
  await enter("workspace", "w");
  await click("[data-act=edit-bot][data-id=research]");
  expect(memory().value).toBe("");
  await click("dialog [data-close]");
  await enter("workspace", "");
  await click("[data-act=edit-bot][data-id=research]");
  await submit();
  expect(store.memory).toEqual({ _: { research: "预算三百万。" } });
});

test("what was emptied or chosen in a bot's dialog and not saved doesn't go out with the next change", async () => {
  const { store } = fixture;
  Object.assign(store.bots[0] ?? {}, { example: "先列结论。" });
  await fixture.ctx.save();
  await click(".of-tabs [data-id=bots]");
  await click("[data-act=edit-bot][data-id=research]");
  find<HTMLTextAreaElement>("dialog [name=example]").value = "";
  find<HTMLSelectElement>("dialog [name=connection]").value = "lead";
  await click("dialog [data-close]");
  await click("[data-act=edit-bot][data-id=research]");
  await enter("name", "研究员");
  await submit();
  expect(store.bots[0]).toMatchObject({ name: "研究员", example: "先列结论。", connectionId: "" });
});

test("a bot whose connection has been removed goes on with the task's model once its dialog has been saved", async () => {
  const { store } = fixture;
  Object.assign(store.bots[0] ?? {}, { connectionId: "removed" });
  await fixture.ctx.save();
  await click(".of-tabs [data-id=bots]");
  await click("[data-act=edit-bot][data-id=research]");
  await submit();
  expect(store.bots[0]).toMatchObject({ connectionId: "" });
});

test("a goal that had to wait for its post is there again once that has been seen to", async () => {
  const sources = [{ file: true as const, name: "潮位.csv", path: "潮位.csv" }];
  const post = { bondId: "wen", workspaceId: "", name: "记录", role: "记", preference: "", connectionId: "" };
  fixture.store.appointments = [{ id: "post", revision: 1, plugins: [], sources, ...post }];
  const draft = fixture.store.drafts?._ as TaskDraft;
  draft.sources = [source("材料 1", "会议", { key: "a" })];
  await fixture.ctx.save();
  area.office(fixture.ctx);
  await click("[data-act=assign-hire]");
  const goal = () => find<HTMLTextAreaElement>("dialog textarea");
  const isChosen = () => find<HTMLInputElement>("dialog [name=source]").checked;
  goal().value = "整理会议";
  find<HTMLInputElement>("dialog [name=source]").click();
  await submit();
  expect(find("dialog .dlg-alert").textContent).toBe("请在岗位设置中重新选择已备份的项目文件。");
  await click("dialog [data-close]");
  await click("[data-act=edit-hire]");
  find<HTMLInputElement>("dialog [name=grant]").click();
  await submit();
  await click("[data-act=assign-hire]");
  expect([goal().value, isChosen()]).toEqual(["整理会议", true]);
  await click("dialog [data-close]");
  // Another material of the same name was chosen by nobody.
  draft.sources = [source("材料 1", "病历", { key: "b" })];
  await click("[data-act=assign-hire]");
  expect([goal().value, isChosen()]).toEqual(["整理会议", false]);
  await click("dialog [data-close]");
});

test("a deliverable that is handed to a post names the materials that it leaves behind", async () => {
  const { store } = fixture;
  const post = { bondId: "wen", workspaceId: "", name: "记录", role: "记", preference: "", connectionId: "" };
  store.appointments = [
    { id: "post", revision: 1, plugins: [], sources: [{ name: "规则", text: "先列风险" }], ...post },
  ];
  const draft = "说法不一：[S1:L1] 为 30 天，而 [S2:L1] 为 45 天 [S2:L1]。";
  const sources = [
    source("合同.docx", "30 天", { path: "合同.docx" }),
    source("会议", "45 天"),
    source("上一轮交付稿", draft),
  ];
  Object.assign(store.drafts?._ ?? {}, { sources });
  await fixture.ctx.save();
  area.office(fixture.ctx);
  await click("[data-act=assign-hire]");
  find<HTMLTextAreaElement>("dialog textarea").value = "改短";
  find<HTMLInputElement>("dialog .of-scope label:last-of-type input").click();
  await submit();
  expect(store.tasks[0]?.sources.map(({ text }) => text)).toEqual([
    "先列风险",
    "说法不一：《合同》为 30 天，而《会议》为 45 天。",
  ]);
});

test("a text that is revised once more is told from the one before it", async () => {
  const versions = [{ id: "second", time: Date.now(), text: "第二稿", origin: "模型交付" }];
  await open(Object.assign(task({ sources: [source("上一轮交付稿", "第一稿")] }), { status: "completed", versions }));
  await click("[data-act=copy]");
  find("dialog [name=draft]").click();
  await submit();
  expect(fixture.store.drafts?._?.sources).toMatchObject([
    { name: "更早的交付稿", text: "第一稿" },
    { name: "上一轮交付稿", text: "第二稿" },
  ]);
});

test("what a schedule has made can be opened where its runs are listed", async () => {
  const { store } = fixture;
  const made = { ...task(), scheduleId: "weekly", title: "周报 · 2026/1/5" };
  store.tasks = [made];
  const times = { period: "weekly" as const, time: "09:00", missed: "skip" as const, next: Date.now() + 9e9 };
  store.schedules = [
    { id: "weekly", workspaceId: "", sample: made.id, name: "周报", liveSources: false, enabled: true, ...times },
  ];
  await fixture.ctx.save();
  await click(".of-tabs [data-id=flows]");
  await click("[data-act=schedule-history]");
  expect(find("dialog .of-status").textContent).toBe("待运行");
  await click("dialog [data-act=open]");
  expect(find(".of-title").textContent).toBe(made.title);
});

test("a companion's task is shown to nobody else", async () => {
  const { ctx, store } = fixture;
  area.connectOffice(ctx);
  const tasksIn = (workspaceId: string) => Array.from({ length: 8 }, () => task({ workspaceId }));
  store.tasks = [
    Object.assign(task({ workspaceId: "w" }), { companionBondId: "wen" }),
    ...tasksIn("w"),
    ...tasksIn(""),
  ];
  store.spaces = [{ id: "w", name: "海塘", path: "/海塘" }];
  await ctx.save();
  area.office(ctx);
  await click("[data-act=tasks-next]");
  const id = store.tasks[0]?.id ?? "";
  expect(() => ctx.companionOffice?.viewCompanionTask("other", id)).toThrow("找不到这位助手派发的任务。");
  document.body.id = "stage";
  document.body.scrollTop = 300;
  void ctx.companionOffice?.viewCompanionTask("wen", id);
  expect([store.workspaceId, find(".of-title").textContent, document.body.scrollTop]).toEqual(["w", "写周报", 0]);
  expect(fixture.notices).toEqual([]);
  // What is being written in a dialog goes into the project for which it was opened.
  Object.assign(store, { workspaceId: "" });
  area.office(ctx);
  await click(".of-task");
  await click("[data-act=copy]");
  void ctx.companionOffice?.viewCompanionTask("wen", id);
  expect(fixture.notices).toEqual([expect.stringContaining("关闭这个对话框")]);
  await click("dialog [type=submit]");
  expect(Object.entries(store.drafts ?? {}).filter(([, { prompt }]) => prompt)).toEqual([["_", expect.anything()]]);
  expect([store.workspaceId, find(".of-title").textContent]).toEqual(["w", "写周报"]);
  // Back in its project, the list isn't paged as that of the one before.
  await click("[data-act=back]");
  expect(find(".of-task").dataset.id).toBe(id);
});
