import { posix } from "node:path";
import { SaxesParser, type SaxesTagPlain } from "saxes";

interface XmlEvents {
  /** Elements whose content counts for nothing. */
  skip?: string[];
  open?(tag: SaxesTagPlain): unknown;
  /** With the name of the element in which the text stands. */
  text?(text: string, element: string): unknown;
  close?(name: string, isSelfClosing: boolean): unknown;
}

const PIECE = 64 * 1024;
const MOST_ERRORS = 100;

/**
 * Reads in pieces, so that the windows are served meanwhile. A few mistakes in a file cost nothing but themselves.
 * Workbooks of some programs put "x:" before every name, which the others do without.
 */
export async function readXml(xml: Buffer = Buffer.of(), { skip = [], open, text, close }: XmlEvents): Promise<void> {
  const parser = new SaxesParser();
  const names: string[] = [];
  let skipping = 0;
  let isRaised = false;
  let errors = 0;
  parser.on("error", cause => {
    if (++errors > MOST_ERRORS) throw new Error("Office 文件内容已损坏", { cause });
  });
  parser.on("opentag", tag => {
    const name = tag.name.replace(/^x:/, "");
    names.push(name);
    if (skip.includes(name)) skipping++;
    if (skipping) return;
    if (RUN.test(name)) isRaised = false;
    else if (tag.attributes["w:val"] === "superscript" || tag.attributes.val === "superscript") isRaised = true;
    else if (name === "a:rPr") isRaised = Number(tag.attributes.baseline) > 0;
    open?.({ ...tag, name });
  });
  const write = (content: string) => !skipping && text?.(isRaised ? raised(content) : content, names.at(-1) ?? "");
  parser.on("text", write);
  parser.on("cdata", write);
  parser.on("closetag", ({ isSelfClosing }) => {
    const name = names.pop() ?? "";
    if (RUN.test(name)) isRaised = false;
    if (!skipping) close?.(name, isSelfClosing);
    if (skip.includes(name)) skipping--;
  });
  // Excel on phones writes UTF-16.
  const decoder = new TextDecoder(xml[0] === 0xff ? "utf-16le" : "utf-8");
  for (let at = 0; at < xml.length; at += PIECE) {
    parser.write(decoder.decode(xml.subarray(at, at + PIECE), { stream: true }));
    await new Promise(setImmediate);
  }
  parser.close();
}

/** Words that look alike, in Word, PowerPoint and Excel. */
const RUN = /^(?:[wa]:)?r$/;

const FIGURES = "0123456789+-−–";
const RAISED_FIGURES = "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁻";

/** A million written as a power of ten would be 106, and 5 % with a note 5 %1. */
const raised = (text: string): string =>
  /^[-+−–\d\s]{1,20}$/.test(text) ? text.replace(/\S/g, sign => RAISED_FIGURES[FIGURES.indexOf(sign)] ?? sign) : text;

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
