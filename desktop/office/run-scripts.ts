import { Worker } from "node:worker_threads";
import { fieldsOf, isRecord } from "../../contract/loose-values";
import type { ScriptReport } from "../../contract/office";

interface ScriptRun {
  files: { name: string; text: string }[];
  entry: string;
  seconds: number;
  signal: AbortSignal;
}

type Outcome = Pick<ScriptReport, "status"> & Partial<ScriptReport>;

/** Runs reviewed tests in a thread of their own, for so long and no longer. */
export async function runWorker({ files, entry, seconds, signal }: ScriptRun): Promise<ScriptReport> {
  const command = `QuickJS-WASM · node:test 同步子集 · ${entry}`;
  const empty = { command, ms: 0, rows: [], logs: [] };
  if (signal.aborted) return { ...empty, status: "cancelled" };
  const start = Date.now();
  const worker = new Worker(new URL("./script-worker.js", import.meta.url), {
    workerData: { entry, files: files.map(({ name, text }) => ({ name, text })), seconds },
    env: {},
    resourceLimits: { maxOldGenerationSizeMb: 80, maxYoungGenerationSizeMb: 16, stackSizeMb: 2 },
  });
  let timer: NodeJS.Timeout | undefined;
  const stopped = new AbortController();
  const outcome = await new Promise<Outcome>(settle => {
    let deadline = Infinity;
    signal.addEventListener("abort", () => settle({ status: "cancelled" }), { signal: stopped.signal });
    worker.on("error", error => settle({ status: "failed", error: String(error.message).slice(0, 1200) }));
    worker.on("exit", code => settle({ status: "failed", error: `隔离运行器已退出（${code}）` }));
    worker.on("message", message => {
      if (!isRecord(message) || typeof message.deadline !== "number") return settle(readMessage(message, deadline));
      ({ deadline } = message);
      timer = setTimeout(() => settle({ status: "timeout" }), deadline - Date.now());
    });
  });
  clearTimeout(timer);
  stopped.abort();
  await worker.terminate();
  return { ...empty, ms: Date.now() - start, ...outcome };
}

/** What a thread says that ran somebody's code is cut to what the office can keep. */
function readMessage(message: unknown, deadline: number): Outcome {
  const { error, result } = fieldsOf(message);
  if (error !== undefined)
    return { status: Date.now() > deadline ? "timeout" : "failed", error: String(error).slice(0, 1500) };
  const report = fieldsOf(result);
  if (!Array.isArray(report.rows) || !Array.isArray(report.logs)) return { status: "failed", error: "测试报告无效" };
  const rows = report.rows.slice(0, 100).map(readRow);
  const log = report.logs
    .slice(0, 200)
    .map(line => text(line, 1024))
    .join("\n");
  return {
    status: rows.some(({ status }) => status === "failed") ? "failed" : "completed",
    rows,
    logs: log.slice(0, 8192).split("\n").filter(Boolean),
    clipped: report.clipped === true || log.length > 8192,
  };
}

function readRow(row: unknown): ScriptReport["rows"][number] {
  const { name, status, error, stack } = fieldsOf(row);
  return {
    name: text(name, 120),
    status: status === "passed" || status === "skipped" ? status : "failed",
    error: text(error, 300),
    stack: text(stack, 650),
  };
}

/** Values of a script can refuse to become a text. */
const text = (value: unknown, most: number): string =>
  typeof value === "string" || typeof value === "number" ? String(value).slice(0, most) : "";
