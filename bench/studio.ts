import type { Page } from "playwright-core";
import { smallBook, smallLibrary } from "../story/fixtures";
import { drive, profileWith, until } from "../tests/harness";
import { type Figure, longestPause, median } from "./figure";

const ENTRIES = 2000;
const PICTURES = 10;
const PICTURE_BYTES = 3_000_000;
const ROUNDS = 7;

/** A large work on the studio's desk: opened, written in and saved, each beside the same with an empty page. */
export async function benchStudio(): Promise<Figure[]> {
  const driven = await drive({ profile: profileWith(smallLibrary({ books: [largeWork()] })) });
  await driven.page.evaluate(() => desktop.openReplica({ kind: "studio", editorId: "large" }));
  const page = await driven.guestPage("/studio/");
  await page.waitForSelector("#summary");

  const open: number[] = [];
  const bareOpen: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    open.push(await drawn(page, "/studio/large", "#summary"));
    bareOpen.push(await drawn(page, "/studio/none", "[role=alert]"));
  }

  await drawn(page, "/studio/large", "#summary");
  await page.getByRole("button", { name: "世界书设置" }).click();
  await page.locator(".st-entry").first().waitFor();
  const letter = median(await letters(page, ".st-entry .st-sheet"));
  const pauses: number[] = [];
  const barePauses: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    barePauses.push(await longestPause(driven.page));
    const pause = longestPause(driven.page);
    await page.locator(".st-entry .st-sheet").first().fill(`第${round}次`);
    await page.getByRole("button", { name: "保存", exact: true }).click();
    pauses.push(await pause);
    await page.getByText("当前内容已保存。").waitFor();
  }
  await page.evaluate(() => fetch("/api/my/apps/large/open-chapters", { method: "POST", body: "{}" }));
  const main = driven.page;
  await main.locator(".la-tabs").getByRole("button", { name: "世界书设置" }).click();
  await main.locator("[data-row] > summary").first().click();
  const rowLetter = median(await letters(main, "[data-row] input"));
  await page.evaluate(() => document.body.replaceChildren(document.createElement("textarea")));
  const bareLetter = median(await letters(page, "textarea"));
  await page.evaluate(() => location.assign("/__return"));
  await until(() => page.isClosed());
  await driven.remove();
  return [
    { name: "open a work of 2,000 entries and 30 MB", unit: "ms", ours: median(open), bare: median(bareOpen) },
    { name: "a letter typed into it", unit: "ms", ours: letter, bare: bareLetter },
    { name: "a letter in the name of an entry, creation page", unit: "ms", ours: rowLetter, bare: bareLetter },
    { name: "the main window's pause while it is saved", unit: "ms", ours: median(pauses), bare: median(barePauses) },
  ];
}

/** From the address until what is waited for is on the screen. */
async function drawn(page: Page, path: string, selector: string): Promise<number> {
  await Promise.all([page.waitForEvent("domcontentloaded"), page.evaluate(path => location.assign(path), path)]);
  return page.evaluate(async selector => {
    while (!document.querySelector(selector)) await new Promise(done => requestAnimationFrame(done));
    await new Promise(done => requestAnimationFrame(() => setTimeout(done)));
    return performance.now();
  }, selector);
}

/** From a key until the page can take the next one, with the frame painted. */
const letters = (page: Page, selector: string): Promise<number[]> =>
  page.evaluate(async selector => {
    const field = document.querySelector(selector) as HTMLTextAreaElement;
    const times: number[] = [];
    field.focus();
    for (let letter = 0; letter < 40; letter++) {
      await new Promise(done => setTimeout(done, 60));
      const started = performance.now();
      document.execCommand("insertText", false, "潮");
      // Layout and paint follow the frame's own functions.
      await new Promise(done => requestAnimationFrame(() => setTimeout(done)));
      times.push(performance.now() - started);
    }
    return times;
  }, selector);

const largeWork = () =>
  smallBook({
    id: "large",
    siteConfig: {
      pre_prompt: "海图画到哪里，岛就消失到哪里。".repeat(40),
      world_book: Array.from({ length: ENTRIES }, (_, at) => ({
        name: `条目 ${at}`,
        keywords: `岛${at},礁${at}`,
        category: `第${at % 20}卷`,
        content: "每描准一段海岸线，那段海岸便从海里退去，连同岸上的树、井和人声。".repeat(8),
      })),
      cg_images: Array.from({ length: PICTURES }, (_, at) => ({
        name: `${at}`,
        keywords: `岛${at}`,
        image: `data:image/png;base64,${Buffer.alloc(PICTURE_BYTES * 0.75, at + 1).toString("base64")}`,
      })),
    },
  });
