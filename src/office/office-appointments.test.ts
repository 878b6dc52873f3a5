// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { OfficePost } from "../../contract/office";
import { bond, connection, type Fixture, officeFixture } from "./fixtures";
import { listCompanionJobs, makeCompanionTask, type PostValues, updateAppointment } from "./office-appointments";
import { configureAppointment } from "./office-appointments-ui";
import { officeContext } from "./office-context";

const values = (more: Partial<PostValues> = {}): PostValues => ({
  name: " 会议纪要 ",
  role: "整理",
  preference: "先列风险",
  plugins: ["outline", "gone"],
  connectionId: "",
  sources: [
    { name: "记", text: "贴[S1:L2, S3:L4]" },
    { file: true, name: "周.txt", path: "周.txt", token: "t1" },
  ],
  ...more,
});

function hire({ store }: Fixture, more: Partial<PostValues> = {}, workspaceId = "w"): OfficePost {
  if (!store.spaces.some(({ id }) => id === workspaceId) && workspaceId)
    store.spaces.push({ id: workspaceId, name: "海塘", path: "/海塘" });
  store.appointments = updateAppointment(store, "wen", workspaceId, values(more));
  return store.appointments.at(-1) as OfficePost;
}

const refreshSources = ({ tokens }: { tokens: string[] }) =>
  tokens.map(previousToken => ({ previousToken, token: "t2", hash: "", name: "周.txt", path: "周.txt", text: "新" }));

test("a post is changed only by who has seen it as it is", () => {
  const fixture = officeFixture();
  const { ctx, store } = fixture;
  const post = hire(fixture);
  expect(post).toMatchObject({ revision: 1, name: "会议纪要", plugins: ["outline"] });
  expect(() => updateAppointment(store, "wen", "w", values())).toThrow("岗位已经更改，请重新打开设置。");
  store.appointments = updateAppointment(store, "wen", "w", values({ name: "周报" }), post);
  expect(store.appointments).toMatchObject([{ id: post.id, revision: 2, name: "周报" }]);
  expect(() => updateAppointment(store, "wen", "w", values(), post)).toThrow("岗位已经更改，请重新打开设置。");
  expect(listCompanionJobs(ctx.db, "wen")).toEqual([{ id: post.id, label: "海塘 · 周报" }]);
  store.spaces = [];
  expect(listCompanionJobs(ctx.db, "wen")[0]?.label).toBe("原工作区 · 周报");
});

test("a skill that is off in a project stays with its post for when it is on again", async () => {
  const fixture = officeFixture();
  const { ctx, store } = fixture;
  hire(fixture, { plugins: ["outline", "numbers", "stats"] });
  store.pluginScopes.w = { numbers: false };
  const form = configureAppointment(
    officeContext(ctx, store, () => {}),
    "wen",
    "w",
  );
  form.querySelector<HTMLInputElement>("[name=plugin][value=stats]")?.click();
  form.querySelector("form")?.requestSubmit();
  await expect.poll(() => store.appointments?.[0]?.plugins).toEqual(["outline", "numbers"]);
});

const refusedPosts: [more: Partial<PostValues>, workspaceId: string, error: string][] = [
  [{}, "gone", "找不到这个工作区。"],
  [{ name: " " }, "", "请检查岗位名称、职责和工作规范。"],
  [{ preference: "长".repeat(3001) }, "", "请检查岗位名称、职责和工作规范。"],
  [{ sources: Array(11).fill({ name: "记", text: "" }) }, "", "每个岗位最多授权 10 份材料、合计 12 万字。"],
  [{ sources: [{ name: "记", text: "长".repeat(120_001) }] }, "", "每个岗位最多授权 10 份材料、合计 12 万字。"],
];
test.each(refusedPosts)("a post with %o in %s is refused", (more, workspaceId, error) => {
  const { store } = officeFixture();
  expect(() => updateAppointment(store, "wen", workspaceId, values(more))).toThrow(error);
  expect(store.appointments).toBeUndefined();
});

test("a companion works under its own name, by its post's rules, on what the files hold now", async () => {
  const fixture = officeFixture({ refreshSources });
  const post = hire(fixture);
  // The post's own materials come first: the numbers of the others are new.
  const extraSources = [{ name: "周.txt", path: "去年/周.txt", text: "加[S1:L1]" }];
  const task = await makeCompanionTask(fixture.ctx, fixture.store, bond({ nickname: "阿舟" }), "写纪要", {
    extraSources,
  });
  expect(task).toMatchObject({
    mode: "direct",
    budget: 3,
    workspaceId: "w",
    companionBondId: "wen",
    appointmentId: post.id,
    appointmentRevision: 1,
    appointmentName: "会议纪要",
    sources: [{ text: "贴" }, { text: "新", path: "周.txt" }, { name: "去年/周.txt", text: "加" }],
    bots: [
      { id: "main-direct", name: "阿舟", role: "整理\n角色资料：守灯人", memory: "先列风险", plugins: ["outline"] },
    ],
  });
  expect(task.sources[1]).not.toHaveProperty("token");
});

test("without a post a companion helps with what it is given", async () => {
  const { ctx, store } = officeFixture();
  const task = await makeCompanionTask(ctx, store, bond(), "写纪要");
  expect(task).toMatchObject({
    sources: [],
    plugins: [],
    bots: [{ name: "闻舟", role: "作为办公助手完成用户明确交付的任务。\n角色资料：守灯人" }],
  });
  expect(task).not.toHaveProperty("appointmentId");
});

const refusals: [name: string, prepare: (fixture: Fixture) => unknown, error: string, jobId?: string][] = [
  ["a post that has gone", () => {}, "该岗位已解除，请重新选择。", "gone"],
  ["two posts", fixture => [hire(fixture), hire(fixture, {}, "")], "请选择本次任务的项目岗位。"],
  [
    "a revoked folder",
    fixture => hire(fixture) && Object.assign(fixture.store.spaces[0] ?? {}, { revoked: true }),
    "工作区已撤销授权，请重新打开对应目录。",
  ],
  ["a lost connection", fixture => hire(fixture, { connectionId: "x" }), "岗位使用的模型连接已失效，请重新指定。"],
  ["no connection", ({ ctx }) => ctx.db.settings.connections.splice(0), "请在模型连接中选择办公文本模型，再派发任务。"],
  [
    "a file from a backup",
    fixture => hire(fixture, { sources: [{ file: true, name: "周", path: "周" }] }),
    "请在岗位设置中重新选择已备份的项目文件。",
  ],
];
test.each(refusals)("nobody works for %s", async (_name, prepare, error, jobId) => {
  const fixture = officeFixture({ refreshSources });
  prepare(fixture);
  await expect(makeCompanionTask(fixture.ctx, fixture.store, bond(), "写纪要", { jobId })).rejects.toThrow(error);
});

test("a post that changes while its files are read is asked again", async () => {
  const fixture = officeFixture({
    refreshSources(question: { tokens: string[] }) {
      const { store } = fixture;
      store.appointments = updateAppointment(store, "wen", "w", values(), store.appointments?.[0]);
      return refreshSources(question);
    },
  });
  hire(fixture, { connectionId: connection.id });
  await expect(makeCompanionTask(fixture.ctx, fixture.store, bond(), "写纪要")).rejects.toThrow(
    "岗位授权已变化，请重新派单。",
  );
});
