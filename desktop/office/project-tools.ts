import { lstat, readdir, realpath, stat } from "node:fs/promises";
import { extname, join, relative, sep } from "node:path";
import { isFilledText, isRecord, isText, isWhole, parseJson } from "../../contract/loose-values";
import type { GitInformation, ProjectSearch, ProjectTestReport } from "../../contract/office";
import type { Desktop } from "../platform/types";
import { findInside, limitedRead, within } from "./confinement";
import { extract, formatOf, formats, textFormats } from "./extract-text";
import { notJson, plainMessage } from "./failures";
import { MAX_FILE_BYTES } from "./sources";

const isMissing = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === "ENOENT";

/** Branch and commit, read from Git's own files; no program is run. */
export async function gitInfo(root: string): Promise<GitInformation> {
  let folder: string;
  try {
    folder = await realpath(join(root, ".git"));
  } catch (error) {
    if (isMissing(error)) return { type: "directory" };
    throw error;
  }
  if (!within(root, folder) || !(await stat(folder)).isDirectory())
    return { type: "directory", note: "链接工作树的 Git 元数据位于项目外，已跳过读取" };

  const read = async (name: string, limit: number) => {
    const file = await findInside(folder, name);
    if (!file) throw new Error("Git 引用路径超出本项目");
    return (await limitedRead(file, limit)).toString("utf8").trim();
  };
  const readIfThere = (name: string, limit: number) =>
    read(name, limit).catch(error => {
      if (isMissing(error)) return undefined;
      throw error;
    });

  const head = await read("HEAD", 2048);
  if (isCommit(head)) return { type: "git", branch: "分离 HEAD", commit: head };
  const [, branch = ""] = /^ref: refs\/heads\/([A-Za-z0-9_./-]+)$/.exec(head) ?? [];
  if (!branch || branch.split("/").includes("..")) throw new Error("无法识别 Git HEAD");
  const reference = `refs/heads/${branch}`;
  const commit =
    (await readIfThere(reference, 160)) ?? packedCommit(await readIfThere("packed-refs", 1 << 20), reference);
  return { type: "git", branch, commit: isCommit(commit) ? commit : "" };
}

const isCommit = (text: string): boolean => /^[0-9a-f]{40,64}$/i.test(text);

const packedCommit = (references = "", name: string): string =>
  references
    .split("\n")
    .find(line => line.trimEnd().endsWith(` ${name}`))
    ?.split(" ")[0] ?? "";

const skippedFolders = new Set(["node_modules", "dist", "build", "vendor", "__pycache__"]);
const most = {
  ...{ matches: 60, files: 600, bytes: 12 * 1024 * 1024, entries: 3000, depth: 8, fileBytes: 256 * 1024 },
  /** Office files can take long for few words, and those in a cloud folder may first have to come. */
  ms: 30_000,
};

/** Finds a text in the names of a project's files, and in the lines of those that the office can read. */
export async function projectSearch(root: string, query: unknown): Promise<ProjectSearch> {
  if (!isFilledText(query, 100)) throw new Error("输入 1 至 100 字的检索词");
  const needle = query.trim().toLowerCase();
  const matches: ProjectSearch["matches"] = [];
  const folders = [root];
  let scanned = 0;
  let bytes = 0;
  let entries = 0;
  let truncated = false;
  const end = performance.now() + most.ms;
  const isFull = () =>
    matches.length >= most.matches || scanned >= most.files || bytes >= most.bytes || performance.now() >= end;

  while (folders.length > 0 && !isFull() && entries < most.entries) {
    const folder = folders.pop() as string;
    const names = readdir(folder);
    // One that can't be read costs the search nothing but itself.
    for (const name of folder === root ? await names : await names.catch(() => [])) {
      if (++entries > most.entries || isFull()) {
        truncated = true;
        break;
      }
      const path = join(folder, name);
      if (name.startsWith(".") || skippedFolders.has(name)) continue;
      // The listing of a folder could tell, too, but on Windows it takes all that lies in a cloud folder for links.
      const info = await lstat(path).catch(() => null);
      const place = relative(root, path);
      if (info?.isDirectory() && place.split(sep).length < most.depth) folders.push(path);
      if (!info?.isFile()) continue;
      if (place.toLowerCase().includes(needle)) matches.push({ path: place, line: 0, text: "文件名匹配" });
      if (!formats.includes(formatOf(path))) continue;
      // Who is told that it was searched would believe that the words aren't there.
      if (info.size > longestOf(path)) {
        truncated = true;
        continue;
      }
      scanned++;
      const text = await readQuietly(root, path);
      bytes += Buffer.byteLength(text);
      const found = linesWith(needle, text, place);
      const room = most.matches - matches.length;
      truncated ||= found.length > room;
      matches.push(...found.slice(0, room));
    }
  }
  return { scanned, matches, truncated: truncated || folders.length > 0 };
}

/** Most of an Office file is pictures. */
const longestOf = (path: string): number => (textFormats.includes(formatOf(path)) ? most.fileBytes : MAX_FILE_BYTES);

/** A file that can't be read costs the search nothing. */
async function readQuietly(root: string, path: string): Promise<string> {
  try {
    const file = await findInside(root, path);
    if (!file) return "";
    const bytes = await limitedRead(file, longestOf(path));
    // A few letters that can't be told don't hide the other words of a text.
    return await extract(bytes, path).catch(() => (bytes.includes(0) ? "" : bytes.toString()));
  } catch {
    return "";
  }
}

function linesWith(needle: string, text: string, path: string): ProjectSearch["matches"] {
  return text.split(/\r?\n/).flatMap((line, index) => {
    const at = line.toLowerCase().indexOf(needle);
    return at < 0 ? [] : [{ path, line: index + 1, text: line.slice(Math.max(0, at - 60), at + 140) }];
  });
}

interface Check {
  name: string;
  file: string;
  check: "contains" | "excludes" | "json-valid" | "line-count";
  expected?: unknown;
}

type Row = ProjectTestReport["rows"][number];

/** Runs a list of checks that the project brings along. It only reads. */
export async function projectTests(
  root: string,
  desktop: Pick<Desktop, "askForPath">,
): Promise<ProjectTestReport | null> {
  const chosen = await desktop.askForPath({
    kind: "open",
    title: "选择项目已有的声明式测试清单（*.lttests.json）",
    folder: root,
    extensions: ["json"],
    typeName: "测试清单",
  });
  if (!chosen) return null;
  const path = await findInside(root, chosen);
  if (!path?.toLowerCase().endsWith(".lttests.json")) throw new Error("请选择当前项目内的 .lttests.json 文件");
  const list = parseJson(withoutMark((await limitedRead(path, 65_536)).toString("utf8")), notJson("测试清单"));
  const tests = isRecord(list) && list.format === "lt-project-tests" && list.version === 1 ? list.tests : undefined;
  if (!Array.isArray(tests) || tests.length < 1 || tests.length > 50)
    throw new Error("需要 v1 项目测试清单，每次 1 至 50 项");
  const manifest = relative(root, path);
  const start = Date.now();
  const rows: Row[] = [];
  for (const test of tests) rows.push(await runCheck(root, readCheck(test)));
  return { manifest, command: `lt-project-tests v1 · ${manifest}`, duration: Date.now() - start, rows };
}

function readCheck(test: unknown): Check {
  const isKnown =
    isRecord(test) &&
    isText(test.name, 120) &&
    isText(test.file, 300) &&
    ["contains", "excludes", "json-valid", "line-count"].includes(test.check as string);
  if (!isKnown) throw new Error("项目测试仅支持 contains、excludes、json-valid、line-count");
  const { check, expected } = test as unknown as Check;
  if ((check === "contains" || check === "excludes") && !(isText(expected, 1000) && expected))
    throw new Error("文本断言需要有效的 expected 字段");
  if (check === "line-count" && !isWhole(expected, 0, Number.MAX_SAFE_INTEGER))
    throw new Error("行数断言需要非负整数 expected");
  return test as unknown as Check;
}

async function runCheck(root: string, test: Check): Promise<Row> {
  const { name, file, check } = test;
  try {
    const path = await findInside(root, file);
    if (!path || !textFormats.includes(extname(path).slice(1).toLowerCase()))
      throw new Error("文件不在授权范围或格式不支持");
    const text = withoutMark((await limitedRead(path, 512 * 1024)).toString("utf8"));
    return { name, file, check, ...evaluate(test, text) };
  } catch (error) {
    return { name, file, check, ok: false, detail: plainMessage(error) };
  }
}

function evaluate({ check, expected }: Check, text: string): Pick<Row, "ok" | "line" | "detail"> {
  const lines = text.split(/\r?\n/);
  if (check === "json-valid") {
    parseJson(text, notJson("文件"));
    return { ok: true, detail: "有效 JSON" };
  }
  if (check === "line-count")
    return { ok: lines.length === expected, detail: `实际 ${lines.length} 行，预期 ${expected} 行` };
  const wanted = String(expected);
  const isThere = text.includes(wanted);
  const line = lines.findIndex(one => one.includes(wanted)) + 1;
  if (check === "contains") return { ok: isThere, line, detail: isThere ? "找到预期文本" : `未找到 ${wanted}` };
  return { ok: !isThere, line, detail: isThere ? `包含 ${wanted}` : "未发现禁止文本" };
}

const withoutMark = (text: string): string => text.replace(/^\ufeff/, "");
