import { randomUUID } from "node:crypto";
import { access, realpath } from "node:fs/promises";
import { basename, extname } from "node:path";
import { isFilledText, parseJson } from "../../contract/loose-values";
import type { ExportedFile } from "../../contract/office";
import { decodeText } from "../../contract/text-encoding";
import { askToSave } from "../files";
import { mediaType } from "../message-media";
import type { Desktop } from "../platform/types";
import { limitedRead } from "./confinement";
import { notJson } from "./failures";
import { makeDocument } from "./make-document";
import type { Permissions, PermissionsStore } from "./permissions";
import { replaceFile } from "./write-file";

const exportFormats = ["md", "txt", "csv", "docx", "xlsx", "pptx"];
const LONGEST_TEXT = 200_000;
const LARGEST_DEFINITION = 65_536;
const LONGEST_ADDRESS = 12 * 1024 * 1024;
const LARGEST_MEDIUM = 8 * 1024 * 1024;
const LONGEST_NAME = 65;
const EMPTY_OR_LARGE = "导出内容为空或过大";

/** "会议纪要.txt" names another type of file, and "会议纪要 9.8" none. */
const hasType = (path: string): boolean => /\.\d*[a-z][a-z\d]*$/i.test(path);

/** The document's own words for a medium's kind; the others are their own ending. */
const endings: Record<string, string> = { jpeg: "jpg", mpeg: "mp3", mp4: "m4a" };

interface ExportParts {
  permissions: PermissionsStore;
  desktop: Pick<Desktop, "askForPath" | "revealFile">;
  documentsFolder: string | undefined;
}

interface SaveRequest {
  workspaceId?: unknown;
  title?: unknown;
}

export function createExports({ permissions, desktop, documentsFolder }: ExportParts) {
  async function save(
    { workspaceId, title }: SaveRequest,
    extension: string,
    make: (name: string) => Uint8Array | Promise<Uint8Array>,
  ): Promise<ExportedFile | null> {
    const index = await permissions.read();
    const name = baseName(title);
    const question = {
      title: "另存文件",
      folder: await startFolder(index, workspaceId, documentsFolder),
      name: `${name}.${extension}`,
      extensions: [extension],
      typeName: extension.toUpperCase(),
    };
    const path = await askToSave(desktop, question, hasType);
    if (!path) return null;
    if (extname(path).toLowerCase() !== `.${extension}`) throw new Error(`文件名应以 .${extension}结尾`);
    const bytes = await make(name);
    await replaceFile(path, bytes);
    const id = randomUUID();
    index.exports.set(id, path);
    await permissions.persist();
    return { id, path, name: basename(path), size: bytes.length };
  }

  return {
    async exportText({ format, text, ...request }: SaveRequest & { format?: unknown; text?: unknown }) {
      if (typeof format !== "string" || !exportFormats.includes(format)) throw new Error("导出格式不受支持");
      if (!isFilledText(text, LONGEST_TEXT)) throw new Error(EMPTY_OR_LARGE);
      // The task's title is what was asked for.
      const { titleIn } = await import("./document-text");
      const title = titleIn(text) || request.title;
      return save({ ...request, title }, format, name => makeDocument(format, text, name));
    },

    async exportDefinition({ definition, ...request }: SaveRequest & { definition?: unknown }) {
      const text = JSON.stringify(definition, null, 2);
      if (!isFilledText(text, LARGEST_DEFINITION)) throw new Error(EMPTY_OR_LARGE);
      return save(request, "json", () => Buffer.from(text));
    },

    async exportMedia({ url, ...request }: SaveRequest & { url?: unknown }) {
      const { bytes, extension } = readMedium(url);
      return save(request, extension, () => bytes);
    },

    async importDefinition(): Promise<unknown> {
      const path = await desktop.askForPath({
        kind: "open",
        title: "导入 JSON 配置",
        extensions: ["json"],
        typeName: "JSON",
      });
      if (!path) return null;
      return parseJson(decodeText(await limitedRead(path, LARGEST_DEFINITION)), notJson("所选文件"));
    },

    async reveal({ id }: { id?: unknown }): Promise<true> {
      const path = (await permissions.read()).exports.get(String(id));
      if (!path) throw new Error("没有该导出记录");
      await access(path);
      await desktop.revealFile(path);
      return true;
    },
  };
}

/** A file name without its ending, made of a title. */
function baseName(title: unknown): string {
  const name = String(title || "交付成果")
    // biome-ignore lint/suspicious/noControlCharactersInRegex: file systems refuse them.
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, "-")
    .slice(0, LONGEST_NAME)
    .toWellFormed()
    .replace(/[. ]+$/, "");
  return name || "交付成果";
}

/** The granted folder; the user's documents when it has gone or belongs to another computer. */
async function startFolder(
  { spaces, revoked }: Permissions,
  workspaceId: unknown,
  documentsFolder: string | undefined,
): Promise<string | undefined> {
  const id = String(workspaceId ?? "");
  if (revoked.has(id)) throw new Error("工作区不可用，请重新选择文件夹");
  const root = spaces.get(id);
  const isThere = root !== undefined && (await realpath(root).catch(() => "")) === root;
  return isThere ? root : documentsFolder;
}

function readMedium(url: unknown): { bytes: Buffer; extension: string } {
  const comma = typeof url === "string" && url.length <= LONGEST_ADDRESS ? url.indexOf(",") : -1;
  const address = comma < 0 ? "" : String(url);
  const [, type = "", kind = "", form = ""] =
    /^data:((image|audio)\/(png|jpeg|webp|gif|mpeg|wav|ogg|mp4));base64$/.exec(address.slice(0, comma)) ?? [];
  const isKnown = kind === "image" ? /^(?:png|jpeg|webp|gif)$/ : /^(?:mpeg|wav|ogg|mp4)$/;
  const payload = address.slice(comma + 1);
  if (!isKnown.test(form) || !/^[A-Za-z0-9+/]+=*$/.test(payload)) throw new Error("办公素材格式无效。");
  const bytes = Buffer.from(payload, "base64");
  if (bytes.length > LARGEST_MEDIUM || mediaType(bytes, kind) !== type) throw new Error("办公素材类型与文件不符。");
  return { bytes, extension: endings[form] ?? form };
}
