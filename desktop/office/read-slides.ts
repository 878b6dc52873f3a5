import { markStruck } from "./lettering";
import { inNaturalOrder, numberIn, readParts } from "./office-archive";
import { readDrawings, readDrawn, readShapes } from "./read-drawings";

/** Nobody sees such a slide while the others are shown, and whoever chose the file may not know of it. */
const HIDDEN = /<p:sld\s[^<>]*\bshow="(?:0|false)"/;
/** Where the slide's own element stands. */
const HEAD = 4096;

/** A paragraph a line, or a row of a table, below the number of its slide. */
export async function readSlides(bytes: Buffer): Promise<string> {
  const slides = inNaturalOrder(await readParts(bytes, /^ppt\/slides\/slide\d+\.xml$/));
  const drawn = await readDrawn(bytes);
  const pages: string[] = [];
  for (const [name, xml] of slides) {
    const mark = HIDDEN.test(xml.toString("utf8", 0, HEAD)) ? "（隐藏）" : "";
    const shapes = await readShapes(xml, await readDrawings(drawn, name));
    pages.push([`第 ${numberIn(name)} 页${mark}`, ...shapes].join("\n"));
  }
  return markStruck(pages.join("\n"));
}
