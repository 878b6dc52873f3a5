import { expect, test } from "vitest";
import { runWorker } from "./run-scripts";

const run = (files: Record<string, string>, { seconds = 5, signal = new AbortController().signal } = {}) =>
  runWorker({
    files: Object.entries(files).map(([name, text]) => ({ name, text })),
    entry: "tests/a.test.js",
    seconds,
    signal,
  });
const suite = (text: string) => ({ "tests/a.test.js": `import test from "node:test";\n${text}` });

test("reports what passed, failed and was left out, and what was logged", async () => {
  const report = await run({
    "tests/a.test.js": `import test from "node:test"; import assert from "node:assert/strict"; import { add } from "../src/add.js";
      test("一", () => { assert.equal(add(1, 2), 3); assert.throws(() => { throw new TypeError("x") }, /TypeError: x/); });
      test("二", () => assert.deepEqual({ a: [1] }, { a: [2] }));
      test.skip("三");
      test("四", () => Promise.resolve());
      console.log("潮", null, { a: 1 });`,
    "src/add.js": "export const add = (a, b) => a + b;",
  });
  expect(report).toMatchObject({
    status: "failed",
    command: "QuickJS-WASM · node:test 同步子集 · tests/a.test.js",
    rows: [
      { name: "一", status: "passed" },
      { name: "二", status: "failed", error: "对象内容不同" },
      { name: "三", status: "skipped" },
      { name: "四", status: "failed", error: "当前执行器仅支持同步回调" },
    ],
    logs: ["潮  [object Object]"],
  });
});

const refused: [what: string, text: string, error: string][] = [
  ["a package", `import "fs";`, "仅支持 node:test、node:assert/strict 与已预览的相对路径模块"],
  ["the host's modules", `import "node:fs";`, "仅支持 node:test"],
  ["a file that nobody has seen", `import "./b.js";`, "模块未包含在本次授权文件中：./b.js"],
  ["a way out of the project", `import "../../../etc/passwd";`, "模块未包含在本次授权文件中"],
  ["waiting at the top", `test("一", () => {}); await Promise.resolve();`, "不支持异步模块或顶层 await"],
  ["no case at all", "", "文件没有注册可运行的 node:test 用例"],
  ["cases within cases", `test("一", () => test("二", () => {}));`, "不支持嵌套测试"],
];
test.each(refused)("refuses %s", async (_what, text, error) => {
  expect(await run(suite(text))).toMatchObject({ status: "failed", error: expect.stringContaining(error) });
});

test("a script has no files, no network, no timers and none of the host's objects", async () => {
  const names = ["process", "require", "fetch", "setTimeout", "XMLHttpRequest", "WebSocket", "Worker", "std", "os"];
  const report = await run(
    suite(
      `test("一", () => { throw new Error(${JSON.stringify(names)}.filter(name => name in globalThis).join() || "none"); });`,
    ),
  );
  expect(report.rows[0]?.error).toBe("none");
});

test("a report of values that refuse to become text is cut, and ends nothing", async () => {
  const report = JSON.stringify({ rows: [{ name: { toString: 1, valueOf: 1 }, status: "passed" }], logs: [] });
  const forged = `JSON.stringify = () => ${JSON.stringify(report)}; test("一", () => {});`;
  expect(await run(suite(forged))).toMatchObject({ rows: [{ name: "", status: "passed" }] });
});

test("an endless loop ends on time, a hungry one too, and both can be cancelled", async () => {
  const endless = suite(`test("一", () => { for (;;); });`);
  const abort = new AbortController();
  const longer = run(endless, { seconds: 20, signal: abort.signal });
  expect(await run(endless, { seconds: 1 })).toMatchObject({ status: "timeout" });
  abort.abort();
  expect(await longer).toMatchObject({ status: "cancelled" });
  expect(await run(suite(`test("一", () => { let a = "潮"; for (;;) a += a; });`))).toMatchObject({ status: "failed" });
});
