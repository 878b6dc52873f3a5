import { markStruck } from "./lettering";
import { inNaturalOrder, numberIn, readParts } from "./office-archive";
import { readDrawings, readDrawn, readShapes } from "./read-drawings";

export async function readSlides(bytes: Buffer): Promise<string> {
  const slides = inNaturalOrder(await readParts(bytes, /^ppt\/slides\/slide\d+\.xml$/));
  const drawn = await readDrawn(bytes);
  const pages: string[] = [];
  for (const [name, xml] of slides)
    pages.push([`第 ${numberIn(name)} 页`, ...(await readShapes(xml, await readDrawings(drawn, name)))].join("\n"));
  return markStruck(pages.join("\n"));
}
