/**
 * The records of the office, and what its page asks of the host. Times are milliseconds since the epoch, lengths count
 * UTF-16 code units. An empty workspace id stands for the temporary workbench; the workspace key is the id, or "_".
 */

/** The library's `office`, made complete by `officeStore`. */
export interface Office {
  /** In order of their first grant; never removed. */
  spaces: OfficeSpace[];
  /** Newest first. */
  tasks: OfficeTask[];
  bots: OfficeBot[];
  plugins: MaterialPlugin[];
  /** Newest first. */
  flows: OfficeFlow[];
  schedules: OfficeSchedule[];
  /** By workspace key and plugin id: where a plugin has another switch than its own. */
  pluginScopes: Record<string, Record<string, boolean>>;
  workspaceId: string;
  /** Id of the connection that leads new tasks; empty for none. */
  master: string;
  // added on first use
  /** The task being composed, by workspace key. */
  drafts?: Record<string, TaskDraft>;
  /** Newest first. */
  projectRuns?: ProjectRun[];
  appointments?: OfficePost[];
  /** By workspace key, ":" and bot id. */
  conversations?: Record<string, OfficeMessage[]>;
  /** What is typed to a bot and not sent, or couldn't be answered, under the same keys. */
  unsentMessages?: Record<string, string>;
  /** What a bot is told of a project, by workspace key and bot id. */
  memory?: Record<string, Record<string, string>>;
}

/** A folder that the user granted. */
export interface OfficeSpace {
  /** Issued by the host; the same folder always gets the same. */
  id: string;
  name: string;
  path: string;
  revoked?: boolean;
}

export interface TaskSource {
  name: string;
  text: string;
  /** Relative to the workspace; empty for what isn't a file. */
  path: string;
  /** What the host knows a granted file by. */
  token?: string;
  /** SHA-256 of the file's bytes when it was read. */
  hash?: string;
  /** By which buttons and the choices of materials for bots know it. What stands in a draft has one. */
  key?: string;
  /** After a refresh: the token that it replaced. */
  previousToken?: string;
}

export type TaskMode = "team" | "direct" | "bot" | "local";
export type StepStatus = "pending" | "running" | "completed" | "failed" | "cancelled" | "interrupted";
export type TaskStatus = Exclude<StepStatus, "pending"> | "queued";

export interface TaskDraft {
  prompt: string;
  mode: TaskMode;
  sources: TaskSource[];
  /** The most model calls. */
  budget: number;
  /** Connection id. */
  master?: string;
  /** Absent: the first two enabled bots. */
  botIds?: string[];
  /** Keys of the sources that a bot receives, by bot id; a bot without an entry receives all. */
  sourceScopes?: Record<string, string[]>;
  concurrency?: number;
  minutes?: number;
  maxTokens?: number;
  flowId?: string;
}

/** A connection as it was when a task was made. */
export interface MasterSnapshot {
  id: string;
  name: string;
  model: string;
  baseUrl: string;
}

/** A bot as it was when a task was made, with the connection that it runs on. */
export interface BotSnapshot extends Omit<OfficeBot, "enabled"> {
  enabled?: boolean;
  connectionName?: string;
  model?: string;
  baseUrl?: string;
  /** Keys of the sources that it receives; absent for all. */
  sourceIds?: string[];
  /** What it is told of the project. */
  memory?: string;
}

export interface BotAssignment {
  botId: string;
  instruction: string;
}

export interface OfficeTask {
  id: string;
  title: string;
  prompt: string;
  mode: TaskMode;
  workspaceId: string;
  sources: TaskSource[];
  master: MasterSnapshot | null;
  bots: BotSnapshot[];
  plugins: MaterialPlugin[];
  /** The most model calls, over all runs. */
  budget: number;
  /** Bots that work at the same time. */
  concurrency: number;
  /** The longest that one run may take. */
  minutes: number;
  /** Of each model call's output. */
  maxTokens: number;
  flowId: string;
  /** The assignments of its flow; empty for none. */
  recipe: BotAssignment[];
  /** Model calls so far, over all runs. */
  calls: number;
  created: number;
  status: TaskStatus;
  steps: OfficeStep[];
  /** Oldest first; the last is the deliverable. */
  versions: OfficeVersion[];
  /** Newest first. */
  exports: TaskExport[];
  /** Oldest first. */
  log: { time: number; message: string }[];
  // absent until first written
  /** Of the last failure; emptied when a run starts. */
  error?: string;
  /** The goal with its blanks for the day and the materials, where it had any. Copies and schedules fill them anew. */
  template?: string;
  scheduleId?: string;
  companionBondId?: string;
  appointmentId?: string;
  appointmentRevision?: number;
  appointmentName?: string;
  /** Oldest first. */
  checks?: DeliveryCheck[];
  /** Newest first. */
  applies?: WriteBack[];
  /** Newest first. */
  media?: TaskMedia[];
}

export interface OfficeStep {
  /** "plan", "merge", "bot-" and a bot's id, or "plugin-" and a plugin's id. */
  id: string;
  name: string;
  /** "master" for plan and merge; empty for a plugin. */
  botId: string;
  instruction: string;
  /** Ids of the steps whose outputs it uses. */
  depends: string[];
  status: StepStatus;
  error?: string;
  started?: number;
  /** Of its last successful run. */
  ended?: number;
  output?: string;
  /** Results of plugins that a bot was given. */
  tools?: { name: string; output: string }[];
  /** Names of the sources that a bot was given. */
  materials?: string[];
  model?: string;
  /** What it had handed in before it was returned, and what it was asked then. */
  history?: { output: string; time?: number; instruction: string }[];
}

export interface OfficeVersion {
  id: string;
  time: number;
  text: string;
  origin: "本地整理" | "模型交付" | "人工修订";
}

export interface CheckRow {
  name: string;
  ok: boolean;
  detail: string;
}

export interface DeliveryCheck {
  time: number;
  /** Id of the version checked. */
  version: string;
  rows: CheckRow[];
}

/** A deliverable written into a file of the workspace. */
export interface WriteBack extends WrittenRevision {
  time: number;
  /** Id of the version written. */
  version: string;
  restored?: boolean;
}

export interface TaskExport extends ExportedFile {
  time: number;
  /** Id of the version exported. */
  version: string;
}

export interface TaskMedia {
  id: string;
  kind: "image" | "audio";
  title: string;
  /** Id of the version that it was made from. */
  version: string;
  time: number;
  /** A data address or, once stored, its path. */
  url: string;
  /** The text that was sent. */
  copy: string;
}

export interface OfficeBot {
  id: string;
  name: string;
  role: string;
  example?: string;
  acceptance?: string;
  /** Ids of the plugins that it may use. */
  plugins: string[];
  /** Empty: it runs on the connection that leads the task. */
  connectionId: string;
  enabled: boolean;
  archived?: boolean;
}

export type PluginKind = "outline" | "numbers" | "keywords" | "stats" | "csvsum" | "csvcompare";

interface PluginFields {
  name: string;
  kind: PluginKind;
  permission: "selected-material";
  keywords: string[];
  packageId?: string;
  /** 1 when absent. */
  release?: number;
  /** Headers of the two kinds that read tables. */
  groupBy?: string;
  sumBy?: string;
  /** What a test of its own reads, and what must be in the result. */
  example?: string;
  expects?: string;
}

/** As it travels in a file. */
export interface PluginDefinition extends PluginFields {
  type: "lt-office-plugin";
  version: 1;
}

export interface MaterialPlugin extends PluginFields, Partial<Pick<PluginDefinition, "type" | "version">> {
  id: string;
  /** Where a workspace has no switch of its own. */
  enabled: boolean;
  /** Earlier releases, oldest first. */
  history?: PluginDefinition[];
}

export interface BotDefinition {
  type: "lt-office-bot";
  version: 1;
  name: string;
  role: string;
  plugins: string[];
  acceptance?: string;
  example?: string;
}

/** Work that was taught from a finished task. */
export interface OfficeFlow {
  id: string;
  release: number;
  name: string;
  workspaceId: string;
  mode: TaskMode;
  /** A goal with "{{材料}}" and perhaps "{{日期}}". */
  prompt: string;
  /** Id of the task. */
  trainingTask: string;
  botIds: string[];
  recipe: BotAssignment[];
  pluginIds: string[];
}

export type SchedulePeriod = "daily" | "weekly" | "hourly";

export interface OfficeSchedule {
  id: string;
  workspaceId: string;
  /** Id of the trial task that each run copies. */
  sample: string;
  name: string;
  period: SchedulePeriod;
  /** Local time of day, such as "09:00". */
  time: string;
  /** What happens to an occasion at which the application didn't run. */
  missed: "skip" | "once";
  /** Each run reads its files afresh. */
  liveSources: boolean;
  next: number;
  enabled: boolean;
  lastNote?: string;
  /** When the last run started. */
  last?: number;
}

export type PostSource =
  | { file?: undefined; name: string; text: string }
  /** A backup drops the token; the file must then be granted again. */
  | { file: true; name: string; path: string; token?: string };

/** The long-term post of a companion, one for each bond and workspace. */
export interface OfficePost {
  id: string;
  /** 1 for a new post, one more at every change. */
  revision: number;
  bondId: string;
  workspaceId: string;
  name: string;
  role: string;
  preference: string;
  connectionId: string;
  plugins: string[];
  sources: PostSource[];
}

export type OfficeMessage =
  | { role: "user"; content: string; time: number; sources: string[] }
  | { role: "assistant"; content: string; time: number; model: string };

/** What a project tool found. */
export interface ProjectRun {
  id: string;
  workspaceId: string;
  title: string;
  output: string;
  time: number;
}

/** By action: what the page asks of the office's backend. Null is the answer of a dialog that was cancelled. */
export interface OfficeActions {
  /**
   * Grants a folder. When a workspace is to be granted again, its id goes with the question: the folder takes it over
   * if the backend doesn't know the id, or knows it for a folder that has gone.
   */
  chooseWorkspace(data?: { workspaceId?: string }): Omit<OfficeSpace, "revoked"> | null;
  /** Missing: the folder has gone, or the workspace comes from another computer. */
  checkWorkspace(data: InWorkspace): "granted" | "revoked" | "missing";
  revokeWorkspace(data: InWorkspace): true;
  /** Empty when cancelled. */
  chooseSources(data: InWorkspace): ChosenSource[];
  /** In the order of the tokens. */
  refreshSources(data: InWorkspace & { tokens: string[] }): FreshSource[];
  /** The caller names the revision, and so knows the way back before the file changes. */
  applyRevision(data: InWorkspace & { id: string; token: string; text: string }): WrittenRevision | null;
  restoreRevision(data: InWorkspace & { revisionId: string }): RestoredRevision | null;
  gitInfo(data: InWorkspace): GitInformation;
  searchProject(data: InWorkspace & { query: string }): ProjectSearch;
  projectTests(data: InWorkspace): ProjectTestReport | null;
  /** The file's JSON, unchecked. */
  importDefinition(): unknown;
  exportDefinition(data: InWorkspace & { title: string; definition: unknown }): ExportedFile | null;
  export(data: InWorkspace & { title: string; format: ExportFormat; text: string }): ExportedFile | null;
  exportMedia(data: InWorkspace & { title: string; url: string }): ExportedFile | null;
  /** Shows an exported file in the file manager. */
  reveal(data: { id: string }): true;
}

/** By action: the tests of the user's own scripts. */
export interface ScriptTestActions {
  preview(data: InWorkspace): ScriptPreview | null;
  run(data: InWorkspace & { token: string; entry: string; seconds: number }): ScriptReport;
  cancel(data: InWorkspace & { token: string }): true;
}

/** Asks for one action of a table. */
export type Ask<Actions extends { [Name in keyof Actions]: (data: never) => unknown }> = <Action extends keyof Actions>(
  action: Action,
  ...data: Parameters<Actions[Action]>
) => Promise<ReturnType<Actions[Action]>>;

export interface InWorkspace {
  workspaceId: string;
}

export type ExportFormat = "md" | "txt" | "csv" | "docx" | "xlsx" | "pptx";

export interface ExportedFile {
  id: string;
  path: string;
  name: string;
  /** Bytes. */
  size: number;
}

/** A file that the user has chosen, as the pages know it: by a token, never by a path they could open. */
export interface ChosenSource {
  name: string;
  /** Relative to the workspace. */
  path: string;
  hash: string;
  text: string;
  token: string;
}

export interface FreshSource extends ChosenSource {
  previousToken: string;
}

export interface WrittenRevision {
  /** By which the file's earlier bytes can be brought back. */
  id: string;
  name: string;
  /** SHA-256 of the bytes written; empty until they are. */
  hash: string;
}

/** A file that has changed since stays as it is, and its original is put beside it under a name of its own. */
export type RestoredRevision = WrittenRevision | { beside: string };

export type GitInformation =
  /** The commit is empty while the branch has none. */
  { type: "git"; branch: string; commit: string } | { type: "directory"; note?: string };

export interface ProjectSearch {
  scanned: number;
  /** Line 0 marks a match of the file's name. */
  matches: { path: string; line: number; text: string }[];
  truncated: boolean;
}

export interface ProjectTestReport {
  /** Path of the list of checks. */
  manifest: string;
  command: string;
  /** Milliseconds. */
  duration: number;
  rows: { name: string; file: string; check: string; ok: boolean; line?: number; detail: string }[];
}

export interface ScriptPreview {
  token: string;
  files: { name: string; text: string; hash: string }[];
  /** Names of the files that look like tests. */
  entries: string[];
}

export interface ScriptReport {
  status: "completed" | "failed" | "timeout" | "cancelled";
  command: string;
  ms: number;
  rows: { name: string; status: "passed" | "failed" | "skipped"; error: string; stack: string }[];
  logs: string[];
  error?: string;
  clipped?: boolean;
}
