import { answeringConnection } from "../../contract/chat";
import type { ModelConnection, Settings } from "../../contract/library";
import type { Ask, Office, OfficeActions, TaskDraft, TaskSource } from "../../contract/office";
import type { PageContext, Writes } from "../../kit/page-context";
import { dialog } from "../../kit/world-ui";
import { citedAnew } from "./citations";
import { fitsTask, namesOf, sentenceOf } from "./office-engine";
import { freshDraft, workspaceKey } from "./office-store";
import type { Popup } from "./office-view";

/** What the pages and dialogs of the office work with. */
export interface OfficeContext {
  ctx: PageContext;
  store: Office;
  popup: Popup;
  /** Asks the host to work on the user's files. */
  ask: Ask<OfficeActions>;
  /** The task being composed in the current workspace. */
  draft(): TaskDraft;
  /** Draws the page. */
  render(): void;
  /** Changes a record, saves and draws. A failed save takes the change back. */
  change: Writes["change"];
}

export function officeContext(ctx: PageContext, store: Office, render: () => void): OfficeContext {
  return {
    ctx,
    store,
    render,
    popup: (title, body, submitLabel, onSubmit) => dialog(title, body, onSubmit, submitLabel),
    ask: ctx.api.office ?? withoutHost,
    draft: () => draftOf(store, store.workspaceId),
    // What was taken back may have been drawn meanwhile.
    change: (target, patch) => ctx.writes.change(target, patch).finally(render),
  };
}

async function withoutHost(): Promise<never> {
  throw new Error("在桌面应用中打开可使用本地文件操作");
}

export function draftOf(store: Office, workspaceId: string): TaskDraft {
  store.drafts ??= {};
  const draft = (store.drafts[workspaceKey(workspaceId)] ??= freshDraft());
  for (const source of draft.sources) source.key ??= crypto.randomUUID();
  return draft;
}

/**
 * A draft's materials with others. A file that is chosen again is renewed in its place. What is new cites none of them, and
 * joins every choice of materials for a bot, or what replaces one would be missing.
 */
export function withSources({ sources, sourceScopes }: TaskDraft, added: TaskSource[]): Partial<TaskDraft> {
  const isSame = (one: TaskSource, other: TaskSource) => one.path !== "" && one.path === other.path;
  const renewed = sources.map(source => ({ ...source, ...added.find(file => isSame(file, source)) }));
  const named = added
    .filter(file => !sources.some(source => isSame(file, source)))
    .map(source => ({ ...source, key: source.key ?? crypto.randomUUID() }));
  const keys = named.map(({ key }) => key);
  return {
    sources: sourceBlock([...citedAnew(sources, renewed), ...citedAnew([], named)]),
    ...(sourceScopes && { sourceScopes: mapScopes(sourceScopes, scope => [...scope, ...keys]) }),
  };
}

export function withoutSource({ sources, sourceScopes }: TaskDraft, gone: string): Partial<TaskDraft> {
  const others = sources.filter(({ key }) => key !== gone);
  return {
    sources: citedAnew(sources, others),
    ...(sourceScopes && { sourceScopes: mapScopes(sourceScopes, scope => scope.filter(key => key !== gone)) }),
  };
}

const mapScopes = (scopes: Record<string, string[]>, change: (scope: string[]) => string[]): Record<string, string[]> =>
  Object.fromEntries(Object.entries(scopes).map(([bot, scope]) => [bot, change(scope)]));

/** The materials with what their files hold now. Those that have gone, or that may not be read any more, are named. */
export async function readAgain(
  ask: Ask<OfficeActions>,
  workspaceId: string,
  sources: TaskSource[],
): Promise<TaskSource[]> {
  const failures = new Map<TaskSource, string>();
  const read = async (source: TaskSource) => {
    if (!source.path) return source;
    try {
      const [fresh] = await ask("refreshSources", { workspaceId, tokens: [source.token ?? ""] });
      return { ...source, ...fresh };
    } catch (error) {
      failures.set(source, sentenceOf(error));
      return source;
    }
  };
  const fresh = await Promise.all(sources.map(read));
  const reasons = [...new Set(failures.values())].map(reason => {
    const files = sources.filter(source => failures.get(source) === reason);
    return `读不到材料${namesOf(files)}：${reason}`;
  });
  if (reasons.length > 0) throw new Error(reasons.join(""));
  return sourceBlock(fresh);
}

/**
 * The given materials, unless they are too many or too long for a task. Of files with the same name, such as last year's
 * and this year's, the folder says which is which.
 */
export function sourceBlock(sources: TaskSource[]): TaskSource[] {
  if (!fitsTask(sources)) throw new Error("每项任务最多 10 份材料，正文合计不超过 12 万字");
  const names = sources.map(({ name, path }) => path.split(/[\\/]/).at(-1) || name);
  const isShared = (name: string | undefined) => names.filter(one => one === name).length > 1;
  return sources.map((source, at) => (source.path && isShared(names[at]) ? { ...source, name: source.path } : source));
}

/** The connection that leads the office's work where nothing else is chosen. A choice that has gone doesn't count. */
export const defaultConnection = (settings: Settings, store: Office): ModelConnection | undefined =>
  answeringConnection(settings, "office", store.master);
