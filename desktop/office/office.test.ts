import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { AppWindow, MessageBox } from "../platform/types";
import { makeDocument } from "./make-document";
import { createOffice } from "./office";

let folder: string;
let project: string;
let answers: (string | string[] | null)[];
let asked: MessageBox[];
let agree: number;
let onAsked = () => {};

beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), "ltxy-office-")));
  project = join(folder, "项目");
  mkdirSync(join(project, "tests"), { recursive: true });
  writeFileSync(join(project, "a.md"), "潮水\n渡船\n");
  writeFileSync(join(folder, "secret.md"), "密");
  answers = [];
  asked = [];
  agree = 1;
  onAsked = () => {};
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const open = () =>
  createOffice({
    dataFolder: join(folder, "data"),
    documentsFolder: folder,
    desktop: {
      askForPath: async question => [answers.shift() ?? null].flat()[0]?.replace("{name}", question.name ?? "") ?? null,
      askForPaths: async () => [answers.shift() ?? []].flat(),
      openFolder: async () => "",
      revealFile: async () => {},
    },
    ask: async box => {
      asked.push(box);
      onAsked();
      return agree;
    },
  });

const asking =
  (office = open()) =>
  // biome-ignore lint/suspicious/noExplicitAny: the answers are read field by field.
  async (action: string, data: object = {}): Promise<any> =>
    office.act(action, data);

async function grant(act: ReturnType<typeof asking>, path = project): Promise<string> {
  answers.push(path);
  return (await act("chooseWorkspace")).id;
}

test("a folder keeps its id over revoking, granting and restarts, and nothing works meanwhile", async () => {
  const act = asking();
  const workspaceId = await grant(act);
  answers.push([join(project, "a.md")]);
  const [source] = await act("chooseSources", { workspaceId });
  expect(source).toMatchObject({ name: "a.md", path: "a.md", text: "潮水\n渡船\n" });
  await act("revokeWorkspace", { workspaceId });
  await expect(act("refreshSources", { workspaceId, tokens: [source.token] })).rejects.toThrow("工作区不可用");
  expect(await act("checkWorkspace", { workspaceId })).toBe("revoked");
  const later = asking();
  expect(await grant(later)).toBe(workspaceId);
  expect(await later("refreshSources", { workspaceId, tokens: [source.token] })).toMatchObject([
    { previousToken: source.token, token: source.token, path: "a.md" },
  ]);
});

test("a search finds what a file is called, whatever it is, and what stands in documents", async () => {
  const act = asking();
  const workspaceId = await grant(act);
  writeFileSync(join(project, "恒丰供货合同.docx"), await makeDocument("docx", "# 供货合同\n甲方：恒丰海产行", "合同"));
  writeFileSync(join(project, "恒丰营业执照.pdf"), "%PDF-1.7");
  // As spreadsheets of older Chinese systems write it: 恒丰
  writeFileSync(join(project, "往来.csv"), Buffer.from([0xba, 0xe3, 0xb7, 0xe1, 0x2c, 0x31]));
  const { scanned, matches } = await act("searchProject", { workspaceId, query: "恒丰" });
  const found = matches.map(({ path, line, text }: Record<string, unknown>) => [path, line, text]);
  expect([scanned, found.toSorted()]).toEqual([
    3,
    [
      ["往来.csv", 1, "恒丰,1"],
      ["恒丰供货合同.docx", 0, "文件名匹配"],
      ["恒丰供货合同.docx", 2, "甲方：恒丰海产行"],
      ["恒丰营业执照.pdf", 0, "文件名匹配"],
    ],
  ]);
  // Whoever gets the first lines alone is told that there are more.
  writeFileSync(join(project, "航海日志.txt"), "有雾\n".repeat(61));
  expect(await act("searchProject", { workspaceId, query: "有雾" })).toMatchObject({ truncated: true });
  // So is who has a whole novel in one file, which is too long to be looked through.
  writeFileSync(join(project, "航海日志.txt"), `${"雾".repeat(90_000)}灯塔`);
  expect(await act("searchProject", { workspaceId, query: "灯塔" })).toMatchObject({ scanned: 3, truncated: true });
});

/** Windows lets only administrators make links. */
const testLinks = test.skipIf(process.platform === "win32");

testLinks("nothing outside a granted folder is read: by links, renamed folders or absolute paths", async () => {
  const act = asking();
  const workspaceId = await grant(act);
  symlinkSync(join(folder, "secret.md"), join(project, "link.md"));
  execFileSync("mkfifo", [join(project, "pipe.md")]);
  const outside = "材料需位于已授权的工作区目录内";
  for (const path of [join(project, "link.md"), join(folder, "secret.md")]) {
    answers.push([path]);
    await expect(act("chooseSources", { workspaceId })).rejects.toThrow(outside);
  }
  expect((await act("searchProject", { workspaceId, query: "密" })).matches).toEqual([]);
  writeFileSync(
    join(project, "x.lttests.json"),
    JSON.stringify({
      format: "lt-project-tests",
      version: 1,
      tests: [
        { name: "链接", file: "link.md", check: "contains", expected: "密" },
        { name: "绝对", file: join(folder, "secret.md"), check: "contains", expected: "密" },
        { name: "管道", file: "pipe.md", check: "contains", expected: "密" },
        { name: "里面", file: join(project, "a.md"), check: "line-count", expected: 3 },
      ],
    }),
  );
  answers.push(join(project, "x.lttests.json"));
  expect((await act("projectTests", { workspaceId })).rows.map(({ ok }: { ok: boolean }) => ok)).toEqual([
    false,
    false,
    false,
    true,
  ]);
  renameSync(project, join(folder, "别处"));
  symlinkSync(join(folder, "别处"), project);
  await expect(act("gitInfo", { workspaceId })).rejects.toThrow("工作区不可用，请重新选择文件夹");
});

testLinks("nothing is written through a link that has taken a file's place", async () => {
  const act = asking();
  const workspaceId = await grant(act);
  const path = join(project, "a.md");
  answers.push([path]);
  const [{ token }] = await act("chooseSources", { workspaceId });
  renameSync(path, join(folder, "a.md"));
  symlinkSync(join(folder, "a.md"), path);
  await expect(act("applyRevision", { id: randomUUID(), workspaceId, token, text: "改" })).rejects.toThrow(
    "仅支持工作区内的普通文本文件",
  );
  expect(readFileSync(path, "utf8")).toBe("潮水\n渡船\n");
});

test("a file is written back in its own form, and taken back", async () => {
  const act = asking();
  const workspaceId = await grant(act);
  const path = join(project, "run.py");
  writeFileSync(path, Buffer.from("\ufeffa\r\nb\r\n", "utf16le"));
  chmodSync(path, 0o755);
  const { mode } = statSync(path);
  const old = readFileSync(path);
  answers.push([path]);
  const [{ token }] = await act("chooseSources", { workspaceId });
  agree = 0;
  expect(await act("applyRevision", { id: randomUUID(), workspaceId, token, text: "c" })).toBeNull();
  expect(readFileSync(path)).toEqual(old);
  agree = 1;
  chmodSync(path, 0o444);
  await expect(act("applyRevision", { id: randomUUID(), workspaceId, token, text: "c" })).rejects.toThrow("只读");
  chmodSync(path, 0o755);
  expect(readFileSync(path)).toEqual(old);
  const written = await act("applyRevision", { id: randomUUID(), workspaceId, token, text: "c\nd" });
  expect(readFileSync(path).toString("utf16le")).toBe("\ufeffc\r\nd");
  expect([statSync(path).mode, asked.at(-1)?.detail]).toEqual([mode, path]);
  await expect(act("applyRevision", { id: randomUUID(), workspaceId, token, text: "e" })).rejects.toThrow(
    "磁盘上的文件已经变更",
  );
  const [now] = await act("refreshSources", { workspaceId, tokens: [token] });
  const again = await act("applyRevision", { id: randomUUID(), workspaceId, token: now.token, text: "e" });
  await act("restoreRevision", { workspaceId, revisionId: again.id });
  const restored = await act("restoreRevision", { workspaceId, revisionId: written.id });
  expect(readFileSync(path)).toEqual(old);
  await act("restoreRevision", { workspaceId, revisionId: restored.id });
  expect(readFileSync(path).toString("utf16le")).toBe("\ufeffc\r\nd");
  writeFileSync(path, "别人写的");
  // What has changed since stays, and so does a copy that was put beside it before.
  const restore = () => act("restoreRevision", { workspaceId, revisionId: written.id });
  agree = 0;
  expect(await restore()).toBeNull();
  agree = 1;
  expect(await restore()).toEqual({ beside: "run 原文.py" });
  expect(readFileSync(path, "utf8")).toBe("别人写的");
  rmSync(path);
  expect(await restore()).toEqual({ beside: "run 原文 2.py" });
  expect(readdirSync(project).sort()).toEqual(["a.md", "run 原文 2.py", "run 原文.py", "tests"]);
  for (const name of ["run 原文.py", "run 原文 2.py"]) expect(readFileSync(join(project, name))).toEqual(old);
});

test("a revision that wasn't written has no way back, and what killed ones have left goes", async () => {
  const act = asking();
  const workspaceId = await grant(act);
  const path = join(project, "a.md");
  const remains = join(project, `.lt-${randomUUID()}.tmp`);
  writeFileSync(remains, "");
  utimesSync(remains, 0, 0);
  answers.push([path]);
  const [{ token }] = await act("chooseSources", { workspaceId });
  const id = randomUUID();
  onAsked = () => writeFileSync(path, "别人写的");
  await expect(act("applyRevision", { id, workspaceId, token, text: "改" })).rejects.toThrow("写入前检测到文件变化");
  expect(readdirSync(project).sort()).toEqual(["a.md", "tests"]);
  expect(readFileSync(path, "utf8")).toBe("别人写的");
  await expect(asking()("restoreRevision", { workspaceId, revisionId: id })).rejects.toThrow(
    "这台电脑上没有这次修订的原文",
  );
});

test("deliverables are written where the user says, and begin in the documents when the folder has gone", async () => {
  const act = asking();
  const workspaceId = await grant(act);
  answers.push(join(project, "{name}"));
  const file = await act("export", { workspaceId, title: `报告/${"长".repeat(80)}`, format: "txt", text: "潮" });
  expect(file).toMatchObject({ name: `报告-${"长".repeat(62)}.txt`, size: 3 });
  expect(await act("reveal", { id: file.id })).toBe(true);
  const names = {
    "# 潮汐**报告**\n## 一、结论": "潮汐报告.md",
    "整理如下：\n\n# 潮汐报告": "潮汐报告.md",
    "整理如下：\n\n## 潮汐报告\n### 一、结论": "潮汐报告.md",
    "## 一、结论\n## 二、潮位": "写周报.md",
    "各位好：\n\n## 附：潮位": "写周报.md",
  };
  for (const [text, name] of Object.entries(names)) {
    answers.push(join(project, "{name}"));
    expect(await act("export", { workspaceId, title: "写周报", format: "md", text })).toMatchObject({ name });
  }
  answers.push(join(project, "a.pdf"));
  await expect(act("export", { workspaceId, format: "txt", text: "潮" })).rejects.toThrow("文件名应以 .txt结尾");
  rmSync(project, { recursive: true });
  expect(await act("checkWorkspace", { workspaceId })).toBe("missing");
  answers.push(join(folder, "b"));
  expect(await act("export", { workspaceId, format: "md", text: "潮" })).toMatchObject({ path: join(folder, "b.md") });
  const moved = join(folder, "搬家");
  mkdirSync(moved);
  answers.push(moved);
  expect(await act("chooseWorkspace", { workspaceId })).toMatchObject({ id: workspaceId, path: moved });
  await expect(act("exportMedia", { url: "data:image/png;base64,R0lGODlh" })).rejects.toThrow(
    "办公素材类型与文件不符。",
  );
});

test("a workspace goes where its files are, and not into another folder while its drive isn't connected", async () => {
  const act = asking();
  const workspaceId = await grant(act);
  answers.push([join(project, "a.md")]);
  await act("chooseSources", { workspaceId });
  const [desk, moved, renamed] = [join(folder, "家", "桌面"), join(folder, "家", "搬家"), join(folder, "家", "新年")];
  mkdirSync(desk, { recursive: true });
  renameSync(project, moved);
  const goesTo = async (path: string) => {
    answers.push(path);
    return (await act("chooseWorkspace", { workspaceId })).id === workspaceId;
  };
  expect([await goesTo(desk), await goesTo(moved)]).toEqual([false, true]);
  rmSync(join(moved, "a.md"));
  renameSync(moved, renamed);
  expect(await goesTo(renamed)).toBe(true);
});

test("a damaged list of permissions is set aside, and one that couldn't be read is asked again", async () => {
  const path = join(folder, "data", "office-permissions.json");
  mkdirSync(join(folder, "data"));
  writeFileSync(path, "{");
  const act = asking();
  const workspaceId = await grant(act);
  expect(readdirSync(join(folder, "data")).some(name => name.endsWith(".damaged"))).toBe(true);
  rmSync(path);
  mkdirSync(path);
  const later = asking();
  await expect(later("gitInfo", { workspaceId })).rejects.toThrow("这里需要一个文件，而不是文件夹。");
  rmSync(path, { recursive: true });
  expect(await grant(later)).toBeTruthy();
  expect(existsSync(path)).toBe(true);
});

test("a failure for which the system has a word of its own is told in a sentence", async () => {
  const act = asking();
  const workspaceId = await grant(act);
  symlinkSync(".git", join(project, ".git"));
  await expect(act("gitInfo", { workspaceId })).rejects.toThrow(/^文件暂时无法读写/);
});

test("Git's own files tell branch and commit", async () => {
  const act = asking();
  const workspaceId = await grant(act);
  const git = join(project, ".git");
  const commit = "a".repeat(40);
  expect(await act("gitInfo", { workspaceId })).toEqual({ type: "directory" });
  mkdirSync(join(git, "refs/heads/story"), { recursive: true });
  const heads: [head: string, branch: string, commit: string][] = [
    [commit, "分离 HEAD", commit],
    ["ref: refs/heads/main\n", "main", ""],
    ["ref: refs/heads/story/tide", "story/tide", commit],
    ["ref: refs/heads/packed", "packed", "b".repeat(40)],
  ];
  writeFileSync(join(git, "refs/heads/story/tide"), `${commit}\n`);
  for (const [head, branch, commit] of heads) {
    writeFileSync(join(git, "HEAD"), head);
    if (branch === "packed") writeFileSync(join(git, "packed-refs"), `# x\n${commit} refs/heads/packed\n`);
    expect(await act("gitInfo", { workspaceId })).toEqual({ type: "git", branch, commit });
  }
  writeFileSync(join(git, "HEAD"), "ref: refs/heads/../../../../secret.md");
  await expect(act("gitInfo", { workspaceId })).rejects.toThrow("无法识别 Git HEAD");
});

test("scripts run only as they were shown", async () => {
  const office = open();
  const workspaceId = await grant(asking(office));
  const window = {} as AppWindow;
  const entry = join(project, "tests/a.test.js");
  writeFileSync(entry, `import test from "node:test"; test("一", () => {});`);
  // biome-ignore lint/suspicious/noExplicitAny: the answers are read field by field.
  const ask = async (action: string, data = {}): Promise<any> => office.test(window, action, { workspaceId, ...data });
  const preview = async () => {
    answers.push([entry]);
    return (await ask("preview")).token;
  };
  const request = async () => ({ token: await preview(), entry: "tests/a.test.js", seconds: 5 });
  const seen = await request();
  expect(await ask("run", seen)).toMatchObject({ status: "completed", rows: [{ name: "一", status: "passed" }] });
  expect(asked.at(-1)?.detail).toContain("tests/a.test.js\n\n限时 5 秒。");
  await expect(ask("run", seen)).rejects.toThrow("预览已失效，请重新选择文件");
  const changed = await request();
  writeFileSync(entry, "console.log(1)");
  await expect(ask("run", changed)).rejects.toThrow("文件在预览后变更，请重新审阅：tests/a.test.js");
  agree = 0;
  expect(await ask("run", await request())).toMatchObject({ status: "cancelled", command: "尚未运行" });
  answers.push([join(folder, "secret.md")]);
  await expect(ask("preview")).rejects.toThrow("仅可选择当前项目内的 JS 源文件");
});
