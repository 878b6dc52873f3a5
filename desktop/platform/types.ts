import type { IncomingHttpHeaders } from "node:http";
import type { Readable } from "node:stream";

/**
 * What the host asks of its web-view layer. Everything outside this folder speaks of logical addresses
 * such as ltxy://app/index.html; another web-view host could stand behind the same interface.
 */
export interface Platform {
  schemes: Schemes;
  /**
   * With a first window the browser shows it at once, blank and dark, and the first call of open() takes it. Calls of
   * open() wait until the browser has started.
   */
  start(first?: FirstWindow): Promise<void>;
  /** Ends the browser without asking the pages. */
  stop(): Promise<void>;
  /** The browser has gone: it crashed or the user quit it. */
  onEnded(listener: () => void): void;
  handle(channel: string, handler: ChannelHandler): void;
  /** Gives a hidden, blank window. Add handlers to it, then load() and show(). */
  open(options: WindowOptions): Promise<AppWindow>;
  windows(): AppWindow[];
  /** Puts the window that was shown last in front of other programs, after something outside has asked for it. */
  comeForward(): Promise<void>;
  /** Holds for every window, those opened later included. */
  setMuted(muted: boolean): Promise<void>;
  /** Bytes of cached web resources. */
  cacheSize(): Promise<number>;
  clearCache(): Promise<void>;
  /** A message box; gives the index of the chosen button. */
  ask(box: MessageBox): Promise<number>;
  /** The browser's own dialog for opening a file; systemDesktop takes it for systems without one. */
  pickFile(extensions: string[]): Promise<string | null>;
  /** What a Wayland desktop calls its windows. */
  windowName?: string;
}

export interface PlatformOptions {
  /** Path of a Chromium-family browser; see findBrowser. */
  browser: string;
  dataFolder: string;
  /** The folder "extension" beside this module, as a real folder. */
  extensionFolder: string;
  /** Title of message boxes. */
  appName: string;
  /** Path of a PNG file. */
  icon?: string;
  /** A folder with "fonts.css" and its typefaces, in which message boxes are set. */
  fontFolder?: string;
  headless?: boolean;
  /** Lets other programs of this machine drive the windows; for tests and development only. */
  debugPort?: boolean;
  extraFlags?: string[];
}

export interface FirstWindow {
  title: string;
  width: number;
  height: number;
}

export interface Schemes {
  /** Answers every request for an origin such as "ltxy://app"; gives the remover. */
  handle(origin: string, handler: SchemeHandler, partition?: string): () => void;
  toPage(address: string, partition?: string): string;
  toLogical(address: string): string | null;
}

export type SchemeHandler = (request: SchemeRequest) => SchemeReply | Promise<SchemeReply>;

export interface SchemeRequest {
  /** Logical. */
  url: URL;
  method: string;
  headers: IncomingHttpHeaders;
  /** Aborted when the page stops reading. */
  signal: AbortSignal;
  /** Fails with the member status 413 as soon as more bytes have come. */
  body(limit: number): Promise<Buffer>;
}

export interface SchemeReply {
  status?: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array | Readable;
}

/** The sender comes from the browser; no page script can forge it. */
export interface ChannelRequest {
  channel: string;
  window: AppWindow;
  /** Logical address of the sending frame. */
  frame: { url: string; isMain: boolean };
}

/** What arrives is unknown until the handler has checked it. What it gives must stay as it is: pages read it later. */
export type ChannelHandler = (request: ChannelRequest, ...args: unknown[]) => unknown;

export interface WindowOptions {
  /**
   * Where its first page will stand. Until then it shows a dark one of the same origin: on the way from another, the
   * browser would show its own grey.
   */
  home: string;
  /** Storage of its own; windows without one share the default partition. */
  partition?: string;
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  title?: string;
  /** Stays above other windows where the system allows it. */
  onTop?: boolean;
  /** Member name to channel name. */
  bridge?: { bridge: string; requests: Record<string, string>; events: Record<string, string> };
  /** True keeps the window open and emits "close". */
  askBeforeClose?(): boolean;
  /**
   * Asked when the page objects to being left, because it holds unsaved work: true leaves it. The answer may take as
   * long as the user does. Without it such a page is left like any other.
   */
  askBeforeLeaving?(): Promise<boolean>;
  /** Takes a file that the page has made and offers for download. Without it nothing can be downloaded. */
  takeDownload?(file: Download): Promise<void>;
  /** Without it the main frame keeps to the address that was loaded first. */
  allowNavigation?(url: string, isMain: boolean): boolean;
  allowMicrophone?(): Promise<boolean>;
  /** F11 switches full screen and Escape leaves it; both are then withheld from the page. */
  fullscreenKeys?: boolean;
}

export interface Download {
  /** As the page proposes it. */
  name: string;
  /** A temporary file, which goes when takeDownload has settled. Empty when it couldn't be written, as on a full disk. */
  path: string;
  /** In bytes. */
  size: number;
}

export interface WindowEvents {
  /** The user wants to close the window, and askBeforeClose has kept it open. */
  close: [];
  closed: [];
  /** A page that crashes again at once would do so for ever. */
  crashed: [isRepeated: boolean];
  /** The main frame starts another document; a reload counts. */
  navigating: [];
  /** The main frame shows another document. */
  navigated: [];
  fullscreen: [active: boolean];
  focused: [];
  /** The page wanted a further window. */
  popup: [url: string | null];
}

export interface AppWindow {
  /** Unique for the life of the process. */
  readonly id: number;
  /** Logical address of the main frame; empty before the first load. */
  readonly url: string;
  readonly isClosed: boolean;
  on<Name extends keyof WindowEvents>(event: Name, listener: (...args: WindowEvents[Name]) => void): void;
  once<Name extends keyof WindowEvents>(event: Name, listener: (...args: WindowEvents[Name]) => void): void;
  /** Sends an event to the page; dropped when the page is gone. What it carries must stay as it is. */
  tell(channel: string, payload?: unknown): void;
  /** Settles once the document has been read and its scripts have run. */
  load(url: string): Promise<void>;
  show(): Promise<void>;
  focus(): Promise<void>;
  minimize(): Promise<void>;
  maximize(): Promise<void>;
  isMaximized(): Promise<boolean>;
  /** The window's size while it is neither maximised nor in full screen. */
  normalSize(): Promise<{ width: number; height: number }>;
  /** Whether the page objects to being left, because it holds unsaved work. */
  hasUnsavedWork(): Promise<boolean>;
  /** Closes it unless its page objects and askBeforeLeaving gives false; gives whether it has closed. */
  close(): Promise<boolean>;
  /** Closes it without a question. */
  destroy(): Promise<void>;
  setFullscreen(on: boolean): Promise<void>;
  isFullscreen(): Promise<boolean>;
  setZoom(factor: number): Promise<void>;
}

export interface MessageBox {
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** Index of the button that Escape and closing stand for. */
  cancel: number;
  /** Closes the box, as Escape does. */
  signal?: AbortSignal;
  /** The window in front of which it appears; the first one when absent. */
  over?: AppWindow;
}

export interface FileQuestion {
  kind: "open" | "save" | "folder";
  title?: string;
  /** Proposed file name. */
  name?: string;
  /** Without dots. */
  extensions?: string[];
  /** Name of the file type in the filter, "文件" when absent. */
  typeName?: string;
  /** Where the dialog begins; the user's own folder when absent. */
  folder?: string;
}

/** The system's dialogs and file manager. Tests pass scripted ones. A signal takes a dialog away, which then fails. */
export interface Desktop {
  /** Gives the chosen path, or null when cancelled. */
  askForPath(question: FileQuestion, signal?: AbortSignal): Promise<string | null>;
  /** Lets the user open several files at once; none when cancelled. */
  askForPaths(question: Omit<FileQuestion, "kind">, signal?: AbortSignal): Promise<string[]>;
  /** Opens a folder in the file manager; gives its failure text, empty on success. */
  openFolder(path: string): Promise<string>;
  /** Shows a file selected in the file manager. */
  revealFile(path: string): Promise<void>;
}

/** Encryption whose key only the operating system's keyring holds. The first call may wait for its password. */
export interface Credentials {
  encrypt(text: string): Promise<Buffer>;
  decrypt(bytes: Buffer): Promise<string>;
}
