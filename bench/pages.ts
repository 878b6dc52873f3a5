import { cloneTree } from "../contract/clone-tree";
import type { Book, Library } from "../contract/library";
import { smallLibrary, smallSave } from "../story/fixtures";
import { seedBooks } from "../story/seed";
import { startSave } from "../story/world-engine";
import { type Driven, drive, profileWith } from "../tests/harness";
import { type Figure, median } from "./figure";

const TURNS = 2000;
const BOOKS = 500;
const SAVES = 500;
const ROUNDS = 7;

/** A long save, a full shelf and a list of many saves until they are painted, beside painting the same markup alone. */
export async function benchPages(): Promise<Figure[]> {
  const driven = await drive({ profile: profileWith(fullLibrary()) });
  const leave = ".wr-readhead [data-act=shelf]";
  const open = "[data-act=read]";
  const save: number[] = [];
  const bareSave: number[] = [];
  const shelf: number[] = [];
  const bareShelf: number[] = [];
  const list: number[] = [];
  const bareList: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    save.push(await paintAfterClick(driven, open));
    bareSave.push(await paintMarkup(driven));
    shelf.push(await paintAfterClick(driven, leave));
    bareShelf.push(await paintMarkup(driven));
    list.push(await paintAfterClick(driven, "[data-act=saves-tab]"));
    bareList.push(await paintMarkup(driven));
    await paintAfterClick(driven, "[data-act=books-tab]");
  }
  await driven.remove();
  return [
    { name: "open a save of 2,000 turns", unit: "ms", ours: median(save), bare: median(bareSave) },
    { name: "show a shelf of 500 books", unit: "ms", ours: median(shelf), bare: median(bareShelf) },
    { name: "list 500 saves", unit: "ms", ours: median(list), bare: median(bareList) },
  ];
}

/** Milliseconds from a click until the page that it opens is on the screen. */
async function paintAfterClick({ page }: Driven, selector: string): Promise<number> {
  await page.waitForSelector(selector);
  return page.evaluate(async target => {
    const started = performance.now();
    document.querySelector<HTMLElement>(target)?.click();
    await new Promise(done => requestAnimationFrame(() => setTimeout(done)));
    return performance.now() - started;
  }, selector);
}

/** The markup that stands there, parsed and painted anew in an empty place. */
async function paintMarkup({ page }: Driven): Promise<number> {
  return page.evaluate(async () => {
    const shown = document.querySelector<HTMLElement>(".module:not([hidden])");
    const copy = document.createElement("section");
    const markup = shown?.innerHTML ?? "";
    await new Promise(done => requestAnimationFrame(() => setTimeout(done)));
    const started = performance.now();
    copy.innerHTML = markup;
    if (shown) shown.hidden = true;
    shown?.after(copy);
    await new Promise(done => requestAnimationFrame(() => setTimeout(done)));
    const ms = performance.now() - started;
    copy.remove();
    if (shown) shown.hidden = false;
    return ms;
  });
}

function fullLibrary(): Library {
  const [first] = seedBooks as [Book];
  const books = Array.from({ length: BOOKS }, (_, at) => ({
    ...cloneTree(first),
    id: `world-${at}`,
    title: `第${at}座港`,
  }));
  const save = startSave(books[0] as Book, "很长的一夜", "旅人");
  const [opening] = save.turns;
  for (let turn = 1; turn < TURNS && opening; turn++)
    save.turns.push({
      ...opening,
      id: `turn-${turn}`,
      action: "往前走。",
      text: "雾散开了一点，岸边的人还没有走。\n".repeat(12),
    });
  const [book] = books;
  const earlier = Array.from({ length: SAVES }, (_, at) => smallSave(["雾"], { id: `earlier-${at}`, book }));
  return smallLibrary({ books, saves: [save, ...earlier] });
}
