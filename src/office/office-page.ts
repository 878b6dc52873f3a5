import type { Desk } from "./office-desk";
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
}

/** The desk as the sub-pages use it. */
export interface OfficePage extends Desk {
  ui: ViewState;
  runs: OfficeRuns;
  /** Goes to another place in the office. */
  show(place: Partial<ViewState>): void;
}
