import { posix } from "node:path";
import { SaxesParser, type SaxesTagPlain } from "saxes";
import { type Lettering, lettered, letteringOf } from "./lettering";

interface XmlEvents {
  /** Elements whose content counts for nothing. */
  skip?: string[];
  /** What styles say of words, by their ids. */
  styles?: Map<string, Lettering>;
  open?(tag: Pick<SaxesTagPlain, "name" | "attributes">): unknown;
  /** As it looks, with the name of the element in which it stands. */
  text?(text: string, element: string): unknown;
  close?(name: string, isSelfClosing: boolean): unknown;
}

const PIECE = 64 * 1024;
const MOST_ERRORS = 100;

/**
 * Reads in pieces, so that the windows are served meanwhile. A few mistakes in a file cost nothing but themselves.
 * Workbooks of some programs put "x:" before every name, which the others do without.
 */
export async function readXml(
  xml: Buffer = Buffer.of(),
  { skip = [], styles, open, text, close }: XmlEvents,
): Promise<void> {
  const parser = new SaxesParser();
  const names: string[] = [];
  let skipping = 0;
  /** Of the words that are read. */
  let lettering: Lettering | undefined;
  let errors = 0;
  parser.on("error", cause => {
    if (++errors > MOST_ERRORS) throw new Error("Office 文件内容已损坏", { cause });
  });
  parser.on("opentag", tag => {
    const { attributes } = tag;
    const name = tag.name.startsWith("x:") ? tag.name.slice(2) : tag.name;
    names.push(name);
    if (!skipping) {
      if (RUNS.has(name)) lettering = {};
      else if (lettering) {
        const ofStyle = name === "w:rStyle" ? styles?.get(attributes["w:val"] ?? "") : undefined;
        Object.assign(lettering, ofStyle ?? letteringOf(name, attributes));
      }
      open?.({ name, attributes });
    }
    if (skip.includes(name)) skipping++;
  });
  const write = (content: string) =>
    !skipping && text?.(lettering ? lettered(content, lettering) : content, names.at(-1) ?? "");
  parser.on("text", write);
  parser.on("cdata", write);
  parser.on("closetag", ({ isSelfClosing }) => {
    const name = names.pop() ?? "";
    if (skip.includes(name)) skipping--;
    if (skipping) return;
    if (RUNS.has(name)) lettering = undefined;
    close?.(name, isSelfClosing);
  });
  // Excel on phones writes UTF-16.
  const decoder = new TextDecoder(xml[0] === 0xff ? "utf-16le" : "utf-8");
  for (let at = 0; at < xml.length; at += PIECE) {
    parser.write(decoder.decode(xml.subarray(at, at + PIECE), { stream: true }));
    await new Promise(setImmediate);
  }
  parser.close();
}

/** Each holds words that look alike. */
const RUNS = new Set(["w:r", "m:r", "a:r", "a:fld", "r"]);

/** Addresses on the web, which are longer, are no members. */
const LONGEST_MEMBER = 1000;

/** The members of the archive that another one cites, by their ids in it. */
export async function readTargets(parts: Map<string, Buffer>, owner: string): Promise<Map<string, string>> {
  const { dir, base } = posix.parse(owner);
  const members = new Map<string, string>();
  await readXml(parts.get(`${dir}/_rels/${base}.rels`), {
    open({ name, attributes: { Id = "", Target = "" } }) {
      if (name !== "Relationship" || Target.length > LONGEST_MEMBER) return;
      const member = Target.startsWith("/") ? Target.slice(1) : posix.normalize(`${dir}/${Target}`);
      members.set(Id, member);
    },
  });
  return members;
}
