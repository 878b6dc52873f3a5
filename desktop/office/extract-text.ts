import { extname } from "node:path";
import { decodeText, hasWideMark } from "../../contract/text-encoding";
import { readDocument } from "./read-document";
import { readSlides } from "./read-slides";
import { readWorkbook } from "./read-workbook";

/** Extensions of the files that the office can read. */
export const formats = [
  ..."md txt csv tsv json docx xlsx pptx js mjs cjs jsx ts tsx py go java css html yml yaml".split(" "),
];

const documentReaders: Record<string, (bytes: Buffer) => Promise<string>> = {
  docx: readDocument,
  pptx: readSlides,
  xlsx: readWorkbook,
};

export const textFormats = formats.filter(format => !Object.hasOwn(documentReaders, format));

/** The extension by which a file's reader is chosen. */
export const formatOf = (path: string): string => extname(path).slice(1).toLowerCase();

/** The text of a file, as the office cites it line by line. */
export async function extract(bytes: Buffer, path: string): Promise<string> {
  const format = formatOf(path);
  if (!formats.includes(format)) throw new Error("不支持此文件格式");
  return documentReaders[format]?.(bytes) ?? readPlainText(bytes);
}

function readPlainText(bytes: Buffer): string {
  if (!hasWideMark(bytes) && bytes.includes(0)) throw new Error("检测到二进制内容，请选择文本或 Office 文件");
  return decodeText(bytes);
}
