import type { DesktopBridge, MediaResult, MediaWish, ReplicaInput, TextFile } from "../contract/bridge";
import type { Chat } from "../contract/chat";
import type { Book, Draft, Library, Save } from "../contract/library";
import type { Notices } from "./failures";
import type { Markup } from "./markup";

export type PageKey = "worlds" | "bonds" | "office" | "create";
export type SettingsTab = "models" | "appearance" | "data" | "activity";

/** What the shell hands to every page of the main window. Pages change `db` in place and then save. */
export interface PageContext extends Notices {
  db: Library;
  info: { path: string; version: string };
  /** Where the page draws. */
  root: HTMLElement;
  api: PageApi;
  /**
   * Settles with the outcome of the first write that holds the caller's change. Who names the record or list of the
   * library that has changed, and perhaps its members, saves only that, whatever the size of the library; otherwise
   * everything is compared with what was saved last. The "length" of a list stands for elements that came, went or moved.
   */
  save(changed?: object, ...members: string[]): Promise<void>;
  writes: Writes;
  /** Characters of a text; of a stored medium those of its data address. */
  lengthOf(text: string): number;
  go(key: PageKey): void;
  /** Opens conversational play or the studio in a window of its own. */
  openReplica(input: ReplicaInput): Promise<void>;
  icon(name: string, size?: number): Markup;
  esc(value: unknown): string;
  modal(options: ModalOptions): HTMLDialogElement;
  openSettings(tab?: SettingsTab): HTMLDialogElement;
  /** Applies the appearance settings. */
  prefs(): void;
  /** Draws the page again. */
  refresh(): void;
  /** Shows the chat with somebody whom the reader has taken along. */
  openBond(bondId: string): void;
  openChapterEditor(draft: Draft): void;
  /** Without a source the user picks a file. Gives the shelf's book, or null when nothing came in. */
  importWorld(source?: TextFile): Promise<Book | null>;
  showImportedWorld(book: Book, alreadyOnShelf: boolean): void;
  openCharacterLibrary(): void;
  restore(token: string): Promise<void>;
  mountCharacterStudio(host: HTMLElement): void;
  /** Asks how a playthrough of a book begins; `open` receives the id of the new save. */
  startPlaythrough(page: PageContext, book: Book, open: (saveId: string) => unknown): unknown;
  /** Draws the reader of a save into the root of a page. */
  showReader(page: PageContext, save: Save, nav: ReaderNav): void;
  openCompanion(bondId: string, voice?: boolean): Promise<void>;
  /** What companions do in the office; absent while there is none. */
  companionOffice?: CompanionOffice;
}

/** Where one goes from the reader. */
export interface ReaderNav {
  shelf(): void;
  /** Shows the book's page; absent where there is none. */
  detail?(bookId: string): void;
  /** Shows the reader of a save. */
  read(saveId: string): void;
  /** Draws the current screen again. */
  redraw(): void;
}

/** The work of somebody whom the reader has taken along. */
export interface CompanionOffice {
  /** The posts of a companion, each with its workspace and name. */
  positions(bondId: string): { id: string; label: string }[];
  /** Without a post the task is theirs alone. */
  dispatchTask(bondId: string, goal: string, postId?: string): Promise<{ id: string; title: string }>;
  /** The newest one that was given to a companion. */
  lastTask(bondId: string): { id: string; title: string; goal: string } | undefined;
  viewCompanionTask(bondId: string, taskId: string): void | Promise<void>;
  /** Shows the dialog of their posts. */
  openCompanionHire(bondId: string): void;
}

/** The bridge, with model calls that are booked and can be stopped. */
export type PageApi = Omit<DesktopBridge, "generateMessageMedia"> & {
  chat: Chat;
  generateMessageMedia(wish: MediaWish & { signal?: AbortSignal }): Promise<MediaResult>;
};

export interface ModalOptions {
  title: string;
  body?: Element | Markup;
  confirmLabel?: string;
  /** False keeps the dialog open; a failure is shown in it. */
  onConfirm?(dialog: HTMLDialogElement): unknown;
  /** "关闭" when absent; an empty text leaves the button out. */
  cancelLabel?: string;
}

export type Patch<Target> = Partial<Target> | ((target: Target) => Partial<Target>);

/**
 * Changes of the library, each saved at once and taken back when the save fails. They follow one another in one chain,
 * whichever page or window asks.
 */
export interface Writes {
  /**
   * Runs a task once everything begun before it has ended. What the task changes through its own `writes` is saved
   * within the turn; through any other, it would wait for itself.
   */
  turn<Result>(task: (writes: Writes) => Promise<Result>): Promise<Result>;
  /**
   * Appends an item and gives it back. An entry that passes the test is given instead, and nothing changes: a repeated
   * request is answered with what the first one made.
   */
  insert<Item>(list: Item[], item: Item, isSame?: (entry: Item) => boolean): Promise<Item>;
  /** Takes an item out of its list. */
  remove<Item>(list: Item[], item: Item): Promise<void>;
  /**
   * Assigns the members of a patch. A function makes it from the record as the writes before have left it, or refuses with
   * an error of its own. A member that is undefined goes.
   */
  change<Target extends object>(target: Target, patch: Patch<Target>): Promise<void>;
  setSetting(name: string, value: unknown): Promise<void>;
  /**
   * For a step that changes several records at once: the caller has changed them within the turn, and says how back. They
   * are stored together or not at all.
   */
  saveOrUndo(undo: () => void, ...changed: [ChangedPart, ...ChangedPart[]]): Promise<void>;
}

/** A changed record or list, and perhaps the members concerned, as they are named for `save`. */
export type ChangedPart = [changed: object, ...members: string[]];
