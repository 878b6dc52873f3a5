/** Turns the text of a deliverable into the bytes of a file. */
export async function makeDocument(format: string, text: string, title: string): Promise<Uint8Array> {
  if (format === "md" || format === "txt") return Buffer.from(text);
  if (format === "csv") return Buffer.from((await import("./spreadsheet")).makeCsv(text));
  if (format === "xlsx") return (await import("./spreadsheet")).makeWorkbook(text, title);
  if (format === "docx") return (await import("./word-document")).makeWordDocument(text, title);
  if (format === "pptx") return (await import("./presentation")).makePresentation(text, title);
  throw new Error("不支持此导出格式");
}
