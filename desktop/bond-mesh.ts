import { open } from "node:fs/promises";
import type { FigureTask } from "../contract/library";
import { FIGURE_GONE, MESHY_BASE_URL } from "../contract/model-address";
import { atomicMake } from "./atomic-write";
import type { ChannelRegistry } from "./channels";
import { selectSave } from "./files";
import type { Desktop } from "./platform/types";
import { exchange, readJson, send, valueAt } from "./service-call";

const JOBS = `${MESHY_BASE_URL}/openapi/v2/text-to-3d`;
const CALL_TIMEOUT_MS = 30_000;
const DOWNLOAD_TIMEOUT_MS = 180_000;
const MAX_MODEL_BYTES = 128 * 1024 * 1024;

/** The figure jobs of bonds. They live at the service; the host keeps nothing of them. */
export function registerMesh(
  ipc: ChannelRegistry,
  desktop: Pick<Desktop, "askForPath">,
  getKey: (id: string, baseUrl: string) => Promise<string>,
  request: typeof fetch = fetch,
): void {
  ipc.handle("model:bondMesh", async (_request, input) => {
    if (!isAction(valueAt(input, "action"))) throw new Error("不支持的 3D 操作。");
    const { url, ...task } = await meshTask(input, await getKey("bond-meshy", MESHY_BASE_URL), request);
    if (valueAt(input, "action") !== "download") return task;
    if (task.status !== "SUCCEEDED" || !url) throw new Error("3D 任务尚未生成可下载的 GLB。");
    const location = await selectSave(desktop, "角色形象.glb", ["glb"], "glTF 二进制模型");
    if (!location) return { canceled: true };
    await saveGlb(location, url, request);
    return { saved: true };
  });
}

/** Creates a job, or asks how one stands. `url` leads to the finished model; it never reaches a page. */
export async function meshTask(
  input: unknown,
  key: string,
  request: typeof fetch = fetch,
): Promise<FigureTask & { url: string }> {
  if (!key) throw new Error("请先保存 Meshy API 密钥。");
  const job = valueAt(input, "action") === "create" ? null : readJobId(input);
  const [address, body] = job ? [`${JOBS}/${job}`] : [JOBS, JSON.stringify(newJob(input))];
  const answer = await exchange(CALL_TIMEOUT_MS, async signal => {
    const headers = { Authorization: `Bearer ${key}`, "Content-Type": "application/json" };
    const init = { method: body ? "POST" : "GET", headers, body, signal };
    const refused = (status: number) => (job && status === 404 ? FIGURE_GONE : refusal(status));
    return readJson(await send(address, init, refused, request));
  });
  if (job) return { task: job, ...readProgress(answer) };
  const task = valueAt(answer, "result");
  if (!isJobId(task)) throw new Error("服务没有返回有效的任务编号。");
  return { task, status: "PENDING", progress: 0, url: "" };
}

/** Puts the finished model where the user wants it. A file that stands there is replaced by a whole model or not at all. */
export async function saveGlb(location: string, link: string, request: typeof fetch = fetch): Promise<void> {
  if (!isDownloadAddress(link)) throw new Error("模型下载地址无效。");
  await exchange(DOWNLOAD_TIMEOUT_MS, async signal => {
    const reply = await send(link, { signal }, () => NO_MODEL, request);
    if (!reply.body || Number(reply.headers.get("content-length")) > MAX_MODEL_BYTES) throw new Error(NO_MODEL);
    const { body } = reply;
    try {
      await atomicMake(location, temporary => writeGlb(temporary, body));
    } catch (failure) {
      throw isFileFailure(failure)
        ? new Error("GLB 未能写入，请检查所选文件夹的权限和剩余空间。", { cause: failure })
        : failure;
    }
  });
}

const NO_MODEL = "无法下载 GLB 文件，最大支持 128 MiB。";

const refusal = (status: number): string => `Meshy 请求失败（HTTP ${status}）。请检查密钥、额度和网络。`;

const isAction = (action: unknown): boolean => action === "create" || action === "status" || action === "download";

const isJobId = (id: unknown): id is string =>
  typeof id === "string" && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(id);

function readJobId(input: unknown): string {
  const task = valueAt(input, "task");
  if (!isJobId(task)) throw new Error("没有可查询的 3D 任务。");
  return task;
}

function newJob(input: unknown) {
  const prompt = valueAt(input, "prompt");
  if (typeof prompt !== "string" || !prompt.trim() || prompt.length > 600)
    throw new Error("形象描述应为 1 至 600 个字符。");
  return { mode: "preview", prompt: prompt.trim(), target_formats: ["glb"] };
}

const states = ["PENDING", "IN_PROGRESS", "SUCCEEDED", "FAILED", "CANCELED"] as const;

function readProgress(answer: unknown): Pick<FigureTask, "status" | "progress"> & { url: string } {
  const status = states.find(state => state === valueAt(answer, "status"));
  if (!status) throw new Error("服务返回了未知的任务状态。");
  const progress = Math.min(100, Math.max(0, Number(valueAt(answer, "progress")) || 0));
  const url = valueAt(answer, "model_urls", "glb");
  return { status, progress, url: typeof url === "string" ? url : "" };
}

function isDownloadAddress(link: string): boolean {
  if (!URL.canParse(link)) return false;
  const { protocol, username, password } = new URL(link);
  return protocol === "https:" && !username && !password;
}

async function writeGlb(path: string, body: ReadableStream<Uint8Array>): Promise<void> {
  const file = await open(path, "wx+");
  try {
    let size = 0;
    for await (const bytes of body) {
      size += bytes.length;
      if (size > MAX_MODEL_BYTES) throw new Error("GLB 超过 128 MiB。");
      await file.appendFile(bytes);
    }
    const { buffer: head } = await file.read(Buffer.alloc(12), 0, 12, 0);
    const isWhole =
      size >= 20 &&
      head.toString("latin1", 0, 4) === "glTF" &&
      head.readUInt32LE(4) === 2 &&
      head.readUInt32LE(8) === size;
    if (!isWhole) throw new Error("下载的文件不是完整的 GLB 2.0 模型。");
  } finally {
    await file.close();
  }
}

const isFileFailure = (failure: unknown): boolean => failure instanceof Error && "syscall" in failure;
