import Archive from "jszip";

export async function archive(members: Record<string, string>, comment = ""): Promise<Buffer> {
  const zip = new Archive();
  for (const [name, text] of Object.entries(members)) zip.file(name, text, { createFolders: false });
  return zip.generateAsync({ type: "nodebuffer", compression: "DEFLATE", comment });
}

export const word = (body: string) =>
  archive({ "word/document.xml": `<w:document><w:body>${body}</w:body></w:document>` });

export const words = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
