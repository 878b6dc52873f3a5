// @ts-check
// The body of a worker thread: runs the reviewed tests of a project inside an interpreter that has no files, no network
// and no timers. It is shipped as it stands, because a thread starts from a file.
import { posix } from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import { getQuickJS } from "quickjs-emscripten";
import { assertModule, testModule } from "./script-guest.js";

const REFUSED = "refused:";
const SUITE = "/project/.lt-suite.mjs";
const MEMORY_BYTES = 12 * 1024 * 1024;
const STACK_BYTES = 256 * 1024;
const LONGEST_REPORT = 180_000;

try {
  parentPort?.postMessage({ result: await runSuite(workerData) });
} catch (error) {
  const message = (error instanceof Error && error.message) || String(error);
  parentPort?.postMessage({ error: message.slice(0, 1500) });
}

/** @param {{ entry: string; files: { name: string; text: string }[]; seconds: number }} input */
async function runSuite({ entry, files, seconds }) {
  const modules = new Map(files.map(({ name, text }) => [`/project/${name}`, text]));
  modules.set("node:test", testModule);
  modules.set("node:assert/strict", assertModule);

  const runtime = (await getQuickJS()).newRuntime();
  // The tests have all of their time, however long a busy machine has taken to come here.
  const deadline = Date.now() + seconds * 1000;
  parentPort?.postMessage({ deadline });
  runtime.setMemoryLimit(MEMORY_BYTES);
  runtime.setMaxStackSize(STACK_BYTES);
  runtime.setInterruptHandler(() => Date.now() > deadline);
  runtime.setModuleLoader(
    name =>
      modules.get(name) ?? {
        error: new Error(name.startsWith(REFUSED) ? name.slice(REFUSED.length) : "模块未获准加载"),
      },
    (base, specifier) => resolveModule(modules, base, specifier),
  );
  const context = runtime.newContext();
  try {
    const suite = `import { runCases } from "node:test";
import ${JSON.stringify(`./${entry}`)};
export default runCases();`;
    const outcome = context.evalCode(suite, SUITE, { type: "module" });
    if (outcome.error) {
      const error = context.dump(outcome.error);
      outcome.error.dispose();
      const texts = [error?.message ?? String(error), error?.stack].filter(Boolean);
      throw new Error(texts.join("\n").slice(0, 1200));
    }
    const report = context.getProp(outcome.value, "default");
    outcome.value.dispose();
    const text = context.typeof(report) === "string" ? context.getString(report) : undefined;
    report.dispose();
    return readReport(text);
  } finally {
    context.dispose();
    runtime.dispose();
  }
}

/** @param {string | undefined} text */
function readReport(text) {
  if (text === undefined) throw new Error("不支持异步模块或顶层 await");
  if (text.length > LONGEST_REPORT) throw new Error("用例报告过大");
  const report = JSON.parse(text);
  if (!Array.isArray(report?.rows) || report.rows.length > 100) throw new Error("报告格式无效");
  return report;
}

/**
 * The interpreter loses what goes wrong here, so a refusal becomes the name of a module that then fails to load.
 * @param {Map<string, string>} modules @param {string} base @param {string} specifier
 */
function resolveModule(modules, base, specifier) {
  if (specifier === "node:test" || specifier === "node:assert/strict") return specifier;
  if (specifier.length > 350 || !/^\.\.?\//.test(specifier))
    return `${REFUSED}仅支持 node:test、node:assert/strict 与已预览的相对路径模块`;
  const name = posix.join(posix.dirname(base), specifier);
  return modules.has(name) ? name : `${REFUSED}模块未包含在本次授权文件中：${specifier.slice(0, 200)}`;
}
