import { describe, expect, test } from "vitest";
import { extract } from "./extract-text";
import { archive, word } from "./fixtures";

const plain: [what: string, bytes: Buffer, name: string, text: string | RegExp][] = [
  ["UTF-16 with its mark", Buffer.from("\ufeff潮", "utf16le"), "a.TXT", "潮"],
  ["UTF-8 with its mark", Buffer.from("\ufeff潮"), "a.md", "潮"],
  ["a picture by another name", Buffer.from([0x89, 0x50, 0]), "a.txt", /检测到二进制内容/],
  ["an older Chinese encoding", Buffer.from([0xb3, 0xb1]), "a.txt", "潮"],
  ["a Western one", Buffer.from("près", "latin1"), "a.txt", /另存为 UTF-8/],
  ["an unknown format", Buffer.from("潮"), "a.pdf", "不支持此文件格式"],
  ["no archive", Buffer.from("潮".repeat(30)), "a.docx", "Office 文件缺少有效 ZIP 索引"],
  ["a password, or an older program", Buffer.from("d0cf11e0a1b11ae1", "hex"), "a.docx", /没有密码的 DOCX/],
];

test.each(plain)("%s", async (_what, bytes, name, text) => {
  expect(await extract(bytes, name).catch(error => error.message)).toEqual(
    text instanceof RegExp ? expect.stringMatching(text) : text,
  );
});

describe("a forged archive", () => {
  const size = (bytes: Buffer, value: number) => {
    const header = bytes.indexOf(Buffer.from([0x50, 0x4b, 1, 2]));
    bytes.writeUInt32LE(value, header + 24);
    return bytes;
  };
  test("that understates a member is refused before it is inflated whole", async () => {
    const bomb = await archive({ "word/document.xml": "a".repeat(9 * 1024 * 1024) });
    await expect(extract(size(bomb, 10), "a.docx")).rejects.toThrow("Office 内容过大或已损坏");
    await expect(extract(size(await word(""), 10), "a.docx")).rejects.toThrow("Office 内容长度与索引不一致");
  });
  test("with a member that is too large is refused at once, one that nobody wants is not looked at", async () => {
    await expect(extract(size(await word(""), 9e6), "a.docx")).rejects.toThrow("Office 内容过大或无效");
    const other = await archive(
      { "media/film.xml": "", "word/document.xml": "<w:p><w:t>潮</w:t></w:p>" },
      "注".repeat(20_000),
    );
    expect(await extract(size(other, 9e8), "a.docx")).toBe("潮");
  });
});
