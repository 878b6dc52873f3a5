import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { selectSave, writeWholeFile } from "./files";
import type { Desktop, Download, Platform } from "./platform/types";

const MAX_BYTES = 64 * 1024 * 1024;

/** Lets the user choose where a file that a page has made is kept. */
export async function saveDownload(
  { platform, desktop }: { platform: Pick<Platform, "ask">; desktop: Pick<Desktop, "askForPath"> },
  { name, path, size }: Download,
): Promise<void> {
  try {
    if (!path) throw new Error("请检查磁盘空间，然后重新导出。");
    if (size > MAX_BYTES) throw new Error("文件超过 64 MiB。");
    const target = await selectSave(desktop, name, [extname(name).slice(1)]);
    if (target) await writeWholeFile(target, await readFile(path));
  } catch (error) {
    const box = { message: "文件没有保存", detail: (error as Error).message, buttons: ["确定"], cancel: 0 };
    await platform.ask(box);
  }
}
