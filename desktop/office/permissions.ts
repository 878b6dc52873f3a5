import { randomUUID } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isRecord } from "../../contract/loose-values";
import { atomicWritePieces, moveFile } from "../atomic-write";

/** A file inside a granted folder, and the SHA-256 of the bytes that it had then. */
export interface KnownFile {
  workspaceId: string;
  /** Path from the folder's root. */
  relative: string;
  hash: string;
}

/** What the user has granted the office, and the files that its pages know by an id. */
export interface Permissions {
  /** Workspace id to the real path of the folder. */
  spaces: Map<string, string>;
  revoked: Map<string, string>;
  /** Export id to the path that the save dialog gave. */
  exports: Map<string, string>;
  /** By source token. */
  selections: Map<string, KnownFile>;
  /** By revision id; the hash is that of the bytes which the revision wrote. */
  revisions: Map<string, KnownFile>;
}

export interface PermissionsStore {
  read(): Promise<Permissions>;
  /** Writes what `read` gave, as it is now. Writes follow one another. */
  persist(): Promise<void>;
}

export function openPermissions(dataFolder: string): PermissionsStore {
  const path = join(dataFolder, "office-permissions.json");
  let known: Promise<Permissions> | undefined;
  let lastWrite = Promise.resolve();

  return {
    read() {
      // A disk that couldn't be read is asked again by the next request.
      known ??= readPermissions(path).catch(error => {
        known = undefined;
        throw error;
      });
      return known;
    },
    async persist() {
      const text = serialise(await this.read());
      const write = async () => {
        await mkdir(dirname(path), { recursive: true });
        await atomicWritePieces(path, file => file.writeFile(text));
      };
      const written = lastWrite.then(write);
      lastWrite = written.catch(() => {});
      await written;
    },
  };
}

async function readPermissions(path: string): Promise<Permissions> {
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    return parse({});
  }
  try {
    return parse(JSON.parse(text));
  } catch {
    // Nothing is granted until the user grants it again; the damaged file stays for whoever can mend it.
    await moveFile(path, `${path}.${randomUUID()}.damaged`);
    return parse({});
  }
}

function parse(index: unknown): Permissions {
  if (!isRecord(index)) throw new Error("The permissions are no record.");
  return {
    spaces: readMap(index.spaces, isPath),
    revoked: readMap(index.revoked, isPath),
    exports: readMap(index.exports, isPath),
    selections: readMap(index.selections, isKnownFile),
    revisions: readMap(index.revisions, isKnownFile),
  };
}

function readMap<Value>(entries: unknown, isValue: (value: unknown) => value is Value): Map<string, Value> {
  const read = new Map<string, Value>();
  if (isRecord(entries)) for (const [id, value] of Object.entries(entries)) if (isValue(value)) read.set(id, value);
  return read;
}

const isPath = (value: unknown): value is string => typeof value === "string";

const isKnownFile = (value: unknown): value is KnownFile =>
  isRecord(value) && [value.workspaceId, value.relative, value.hash].every(isPath);

const serialise = (permissions: Permissions): string =>
  JSON.stringify(
    Object.fromEntries(Object.entries(permissions).map(([name, entries]) => [name, Object.fromEntries(entries)])),
  );
