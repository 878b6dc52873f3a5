import { buildLocaleTables } from "./locale-tables";
import { languageFiles } from "./site-texts";

/** For the build of the page: a language that lacks a text stops it. */
export async function checkLanguages(): Promise<void> {
  for (const [code, readFile] of Object.entries(languageFiles)) buildLocaleTables(code, (await readFile()).texts);
}
