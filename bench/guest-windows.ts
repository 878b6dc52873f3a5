/*
 * Measures the application's guest windows in three ways: how fast a world's configuration and
 * pictures arrive, how late streamed words of the model reach the page, and what opening a window
 * costs in time and memory. The three share one driven application and one local model service and
 * run strictly one after another. Each closes the windows it opened before the next begins. The
 * baselines use empty windows of the same platform or a direct request to the service.
 */
import type { Page } from "playwright-core";
import type { Book } from "../contract/library";
import type { OpenWindow } from "../desktop/platform/window";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallBook, smallLibrary } from "../story/fixtures";
import { type Driven, drive, profileWith, until } from "../tests/harness";
import { type Figure, longestPause, median } from "./figure";
import { memoryOf } from "./start";

const ROUNDS = 7;
const PICTURES = 8;
/**
 * Length of the base64 text in a picture's data URL: 3,750,000 bytes encode to 5,000,000
 * characters, and eight pictures make 40 MB.
 */
const PICTURE_BYTES = 5_000_000;
const WORDS = 30;

/** A further window, a world full of pictures, and a reply on its way, each beside the same without the application. */
export async function benchGuestWindows(): Promise<Figure[]> {
  const service = await startModelService();
  const settings = { connections: [service.connection] };
  const library = smallLibrary({ books: [smallBook(), pictureBook()], settings });
  const driven = await drive({ profile: profileWith(library) });
  try {
    // The elements are awaited from left to right. Opening has to stay last, because it closes the
    // test driver's browser connection, which the other two need for their pages.
    return [...(await benchPictures(driven)), await benchStream(driven, service), ...(await benchOpening(driven))];
  } finally {
    await driven.remove();
    await service.close();
  }
}

/** Until the player can write, beside a window with an empty page. */
async function benchOpening({ platform, page, profile }: Driven): Promise<Figure[]> {
  // The test driver puts scripts of its own into every page that opens. This only takes it off.
  await page.context().browser()?.close();
  // The first window is the main one. From here on scripts go in as strings through the platform's
  // own windows, no longer through the test driver.
  const [main] = platform.windows() as OpenWindow[];
  const ms: number[] = [];
  const bareMs: number[] = [];
  const mb: number[] = [];
  const bareMb: number[] = [];
  platform.schemes.handle("ltxy://bare", () => ({ headers: { "Content-Type": "text/html" }, body: "<p>bare" }));
  for (let round = 0; round < ROUNDS; round++) {
    // Read anew in each round, so that only the growth through this window counts: 400 MB before
    // and 480 MB after make 80 MB.
    const before = memoryOf(profile);
    let started = performance.now();
    await main?.page.evaluate(`desktop.openReplica({ kind: "play", bookId: "harbour" })`);
    // The window opened last is at the end of the list.
    const guest = platform.windows().at(-1) as OpenWindow;
    // Looks once per frame for the field the player writes in, and so ends with the first frame
    // that has it.
    await guest.page.evaluate(`(async () => {
      while (!document.querySelector(".wr-draft")) await new Promise(requestAnimationFrame);
    })()`);
    ms.push(performance.now() - started);
    mb.push(memoryOf(profile) - before);
    await guest.destroy();

    // A fresh reading after the guest is gone. Whatever memory the guest left behind belongs to
    // the starting point and isn't charged to the bare window.
    const empty = memoryOf(profile);
    started = performance.now();
    const bare = await platform.open({ home: "ltxy://bare/", width: 1440, height: 940 });
    await bare.load("ltxy://bare/");
    await bare.show();
    bareMs.push(performance.now() - started);
    bareMb.push(memoryOf(profile) - empty);
    await bare.destroy();
  }
  return [
    { name: "a further window with a world in it", unit: "ms", ours: median(ms), bare: median(bareMs) },
    { name: "its memory", unit: "MB", ours: median(mb), bare: median(bareMb) },
  ];
}

/** A configuration with 40 MB of pictures until the page has it, and until it has the pictures too. */
async function benchPictures(driven: Driven): Promise<Figure[]> {
  const guest = await openWorld(driven, "pictures");
  const answers: number[] = [];
  const all: number[] = [];
  const held: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Started but not awaited, so that the main window is watched while the guest window fetches.
    // The result is collected at the end of the round.
    const pause = longestPause(driven.page);
    // Both numbers count from the same start, so the second includes the first.
    const [answer, pictures] = await guest.evaluate(async () => {
      const started = performance.now();
      const { data } = await (await fetch("/api/apps/pictures")).json();
      const answered = performance.now();
      const rows = data.config.cg_images as { image: string }[];
      // The configuration names an address for each picture. They are fetched side by side, and
      // reading each body to its end makes sure that the bytes have arrived.
      await Promise.all(rows.map(async row => (await fetch(row.image)).arrayBuffer()));
      return [answered - started, performance.now() - started] as const;
    });
    answers.push(answer);
    all.push(pictures);
    held.push(await pause);
  }
  // 8 × 5,000,000 = 40,000,000 bytes, as many as the data URLs have characters. The one median
  // from this transfer is the baseline of all three figures.
  const bytes = Buffer.alloc(PICTURES * PICTURE_BYTES);
  const bare = await bareTransfer(driven, bytes);
  await leave(guest);
  return [
    { name: "settings with 40 MB of pictures", unit: "ms", ours: median(answers), bare },
    { name: "the same with its pictures", unit: "ms", ours: median(all), bare },
    { name: "longest pause of the main window meanwhile", unit: "ms", ours: median(held), bare },
  ];
}

/** As many bytes from the host to an empty page. */
async function bareTransfer({ platform }: Driven, bytes: Buffer): Promise<number> {
  const address = "ltxy://transfer";
  // One handler serves both the empty page and the bytes. The page has to come from this address,
  // so that its fetch of a relative path ends up here again.
  platform.schemes.handle(address, ({ url }) =>
    url.pathname === "/bytes" ? { body: bytes } : { headers: { "Content-Type": "text/html" }, body: "<p>" },
  );
  const window = (await platform.open({ home: address, width: 800, height: 600 })) as OpenWindow;
  await window.load(`${address}/`);
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++)
    times.push(
      (await window.page.evaluate(`(async () => {
        const started = performance.now();
        await (await fetch("/bytes")).arrayBuffer();
        return performance.now() - started;
      })()`)) as number,
    );
  await window.destroy();
  return median(times);
}

/** How long a word of the model takes to the page that asked for it, and to a caller without the application. */
async function benchStream(driven: Driven, service: ModelService): Promise<Figure> {
  const guest = await openWorld(driven, "harbour");
  await guest.waitForTimeout(2000); // the page has settled
  async function* words() {
    for (let word = 0; word < WORDS; word++) {
      await new Promise(done => setTimeout(done, 20));
      // The word is its own time of sending. It uses the wall clock, because performance.now()
      // counts from a different start in each process and couldn't be compared.
      yield `[${Date.now()}]`;
    }
  }
  // A function that makes a new generator for each request, so the page and the bare caller each
  // get all 30 words.
  service.reply(() => words());
  const ours = await guest.evaluate(async () => {
    const post = (path: string, body: object) => fetch(`/api${path}`, { method: "POST", body: JSON.stringify(body) });
    // The message needs the id of a conversation, so one is created first and stays out of the
    // delays.
    const { data } = await (await post("/apps/conversations", {})).json();
    const delays: number[] = [];
    const reply = await post("/apps/chat-messages", { conversation_id: data.id, query: "等" });
    const decoder = new TextDecoder();
    // A chunk can hold several words, so all matches in it are taken. A word stamped 1000 and read
    // at 1003 adds a delay of 3 ms.
    for await (const bytes of reply.body as unknown as AsyncIterable<Uint8Array>)
      for (const [, time] of decoder.decode(bytes).matchAll(/"delta":"\[(\d+)\]"/g))
        delays.push(Date.now() - Number(time));
    return delays;
  });
  const bare: number[] = [];
  const body = JSON.stringify({ stream: true, messages: [{ role: "user", content: "等" }] });
  // The same kind of request straight from this process to the service, past the application and
  // its page.
  const reply = await fetch(`${service.url}/chat/completions`, { method: "POST", body });
  for await (const bytes of reply.body ?? [])
    for (const [, time] of Buffer.from(bytes)
      .toString()
      .matchAll(/\[(\d+)\]/g))
      bare.push(Date.now() - Number(time));
  await leave(guest);
  // The clock has whole milliseconds, so a median can be 0. It is then reported as 1.
  return {
    name: "a word of the model until it is on the page",
    unit: "ms",
    ours: median(ours) || 1,
    bare: median(bare) || 1,
  };
}

async function openWorld(driven: Driven, bookId: string): Promise<Page> {
  await driven.page.evaluate(bookId => desktop.openReplica({ kind: "play", bookId }), bookId);
  return driven.guestPage(`/play/${bookId}`);
}

/**
 * Leaves the world by its return address and waits until the window is really closed, so that it
 * doesn't run on beside the next measurement.
 */
async function leave(page: Page): Promise<void> {
  await page.evaluate(() => location.assign("/__return"));
  await until(() => page.isClosed());
}

function pictureBook(): Book {
  // Each picture is filled with another byte value, so no two have the same content.
  const image = (at: number) =>
    `data:image/png;base64,${Buffer.alloc(PICTURE_BYTES * 0.75, at + 1).toString("base64")}`;
  const cg_images = Array.from({ length: PICTURES }, (_, at) => ({ name: `${at}`, image: image(at) }));
  return smallBook({ id: "pictures", siteConfig: { cg_images } });
}
