import { fieldsOf, isRecord, numberOf } from "./loose-values";

/** What can be switched, as it stands until a reader does. */
const usual = {
  /** The book's pictures lie behind the story. */
  background: true,
  customBubbles: false,
  toolbar: true,
  /** The buttons for a message stand under it. */
  messageActions: true,
  /** Replies are shown while they are written. */
  streaming: true,
};
export const readerSwitches = Object.keys(usual) as (keyof typeof usual)[];

/** How one book's play windows look, and what a reader keeps for them. The host keeps a record for each book. */
export interface ReaderSettings extends Record<keyof typeof usual, boolean> {
  /** Per cent, 0 to 100; only with `customBubbles`. */
  opacity: number;
  /** The reader's own style sheet for this book. */
  css: string;
  /** In the order in which they were made. */
  commands: ReaderCommand[];
}

/** Characters. */
export const longestCommand = { name: 40, text: 5000 };

export interface ReaderCommand {
  /** 1 to 80 letters, digits, "_" or "-". */
  id: string;
  /** Each stands once in a book. */
  name: string;
  text: string;
}

export const LONGEST_READER_CSS = 20_000;

/** What one PATCH changes. Only one command changes at a time. */
export type ReaderChange = Partial<Omit<ReaderSettings, "commands">> & {
  /** Adds a command, or replaces the one with its id. */
  put?: ReaderCommand;
  /** Id of a command. */
  remove?: string;
};

/** The body of a PATCH. */
export interface ReaderPatch extends ReaderChange {
  /** Id of the page that writes: 36 hex digits and hyphens. */
  client: string;
  /** From 1, rising with each change of that page, so that a late one can't undo a newer one. */
  order: number;
}

/** A record from the host holds only what was ever changed. */
export function readReaderSettings(stored: unknown): ReaderSettings {
  const record = fieldsOf(stored);
  const { opacity, css, commands } = record;
  const switches = { ...usual };
  for (const name of readerSwitches) if (typeof record[name] === "boolean") switches[name] = record[name];
  return {
    ...switches,
    opacity: Number.isFinite(opacity) ? Math.min(100, Math.max(0, Math.round(numberOf(opacity)))) : 90,
    css: typeof css === "string" ? css : "",
    commands: Array.isArray(commands) ? commands.filter(isCommand) : [],
  };
}

const isCommand = (value: unknown): value is ReaderCommand =>
  isRecord(value) && [value.id, value.name, value.text].every(one => typeof one === "string");
