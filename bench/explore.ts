/*
 * Measures the site's explore page in two ways: from the parsed answer of a genre search to the
 * picture with the new cards, and the gap between pictures while the pointer crosses the map. The
 * first is set beside the change of one word in the same page, the second beside the same pointer
 * path on a page without the map. The genre rounds come first, then the page is scrolled back to
 * its top for the pointer.
 */
import type { Page } from "playwright-core";
import { type Figure, median } from "./figure";
import { openSite } from "./site-page";

const ROUNDS = 20;

/** The explore page with all its worlds: a choice in its list, and a pointer over its map. */
export async function benchExplore(): Promise<Figure[]> {
  const web = await openSite();
  const { page, visit } = web;
  try {
    await visit("/");
    await page.locator(".l-world-card").nth(20).waitFor();
    const choices: { ours: number; bare: number }[] = [];
    // Even rounds choose one genre and odd rounds all of them, so each click changes the list. The
    // wait for new names in chooseGenre would not end if the list stayed the same.
    for (let round = 0; round < ROUNDS; round++)
      choices.push(await page.evaluate(chooseGenre, round % 2 ? "全部" : "武侠"));
    await page.evaluate(() => scrollTo({ top: 0, behavior: "instant" }));
    const ours = await pictureMs(page);
    // The same sky over an empty page.
    await visit("/nowhere");
    return [
      {
        name: "an answer until its first cards are drawn",
        unit: "ms",
        ours: median(choices.map(one => one.ours)),
        bare: median(choices.map(one => one.bare)),
      },
      { name: "a picture while the pointer is on the map", unit: "ms", ours, bare: await pictureMs(page) },
    ];
  } finally {
    await web.close();
  }
}

/** Runs in the page. Bare is a picture in which one word has changed. */
async function chooseGenre(name: string): Promise<{ ours: number; bare: number }> {
  const library = document.querySelector("#l-world-library");
  const names = () => Array.from(library?.querySelectorAll("h3") ?? [], one => one.textContent).join();
  const buttons = [...(library?.querySelectorAll<HTMLElement>(".l-words button") ?? [])];
  const before = names();
  let answeredAt = 0;
  const readJson = Response.prototype.json;
  // Wrapped to note the moment a search answer is parsed, just before the page's code gets it. The
  // time of server and network is thereby left out. It is a function of its own and not an arrow,
  // since it needs the response as this.
  Response.prototype.json = async function json() {
    const answer = await readJson.call(this);
    if (this.url.includes("/explore/search")) answeredAt = performance.now();
    return answer;
  };
  buttons.find(one => one.textContent === name)?.click();
  while (names() === before) await new Promise(done => setTimeout(done));
  const ours = (await drawn()) - answeredAt;
  Response.prototype.json = readJson;
  // Gives late work of the new list time to end before the bare change is timed.
  await new Promise(done => setTimeout(done, 200));

  const startedAt = performance.now();
  const word = library?.querySelector("h2");
  // Switches between two headings, so that there is a real change in each round.
  if (word) word.textContent = word.textContent === "探索全部世界" ? "探索" : "探索全部世界";
  return { ours, bare: (await drawn()) - startedAt };
}

/** From one picture to the next, over a second in which the pointer moves. */
async function pictureMs(page: Page): Promise<number> {
  // Not awaited yet: the page collects its frame times while the pointer is moved from here.
  const times = page.evaluate(async () => {
    const all: number[] = [];
    for (const end = performance.now() + 1000; performance.now() < end; )
      all.push(await new Promise<number>(requestAnimationFrame));
    return all;
  });
  // The pointer goes from 400 to 712 across, and up and down between 400 and 432.
  for (let step = 0; step < 40; step++) await page.mouse.move(400 + 8 * step, 400 + 4 * (step % 9));
  const all = await times;
  // Each time minus the one before it: frames at 0, 16 and 33 give 16 and 17.
  return median(all.slice(1).map((time, at) => time - (all[at] ?? time)));
}
