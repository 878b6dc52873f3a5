import type { Library } from "../contract/library";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";

/** One of endlessly many libraries, told apart by a number. Half of the pictures are in every one. */
export function numberedLibrary(number: number): Library {
  const picture = (name: string | number) => `data:image/png;base64,${`${name}/`.repeat(5000)}`;
  const book = smallBook({ title: String(number), cover: picture(number), sceneArt: picture("always") });
  const saves = [1, 2, 3].map(id => smallSave([`${number}`], { id: `save-${id}`, book }));
  return smallLibrary({ books: [book], saves, settings: { siteCatalogRevision: "" } });
}
