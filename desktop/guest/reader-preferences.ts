import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { fieldsOf, isFilledText, isRecord, isText, isWhole } from "../../contract/loose-values";
import {
  LONGEST_READER_CSS,
  longestCommand,
  type ReaderSettings,
  readerSwitches,
} from "../../contract/reader-settings";
import { atomicWrite } from "../atomic-write";
import { sha256 } from "../sha256";

/** What was ever changed. Absent members stand for the page's own defaults. */
type Stored = Partial<ReaderSettings>;
type Commands = ReaderSettings["commands"];

export type ReaderPreferences = (book: string, patch?: Record<string, unknown>) => Promise<Stored>;

/** One small file for each book, shared by all its windows. Gives the settings, with a patch those after the change. */
export function readerPreferences(dataFolder: string): ReaderPreferences {
  const folder = join(dataFolder, "reader-preferences");
  /** By file: what the next call waits for. It never fails. */
  const ends = new Map<string, Promise<unknown>>();

  return (book, patch) => {
    const path = join(folder, `${sha256(book)}.json`);
    const result = (ends.get(path) ?? Promise.resolve()).then(async () => {
      const settings = await readSettings(path);
      if (!patch) return settings;
      applyPatch(settings, patch);
      await mkdir(folder, { recursive: true });
      await atomicWrite(path, JSON.stringify(settings));
      return settings;
    });
    const end = result
      .catch(() => {})
      .then(() => {
        if (ends.get(path) === end) ends.delete(path);
      });
    ends.set(path, end);
    return result;
  };
}

async function readSettings(path: string): Promise<Stored> {
  const text = await readFile(path, "utf8").catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return "{}";
    throw error;
  });
  const settings: unknown = JSON.parse(text);
  if (!isRecord(settings)) throw new Error("阅读设置文件已损坏。");
  return settings;
}

function applyPatch(settings: Stored, patch: Record<string, unknown>): void {
  for (const name of readerSwitches) if (typeof patch[name] === "boolean") settings[name] = patch[name];
  if (isWhole(patch.opacity, 0, 100)) settings.opacity = patch.opacity as number;
  if (isText(patch.css, LONGEST_READER_CSS)) settings.css = patch.css;
  if (patch.put !== undefined || patch.remove !== undefined)
    settings.commands = changeCommands(settings.commands ?? [], patch);
}

function changeCommands(commands: Commands, { put, remove }: Record<string, unknown>): Commands {
  const id = commandId({ put, remove });
  if (typeof id !== "string" || !/^[\w-]{1,80}$/.test(id)) throw new Error("无效的指令编号。");
  if (put === undefined) return commands.filter(command => command.id !== id);
  const { name, text } = fieldsOf(put);
  if (!isFilledText(name, longestCommand.name) || !isFilledText(text, longestCommand.text))
    throw new Error("指令名称或内容超出限制。");
  if (commands.some(command => command.name === name && command.id !== id)) throw new Error("这部作品已有同名指令。");
  const command = { id, name, text };
  const isKnown = commands.some(one => one.id === id);
  return isKnown ? commands.map(one => (one.id === id ? command : one)) : [...commands, command];
}

const commandId = ({ put, remove }: Record<string, unknown>): unknown => fieldsOf(put).id || remove;

/**
 * The fields of a change that are newer than what the window has seen of the same page: its requests can overtake one
 * another. Each quick command counts by itself.
 */
export function newerFields(
  change: Record<string, unknown>,
  page: string,
  seen: Map<string, number>,
): Record<string, unknown> {
  const order = change.order as number;
  const kept: Record<string, unknown> = {};
  for (const name of [...readerSwitches, "opacity", "css", "put", "remove"]) {
    if (!Object.hasOwn(change, name)) continue;
    const slot = name === "put" || name === "remove" ? `command:${commandId(change)}` : name;
    const key = `${page}:${slot}`;
    if ((seen.get(key) ?? 0) >= order) continue;
    seen.set(key, order);
    kept[name] = change[name];
  }
  return kept;
}
