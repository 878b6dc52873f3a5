import { isRecord, isRecords, textOf } from "../../contract/loose-values";
import {
  type Chapter,
  type ImportPreview,
  MAX_IMPORT_BYTES,
  MOST_CHAPTERS,
  MOST_TITLE_LETTERS,
  workLanguageCodes,
} from "../../contract/works";
import type { importText } from "../languages/site-texts";

/** A key of the dialog's texts. */
export type ImportTextKey = Parameters<typeof importText>[0];

export const importFileLimit = MAX_IMPORT_BYTES;

/** What is wrong with a file before anybody has read it; empty when nothing is. */
export function checkImportFile(file: Pick<File, "name" | "size"> | undefined): ImportTextKey | "" {
  if (!file || !Number.isFinite(file.size) || file.size <= 0) return "empty_error";
  if (file.size > importFileLimit) return "size_error";
  return /\.(?:txt|md|docx)$/i.test(file.name) ? "" : "type_error";
}

/** The reader can be stopped through the ref. */
export function readFileBase64(file: Blob, readerRef: { current: FileReader | null }): Promise<string> {
  return new Promise((done, fail) => {
    const reader = new FileReader();
    readerRef.current = reader;
    reader.onerror = () => fail(new Error("read_error"));
    reader.onabort = () => fail(new Error("cancelled"));
    reader.onload = () => {
      const [, data] = /^[^,]*,([\s\S]*)$/.exec(String(reader.result)) ?? [];
      if (data === undefined) fail(new Error("read_error"));
      else done(data);
    };
    reader.readAsDataURL(file);
  });
}

/** Refuses what holds no chapter that could be read. */
export function normalizeImportPreview(preview: unknown): ImportPreview {
  const content = isRecord(preview) && isRecord(preview.content) ? preview.content : {};
  const rows = isRecords(content.chapters) ? content.chapters : [];
  const chapters = rows.flatMap(({ title, text }): Chapter[] =>
    typeof title === "string" && typeof text === "string" ? [{ title, text }] : [],
  );
  const isWhole = chapters.length === rows.length && rows.length >= 1 && rows.length <= MOST_CHAPTERS;
  if (!isWhole || !chapters.some(({ text }) => text.trim())) throw new Error("preview_error");
  return { ...(preview as ImportPreview), content: { chapters } };
}

/** What makes the draft. Sent again with the same id, it makes no second one. */
export function importDraftBody(
  preview: unknown,
  title: string,
  language: string,
  rights: boolean,
  requestId: string,
): Record<string, unknown> {
  if (!rights) throw new Error("rights");
  const named = title.trim();
  if (!named || [...named].length > MOST_TITLE_LETTERS) throw new Error("title_error");
  return {
    kind: "novel",
    title: named,
    language: workLanguageCodes.includes(language) ? language : "zh-Hans",
    content: normalizeImportPreview(preview).content,
    rights_confirmed: true,
    request_id: requestId,
  };
}

/** A page that isn't served safely has no random ids. */
export const newRequestId = (): string =>
  globalThis.crypto?.randomUUID?.() ??
  `novel-${Date.now().toString(36)}-${textOf(Math.random().toString(36).split(".")[1])}`;
