import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { basename, dirname } from "node:path";
import type { TextFile } from "../contract/bridge";
import { decodeText } from "../contract/text-encoding";
import { atomicWrite, fittingName } from "./atomic-write";
import type { Desktop, FileQuestion } from "./platform/types";

const MAX_TEXT_BYTES = 128 * 1024 * 1024;

/** The whole file as text. */
export async function limitedText(path: string): Promise<string> {
  return decodeText(await limitedBytes(path, MAX_TEXT_BYTES));
}

export async function limitedBytes(path: string, limit: number): Promise<Buffer> {
  try {
    const info = await stat(path);
    if (info.isFile() && info.size <= limit) return await readFile(path);
  } catch (cause) {
    throw new Error("文件无法读取，请检查它是否还在原处、能否打开。", { cause });
  }
  throw new Error("文件超过可导入的大小。");
}

/** Extensions that may stand in a file filter. */
function filters(extensions: unknown): string[] {
  const wanted = Array.isArray(extensions) ? extensions : ["txt"];
  return wanted.filter((one): one is string => typeof one === "string" && /^[A-Za-z0-9]{1,10}$/.test(one));
}

export function selectOpen(
  desktop: Pick<Desktop, "askForPath">,
  wanted: unknown,
  folder?: string,
): Promise<string | null> {
  const extensions = filters(wanted);
  const title = `打开 ${extensions.map(extension => `.${extension}`).join("、")} 文件`;
  return desktop.askForPath({ kind: "open", title, extensions, folder });
}

export function selectSave(
  desktop: Pick<Desktop, "askForPath">,
  name: unknown,
  wanted: unknown,
  typeName?: string,
): Promise<string | null> {
  const proposal = typeof name === "string" ? fittingName(name) : "";
  return askToSave(desktop, { name: proposal || "文件", extensions: filters(wanted), typeName });
}

/**
 * Not every system's dialog adds the extension to a name that was typed without it, and later no dialog would offer the file.
 * Where a file has that name already, nobody has agreed to lose it: the dialog comes again, and asks about the whole name.
 */
export async function askToSave(
  desktop: Pick<Desktop, "askForPath">,
  question: Omit<FileQuestion, "kind"> & { extensions: string[] },
  isWhole = (path: string) => question.extensions.some(one => path.toLowerCase().endsWith(`.${one.toLowerCase()}`)),
): Promise<string | null> {
  const path = await desktop.askForPath({ kind: "save", ...question });
  const [extension] = question.extensions;
  if (!path || !extension || isWhole(path)) return path;
  const whole = `${path}.${extension}`;
  if (!existsSync(whole)) return whole;
  return askToSave(desktop, { ...question, name: basename(whole), folder: dirname(whole) }, isWhole);
}

export async function readTextFile(path: string): Promise<TextFile> {
  return { name: basename(path), text: await limitedText(path) };
}

export async function writeWholeFile(path: string, contents: string | Uint8Array): Promise<void> {
  try {
    await atomicWrite(path, contents);
  } catch (cause) {
    throw new Error("文件没有写入，请检查它是否正被其他程序打开、保存位置能否写入、是否还有空间。", { cause });
  }
}
