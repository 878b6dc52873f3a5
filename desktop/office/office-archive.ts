import { promisify } from "node:util";
import { inflateRaw, type ZlibOptions } from "node:zlib";

/** Reads the few text members of an Office file. What isn't wanted is never inflated, whatever it claims to hold. */

const inflate = promisify(inflateRaw) as (bytes: Uint8Array, options: ZlibOptions) => Promise<Buffer>;

/** Older Office files begin with it, and newer ones that have a password. */
const COMPOUND_FILE = Buffer.from([0xd0, 0xcf, 0x11, 0xe0]);
const END_RECORD = 0x06054b50;
const CENTRAL_HEADER = 0x02014b50;
const LOCAL_HEADER = 0x04034b50;
const MOST_ENTRIES = 4096;
const LARGEST_MEMBER = 8 * 1024 * 1024;
export const LARGEST_TOTAL = 24 * 1024 * 1024;
const LARGEST_CHUNK = 1024 * 1024;
/** The end record, with the longest comment that can follow it. */
const END_REGION = 22 + 65_535;

/** The members whose whole name matches, in the order of the archive's index. */
export async function readParts(bytes: Buffer, wanted: RegExp): Promise<Map<string, Buffer>> {
  if (bytes.subarray(0, COMPOUND_FILE.length).equals(COMPOUND_FILE))
    throw new Error("这个文件有密码，或是旧版 Office 格式。请打开它，另存为没有密码的 DOCX、XLSX 或 PPTX 后重试。");
  const end = findEnd(bytes);
  const entries = bytes.readUInt16LE(end + 10);
  if (entries > MOST_ENTRIES) throw new Error("Office 文件部件过多");
  const parts = new Map<string, Buffer>();
  let place = bytes.readUInt32LE(end + 16);
  let total = 0;
  for (let number = 0; number < entries; number++) {
    if (place + 46 > end || bytes.readUInt32LE(place) !== CENTRAL_HEADER) throw new Error("Office 文件索引损坏");
    const entry = readEntry(bytes, place);
    place = entry.next;
    if (!wanted.test(entry.name)) continue;
    const content = await readMember(bytes, entry, LARGEST_TOTAL - total);
    total += content.length;
    parts.set(entry.name, content);
  }
  return parts;
}

function findEnd(bytes: Buffer): number {
  for (let at = bytes.length - 22; at >= Math.max(0, bytes.length - END_REGION); at--)
    if (bytes.readUInt32LE(at) === END_RECORD) return at;
  throw new Error("Office 文件缺少有效 ZIP 索引");
}

interface Entry {
  name: string;
  method: number;
  packed: number;
  size: number;
  /** Place of its local header. */
  local: number;
  /** Place of the next entry of the index. */
  next: number;
}

function readEntry(bytes: Buffer, at: number): Entry {
  const nameEnd = at + 46 + bytes.readUInt16LE(at + 28);
  return {
    name: bytes.toString("utf8", at + 46, nameEnd),
    method: bytes.readUInt16LE(at + 10),
    packed: bytes.readUInt32LE(at + 20),
    size: bytes.readUInt32LE(at + 24),
    local: bytes.readUInt32LE(at + 42),
    next: nameEnd + bytes.readUInt16LE(at + 30) + bytes.readUInt16LE(at + 32),
  };
}

async function readMember(bytes: Buffer, { method, packed, size, local }: Entry, room: number): Promise<Buffer> {
  const fits = size <= LARGEST_MEMBER && size <= room && local + 30 <= bytes.length;
  if (!fits || bytes.readUInt32LE(local) !== LOCAL_HEADER) throw new Error("Office 内容过大或无效");
  const start = local + 30 + bytes.readUInt16LE(local + 26) + bytes.readUInt16LE(local + 28);
  if (start + packed > bytes.length || (method !== 0 && method !== 8)) throw new Error("不支持此 Office 压缩格式");
  const data = bytes.subarray(start, start + packed);
  const content = method === 0 ? data : await unpack(data, size, Math.max(1, Math.min(LARGEST_MEMBER, room)));
  if (content.length !== size) throw new Error("Office 内容长度与索引不一致");
  return content;
}

async function unpack(data: Buffer, size: number, most: number): Promise<Buffer> {
  // Each chunk waits for its turn, so a large member comes in a few.
  const chunkSize = Math.min(Math.max(size, 1024), LARGEST_CHUNK);
  try {
    return await inflate(data, { maxOutputLength: most, chunkSize });
  } catch (cause) {
    throw new Error("Office 内容过大或已损坏", { cause });
  }
}

export const inNaturalOrder = (parts: Map<string, Buffer>): [string, Buffer][] =>
  [...parts].sort(([a], [b]) => a.localeCompare(b, "en", { numeric: true }));

export const numberIn = (member: string): string => /(?<!\d)(\d+)\.xml$/.exec(member)?.[1] ?? "";
