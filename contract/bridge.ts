import type { Book, FigureTask, Library } from "./library";
import type { Change, CommonGround, SavedRevision, Told } from "./library-changes";
import type { Ask, OfficeActions, ScriptTestActions } from "./office";

/** What the host gives the main window's page: one member for each channel of its table. */
export interface DesktopBridge {
  load(): Promise<LoadedLibrary>;
  /** Takes the whole library, or what has changed since a revision that both sides know. */
  save(library: Library | Change, common?: CommonGround): Promise<SavedRevision>;
  dataSpace(): Promise<DataSpace>;
  ready(): Promise<void>;
  zoom(factor: number): Promise<void>;
  setMuted(muted: boolean): Promise<void>;
  clearCache(): Promise<void>;
  /** Gives the file manager's failure text, empty on success. */
  openFolder(which: string): Promise<string>;
  finishClose(choice: CloseChoice): Promise<void>;
  openText(question: { extensions: string[] }): Promise<TextFile | null>;
  /** Gives the chosen path, or null when cancelled. */
  saveText(file: { name: string; text: string; extensions: string[] }): Promise<string | null>;
  exportBackup(scope?: BackupScope): Promise<string | null>;
  /** `isPoint` asks for one of the recovery points. */
  previewBackup(isPoint?: boolean): Promise<BackupPreview | null>;
  restoreBackup(token: string): Promise<true>;
  checkUpdate(): Promise<ReleaseOffer | null>;
  revealUpdate(): Promise<void>;
  /** Gives the address under which the document can be framed. Treat it as opaque. */
  createWidget(document: string): Promise<string>;
  closeWidget(address: string): Promise<boolean>;
  /** An empty key deletes the stored one. */
  modelKey(key: { id: string; baseUrl: string; key?: string }): Promise<void>;
  runModel(run: ModelRun): Promise<ModelResult>;
  cancelModel(id: string): Promise<void>;
  generateMessageMedia(request: MediaRequest): Promise<MediaResult>;
  transcribeVoice(request: { id: string; bytes: Uint8Array }): Promise<string>;
  bondMesh(request: FigureRequest): Promise<FigureTask | { saved: true } | { canceled: true }>;
  openCompanion(profile: CompanionProfile): Promise<void>;
  /** Something of it has changed. Nothing happens unless the panel shows that person. */
  tellCompanion(profile: CompanionProfile): Promise<void>;
  answerCompanion(answer: { id: string; value?: unknown; error?: string }): Promise<void>;
  openReplica(input: ReplicaInput): Promise<void>;
  replicaReply(reply: ReplicaReply): Promise<void>;
  /** Tells a guest page what others have changed of that which it may show. */
  tellReplica(news: { windowId: string; told: Told[] }): Promise<void>;
  office: Ask<OfficeActions>;
  jsTests: Ask<ScriptTestActions>;
  /** Gives the window's state; switches only for true or false. */
  fullscreen(enabled?: boolean): Promise<boolean>;

  onClose(listener: () => void): Unsubscribe;
  onIncoming(listener: (file: TextFile) => void): Unsubscribe;
  onChunk(listener: (chunk: ModelChunk) => void): Unsubscribe;
  onCompanion(listener: (job: CompanionJob) => void): Unsubscribe;
  onCompanionAbort(listener: (id: string) => void): Unsubscribe;
  onReplicaRequest(listener: (request: ReplicaRequest) => void): Unsubscribe;
  onReplicaCancel(listener: (id: string) => void): Unsubscribe;
  onReplicaClosed(listener: (windowId: string) => void): Unsubscribe;
  onFullscreen(listener: (active: boolean) => void): Unsubscribe;
}

export type Unsubscribe = () => void;

/** What the host gives the assistant panel's page. */
export interface CompanionBridge {
  profile(): Promise<CompanionProfile>;
  request(operation: string, input?: unknown): Promise<unknown>;
  stop(): Promise<void>;
  onProfile(listener: (profile: CompanionProfile) => void): void;
}

export interface LoadedLibrary {
  /** Null on a first run. References stand in it for pictures and sounds. */
  db: Library | null;
  /** The paths under which the host serves them, each with the length of its data address. */
  media?: Record<string, number>;
  revision?: string;
  /** The data folder. */
  path: string;
  version: string;
  /** Only on a first run. */
  initialCatalog?: { books: Book[]; revision: string };
}

/** Bytes. */
export interface DataSpace {
  library: number;
  recovery: number;
  cache: number;
}

export type CloseChoice = "exit" | "background" | "return";

export interface TextFile {
  name: string;
  text: string;
}

/** A part is left out only when its member is false. */
export interface BackupScope {
  office?: boolean;
  bonds?: boolean;
  drafts?: boolean;
}

export interface BackupPreview {
  token: string;
  name: string;
  books: number;
  saves: number;
  bonds: number;
  drafts: number;
}

export interface ReleaseOffer {
  version: string;
  /** Newer than the running version. */
  available: boolean;
  notes: string;
}

export interface ModelMessage {
  role: "system" | "user" | "assistant" | "developer";
  content: string;
}

export interface ModelParams {
  temperature?: number;
  top_p?: number;
  frequency_penalty?: number;
  presence_penalty?: number;
  /** Only some services know it. */
  top_k?: number;
  max_tokens?: number;
}

export interface ModelRun {
  /** The caller's call id. */
  id: string;
  connectionId: string;
  messages: ModelMessage[];
  maxTokens?: number;
  params?: ModelParams;
  /** True when absent. */
  stream?: boolean;
}

export interface ModelUsage {
  prompt_tokens?: number | null;
  completion_tokens?: number | null;
}

/** Why a text ends too early: at a limit for output, at a filter, because the service was short of room or time was up. */
export type Cut = "limit" | "filter" | "busy" | "time";

export interface ModelResult {
  content: string;
  /** Why the service ended the text before it was finished; absent for a whole one. */
  cut?: Cut;
  usage: ModelUsage | null;
}

export interface ModelChunk {
  id: string;
  delta: string;
}

export type MediaRequest = { id: string } & MediaWish;

export type MediaWish =
  | {
      kind: "image";
      prompt?: string;
      sourceText?: string;
      style?: string;
      characters?: { name?: string; appearance?: string }[];
    }
  | { kind: "audio"; text: string; voice?: string; speed?: number };

export interface MediaResult {
  type: string;
  dataUrl: string;
}

export interface FigureRequest {
  action: "create" | "status" | "download";
  prompt?: string;
  task?: string;
}

/** The host looks at id and name only. */
export interface CompanionProfile {
  /** Id of the bond. */
  id: string;
  name: string;
  [field: string]: unknown;
}

export interface CompanionJob {
  id: string;
  bondId: string;
  op: string;
  input: unknown;
}

export type ReplicaInput = { kind: "play"; bookId: string; saveId?: string } | { kind: "studio"; editorId?: string };

export interface ReplicaRequest {
  id: string;
  windowId: string;
  sessionInfo: { bookId?: string; routeId?: string; saveId?: string; preview?: boolean };
  req: { method: string; path: string; query?: unknown; body?: unknown };
}

export interface ReplicaReply {
  id?: string;
  data?: unknown;
  error?: string;
  status?: number;
  event?: unknown;
  /** Names of the stored texts whose paths stand in the data or the event. */
  media?: string[];
}
