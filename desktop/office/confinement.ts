import { constants } from "node:fs";
import { open, realpath } from "node:fs/promises";
import { isAbsolute, join, relative, sep } from "node:path";
import type { Permissions } from "./permissions";

/** A file lies strictly inside a folder. Both are real paths. */
export function within(folder: string, file: string): boolean {
  const way = relative(folder, file);
  return way !== "" && way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** The folder that the user has granted under an id, if it is still that folder and no link to another one. */
export async function rootFor({ spaces }: Pick<Permissions, "spaces">, workspaceId: unknown): Promise<string> {
  const root = typeof workspaceId === "string" ? spaces.get(workspaceId) : undefined;
  if (root !== undefined && (await realpath(root)) === root) return root;
  throw new Error("工作区不可用，请重新选择文件夹");
}

/** The real path behind a path that starts from a root, or nothing when it leads out of that root. */
export async function findInside(root: string, path: string): Promise<string | undefined> {
  const real = await realpath(isAbsolute(path) ? path : join(root, path));
  return within(root, real) ? real : undefined;
}

/** The bytes of a regular file that holds no more than the limit. */
export async function limitedRead(file: string, limit: number): Promise<Buffer> {
  // A pipe in somebody's project would otherwise be waited for without end.
  const handle = await open(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const info = await handle.stat();
    if (!info.isFile() || info.size > limit) throw new Error("文件过大或不是普通文件");
    const bytes = Buffer.alloc(info.size);
    let filled = 0;
    while (filled < bytes.length) {
      const { bytesRead } = await handle.read(bytes, filled, bytes.length - filled, filled);
      if (bytesRead === 0) break;
      filled += bytesRead;
    }
    return bytes.subarray(0, filled);
  } finally {
    await handle.close();
  }
}
