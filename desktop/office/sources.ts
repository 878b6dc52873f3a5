import { randomUUID } from "node:crypto";
import { basename, relative } from "node:path";
import { isRecord } from "../../contract/loose-values";
import type { ChosenSource, FreshSource } from "../../contract/office";
import type { Desktop } from "../platform/types";
import { sha256 } from "../sha256";
import { findInside, limitedRead, rootFor } from "./confinement";
import { extract, formats } from "./extract-text";
import { plainMessage } from "./failures";
import type { PermissionsStore } from "./permissions";

export const MAX_FILE_BYTES = 10 * 1024 * 1024;
const MOST_SOURCES = 10;
const LONGEST_TEXT = 120_000;

interface SourceParts {
  permissions: PermissionsStore;
  desktop: Pick<Desktop, "askForPaths">;
}

/** Lets the user choose materials inside a granted folder. */
export async function chooseSources(
  { permissions, desktop }: SourceParts,
  { workspaceId }: { workspaceId?: unknown },
): Promise<ChosenSource[]> {
  const index = await permissions.read();
  const root = await rootFor(index, workspaceId);
  const paths = await desktop.askForPaths({
    title: "选择工作区内的材料",
    folder: root,
    extensions: formats,
    typeName: "文本与 Office 材料",
  });
  if (paths.length === 0) return [];
  if (paths.length > MOST_SOURCES) throw new Error("单次最多选择 10 份材料");
  const sources: ChosenSource[] = [];
  for (const path of paths) sources.push(await naming(path, paths, () => readChosen(root, path)));
  for (const source of sources) remember(index.selections, String(workspaceId), source);
  await permissions.persist();
  return sources;
}

async function readChosen(root: string, path: string): Promise<ChosenSource> {
  const file = await findInside(root, path);
  if (!file) throw new Error("材料需位于已授权的工作区目录内");
  const source = await readSource(root, file);
  if (!source.text.trim()) throw new Error(`未提取到正文：${source.name}`);
  if (source.text.length > LONGEST_TEXT) throw new Error("单份材料正文上限为 12 万字，请拆分材料");
  return source;
}

/** Of several files, a failure says which one is meant. */
async function naming<Result>(path: string, all: unknown[], read: () => Promise<Result>): Promise<Result> {
  try {
    return await read();
  } catch (cause) {
    const sentence = plainMessage(cause);
    const name = basename(path);
    throw all.length > 1 && !sentence.includes(name) ? new Error(`${name}：${sentence}`, { cause }) : cause;
  }
}

/** Reads files that were chosen earlier once more. */
export async function refreshSources(
  { permissions }: Pick<SourceParts, "permissions">,
  { workspaceId, tokens }: { workspaceId?: unknown; tokens?: unknown },
): Promise<FreshSource[]> {
  const index = await permissions.read();
  const root = await rootFor(index, workspaceId);
  if (!Array.isArray(tokens) || tokens.length > MOST_SOURCES) throw new Error("一次可刷新最多 10 份材料");
  let length = 0;
  const sources: FreshSource[] = [];
  for (const previousToken of tokens) {
    const entry = index.selections.get(previousToken);
    if (!isRecord(entry) || entry.workspaceId !== workspaceId) throw new Error("材料授权已失效，请重新选取文件");
    const file = await findInside(root, entry.relative);
    if (!file) throw new Error("材料路径已移出工作区");
    const source = await readSource(root, file);
    length += source.text.length;
    if (!source.text.trim() || length > LONGEST_TEXT) throw new Error("材料为空或超过总长度上限");
    // A schedule reads the same files for years, and each token is kept.
    const token = source.hash === entry.hash ? previousToken : source.token;
    sources.push({ previousToken, ...source, token, path: entry.relative });
  }
  // Each run asks, and seldom has anything changed.
  const changed = sources.filter(({ token, previousToken }) => token !== previousToken);
  for (const source of changed) remember(index.selections, String(workspaceId), source);
  if (changed.length > 0) await permissions.persist();
  return sources;
}

async function readSource(root: string, file: string): Promise<ChosenSource> {
  const bytes = await limitedRead(file, MAX_FILE_BYTES);
  return {
    name: basename(file),
    path: relative(root, file),
    hash: sha256(bytes),
    text: await extract(bytes, file),
    token: randomUUID(),
  };
}

function remember(
  selections: Map<string, { workspaceId: string; relative: string; hash: string }>,
  workspaceId: string,
  { token, path, hash }: ChosenSource,
): void {
  selections.set(token, { workspaceId, relative: path, hash });
}
