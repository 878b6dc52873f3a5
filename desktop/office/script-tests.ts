import { isUtf8 } from "node:buffer";
import { randomUUID } from "node:crypto";
import { relative, sep } from "node:path";
import { keptBeside } from "../../contract/kept-beside";
import type { ScriptPreview, ScriptReport } from "../../contract/office";
import type { AppWindow, Desktop, Platform } from "../platform/types";
import { sha256 } from "../sha256";
import { findInside, limitedRead, rootFor } from "./confinement";
import type { PermissionsStore } from "./permissions";
import { runWorker } from "./run-scripts";

const MOST_FILES = 24;
const LARGEST_FILE = 128 * 1024;
const LARGEST_TOTAL = 512 * 1024;
const PREVIEW_MS = 300_000;
const EXPIRED = "预览已失效，请重新选择文件";

interface ScriptTestParts {
  permissions: PermissionsStore;
  desktop: Pick<Desktop, "askForPaths">;
  ask: Platform["ask"];
}

interface Preview extends ScriptPreview {
  root: string;
  workspaceId: unknown;
  expires: number;
}

/** What a window has under way: one preview or one run. */
interface TestBench {
  preview?: Preview;
  running?: { token: string; abort: AbortController };
}

interface TestRequest {
  workspaceId?: unknown;
  token?: unknown;
  entry?: unknown;
  seconds?: unknown;
}

/** The user sees each file before it runs, agrees once more, and only what they saw runs. */
export function createScriptTests({ permissions, desktop, ask }: ScriptTestParts) {
  const deskOf = keptBeside((_window: AppWindow): TestBench => ({}));
  const rootOf = async (workspaceId: unknown) => rootFor(await permissions.read(), workspaceId);

  async function preview(desk: TestBench, root: string, workspaceId: unknown): Promise<ScriptPreview | null> {
    desk.preview = undefined;
    const paths = await desktop.askForPaths({
      title: "同时选择测试入口和它导入的本地 JS 文件",
      folder: root,
      extensions: ["js", "mjs"],
      typeName: "JavaScript ES 模块",
    });
    if (paths.length === 0) return null;
    const files = await readScripts(root, paths);
    const entries = files.map(({ name }) => name).filter(isTestName);
    if (entries.length === 0) throw new Error("入口应位于 tests/test 目录，或以 .test.js、.spec.mjs 等测试命名结尾");
    const token = randomUUID();
    desk.preview = { token, files, entries, root, workspaceId, expires: Date.now() + PREVIEW_MS };
    return { token, files, entries };
  }

  async function run(desk: TestBench, root: string, request: TestRequest): Promise<ScriptReport> {
    const seen = desk.preview;
    desk.preview = undefined;
    const isValid =
      seen &&
      seen.token === request.token &&
      seen.workspaceId === request.workspaceId &&
      seen.root === root &&
      seen.expires >= Date.now() &&
      seen.entries.includes(String(request.entry));
    if (!isValid) throw new Error(EXPIRED);
    const entry = String(request.entry);
    const seconds = Number(request.seconds);
    if (!Number.isInteger(seconds) || seconds < 1 || seconds > 20) throw new Error("运行时限须在 1 至 20 秒之间");

    const abort = new AbortController();
    const { signal } = abort;
    desk.running = { token: seen.token, abort };
    try {
      const answer = await ask({ ...confirmation(seen, entry, seconds), signal });
      if (signal.aborted || answer !== 1)
        return { status: "cancelled", command: "尚未运行", ms: 0, rows: [], logs: [] };
      await checkUnchanged(await rootOf(seen.workspaceId), seen.files);
      return await runWorker({ files: seen.files, entry, seconds, signal });
    } finally {
      desk.running = undefined;
    }
  }

  return async function act(window: AppWindow, action: unknown, request: TestRequest): Promise<unknown> {
    const desk = deskOf(window);
    if (action === "cancel") {
      if (desk.running?.token === request.token) desk.running?.abort.abort();
      return true;
    }
    if (desk.running) throw new Error("先完成或取消当前测试");
    const root = await rootOf(request.workspaceId);
    if (action === "preview") return preview(desk, root, request.workspaceId);
    if (action === "run") return run(desk, root, request);
    throw new Error("未知测试操作");
  };
}

async function readScripts(root: string, paths: string[]): Promise<ScriptPreview["files"]> {
  if (paths.length > MOST_FILES) throw new Error("最多选择 24 个测试与依赖文件");
  const files = new Map<string, ScriptPreview["files"][number]>();
  let total = 0;
  for (const path of paths) {
    const file = await findInside(root, path);
    const steps = file ? relative(root, file).split(sep) : [];
    const isSource =
      /\.m?js$/i.test(file ?? "") && !steps.some(step => step.startsWith(".") || step === "node_modules");
    if (!file || !isSource) throw new Error("仅可选择当前项目内的 JS 源文件，不能选择隐藏目录或依赖目录");
    const name = steps.join("/");
    if (files.has(name)) continue;
    const bytes = await limitedRead(file, LARGEST_FILE);
    total += bytes.length;
    if (total > LARGEST_TOTAL) throw new Error("全部文件合计不能超过 512 KiB");
    if (!isUtf8(bytes)) throw new Error("文件不是 UTF-8 文本，请转换编码后重试");
    const text = new TextDecoder().decode(bytes);
    if (text.includes("\0")) throw new Error("检测到非文本文件");
    files.set(name, { name, text, hash: sha256(bytes) });
  }
  return [...files.values()];
}

const isTestName = (name: string): boolean =>
  /(?:^|\/)(?:tests?|__tests__)\//i.test(name) || /\.(?:test|spec)\.m?js$/i.test(name);

const confirmation = ({ root, files }: Preview, entry: string, seconds: number) => ({
  title: "运行本地 JS 测试",
  message: "在受限环境执行已预览的测试？",
  detail: [
    `工作区：${root}`,
    `入口：${entry}`,
    "允许的文件：",
    ...files.map(({ name }) => name),
    "",
    `限时 ${seconds} 秒。仅执行纯 JS 同步测试，无网络、文件写入或系统命令。`,
  ].join("\n"),
  buttons: ["取消", "运行已预览的测试"],
  cancel: 0,
});

async function checkUnchanged(root: string, files: ScriptPreview["files"]): Promise<void> {
  for (const { name, hash } of files) {
    const file = await findInside(root, name).catch(() => undefined);
    if (!file || sha256(await limitedRead(file, LARGEST_FILE)) !== hash)
      throw new Error(`文件在预览后变更，请重新审阅：${name}`);
  }
}
