import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { figure } from "../stand-in/model-answers";
import { type Answer, type ModelService, startModelService } from "../stand-in/model-service";
import { meshTask, registerMesh, saveGlb } from "./bond-mesh";
import type { ChannelHandler, FileQuestion } from "./platform/types";

let service: ModelService;
let folder: string;
let target: string;
beforeEach(async () => {
  service = await startModelService();
  folder = await mkdtemp(join(tmpdir(), "figure-"));
  target = join(folder, "阿岚.glb");
  await writeFile(target, "before");
});
afterEach(async () => {
  await service.close();
  await rm(folder, { recursive: true });
});

test("a figure is ordered, watched and saved", async () => {
  let handler: ChannelHandler | undefined;
  let location: string | null = null;
  const questions: FileQuestion[] = [];
  registerMesh(
    { handle: (_channel, handle) => void (handler = handle) },
    {
      async askForPath(question) {
        questions.push(question);
        return location;
      },
    },
    async (id, baseUrl) => `${id}@${baseUrl}`,
    service.fetch,
  );
  const call = async (input: object) => handler?.({} as Parameters<ChannelHandler>[0], input);

  const job = (await call({ action: "create", prompt: ` ${"衣".repeat(598)} ` })) as { task: string };
  expect(job).toEqual({ task: job.task, status: "PENDING", progress: 0 });
  expect(service.requests[0]).toMatchObject({
    key: "bond-meshy@https://api.meshy.ai",
    body: { mode: "preview", prompt: "衣".repeat(598), target_formats: ["glb"] },
  });
  expect(await call({ action: "status", task: job.task })).toMatchObject({ status: "PENDING" });
  await expect(call({ action: "download", task: job.task })).rejects.toThrow("3D 任务尚未生成可下载的 GLB。");
  expect(questions).toEqual([]);
  expect(await call({ action: "status", task: job.task })).toEqual({ ...job, status: "SUCCEEDED", progress: 100 });

  expect(await call({ action: "download", task: job.task })).toEqual({ canceled: true });
  location = target;
  expect(await call({ action: "download", task: job.task })).toEqual({ saved: true });
  expect(await readFile(target)).toEqual(figure());
  expect(service.requests.at(-1)?.key).toBe("");
  await expect(call({ action: "delete" })).rejects.toThrow("不支持的 3D 操作。");
});

const task = crypto.randomUUID();
const json = (value: unknown): Answer => ({ type: "application/json", body: [JSON.stringify(value)] });
const calls: [input: object, key: string, answer: Answer, outcome: object | string][] = [
  [{ action: "create", prompt: "青衣" }, "", json({}), "请先保存 Meshy API 密钥。"],
  [{ action: "create", prompt: "衣".repeat(601) }, "key", json({}), "形象描述应为 1 至 600 个字符。"],
  [{ action: "create", prompt: " " }, "key", json({}), "形象描述应为 1 至 600 个字符。"],
  [{ action: "create", prompt: "青衣" }, "key", json({ result: "../7" }), "服务没有返回有效的任务编号。"],
  [{ action: "status", task: "../7" }, "key", json({}), "没有可查询的 3D 任务。"],
  [{ action: "status", task }, "key", json({ status: "RESTING" }), "服务返回了未知的任务状态。"],
  [{ action: "status", task }, "key", json({ status: "FAILED", progress: 130 }), { status: "FAILED", progress: 100 }],
  [{ action: "status", task }, "key", json({ status: "PENDING" }), { progress: 0, url: "" }],
  [{ action: "status", task }, "key", { status: 404 }, "服务已经没有这个 3D 任务，可以重新生成。"],
  [{ action: "create", prompt: "青衣" }, "key", { status: 404 }, "Meshy 请求失败（HTTP 404）。"],
  [{ action: "status", task }, "key", { status: 402 }, "Meshy 请求失败（HTTP 402）。请检查密钥、额度和网络。"],
];
for (const [input, key, answer, outcome] of calls)
  test(`answers ${JSON.stringify(input).slice(0, 60)} with ${JSON.stringify(outcome)}`, async () => {
    service.reply(answer);
    const result = meshTask(input, key, service.fetch);
    if (typeof outcome === "string") return expect(result).rejects.toThrow(outcome);
    expect(await result).toMatchObject(outcome);
  });

const wrongVersion = figure();
wrongVersion.writeUInt32LE(1, 4);
const files: [name: string, answer: Answer, text: string][] = [
  ["a file that is cut short", { type: "", body: [figure().subarray(0, -4)] }, "下载的文件不是完整的 GLB 2.0 模型。"],
  ["another version", { type: "", body: [wrongVersion] }, "下载的文件不是完整的 GLB 2.0 模型。"],
  ["a web page", { fault: "page" }, "下载的文件不是完整的 GLB 2.0 模型。"],
  ["a broken connection", { fault: "cut" }, "与服务的连接中断，请检查地址和网络后重试。"],
  ["a refusal", { status: 403 }, "无法下载 GLB 文件，最大支持 128 MiB。"],
];
for (const [name, answer, text] of files)
  test(`leaves the chosen file as it was after ${name}`, async () => {
    service.reply(answer);
    await expect(saveGlb(target, "https://api.meshy.ai/figure.glb", service.fetch)).rejects.toThrow(text);
    expect(await readFile(target, "utf8")).toBe("before");
    expect(await readdir(folder)).toHaveLength(1);
  });

test("downloads only over a safe connection, and says when it cannot write", async () => {
  for (const link of ["http://api.meshy.ai/figure.glb", "https://me@api.meshy.ai/figure.glb", "figure.glb"])
    await expect(saveGlb(target, link, service.fetch)).rejects.toThrow("模型下载地址无效。");
  const nowhere = join(folder, "gone", "阿岚.glb");
  const saving = saveGlb(nowhere, "https://api.meshy.ai/figure.glb", service.fetch);
  await expect(saving).rejects.toThrow("GLB 未能写入，请检查所选文件夹的权限和剩余空间。");
});
