import { markStruck } from "./lettering";
import { inNaturalOrder, numberIn, readParts } from "./office-archive";
import { readDrawings, readDrawn, readShapes } from "./read-drawings";
import { readTargets, readXml } from "./read-xml";

/** Nobody sees such a slide while the others are shown, and whoever chose the file may not know of it. */
const HIDDEN = /<p:sld\s[^<>]*\bshow="(?:0|false)"/;
/** Where the slide's own element stands. */
const HEAD = 4096;

const DECK = "ppt/presentation.xml";

/** A paragraph a line, or a row of a table, below the number of its slide. What its speaker has noted follows. */
export async function readSlides(bytes: Buffer): Promise<string> {
  const parts = await readParts(
    bytes,
    /^ppt\/(?:slides\/slide\d+\.xml|presentation\.xml|_rels\/presentation\.xml\.rels)$/,
  );
  const drawn = await readDrawn(bytes);
  const pages: string[] = [];
  for (const [number, name] of await slidesOf(parts)) {
    const xml = parts.get(name) ?? Buffer.of();
    const mark = HIDDEN.test(xml.toString("utf8", 0, HEAD)) ? "（隐藏）" : "";
    const drawings = await readDrawings(drawn, name);
    const shapes = await readShapes(xml, drawings);
    // Nothing on the slide refers to them.
    const notes = [...drawings.values()].flat();
    pages.push([`第 ${number} 页${mark}`, ...shapes, ...(notes.length > 0 ? ["备注：", ...notes] : [])].join("\n"));
  }
  return markStruck(pages.join("\n"));
}

/** The members in the order in which they are shown. Slides that were moved or taken out may keep their old names. */
async function slidesOf(parts: Map<string, Buffer>): Promise<[number: number | string, name: string][]> {
  const members = await readTargets(parts, DECK);
  const shown = new Set<string>();
  await readXml(parts.get(DECK), {
    open: ({ name, attributes }) => name === "p:sldId" && shown.add(members.get(attributes["r:id"] ?? "") ?? ""),
  });
  if (shown.size > 0) return [...shown].map((name, at) => [at + 1, name]);
  const slides = inNaturalOrder(parts).filter(([name]) => name.includes("/slides/"));
  return slides.map(([name]) => [numberIn(name), name]);
}
