import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import type { Library } from "../contract/library";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { drive, profileWith } from "../tests/harness";
import { type Figure, median } from "./figure";

const TURNS = 2000;
const OTHERS = 500;
const ROUNDS = 9;
/** A model never writes at once; by then the page has shown what was sent. */
const THINKING_MS = 100;

/**
 * Playing in a window of its own, from the guest page's request until the answer is there. The bare figure is the same
 * page reading as many bytes that nobody has to work out, and the same model read by a plain `fetch`.
 */
export async function benchPlay(): Promise<Figure[]> {
  const service = await startModelService();
  // The reply says when it was written.
  service.reply(async function* () {
    await pause(THINKING_MS);
    yield `${Date.now()};`;
    yield "灯亮了。";
  });
  try {
    const alone = await playAmong(0, service, page => playTurns(page));
    return await playAmong(OTHERS, service, async page => {
      const all = await readMessages(page, "");
      const latest = await readMessages(page, "&turns=30");
      const opened = await openLong(page);
      const typed = await typeLetters(page);
      const played = await playTurns(page);
      return [
        { name: "2,000 turns opened on the play page, and one", unit: "ms", ...opened },
        { name: "a letter typed beside them, and alone", unit: "ms", ...typed },
        { name: "messages of 2,000 turns", unit: "ms", ...all },
        { name: "the latest 30 of them", unit: "ms", ours: latest.ours, bare: all.ours },
        {
          name: "a reply's first piece on the play page",
          unit: "ms",
          ours: played.piece,
          bare: await bareReply(service),
        },
        { name: "a turn beside 500 other saves, and alone", unit: "ms", ours: played.turn, bare: alone.turn },
      ];
    });
  } finally {
    await service.close();
  }
}

async function playAmong<Result>(
  others: number,
  service: ModelService,
  measure: (page: Page) => Promise<Result>,
): Promise<Result> {
  const driven = await drive({ profile: profileWith(longLibrary(others, service)) });
  try {
    await driven.page.evaluate(id => desktop.openReplica({ kind: "play", bookId: id }), smallBook().id);
    return await measure(await driven.guestPage("/play/"));
  } finally {
    await driven.remove();
  }
}

function longLibrary(count: number, service: ModelService): Library {
  const book = smallBook();
  const turns = Array.from({ length: TURNS }, () => "雾散开了一点，岸边的人还没有走。\n".repeat(12));
  const others = Array.from({ length: count }, (_, at) => smallSave(["雾"], { id: `other-${at}`, book }));
  return smallLibrary({
    books: [book],
    saves: [smallSave(turns, { id: "long", book }), ...others],
    settings: { connections: [service.connection] },
  });
}

async function readMessages(page: Page, more: string): Promise<{ ours: number; bare: number }> {
  const [ours, bare] = await page.evaluate(
    async ([path, rounds]) => {
      const times: [number[], number[]] = [[], []];
      for (let round = 0; round < rounds; round++) {
        const started = performance.now();
        const text = await (await fetch(path)).text();
        JSON.parse(text);
        times[0].push(performance.now() - started);
        const again = performance.now();
        JSON.parse(await new Response(text).text());
        times[1].push(performance.now() - again);
      }
      return times;
    },
    [`/api/conversations/messages?conversation_id=long${more}`, ROUNDS] as const,
  );
  return { ours: median(ours), bare: median(bare) };
}

/** From the click on a conversation until its latest turn can be read. */
async function openLong(page: Page): Promise<{ ours: number; bare: number }> {
  await page.waitForSelector(".msg");
  const times = await page.evaluate(async rounds => {
    const times: { long: number[]; short: number[] } = { long: [], short: [] };
    const frame = () => new Promise(requestAnimationFrame);
    const entries = [...document.querySelectorAll<HTMLElement>(".wr-session")];
    const isOpen = (entry: HTMLElement) => entry.getAttribute("aria-pressed") === "true";
    const long = entries.find(isOpen);
    const short = entries.find(entry => !isOpen(entry));
    for (let round = 0; round < rounds; round++)
      for (const [entry, list] of [
        [short, times.short],
        [long, times.long],
      ] as const) {
        const old = document.querySelector(".msg");
        const started = performance.now();
        entry?.click();
        while (old?.isConnected || !document.querySelector(".msg .bubble")) await frame();
        list.push(performance.now() - started);
      }
    return times;
  }, ROUNDS);
  return { ours: median(times.long), bare: median(times.short) };
}

/** From a letter until the page has been laid out with it. */
async function typeLetters(page: Page): Promise<{ ours: number; bare: number }> {
  const times = await page.evaluate(async rounds => {
    const times: { page: number[]; alone: number[] } = { page: [], alone: [] };
    const field = document.querySelector<HTMLTextAreaElement>(".wr-draft textarea");
    const alone = document.body.appendChild(document.createElement("textarea"));
    for (let round = 0; round < rounds; round++)
      for (const [box, list] of [
        [alone, times.alone],
        [field, times.page],
      ] as const) {
        box?.focus();
        await new Promise(requestAnimationFrame);
        const started = performance.now();
        document.execCommand("insertText", false, "潮\n");
        document.body.getBoundingClientRect();
        list.push(performance.now() - started);
      }
    alone.remove();
    return times;
  }, ROUNDS);
  return { ours: median(times.page), bare: median(times.alone) };
}

/** From a piece's being written until it can be read on the page, and from sending an action until the turn is over. */
async function playTurns(page: Page): Promise<{ piece: number; turn: number }> {
  await page.waitForSelector(".wr-draft textarea:enabled");
  const times = await page.evaluate(async rounds => {
    const times: { piece: number; turn: number }[] = [];
    const field = document.querySelector<HTMLTextAreaElement>(".wr-draft textarea");
    const latest = () => [...document.querySelectorAll(".msg.bot .bubble")].at(-1)?.textContent ?? "";
    const frame = () => new Promise(requestAnimationFrame);
    for (let round = 0; round < rounds; round++) {
      field?.focus();
      document.execCommand("insertText", false, "看");
      await frame();
      const sentAt = Date.now();
      const started = performance.now();
      field?.form?.requestSubmit();
      let written = 0;
      while (written < sentAt) {
        await frame();
        written = Number(/(\d{13});/.exec(latest())?.[1] ?? 0);
      }
      const piece = Date.now() - written;
      while (document.querySelector(".wr-draft .ui-tide")) await frame();
      times.push({ piece, turn: performance.now() - started });
    }
    return times;
  }, ROUNDS);
  return { piece: median(times.map(time => time.piece)), turn: median(times.map(time => time.turn)) - THINKING_MS };
}

async function bareReply(service: ModelService): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const body = JSON.stringify({ stream: true, messages: [] });
    const reply = await fetch(`${service.url}/chat/completions`, { method: "POST", body });
    const written = /(\d{13});/.exec(await reply.text())?.[1];
    times.push(Date.now() - Number(written));
  }
  return median(times);
}
