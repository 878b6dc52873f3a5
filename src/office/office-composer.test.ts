import { expect, test } from "vitest";
import type { OfficeFlow, TaskDraft } from "../../contract/office";
import { calendarDay } from "../../kit/dates";
import { connection, officeFixture, source } from "./fixtures";
import { taskInputs } from "./office-composer";
import { readAgain, withoutSource, withSources } from "./office-context";
import { createTask, executeTask } from "./office-engine";
import { freshDraft } from "./office-store";

function inputs(draft: Partial<TaskDraft>, flow: Partial<OfficeFlow> = {}) {
  const { ctx, store } = officeFixture();
  store.flows = [{ id: "f", pluginIds: [], recipe: [], ...flow } as unknown as OfficeFlow];
  store.bots.push({ id: "far", name: "远程", role: "核对", plugins: [], connectionId: "gone", enabled: true });
  store.memory = { _: { research: "先列风险" } };
  return taskInputs(ctx.db.settings, store, { prompt: "", mode: "team", sources: [], budget: 8, ...draft });
}

test("a goal's blanks are filled with the materials and the day", () => {
  const prompt = "根据 {{材料}} 整理 {{日期}}，再看 {{材料}}";
  const today = calendarDay(Date.now());
  const goalOf = (draft: Partial<TaskDraft>) => createTask(inputs({ ...draft, prompt })).prompt;
  expect(goalOf({})).toBe(`根据 本次输入 整理 ${today}，再看 本次输入`);
  const sources = [source("$&.txt", "一"), source("乙", "二")];
  expect(goalOf({ sources })).toBe(`根据 $&.txt、乙 整理 ${today}，再看 $&.txt、乙`);
  // A copy may get other materials, and a title has no room for their names.
  const title = `根据 材料 整理 ${today}，再看 材料`;
  expect(createTask(inputs({ sources, prompt }))).toMatchObject({ template: prompt, title });
});

test("a file that is chosen again takes its own place, with the bots that get it", () => {
  const note = source("材料 1", "贴");
  const draft = { ...freshDraft(), sources: [{ ...source("周.md", "旧"), path: "周.md", key: "k" }, note] };
  const chosen = { ...source("周.md", "新"), path: "周.md", token: "t" };
  const { sources, sourceScopes } = withSources({ ...draft, sourceScopes: { research: ["k"] } }, [chosen, note]);
  expect(sources).toMatchObject([{ text: "新", token: "t", key: "k" }, note, note]);
  expect(sourceScopes).toEqual({ research: ["k", sources?.[2]?.key] });
});

test("last year's file is told from this year's by its folder, also when both are read again", async () => {
  const paths = ["2025/台账.xlsx", "2026\\台账.xlsx"];
  const files = paths.map(path => source("台账.xlsx", "签约 9", { path, token: path }));
  const { ctx } = officeFixture({ refreshSources: () => [{ name: "台账.xlsx", text: "签约 12" }] });
  const draft = freshDraft();
  for (const file of files) Object.assign(draft, withSources(draft, [file]));
  for (const sources of [draft.sources, await readAgain(ctx.api.office, "", draft.sources)])
    expect(sources.map(({ name }) => name)).toEqual(paths);
});

test("a deliverable that is revised with a file that has changed cites its lines where they stand by now", async () => {
  const file = (name: string, text: string) => source(name, text, { path: name });
  const last = source("上一轮交付稿", "品名 [S1:L1]，灯 4 [S1:L2]，押金 20 [S1:L3, S2:L1]，见 [S9:L1]");
  const files = [file("价目.csv", "品名\n灯 4\n押金 20"), file("合同.docx", "甲方")];
  const changed = file("价目.csv", "品名\n灯 5\n油 3\n押金 20");
  const cited = "品名 [S1:L1]，灯 4，押金 20 [S1:L4][S2:L1]，见《资料》";
  expect(withSources({ ...freshDraft(), sources: [...files, last] }, [changed]).sources?.[2]?.text).toBe(cited);

  const task = createTask({ ...inputs({ mode: "direct", sources: [...files, last] }), prompt: "改短" });
  await executeTask(task, {
    chat: async () => "好",
    save: async () => {},
    signal: new AbortController().signal,
    readSources: async () => [changed, ...task.sources.slice(1)],
  });
  expect(task.sources[2]?.text).toBe(cited);
});

test("a deliverable that is revised follows the rows of a workbook when others come before them", () => {
  const file = (path: string, text: string) => source(path, text, { path });
  const last = source("上一轮交付稿", "灯 4 [S1:L2]，油 3 [S1:L3]，二季度 4 [S2:L2]");
  const sources = [
    file("价目.xlsx", "工作表 一\nA1=灯\tB1=4\nA2:A3=油\tB2=3"),
    file("季度.txt", "Q1=9\nQ2=4\nQ3=4"),
    last,
  ];
  const draft = { ...freshDraft(), sources };
  Object.assign(draft, withSources(draft, [file("价目.xlsx", "工作表 一\nA1=绳\tB1=4\nA2=灯\tB2=4\nA3:A4=油\tB3=5")]));
  Object.assign(draft, withSources(draft, [file("季度.txt", "Q1=9\nQ3=4")]));
  expect(draft.sources[2]?.text).toBe("灯 4 [S1:L3]，油 3，二季度 4");
});

test("a deliverable that is revised without one of its materials still cites the others", () => {
  const last = source(
    "上一轮交付稿",
    "收入 9 万元 [S3:L14]，费用持平 [S1:L2, S2:L7]，晚交 5 天 [S2:L3][S3:L1, L4]，型号 [S2]。",
  );
  const text = `[S3:L1]${"\n".repeat(13)}`;
  const files = ["甲.md", "乙.md", "丙.md"].map(path => source(path, text, { path, key: path }));
  const { sources } = withoutSource({ ...freshDraft(), sources: [...files, last] }, "乙.md");
  expect(sources?.map(({ text }) => text)).toEqual([
    ...[text, text],
    "收入 9 万元 [S2:L14]，费用持平 [S1:L2]，晚交 5 天 [S2:L1][S2:L4]，型号 [S2]。",
  ]);
});

test("bots come with the connection that they run on, and with what they know of the project", () => {
  const { bots, master } = inputs({ botIds: ["research", "unknown"], sourceScopes: { research: ["k"] } });
  expect(master).toEqual(connection);
  expect(bots).toMatchObject([
    { id: "research", connectionId: "lead", model: "m", memory: "先列风险", sourceIds: ["k"] },
  ]);
  expect(inputs({ mode: "bot" }).bots).toHaveLength(1);
  expect(inputs({ mode: "direct" }).bots).toMatchObject([{ id: "main-direct", connectionId: "lead" }]);
  expect(inputs({ mode: "local" }).bots).toEqual([]);
  expect(() => inputs({ botIds: ["far"] })).toThrow("请为 远程 配置模型连接，或选择任务主模型");
});

test("a flow brings its plugins, and who does what while the same bots take part", () => {
  const recipe = [{ botId: "research", instruction: "先看材料" }];
  const flow = { pluginIds: ["stats", "gone"], recipe };
  const { plugins, recipe: taught } = inputs({ flowId: "f", botIds: ["research"] }, flow);
  expect([plugins.map(({ id }) => id), taught]).toEqual([["stats"], recipe]);
  expect(inputs({ flowId: "f", botIds: ["research", "editor"] }, flow).recipe).toBeUndefined();
  const emptied = [{ botId: "research", instruction: " " }];
  expect(inputs({ flowId: "f", botIds: ["research"] }, { recipe: emptied }).recipe).toBeUndefined();
  expect(inputs({ flowId: "f" }).plugins).toHaveLength(6);
});
