import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { createFile, moveFile, removeRemains } from "../atomic-write";

interface Replacement {
  id?: string;
  /** The rights of the file that is replaced. */
  mode?: number;
  /** The last moment to refuse. */
  check?(): Promise<unknown>;
}

/** Afterwards the target holds either its old or its whole new bytes. */
export async function replaceFile(
  target: string,
  bytes: Uint8Array,
  { id = randomUUID(), mode, check }: Replacement = {},
): Promise<void> {
  const folder = dirname(target);
  await removeRemains(folder, /^\.lt-[0-9a-f-]{36}\.tmp$/);
  const temporary = join(folder, `.lt-${id}.tmp`);
  try {
    await createFile(temporary, async file => {
      // First, so that nobody else can ever read what is private.
      if (mode !== undefined) await file.chmod(mode);
      await file.writeFile(bytes);
    });
    await moveFile(temporary, target, check);
  } finally {
    await rm(temporary, { force: true }).catch(() => {});
  }
}
