/*
 * Measures in the running application how long a chat of 5,000 letters takes to open and how much
 * work each streamed piece of an answer makes there, with a chat of two letters as the baseline. A
 * local model service sends the same scripted reply to both. Opening is timed by the page's clock,
 * answering by the browser's own count of task time. Both use one page, and a message goes to the
 * chat that was opened last.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import type { Bond, Library } from "../contract/library";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallLibrary } from "../story/fixtures";
import { seedBooks } from "../story/seed";
import { advance, availableChoices, invite, startSave } from "../story/world-engine";
import { drive, profileWith } from "../tests/harness";
import { type Figure, median } from "./figure";

const LETTERS = 5000;
const PIECES = 1000;
const ROUNDS = 9;

/** A chat of many letters beside one of two: from the click on its person until it is painted, and while they answer. */
export async function benchBonds(): Promise<Figure[]> {
  const service = await startModelService();
  service.reply(async function* () {
    // Every twelfth piece, starting with the first, is a line break, so the reply grows in
    // paragraphs: 84 breaks among 1,000 pieces.
    for (let at = 0; at < PIECES; at++) {
      await pause(2);
      yield at % 12 ? "潮水退了。" : "\n";
    }
  });
  const driven = await drive({ profile: profileWith(friends(service)) });
  const { page } = driven;
  try {
    await page.locator("[data-page=bonds]").click();
    const long: number[] = [];
    const short: number[] = [];
    // Taking turns makes each later click a real switch between chats and spreads any warming up
    // over both.
    for (let round = 0; round < ROUNDS; round++) {
      short.push(await openChat(page, "short"));
      long.push(await openChat(page, "long"));
    }
    // The rounds end on the long chat, so it takes this message without being opened again.
    const pieceLong = await answer(page);
    await openChat(page, "short");
    const pieceShort = await answer(page);
    return [
      { name: "open a chat of 5,000 letters, and of two", unit: "ms", ours: median(long), bare: median(short) },
      { name: "an arriving piece of a reply in them", unit: "ms", ours: pieceLong, bare: pieceShort },
    ];
  } finally {
    await driven.remove();
    await service.close();
  }
}

const openChat = (page: Page, id: string): Promise<number> =>
  page.evaluate(async id => {
    const started = performance.now();
    document.querySelector<HTMLElement>(`[data-act=contact][data-id=${id}]`)?.click();
    // The frame callback runs before the browser paints. The timeout set from inside it runs after
    // that, so the time includes the painting.
    await new Promise(done => requestAnimationFrame(() => setTimeout(done)));
    return performance.now() - started;
  }, id);

/** How long the page works for each piece, saves included. */
async function answer(page: Page): Promise<number> {
  const browser = await page.context().newCDPSession(page);
  // What the thread works, not what it waits for its turn.
  await browser.send("Performance.enable", { timeDomain: "threadTicks" });
  // TaskDuration is a running total in seconds, so only the difference of two readings means
  // anything.
  const worked = async (): Promise<number> => {
    const { metrics } = await browser.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN) * 1000;
  };
  // The text is filled in before the first reading, which keeps the typing out of the result.
  await page.getByRole("textbox", { name: "聊天消息" }).fill("潮几点？");
  const before = await worked();
  await page.getByRole("button", { name: "发送", exact: true }).click();
  // The element has to be seen first. Waiting only for its absence would succeed at once if the
  // reply hadn't begun.
  await page.locator(".arriving").waitFor();
  await page.locator(".arriving").waitFor({ state: "detached" });
  // Sending is counted too, spread over the pieces: 500 ms of work for 1,000 pieces gives 0.5 ms.
  return ((await worked()) - before) / PIECES;
}

function friends({ connection }: ModelService): Library {
  const [book] = seedBooks;
  if (!book) throw new Error("There is no seed book.");
  const save = startSave(book, "一", "旅人", "post");
  const choice = availableChoices(save).find(({ to }) => to === "boat");
  if (choice) advance(save, choice);
  // Both chats are copies of this one bond and differ only in id and letters. Both letter counts
  // are even, so each chat ends with a letter of the assistant.
  const met = invite([], save, "wen");
  const friend = (id: string, letters: number): Bond => ({
    ...met,
    id,
    messages: Array.from({ length: letters }, (_, at) => ({
      id: `letter-${at}`,
      role: at % 2 ? "assistant" : "user",
      text: "雾散开了一点，岸边的人还没有走。".repeat(4),
      at: new Date(at * 60_000).toISOString(),
    })),
  });
  return smallLibrary({
    books: [book],
    saves: [save],
    bonds: [friend("long", LETTERS), friend("short", 2)],
    settings: { connections: [connection] },
  });
}
