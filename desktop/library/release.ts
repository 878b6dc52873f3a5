import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { ReleaseOffer } from "../../contract/bridge";
import { type Fields, fieldsOf } from "../../contract/loose-values";
import type { ChannelRegistry } from "../channels";
import { limitedText, selectOpen } from "../files";
import type { Desktop } from "../platform/types";
import type { Recovery } from "./backups";
import type { LibraryStore } from "./storage";

interface ReleaseParts {
  library: LibraryStore;
  desktop: Pick<Desktop, "askForPath" | "revealFile">;
  recovery: Recovery;
  /** The running version. */
  version: string;
}

export function registerReleases({ ipc, ...parts }: ReleaseParts & { ipc: ChannelRegistry }): void {
  const releases = createReleases(parts);
  ipc.handle("app:updateCheck", () => releases.check());
  ipc.handle("app:updateReveal", () => releases.reveal());
}

export function createReleases({ library, desktop, recovery, version }: ReleaseParts) {
  /** Path of a newer installer whose bytes have been checked. */
  let updateOffer: string | null = null;

  return {
    async check(): Promise<ReleaseOffer | null> {
      const manifest = await selectOpen(desktop, ["ltrelease"]);
      if (!manifest) return null;
      const { location, ...offer } = await inspectUpdate(manifest, version);
      updateOffer = offer.available ? location : null;
      return offer;
    },
    async reveal(): Promise<void> {
      const path = updateOffer;
      if (!path) throw new Error("请先选择新版发布清单。");
      await library.freeze(current => recovery("升级前", current, 3));
      await desktop.revealFile(path);
      updateOffer = null;
    },
  };
}

const MAX_MANIFEST_BYTES = 65_536;
const LONGEST_NOTES = 4000;

/** Checks a release manifest, and the installer beside it when that is newer than the running version. */
export async function inspectUpdate(manifest: string, current: string): Promise<ReleaseOffer & { location: string }> {
  const text = await limitedText(manifest);
  if (Buffer.byteLength(text) > MAX_MANIFEST_BYTES) throw new Error("版本说明过大。");
  const { version, installer, sha256, notes } = readManifest(text);
  const available = newer(version, current);
  if (installer !== `澜庭汐屿-安装版-${version}.exe`) throw new Error("版本与文件名不一致。");
  const location = join(dirname(manifest), installer);
  if (available && (await hashFile(location)) !== sha256) throw new Error("同目录安装包校验失败。");
  return { version, available, notes: String(notes || "").slice(0, LONGEST_NOTES), location };
}

interface Manifest {
  version: string;
  /** A bare file name. */
  installer: string;
  sha256: string;
  notes?: unknown;
}

function readManifest(text: string): Manifest {
  const { product, platform, version, installer, sha256, notes } = parseRecord(text);
  if (
    product !== "studio.lanting.xiyu" ||
    platform !== "win32-x64" ||
    typeof installer !== "string" ||
    !/^澜庭汐屿-安装版-[\d.]+\.exe$/.test(installer) ||
    typeof sha256 !== "string" ||
    !/^[0-9a-f]{64}$/.test(sha256)
  )
    throw new Error("这不是有效的澜庭汐屿 Windows 版本清单。");
  if (typeof version !== "string") throw new Error("版本号格式不正确。");
  return { version, installer, sha256, notes };
}

function parseRecord(text: string): Fields {
  try {
    return fieldsOf(JSON.parse(text));
  } catch {
    return {};
  }
}

/** Whether version `a` is greater than version `b`. */
export function newer(a: string, b: string): boolean {
  const [ours, theirs] = [readVersion(a), readVersion(b)];
  const at = ours.findIndex((number, index) => number !== theirs[index]);
  return at >= 0 && Number(ours[at]) > Number(theirs[at]);
}

function readVersion(version: string): number[] {
  const numbers = /^(\d{1,5})\.(\d{1,5})\.(\d{1,5})$/.exec(version);
  if (!numbers) throw new Error("版本号格式不正确。");
  return numbers.slice(1).map(Number);
}

async function hashFile(path: string): Promise<string> {
  const hash = createHash("sha256");
  try {
    for await (const piece of createReadStream(path)) hash.update(piece);
  } catch (cause) {
    throw new Error(`无法读取同目录的 ${basename(path)}。`, { cause });
  }
  return hash.digest("hex");
}
