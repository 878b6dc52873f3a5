import { posix } from "node:path";

/** A member of an Office file. */
export interface Part {
  /** Its path in the archive. */
  name: string;
  /** What it holds, as content types call it: "wordprocessingml.styles". */
  type: string;
  xml: string;
  /** Names of the parts that it calls "rId1", "rId2" and so on. */
  uses?: string[];
}

const PACKAGE = "http://schemas.openxmlformats.org/package/2006";
export const RELATIONSHIPS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const TYPES = "application/vnd.openxmlformats-officedocument";
const AUTHOR = "澜庭办公";

/** An Office file of these parts. The first is the document itself. */
export async function makePackage(parts: Part[], title: string): Promise<Uint8Array> {
  const { default: Archive } = await import("jszip");
  const archive = new Archive();
  const add = (name: string, xml: string) => archive.file(name, xml, { createFolders: false });
  const types = parts.map(({ name, type }) => `<Override PartName="/${name}" ContentType="${TYPES}.${type}+xml"/>`);
  add(
    "[Content_Types].xml",
    `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/docProps/core.xml" ContentType="application/vnd.openxmlformats-package.core-properties+xml"/>${types.join("")}</Types>`,
  );
  add(
    "_rels/.rels",
    relationships([
      [`${RELATIONSHIPS}/officeDocument`, parts[0]?.name ?? ""],
      [`${PACKAGE}/relationships/metadata/core-properties`, "docProps/core.xml"],
    ]),
  );
  add(
    "docProps/core.xml",
    `<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:title>${escapeXml(title)}</dc:title><dc:creator>${AUTHOR}</dc:creator></cp:coreProperties>`,
  );
  const kinds = new Map(parts.map(({ name, type }) => [name, type.split(".").at(-1)]));
  for (const { name, xml, uses } of parts) {
    add(name, xml);
    if (!uses) continue;
    const { dir, base } = posix.parse(name);
    const targets = uses.map((target): [string, string] => [
      `${RELATIONSHIPS}/${kinds.get(target)}`,
      posix.relative(dir, target),
    ]);
    add(`${dir}/_rels/${base}.rels`, relationships(targets));
  }
  return archive.generateAsync({ type: "nodebuffer", compression: "DEFLATE" });
}

const relationships = (targets: [type: string, target: string][]): string =>
  `<Relationships xmlns="${PACKAGE}/relationships">${targets.map(([type, target], at) => `<Relationship Id="rId${at + 1}" Type="${type}" Target="${target}"/>`).join("")}</Relationships>`;

/** Office programs refuse a file that holds a control character. */
export const escapeXml = (text: string): string =>
  text
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must go.
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, "")
    .toWellFormed()
    .replace(/[&<>"']/g, sign => entities[sign] ?? sign);

const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&apos;" };
