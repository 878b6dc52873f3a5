import { createHash } from "node:crypto";
import { readDataAddress } from "../../contract/data-address";
import { nameOfStoredMedium, refuseGoneMedia, storedMediumPath } from "../../contract/guest";
import { changeTexts } from "../../contract/long-texts";
import type { UploadAnswer } from "../../contract/studio";
import { ServiceRefusal } from "../../service/service-request";
import { withoutPlace } from "./photo-place";

export interface MediaRecords {
  media: Media;
}

/** Every picture, sound and video that pages load by its address. Whoever knows the name may see it. */
export interface Media {
  /** Keeps a medium under the SHA-256 of its data address. */
  nameOf(text: string): string;
  textOf(name: string): string | undefined;
}

export function createMedia(): Media {
  const texts = new Map<string, string>();
  const names = new Map<string, string>();
  return {
    nameOf(text) {
      const known = names.get(text);
      if (known) return known;
      const name = createHash("sha256").update(text).digest("hex");
      names.set(text, name);
      texts.set(name, text);
      return name;
    },
    textOf: name => texts.get(name),
  };
}

const MIB = 1024 * 1024;
const limits: Record<UploadAnswer["kind"], number> = { image: 30 * MIB, audio: 10 * MIB, video: 30 * MIB };

/** Files by their first bytes: a browser may not know a type, or have been told a wrong one. */
const signatures: [type: string, test: (bytes: Buffer) => boolean][] = [
  ["image/png", bytes => bytes.subarray(0, 8).equals(Buffer.from("\x89PNG\r\n\x1a\n", "latin1"))],
  ["image/jpeg", bytes => bytes.readUIntBE(0, 3) === 0xffd8ff],
  ["image/gif", bytes => /^GIF8[79]a/.test(bytes.toString("latin1", 0, 6))],
  ["image/webp", bytes => /^RIFF.{4}WEBP/s.test(bytes.toString("latin1", 0, 12))],
  ["audio/wav", bytes => /^RIFF.{4}WAVE/s.test(bytes.toString("latin1", 0, 12))],
  ["audio/ogg", bytes => bytes.toString("latin1", 0, 4) === "OggS"],
  ["audio/mp4", bytes => /^.{4}ftypM4A/s.test(bytes.toString("latin1", 0, 11))],
  // Pictures of telephones (HEIC) and of newer web pages (AVIF) begin in the same way.
  ["video/mp4", bytes => /^.{4}ftyp(?!avi|hei|hev|mif|msf)/s.test(bytes.toString("latin1", 0, 12))],
  ["video/webm", bytes => bytes.readUInt32BE(0) === 0x1a45dfa3],
  ["audio/mpeg", bytes => bytes.toString("latin1", 0, 3) === "ID3" || (bytes.readUInt16BE(0) & 0xffe0) === 0xffe0],
  [
    "image/svg+xml",
    bytes =>
      /^\uFEFF?\s*(?:<\?xml[^>]*>\s*)?(?:<!--(?:(?!-->).)*-->\s*|<!DOCTYPE[^>]*>\s*)*<svg[\s>]/is.test(
        bytes.toString("utf8", 0, 4096),
      ),
  ],
];

/** Takes in a whole file as a data address. */
export function readUpload(dataUrl: unknown): { kind: UploadAnswer["kind"]; dataUrl: string } {
  const [, base64] = (typeof dataUrl === "string" && /^data:[^,]*;base64,([A-Za-z0-9+/]+={0,2})$/.exec(dataUrl)) || [];
  if (!base64 || base64.length % 4 !== 0) throw new ServiceRefusal("文件内容不完整，请重新选择。", 400);
  const bytes = Buffer.from(base64, "base64");
  const type = bytes.length > 12 && signatures.find(([, test]) => test(bytes))?.[0];
  if (!type) throw new ServiceRefusal("请选择 PNG、JPEG、WebP、GIF、SVG、MP3、MP4 或 WebM 文件。", 415);
  const kind = type.split("/")[0] as UploadAnswer["kind"];
  if (bytes.length > limits[kind]) throw new ServiceRefusal("文件太大了。", 413);
  return { kind, dataUrl: `data:${type};base64,${base64}` };
}

/** The address under which pages load a medium. Whoever knows it may see it: a photograph doesn't tell where it was taken. */
export function addressOf(media: Media, dataUrl: string): string {
  const { type = "", base64 = "" } = readDataAddress(dataUrl) ?? {};
  const name = media.nameOf(type === "image/jpeg" ? `data:${type};base64,${withoutPlace(base64)}` : dataUrl);
  return storedMediumPath(name, type) ?? `/assets/stored/${name}.${type === "image/svg+xml" ? "svg" : "bin"}`;
}

/** Puts the paths of media in place of their data addresses, in the record itself. */
export const keepMedia = (media: Media, record: object): object =>
  changeTexts(record, text => {
    const type = text.startsWith("data:") && readDataAddress(text)?.type;
    return (type && storedMediumPath("", type) && addressOf(media, text)) || text;
  });

/** Refuses paths under which nothing is kept. */
export const checkMedia = (media: Media, sent: unknown): void =>
  refuseGoneMedia(sent, path => !!media.textOf(nameOfStoredMedium(path) ?? ""));

/** A picture that somebody has uploaded here, and nothing else that a page could be made to load. */
export function isPicture(media: Media, address: string): boolean {
  const [, name = ""] = /^\/assets\/stored\/([\da-f]{64})\.\w+$/.exec(address) ?? [];
  return !!media.textOf(name)?.startsWith("data:image/");
}
