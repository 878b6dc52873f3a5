import { expect, test } from "vitest";
import { checkImportFile, importDraftBody, importFileLimit, normalizeImportPreview } from "./novel-import";

const files: [name: string, size: number, fault: string][] = [
  ["NOVEL.TXT", importFileLimit, ""],
  ["novel.md", importFileLimit + 1, "size_error"],
  ["notes.rtf", 10, "type_error"],
  ["novel.docx", 0, "empty_error"],
  ["novel.docx", Number.NaN, "empty_error"],
];
test.each(files)("the file %s of %d bytes: %j", (name, size, fault) => {
  expect(checkImportFile({ name, size })).toBe(fault);
});

const chapter = { title: "准假条", text: "申请是十一月递上去的。" };
const preview = (chapters: unknown) => ({
  title: "盐",
  filename: "盐.md",
  content: { chapters },
  stats: {},
  warnings: [],
});

const refused: [what: string, chapters: unknown][] = [
  ["501 chapters", Array(501).fill(chapter)],
  ["blank chapters only", [{ title: "空", text: " \n" }]],
  ["a title that is no text", [chapter, { title: 3, text: "" }]],
  ["no chapters", undefined],
];
test.each(refused)("a preview with %s is refused", (_, chapters) => {
  expect(() => normalizeImportPreview(preview(chapters))).toThrow("preview_error");
});

test("a draft is made of the checked chapters, once somebody has confirmed the rights and named it", () => {
  const body = (title: string, language: string, rights = true) =>
    importDraftBody(preview([{ ...chapter, author: "x" }]), title, language, rights, "id-1");
  expect(body(" 盐 ", "xx")).toEqual({
    kind: "novel",
    title: "盐",
    language: "zh-Hans",
    content: { chapters: [chapter] },
    rights_confirmed: true,
    request_id: "id-1",
  });
  expect(() => body("盐", "fr", false)).toThrow("rights");
  for (const title of ["  ", "盐".repeat(161)]) expect(() => body(title, "fr")).toThrow("title_error");
});
