import { spawn } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { chromium, type Page } from "playwright-core";
import { REFERENCE } from "../contract/long-texts";
import { openLibrary } from "../desktop/library/storage";
import { sha256 } from "../desktop/sha256";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { debuggingAddress, newProfile, removeProfile } from "../tests/harness";
import { type Figure, median } from "./figure";
import { familyOf, shareOf } from "./start";

/** What a model paints, as text. */
const PICTURE_BYTES = 800_000;
const SAVES = 100;
const TURNS = 100;
const ROUNDS = 5;

const main = fileURLToPath(new URL("../dist/desktop/main.js", import.meta.url));

/** What a start costs with pictures in the stories, beside the same stories without any. */
export async function benchPictures(): Promise<Figure[]> {
  const amounts = [0, 100, 1000];
  const profiles = amounts.map(() => newProfile());
  for (const [at, profile] of profiles.entries()) await fillProfile(profile, amounts[at] ?? 0);
  const starts: Start[][] = amounts.map(() => []);
  // Each first start makes what later ones find.
  for (const profile of profiles) await start(profile);
  for (let round = 0; round < ROUNDS; round++)
    for (const [at, profile] of profiles.entries()) starts[at]?.push(await start(profile));
  for (const profile of profiles) await removeProfile(profile);

  const middle = (at: number, what: keyof Start) => median((starts[at] ?? []).map(start => start[what]));
  const figures: [name: string, unit: string, what: keyof Start][] = [
    ["until the shelf is shown", "ms", "shownMs"],
    ["processor time of the host", "ms", "hostMs"],
    ["processor time of the page", "ms", "pageMs"],
    ["memory of the host", "MB", "hostMb"],
    ["memory of the page", "MB", "pageMb"],
  ];
  return [1, 2].flatMap(at =>
    figures.map(([name, unit, what]) => ({
      name: `${(((amounts[at] ?? 0) * PICTURE_BYTES) / 1e6).toFixed()} MB of pictures: ${name}`,
      unit,
      ours: middle(at, what),
      bare: middle(0, what),
    })),
  );
}

async function fillProfile(profile: string, amount: number): Promise<void> {
  const book = smallBook();
  const texts = new Map<string, Uint8Array>();
  let number = 0;
  const turn = () => {
    if (number >= amount) return "雾";
    const text = `data:image/png;base64,${String(number++).padStart(8, "A")}${"A".repeat(PICTURE_BYTES)}`;
    const name = sha256(text);
    texts.set(name, Buffer.from(text));
    const picture = { id: "picture", kind: "image", type: "image/png", name: "", url: REFERENCE + name } as const;
    return { text: "雾", replyMedia: [picture] };
  };
  const saves = Array.from({ length: SAVES }, (_, at) => ({
    ...smallSave(Array.from({ length: TURNS }, turn), { book }),
    id: `save-${at}`,
  }));
  const store = openLibrary(profile);
  const settings = { autoBackup: false };
  await store.replace(async () => ({ library: smallLibrary({ books: [book], saves, settings }), texts }));
  store.close();
}

interface Start {
  shownMs: number;
  hostMs: number;
  pageMs: number;
  hostMb: number;
  pageMb: number;
}

/** Starts the application as a user does, in a process of its own. */
async function start(profile: string): Promise<Start> {
  rmSync(join(profile, "web", "DevToolsActivePort"), { force: true }); // the number of an earlier start
  const started = Date.now();
  const host = spawn(process.execPath, [main], { env: { ...process.env, LTXY_TEST_PROFILE: profile } });
  const ended = new Promise(done => host.once("close", done));
  const browser = await chromium.connectOverCDP(await debuggingAddress(profile));
  const context = browser.contexts()[0];
  const page = context?.pages()[0] ?? ((await context?.waitForEvent("page")) as Page);
  await page.waitForSelector(".rail-link");
  const shown = await page.evaluate(async () => {
    const stage = () => document.querySelector("#stage");
    while (!stage() || getComputedStyle(stage() as Element).opacity !== "1") await new Promise(requestAnimationFrame);
    return Date.now();
  });
  // Afterwards it looks whether every picture can still be read.
  const hostMs = processorTimeOf(String(host.pid));
  const pages = familyOf(profile).filter(pid => readProcess(pid, "cmdline").includes("--type=renderer"));
  const sum = (count: (pid: string) => number) => pages.reduce((total, pid) => total + count(pid), 0);
  const figures = {
    shownMs: shown - started,
    hostMs,
    pageMs: sum(processorTimeOf),
    hostMb: shareOf(String(host.pid)) / 1024,
    pageMb: sum(shareOf) / 1024,
  };
  await browser.close();
  host.kill();
  await ended;
  return figures;
}

const readProcess = (pid: string, file: string): string => {
  try {
    return readFileSync(join("/proc", pid, file), "utf8");
  } catch {
    return ""; // it has just ended
  }
};

/** Milliseconds. The system counts in hundredths of a second. */
function processorTimeOf(pid: string): number {
  const [, ...fields] = readProcess(pid, "stat").split(") ");
  const [user = 0, system = 0] = (fields[0] ?? "").split(" ").slice(11, 13).map(Number);
  return (user + system) * 10;
}
