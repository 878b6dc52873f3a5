import { isUtf8 } from "node:buffer";
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, stat } from "node:fs/promises";
import { basename, dirname, join, parse } from "node:path";
import { type Fields, parseJson } from "../../contract/loose-values";
import type { RestoredRevision, WrittenRevision } from "../../contract/office";
import { createFile } from "../atomic-write";
import type { Platform } from "../platform/types";
import { sha256 } from "../sha256";
import { findInside, limitedRead, rootFor } from "./confinement";
import { formatOf, textFormats } from "./extract-text";
import { notJson } from "./failures";
import type { KnownFile, PermissionsStore } from "./permissions";
import { MAX_FILE_BYTES } from "./sources";
import { replaceFile } from "./write-file";

const LONGEST_REVISION = 180_000;

interface RevisionParts {
  permissions: PermissionsStore;
  dataFolder: string;
  ask: Platform["ask"];
}

/** A text file of a granted folder as it is now. */
interface Target {
  path: string;
  /** What is known of it. */
  entry: KnownFile;
  bytes: Buffer;
  mode: number;
}

/** Writes whole files back in place, and keeps the bytes that they had. */
export function createRevisions({ permissions, dataFolder, ask }: RevisionParts) {
  const copies = join(dataFolder, "office-revisions");
  let isRevising = false;

  async function findTarget(workspaceId: unknown, entry: KnownFile | undefined): Promise<Target> {
    if (!entry || entry.workspaceId !== workspaceId) throw new Error("请选择当前工作区内已授权的文本材料");
    const path = await findInside(await rootFor(await permissions.read(), workspaceId), entry.relative);
    if (!path || !textFormats.includes(formatOf(path))) throw new Error("仅支持工作区内的普通文本文件");
    const { mode } = await stat(path);
    // Another file can take the place of one that its owner has protected.
    if (!(mode & 0o222)) throw new Error("这个文件是只读的，没有改动。请先取消只读，再写回。");
    return { path, entry, mode, bytes: await limitedRead(path, MAX_FILE_BYTES) };
  }

  /** Where a file stood that is there no more. */
  async function findFormerPath({ workspaceId, relative }: KnownFile): Promise<string> {
    const root = await rootFor(await permissions.read(), workspaceId);
    const folder = dirname(relative) === "." ? root : await findInside(root, dirname(relative));
    if (!folder) throw new Error("材料路径已移出工作区");
    return join(folder, basename(relative));
  }

  const agrees = async (message: string, action: string, detail: string): Promise<boolean> =>
    (await ask({ message, detail, buttons: ["取消", action], cancel: 0 })) === 1;

  async function write(id: string, { path, entry, mode, bytes }: Target, fresh: Buffer): Promise<WrittenRevision> {
    const index = await permissions.read();
    await mkdir(copies, { recursive: true });
    await createFile(join(copies, `${id}.bin`), file => file.writeFile(bytes));
    const hash = sha256(fresh);
    // Before the file changes: whatever ends the application then, there is a way back.
    index.revisions.set(id, { workspaceId: entry.workspaceId, relative: entry.relative, hash });
    try {
      await permissions.persist();
      await replaceFile(path, fresh, {
        id,
        // A script stays a script.
        mode,
        async check() {
          if (sha256(await limitedRead(path, MAX_FILE_BYTES)) !== entry.hash)
            throw new Error("写入前检测到文件变化，操作已停止");
        },
      });
    } catch (error) {
      index.revisions.delete(id);
      await permissions.persist().catch(console.warn);
      throw error;
    }
    return { id, name: basename(path), hash };
  }

  async function apply({ workspaceId, id, token, text }: Fields): Promise<WrittenRevision | null> {
    const revisionId = readId(id);
    const target = await findTarget(workspaceId, (await permissions.read()).selections.get(String(token)));
    const { path, bytes, entry } = target;
    if (sha256(bytes) !== entry.hash) throw new Error("磁盘上的文件已经变更，请重新选择材料并比较差异");
    const fresh = inFormOf(bytes, readRevision(text, path));
    const isAgreed = await agrees("将审阅过的全部正文写回此文件？", "应用修订", path);
    return isAgreed ? write(revisionId, target, fresh) : null;
  }

  async function restore({ workspaceId, revisionId }: Fields): Promise<RestoredRevision | null> {
    const id = readId(revisionId);
    const entry = (await permissions.read()).revisions.get(id);
    // The application was ended between the note of it and the writing, or the file was written on another computer.
    if (!entry) throw new Error("这台电脑上没有这次修订的原文，文件没有改动。");
    const target = await findTarget(workspaceId, entry).catch(error => {
      if (error.code !== "ENOENT") throw error;
    });
    const original = await limitedRead(join(copies, `${id}.bin`), MAX_FILE_BYTES);
    if (target && sha256(target.bytes) === entry.hash) {
      const isAgreed = await agrees("还原此文件到应用修订前的版本？", "还原原文", target.path);
      return isAgreed ? write(randomUUID(), target, original) : null;
    }
    const path = target?.path ?? (await findFormerPath(entry));
    const question = "这个文件在写回后又改过或移走了，不会动它。把原来的内容另存在旁边？";
    if (!(await agrees(question, "另存原文", path))) return null;
    const beside = freePathBeside(path);
    await replaceFile(beside, original, { mode: target?.mode });
    return { beside: basename(beside) };
  }

  /** One at a time, its question included: two reviews of one file can't both be right. */
  const alone =
    <Result>(task: (data: Fields) => Promise<Result>) =>
    async (data: Fields): Promise<Result> => {
      if (isRevising) throw new Error("请先完成当前文件修订");
      isRevising = true;
      try {
        return await task(data);
      } finally {
        isRevising = false;
      }
    };

  return { apply: alone(apply), restore: alone(restore) };
}

/** "周报 原文.md" for "周报.md", with a number where that is taken. */
function freePathBeside(file: string): string {
  const { dir, name, ext } = parse(file);
  let path = join(dir, `${name} 原文${ext}`);
  for (let number = 2; existsSync(path); number++) path = join(dir, `${name} 原文 ${number}${ext}`);
  return path;
}

function readId(id: unknown): string {
  if (typeof id !== "string" || !/^[0-9a-f-]{36}$/.test(id)) throw new Error("无效修订记录");
  return id;
}

function readRevision(text: unknown, path: string): string {
  if (typeof text !== "string" || !text.trim() || text.length > LONGEST_REVISION) throw new Error("修订正文为空或过大");
  if (formatOf(path) === "json") parseJson(text, notJson("修订正文"));
  return text;
}

/** The text with the encoding, byte-order mark and line ends of the old bytes. */
function inFormOf(old: Buffer, text: string): Buffer {
  const isWide = old[0] === 0xff && old[1] === 0xfe;
  // An older Chinese encoding can be read, not written. The mark tells other programs that it has changed.
  const hasMark = isWide || !isUtf8(old) || (old[0] === 0xef && old[1] === 0xbb && old[2] === 0xbf);
  const encoding = isWide ? "utf16le" : "utf8";
  const lineEnd = old.toString(encoding).includes("\r\n") ? "\r\n" : "\n";
  return Buffer.from((hasMark ? "\ufeff" : "") + text.replace(/\r?\n/g, lineEnd), encoding);
}
