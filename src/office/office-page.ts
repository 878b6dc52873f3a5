import type { OfficeTask } from "../../contract/office";
import { type PageResult, type PageState, paginate } from "../../kit/world-pagination";
import type { OfficeContext } from "./office-context";
import type { OfficeRuns } from "./office-runs";

export type SubPage = "work" | "project" | "bots" | "plugins" | "flows" | "files";
export type TaskTab = "result" | "steps" | "sources";

/** Where the user is in the office. It lasts as long as the window. */
export interface ViewState {
  page: SubPage;
  /** The open task; empty for none. It counts only in its own workspace. */
  taskId: string;
  taskTab: TaskTab;
  /** The current workspace whose folder the host can't find or has no grant for. */
  lostSpaceId: string;
  /** How far back the lists of tasks and of deliverables are shown. */
  tasks: PageState;
  files: PageState;
  /** How far down the list of tasks was read, for whoever comes back from one of them. */
  top: number;
  /** What stands open, by its place. */
  folds: Set<string>;
  /** Saves the goal of a task once typing rests. */
  typing?: ReturnType<typeof setTimeout>;
}

/** The page as its sub-pages use it. */
export interface OfficePage extends OfficeContext {
  ui: ViewState;
  runs: OfficeRuns;
  /** Goes to another place in the office. */
  show(place: Partial<ViewState>): void;
}

/** The tasks of the current workspace, newest first, a page of them at a time: a schedule makes many. */
export function tasksHere({ store, ui }: Pick<OfficePage, "store" | "ui">): PageResult<OfficeTask> {
  const tasks = store.tasks.filter(({ workspaceId }) => workspaceId === store.workspaceId);
  return paginate(tasks, ui.tasks, () => true, 6);
}

/** The tasks of the workspace that have handed something in. */
export function filesHere({ store, ui }: Pick<OfficePage, "store" | "ui">): PageResult<OfficeTask> {
  const isHere = ({ workspaceId, versions }: OfficeTask) => workspaceId === store.workspaceId && versions.length > 0;
  return paginate(store.tasks.filter(isHere), ui.files, () => true, 24);
}
