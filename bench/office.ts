import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { inflateRawSync } from "node:zlib";
import Archive from "jszip";
import type { Library } from "../contract/library";
import type { MaterialPlugin, OfficeTask } from "../contract/office";
import { openLibrary } from "../desktop/library/storage";
import { extract } from "../desktop/office/extract-text";
import { projectSearch } from "../desktop/office/project-tools";
import { createTask } from "../src/office/office-engine";
import { officeStore } from "../src/office/office-store";
import { smallLibrary } from "../story/fixtures";
import { drive, newProfile, profileWith } from "../tests/harness";
import { type Figure, median, timeMs } from "./figure";
import { openPage } from "./large-library";

const FINISHED_RUNS = 2000;
const STEPS = 20;
const FILES = 10_000;
const DOCUMENT_BYTES = 8 * 1024 * 1024;
const ROUNDS = 5;

/** What a running task costs beside all that a schedule has left in three months, and what the user's files cost the host. */
export async function benchOffice(): Promise<Figure[]> {
  return [await benchLogLine(), ...(await benchLogSaves()), await benchSearch(), await benchDocument()];
}

/** The open page of a task while it runs: every step changes it twice. */
async function benchLogLine(): Promise<Figure> {
  const driven = await drive({ profile: profileWith(busyOffice()) });
  const { page } = driven;
  await page.click(".rail-link[data-page=office]");
  await page.click(".of-task");
  await page.click("[data-act=task-tab][data-id=steps]");
  await page.click("[data-act=retry]");
  const frames = await page.evaluateHandle(() => {
    const times: number[] = [];
    const { requestAnimationFrame } = window;
    window.requestAnimationFrame = draw =>
      requestAnimationFrame(time => {
        const started = performance.now();
        draw(time);
        times.push(performance.now() - started);
      });
    return times;
  });
  await page.click("dialog [type=submit]");
  await page.waitForSelector(".of-taskhead .of-status.done");
  const ours = median(await frames.jsonValue());
  const bare = await page.evaluate(rounds => {
    const markup = document.querySelector(".of-content")?.innerHTML ?? "";
    const started = performance.now();
    for (let round = 0; round < rounds; round++) document.createElement("template").innerHTML = markup;
    return (performance.now() - started) / rounds;
  }, 50);
  await driven.remove();
  return { name: "a line of a task's log: drawn", unit: "ms", ours, bare };
}

async function benchLogSaves(): Promise<Figure[]> {
  const profile = newProfile();
  const store = openLibrary(profile);
  store.save(busyOffice());
  const page = await openPage(store);
  const [task] = officeStore(page.db).tasks as [OfficeTask];
  const line = { time: 0, message: "发起模型请求 · 主模型规划" };
  const times = await page.time(() => page.writes.change(task, { log: [...task.log, line] }));
  const bare = timeMs(() => writeFileSync(join(profile, "bare"), JSON.stringify(task), { flush: true }));
  store.close();
  rmSync(profile, { recursive: true });
  return [
    { name: "a line of a task's log: saved by the page", unit: "ms", ours: times.page, bare },
    { name: "a line of a task's log: written by the host", unit: "ms", ours: times.host, bare },
  ];
}

function busyOffice(): Library {
  const plugins: MaterialPlugin[] = Array.from({ length: STEPS }, (_, at) => ({
    id: `plugin-${at}`,
    name: `摘录 ${at}`,
    kind: "outline",
    enabled: true,
    permission: "selected-material",
    keywords: [],
  }));
  const sources = [{ name: "巡查日志.md", path: "", text: "护脚完好，潮位正常。\n".repeat(500) }];
  const input = { prompt: "整理巡查日志", mode: "local", workspaceId: "", master: null, bots: [], sources } as const;
  const newTask = (own: MaterialPlugin[]) => createTask({ ...input, sources: [...sources], bots: [], plugins: own });
  const finished = Array.from({ length: FINISHED_RUNS }, (): OfficeTask => {
    const task = newTask(plugins.slice(0, 4));
    const text = "低潮只有四小时 [S1:L2]。\n".repeat(100);
    task.steps = task.plugins.map(({ id, name }) => ({
      id: `plugin-${id}`,
      name,
      botId: "",
      instruction: "",
      depends: [],
      status: "completed",
      output: text,
    }));
    return { ...task, status: "completed", versions: [{ id: task.id, time: 0, text, origin: "本地整理" }] };
  });
  const library = smallLibrary();
  Object.assign(officeStore(library), { plugins, tasks: [newTask(plugins), ...finished] });
  return library;
}

async function benchSearch(): Promise<Figure> {
  const folder = mkdtempSync(join(tmpdir(), "ltxy-search-"));
  for (let at = 0; at < FILES; at++) {
    const place = join(folder, String(at % 100));
    mkdirSync(place, { recursive: true });
    writeFileSync(join(place, `${at}.md`), `第 ${at} 次巡查，护脚完好。\n`.repeat(100));
  }
  const ours: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    ours.push(await longestPause(() => projectSearch(folder, "裂缝")));
    bare.push(await longestPause(() => readAll(folder, 600)));
  }
  rmSync(folder, { recursive: true });
  return { name: "search 10,000 files: the host's longest pause", unit: "ms", ours: median(ours), bare: median(bare) };
}

async function readAll(folder: string, most: number): Promise<void> {
  const names = await readdir(folder, { recursive: true });
  for (const name of names.filter(one => one.endsWith(".md")).slice(0, most)) await readFile(join(folder, name));
}

/** The longest that anybody else had to wait meanwhile. */
async function longestPause(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  let isWorking = true;
  const look = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    if (isWorking) setImmediate(look);
  };
  look();
  await work();
  isWorking = false;
  return longest;
}

async function benchDocument(): Promise<Figure> {
  const paragraph = "<w:p><w:r><w:t>低潮只有四小时，护脚完好。</w:t></w:r></w:p>";
  const body = paragraph.repeat(Math.floor(DOCUMENT_BYTES / Buffer.byteLength(paragraph)) - 1);
  const archive = new Archive();
  archive.file("word/document.xml", `<w:document><w:body>${body}</w:body></w:document>`, { createFolders: false });
  const document = await archive.generateAsync({ type: "nodebuffer", compression: "DEFLATE" });
  const packed = document.subarray(30 + "word/document.xml".length);
  const ours: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const started = performance.now();
    await extract(document, "方案.docx");
    ours.push(performance.now() - started);
    bare.push(timeMs(() => inflateRawSync(packed).toString()));
  }
  return { name: "read a document of 8 MiB", unit: "ms", ours: median(ours), bare: median(bare) };
}
