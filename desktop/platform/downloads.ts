import { mkdir, readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type { Session } from "./devtools";
import type { Download } from "./types";

type TakeDownload = (file: Download) => Promise<void>;

/** Hands each file that a page has made to the taker of its window. All others are refused. */
export async function receiveDownloads(
  browser: Session,
  folder: string,
  findTaker: (frameId: string) => TakeDownload | undefined,
): Promise<void> {
  const underway = new Map<string, { name: string; take: TakeDownload }>();
  // Downloads that a killed start has left.
  await mkdir(folder, { recursive: true });
  for (const name of await readdir(folder)) await remove(join(folder, name));

  browser.on("Browser.downloadWillBegin", ({ frameId, guid, url, suggestedFilename: name }) => {
    const take = /^(blob|data):/.test(url) ? findTaker(frameId) : undefined;
    if (take) underway.set(guid, { name, take });
    else browser.send("Browser.cancelDownload", { guid }).catch(() => {});
  });
  browser.on("Browser.downloadProgress", ({ guid, state }) => {
    if (state === "inProgress") return;
    const download = underway.get(guid);
    underway.delete(guid);
    void handOver(join(folder, guid), state === "completed", download);
  });
  await browser.send("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: folder,
    eventsEnabled: true,
  });
}

async function handOver(path: string, isWhole: boolean, download?: { name: string; take: TakeDownload }) {
  try {
    const file = isWhole ? { path, size: (await stat(path)).size } : { path: "", size: 0 };
    await download?.take({ name: download.name, ...file });
  } catch (error) {
    console.error(error);
  } finally {
    await remove(path);
  }
}

/** What another program holds open goes at the next start. */
const remove = (path: string): Promise<void> => rm(path, { recursive: true, force: true }).catch(console.warn);
