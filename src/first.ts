// A script of its own, so that the page asks for the library before the rest of the application has been read.
import { everyPage, readTypefaces } from "../kit/read-typefaces";

const typefaces = readTypefaces({ ...everyPage, '1em "UI Dot"': "·" });

/** There once it can be drawn. */
export const library = desktop.load().then(async loaded => {
  await typefaces;
  return loaded;
});
