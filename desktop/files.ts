import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import type { TextFile } from "../contract/bridge";
import type { Desktop } from "./platform/types";

const LARGEST_TEXT = 128 * 1024 * 1024;

/** The whole file as text. */
export async function limitedText(path: string, limit = LARGEST_TEXT): Promise<string> {
  return (await limitedBytes(path, limit)).toString();
}

export async function limitedBytes(path: string, limit: number): Promise<Buffer> {
  const info = await stat(path);
  if (!info.isFile() || info.size > limit) throw new Error("文件超过可导入的大小。");
  return readFile(path);
}

/** Extensions that may stand in a file filter. */
export function filters(extensions: unknown): string[] {
  const wanted = Array.isArray(extensions) ? extensions : ["txt"];
  return wanted.filter((one): one is string => typeof one === "string" && /^[A-Za-z0-9]{1,10}$/.test(one));
}

export const selectOpen = (desktop: Desktop, extensions: unknown): Promise<string | null> =>
  desktop.askForPath({ kind: "open", extensions: filters(extensions) });

export function selectSave(desktop: Desktop, name: unknown, extensions: unknown): Promise<string | null> {
  const proposal = typeof name === "string" ? basename(name) : "";
  return desktop.askForPath({ kind: "save", name: proposal || "文件", extensions: filters(extensions) });
}

export async function readTextFile(path: string, limit?: number): Promise<TextFile> {
  return { name: basename(path), text: await limitedText(path, limit) };
}
