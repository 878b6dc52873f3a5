import type { Bond, Library } from "../../contract/library";
import type { Office, OfficePost, OfficeTask, TaskSource } from "../../contract/office";
import type { PageContext } from "../../kit/page-context";
import { aboutPerson, cardName } from "../../story/people";
import { citedAnew } from "./citations";
import { defaultConnection, readAgain } from "./office-context";
import { createTask, DIRECT_BOT } from "./office-engine";
import { officeStore, pluginEnabled } from "./office-store";

/** The duties that a new post begins with. */
export const meetingRole = "整理会议纪要，按议题归纳决定和行动项。列出负责人、期限、原文依据，缺失信息标为待确认。";

export const jobsFor = ({ appointments = [] }: Office, bondId: string): OfficePost[] =>
  appointments.filter(post => post.bondId === bondId);

export const postIn = (store: Office, bondId: string, workspaceId: string): OfficePost | undefined =>
  jobsFor(store, bondId).find(post => post.workspaceId === workspaceId);

export function projectName({ spaces }: Office, workspaceId: string): string {
  if (!workspaceId) return "临时工作台";
  return spaces.find(({ id }) => id === workspaceId)?.name ?? "原工作区";
}

/** The posts of a companion, as the assistant panel offers them. */
export function listCompanionJobs(db: Pick<Library, "office">, bondId: string): { id: string; label: string }[] {
  const store = officeStore(db);
  return jobsFor(store, bondId).map(({ id, workspaceId, name }) => ({
    id,
    label: `${projectName(store, workspaceId)} · ${name}`,
  }));
}

export type PostValues = Pick<OfficePost, "name" | "role" | "preference" | "plugins" | "sources" | "connectionId">;

/**
 * The posts of the office with one of them changed, or a new one. It is refused when the post is no longer the one that
 * the caller has seen.
 */
export function updateAppointment(
  store: Office,
  bondId: string,
  workspaceId: string,
  values: PostValues,
  expected?: OfficePost,
): OfficePost[] {
  const current = postIn(store, bondId, workspaceId);
  if (current?.id !== expected?.id || current?.revision !== expected?.revision)
    throw new Error("岗位已经更改，请重新打开设置。");
  if (workspaceId && !store.spaces.some(({ id }) => id === workspaceId)) throw new Error("找不到这个工作区。");
  const [name, role, preference] = [values.name, values.role, values.preference].map(text => text.trim()) as [
    string,
    string,
    string,
  ];
  if (!name || name.length > 60 || !role || role.length > 4000 || preference.length > 3000)
    throw new Error("请检查岗位名称、职责和工作规范。");
  const length = values.sources.reduce((sum, source) => sum + (source.file ? 0 : source.text.length), 0);
  if (values.sources.length > 10 || length > 120_000) throw new Error("每个岗位最多授权 10 份材料、合计 12 万字。");
  const post: OfficePost = {
    id: current?.id ?? crypto.randomUUID(),
    revision: (current?.revision ?? 0) + 1,
    bondId,
    workspaceId,
    name,
    role,
    preference,
    connectionId: values.connectionId,
    plugins: values.plugins.filter(id => store.plugins.some(plugin => plugin.id === id)),
    sources: structuredClone(values.sources),
  };
  const posts = store.appointments ?? [];
  return current ? posts.map(one => (one === current ? post : one)) : [...posts, post];
}

export interface DispatchOptions {
  /** Id of the post; needed where the companion has several. */
  jobId?: string;
  extraSources?: { name: string; text: string; path?: string }[];
}

/** A task that a companion works on by itself, neither placed in the store nor saved. */
export async function makeCompanionTask(
  ctx: Pick<PageContext, "db" | "api">,
  store: Office,
  bond: Bond,
  prompt: string,
  { jobId, extraSources = [] }: DispatchOptions = {},
): Promise<OfficeTask> {
  const post = findPost(store, bond.id, jobId);
  const workspaceId = post?.workspaceId ?? store.workspaceId;
  const space = store.spaces.find(({ id }) => id === workspaceId);
  if (post?.workspaceId && (!space || space.revoked)) throw new Error("工作区已撤销授权，请重新打开对应目录。");

  const { settings } = ctx.db;
  const connection = post?.connectionId
    ? settings.connections.find(({ id }) => id === post.connectionId)
    : defaultConnection(settings, store);
  if (!connection)
    throw new Error(
      post?.connectionId ? "岗位使用的模型连接已失效，请重新指定。" : "请在模型连接中选择办公文本模型，再派发任务。",
    );

  const sources = post ? await readPostSources(ctx, store, post) : [];
  const plugins = store.plugins.filter(({ id }) => post?.plugins.includes(id) && pluginEnabled(store, id, workspaceId));
  const master = { id: connection.id, name: connection.name, model: connection.model, baseUrl: connection.baseUrl };
  const bot = {
    ...master,
    id: DIRECT_BOT,
    name: cardName(bond),
    role: `${post?.role ?? "作为办公助手完成用户明确交付的任务。"}\n角色资料：${aboutPerson(bond.character)}`,
    memory: post?.preference ?? "",
    connectionId: connection.id,
    plugins: plugins.map(({ id }) => id),
  };
  // Read as they are now: they don't belong to the post, whose files are read again.
  const given = extraSources.map(({ name, text, path }) => ({ name: path || name, text, path: "" }));
  const task = createTask({
    prompt,
    mode: "direct",
    workspaceId,
    master,
    plugins,
    budget: 3,
    sources: [...sources, ...citedAnew([], given)],
    bots: [bot],
  });
  task.companionBondId = bond.id;
  if (post) {
    task.appointmentId = post.id;
    task.appointmentRevision = post.revision;
    task.appointmentName = post.name;
  }
  return task;
}

function findPost(store: Office, bondId: string, jobId: string | undefined): OfficePost | undefined {
  const posts = jobsFor(store, bondId);
  if (jobId) {
    const post = posts.find(({ id }) => id === jobId);
    if (!post) throw new Error("该岗位已解除，请重新选择。");
    return post;
  }
  if (posts.length > 1) throw new Error("请选择本次任务的项目岗位。");
  return posts[0];
}

/** A post's notes, and what its files hold now. */
export async function readPostSources(
  { api }: Pick<PageContext, "api">,
  store: Office,
  post: OfficePost,
): Promise<TaskSource[]> {
  if (post.sources.some(source => source.file && !source.token))
    throw new Error("请在岗位设置中重新选择已备份的项目文件。");
  const granted = post.sources.map(source => (source.file ? { ...source, text: "" } : { ...source, path: "" }));
  const sources = citedAnew([], await readAgain(api.office, post.workspaceId, granted));
  if (!store.appointments?.includes(post)) throw new Error("岗位授权已变化，请重新派单。");
  // The grants stay with the post.
  return sources.map(({ name, text, path }) => ({ name, text, path }));
}

/** Whether a companion's task is still backed by the post that it was made for. */
export function isPostSound(db: Pick<Library, "bonds">, store: Office, task: OfficeTask): boolean {
  const post = store.appointments?.find(({ id }) => id === task.appointmentId);
  const bond = db.bonds.find(({ id }) => id === task.companionBondId);
  const space = store.spaces.find(({ id }) => id === task.workspaceId);
  return (
    post?.revision === task.appointmentRevision &&
    !!post?.sources.every(source => !source.file || source.token) &&
    !!bond &&
    !bond.archived &&
    !space?.revoked
  );
}
