import { AsyncLocalStorage } from "node:async_hooks";
import { afterEach, expect, test, vi } from "vitest";
import type { StreamEvent } from "../../contract/guest";
import { withoutPlayed } from "../../contract/unsent-line";
import { linesOf } from "../../service/replica-play-lines";
import { playWindow } from "../../service/test-play";
import { smallBook, smallSave } from "../../story/fixtures";
import {
  beginAnew,
  beginConversation,
  beginVisit,
  deleteConversation,
  meetOthers,
  openConversation,
} from "./conversations";
import { comeBack, createPlay, joined, type Play, setDraft } from "./play-state";
import { sendTurn } from "./play-turns";
import { leave } from "./unsent-line";

/**
 * Readers who come, go, write and send by chance, on pages of two browsers, while one request in six is lost, and one answer
 * in six. Pages and service are the real ones; the clock, the storage, the locks and the network between them are not.
 */

interface Tab {
  /** What its browser keeps. */
  storage: Map<string, string>;
  play: Play;
  leave(): void;
  /** Nothing runs for it any more. */
  isGone: boolean;
}

/** What each browser has in its database, by its smaller storage. */
const databases = new WeakMap<Tab["storage"], Map<string, unknown>>();

vi.mock("../requests/browser-store", async () => {
  const { storeIn } = await import("../requests/test-browser-store");
  return storeIn(() => {
    const { storage } = ownTab();
    if (!databases.has(storage)) databases.set(storage, new Map());
    return databases.get(storage) as Map<string, unknown>;
  });
});

const LOST = 1 / 6;
const STEPS = 60;

/** For whose page something runs. */
const tabs = new AsyncLocalStorage<Tab>();
const ownTab = () => tabs.getStore() as Tab;

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test("whatever is typed stands once where it was typed, whoever comes, goes, is killed or isn't heard", async () => {
  for (let seed = 1; seed <= 25; seed++) expect(await faultsOf(seed), `with the seed ${seed}`).toEqual([]);
});

test("what was left is there again as soon as the service can be reached, and its page has gone", async () => {
  const { come, lose, wait } = connect(() => 0.5);
  const turnTo = async (tab: Tab, conversation: string) => {
    tabs.run(tab, () => void openConversation(tab.play, conversation));
    await wait(5000);
    return tab.play.state.draft;
  };
  const storage = new Map<string, string>();
  const tab = come(storage);
  await turnTo(tab, "a");
  tabs.run(tab, () => setDraft(tab.play, "点灯"));
  lose(1);
  expect(await turnTo(tab, "b")).toBe("");
  lose(0);
  expect(await turnTo(tab, "a")).toBe("点灯");

  const next = come(storage);
  expect(await turnTo(next, "a")).toBe("");
  tab.isGone = true;
  await wait(5000);
  expect(next.play.state.draft).toBe("点灯");

  // Whoever has gone on to another conversation doesn't get them there.
  const third = come(storage);
  for (const conversation of ["a", "b"]) expect(await turnTo(third, conversation)).toBe("");
  next.isGone = true;
  await wait(5000);
  expect(third.play.state.draft).toBe("");
  expect(await turnTo(third, "a")).toBe("点灯");

  // It ends while what it has told is under way.
  tabs.run(third, () => setDraft(third.play, "看海"));
  await wait(420);
  closePage(third);
  lose(1);
  const elsewhere = come(new Map());
  await turnTo(elsewhere, "a");
  lose(0);
  expect(await turnTo(elsewhere, "a")).toBe("看海");
});

test.each(["点灯", '"Hello"', "42", '["","","点灯"]'])("an earlier version has noted %s", async noted => {
  const { come, wait } = connect(() => 0.5);
  const tab = come(new Map([["bm_play_draft_harbour_a", noted]]));
  tabs.run(tab, () => void openConversation(tab.play, "a"));
  await wait(5000);
  expect(tab.play.state.draft).toBe(noted.startsWith("[") ? "点灯" : noted);
});

test("what is typed while a new conversation is being made is there again when the page ends before", async () => {
  const { come, wait } = connect(() => 0.5);
  const storage = new Map<string, string>();
  const tab = come(storage);
  await wait(5000);
  tabs.run(tab, () => void beginConversation(tab.play));
  await wait(1);
  tabs.run(tab, () => setDraft(tab.play, "点灯"));
  closePage(tab);
  const next = come(storage);
  await wait(5000);
  expect(next.play.state.draft).toBe("点灯");
});

test("what is typed in a conversation that is deleted elsewhere waits for the next one, also on the next page", async () => {
  const { come, wait } = connect(() => 0.5);
  const storage = new Map<string, string>();
  const [tab, other] = [come(storage), come(storage)];
  await wait(5000);
  const { openId } = tab.play.state;
  tabs.run(tab, () => setDraft(tab.play, "点灯"));
  tabs.run(other, () => void deleteConversation(other.play, openId));
  await wait(5000);
  tabs.run(tab, () => void meetOthers(tab.play));
  await wait(5000);
  expect(tab.play.state).toMatchObject({ openId: "", draft: "点灯" });
  closePage(tab);
  const next = come(storage);
  await wait(5000);
  expect(next.play.state.draft).toBe("点灯");
});

test("what was left is there at once, also after pages that ended before they could show it", async () => {
  const { come, wait } = connect(() => 0.5);
  const storage = new Map<string, string>();
  const first = come(storage);
  await wait(5000);
  tabs.run(first, () => setDraft(first.play, "点灯"));
  tabs.run(first, () => leave(first.play.line));
  await wait(5000);
  for (const ms of [10, 40, 70, 100]) {
    const tab = come(storage);
    await wait(ms);
    tabs.run(tab, () => leave(tab.play.line));
    tab.isGone = true;
  }
  const last = come(storage);
  await wait(5000);
  expect(last.play.state.draft).toBe("点灯");
});

test("what was left while there was no connection is there when the page is loaded anew, which couldn't be shown before", async () => {
  const { come, lose, wait } = connect(() => 0.5);
  const storage = new Map<string, string>();
  const first = come(storage);
  await wait(5000);
  lose(1);
  tabs.run(first, () => setDraft(first.play, "点灯"));
  closePage(first);
  const tab = come(storage);
  const { play } = tab;
  await wait(5000);
  expect(play.state.world).toBeNull();
  lose(0);
  tabs.run(tab, () => void beginAnew(play, play.state.draft));
  await wait(5000);
  expect(play.state.draft).toBe("点灯");
});

test("a page that was to end and comes back has its words, unless somebody else has them by now", async () => {
  const { come, wait } = connect(() => 0.5);
  const storage = new Map<string, string>();
  const [tab, other] = [come(storage), come(storage)];
  await wait(5000);
  tabs.run(tab, () => setDraft(tab.play, "点灯"));
  const goAndComeBack = async (meanwhile?: () => void) => {
    tabs.run(tab, () => leave(tab.play.line));
    await wait(1000);
    meanwhile?.();
    await wait(5000);
    tabs.run(tab, () => void comeBack(tab.play));
    await wait(5000);
    return tab.play.state.draft;
  };
  const { openId } = tab.play.state;
  expect(await goAndComeBack()).toBe("点灯");
  // Otherwise they would come back some day after they were sent from elsewhere.
  expect(JSON.stringify([...(databases.get(storage) ?? [])])).not.toContain("点灯");
  const open = () => {
    tabs.run(other, () => void openConversation(other.play, openId === "a" ? "b" : "a"));
    tabs.run(other, () => void openConversation(other.play, openId));
  };
  open();
  await wait(5000);
  expect(other.play.state.draft).toBe("");
  expect(await goAndComeBack(open)).toBe("");
  expect(other.play.state.draft).toBe("点灯");
});

test("words that have come back stand there once, also when their page is turned to and ends at that moment", async () => {
  let pace = 0.5;
  const { come, wait } = connect(() => pace);
  const storage = new Map<string, string>();
  const first = come(storage);
  await wait(5000);
  tabs.run(first, () => setDraft(first.play, "点灯"));
  closePage(first);
  await wait(5000);

  // What the page says by itself is still under way.
  pace = 0.9;
  const tab = come(storage);
  while (!tab.play.state.draft) await wait(10);
  pace = 0;
  tabs.run(tab, () => void comeBack(tab.play));
  pace = 0.9;
  await wait(10);
  tab.isGone = true;
  await wait(5000);
  const last = come(storage);
  await wait(5000);
  expect(last.play.state.draft).toBe("点灯");
});

function closePage(tab: Tab): void {
  tabs.run(tab, tab.leave);
  tab.isGone = true;
}

async function faultsOf(seed: number): Promise<string[]> {
  const next = numbersFrom(seed);
  const below = (count: number) => Math.floor(next() * count);
  const anyOf = <Item>(items: Item[]) => items[below(items.length)] as Item;
  const { saves, lose, wait, ...network } = connect(next);
  lose(LOST);
  let open: Tab[] = [];
  const come = (storage: Tab["storage"]): Tab => {
    const tab = network.come(storage);
    open.push(tab);
    return tab;
  };
  const end = (tab: Tab) => {
    tab.isGone = true;
    open = open.filter(one => one !== tab);
  };
  const close = (tab: Tab) => {
    closePage(tab);
    end(tab);
  };

  const browsers = [new Map<string, string>(), new Map<string, string>()];
  const typed: { words: string; save: string }[] = [];
  const write = (play: Play) => {
    const { opening, openId, draft } = play.state;
    if (opening.state !== "ready" && opening.state !== "loading") return;
    const words = `灯${typed.length}。`;
    typed.push({ words, save: openId });
    setDraft(play, joined(draft, words));
  };
  let reader = come(anyOf(browsers));
  for (let step = 0; step < STEPS; step++) {
    if (reader.isGone || below(4) === 0) {
      reader = open.length === 0 || below(8) === 0 ? come(anyOf(browsers)) : anyOf(open);
      tabs.run(reader, () => {
        void meetOthers(reader.play);
        comeBack(reader.play).catch(() => {});
      });
    }
    const { play, storage } = reader;
    const chance = below(20);
    if (chance === 0) end(reader);
    else if (chance === 1) close(reader);
    else if (chance === 2) {
      close(reader);
      reader = come(storage);
    } else if (chance < 5) tabs.run(reader, () => void openConversation(play, anyOf(saves).id));
    else if (chance < 8) tabs.run(reader, () => void sendTurn(play));
    else tabs.run(reader, () => write(play));
    await wait(below(3) ? below(300) : below(3000));
  }

  lose(0);
  open.forEach(close);
  await wait(20_000);
  // What a browser has noted comes with its next visit.
  for (const storage of browsers) {
    const tab = come(storage);
    for (const { id } of saves) {
      await wait(5000);
      tabs.run(tab, () => void openConversation(tab.play, id));
    }
    await wait(20_000);
    close(tab);
    await wait(5000);
  }
  const standing = saves.map(save => {
    const played = new Set(save.turns.map(turn => turn.replicaRequest));
    const unsent = linesOf(save).map(line => withoutPlayed(line, request => played.has(request)).words);
    return [...unsent, ...save.turns.map(turn => turn.action)].join();
  });
  return typed.flatMap(({ words, save }) => {
    const counts = standing.map(text => text.split(words).length - 1);
    return saves.every(({ id }, at) => counts[at] === Number(id === save)) ? [] : `${words} in ${save}: ${counts}`;
  });
}

/** Two conversations with a world, and what a browser has around their pages. */
function connect(next: () => number) {
  const book = smallBook({ nodes: [{ id: "quay", title: "码头", text: "雾。", choices: [] }] });
  const saves = ["a", "b"].map(id => smallSave(["雾。"], { id, book }));
  const service = playWindow({ books: [book], saves });
  service.connect();
  let lost = 0;
  vi.useFakeTimers({ now: 1_800_000_000_000, toFake: ["setTimeout", "clearTimeout", "Date"] });
  const { setTimeout: start } = globalThis;
  vi.stubGlobal("setTimeout", (task: () => void, ms?: number) => {
    const tab = ownTab();
    return start(() => tab?.isGone || tabs.run(tab, task), ms);
  });

  const pass = (ms: number) => new Promise<void>(done => start(done, ms));
  service.answer = () => pass(3000 * next()).then(() => "雾散了。");
  async function travel(tab?: Tab): Promise<void> {
    const isLost = next() < lost;
    await pass(next() < 0.75 ? 50 * next() : 900 * next());
    if (tab?.isGone) await new Promise(() => {});
    if (isLost) throw new TypeError("Failed to fetch");
  }
  vi.stubGlobal("fetch", async (address: string, { method = "GET", body = "{}", signal }: Asked) => {
    const tab = ownTab();
    // What is under way arrives also when its page has gone.
    await travel();
    const { pathname, searchParams } = new URL(address.replace("/api", ""), "http://site");
    const fields = JSON.parse(body);
    const ask = (): Promise<unknown> =>
      method === "GET" ? service.get(pathname, Object.fromEntries(searchParams)) : service.post(pathname, fields);
    const answer =
      pathname === "/apps/chat-messages"
        ? (await service.play(fields)).map(lineOf).join("")
        : JSON.stringify(await ask().then(succeeded, failed));
    await travel(tab);
    signal?.throwIfAborted();
    return answerOf(answer);
  });

  const storage = {
    getItem: (name: string) => ownTab().storage.get(name) ?? null,
    setItem: (name: string, value: string) => void ownTab().storage.set(name, value),
    removeItem: (name: string) => void ownTab().storage.delete(name),
  };
  const ownKeys = () => [...ownTab().storage.keys()];
  const getOwnPropertyDescriptor = () => ({ enumerable: true, configurable: true });
  vi.stubGlobal("localStorage", new Proxy(storage, { ownKeys, getOwnPropertyDescriptor }));

  const holders = new Map<string, Tab>();
  async function request(name: string, { ifAvailable }: LockOptions, task: (lock: object | null) => Promise<void>) {
    const tab = ownTab();
    const isHeld = () => holders.get(name)?.isGone === false;
    if (ifAvailable && isHeld()) return task(null);
    while (isHeld()) await new Promise<void>(done => setTimeout(done, 1000));
    holders.set(name, tab);
    await task({});
    holders.delete(name);
  }
  vi.stubGlobal("navigator", { locks: { request } });
  return {
    saves,
    wait: (ms: number) => vi.advanceTimersByTimeAsync(ms),
    /** This share of all requests and answers. */
    lose: (share: number) => void (lost = share),
    come(storage: Tab["storage"]): Tab {
      const tab: Tab = { storage, play: createPlay({ id: book.id, isPreview: false }), leave() {}, isGone: false };
      tabs.run(tab, () => (tab.leave = beginVisit(tab.play)));
      return tab;
    },
  };
}

interface Asked {
  method?: string;
  body?: string;
  signal?: AbortSignal;
}

const lineOf = (event: StreamEvent) => `data: ${JSON.stringify(event)}\n\n`;
const succeeded = (data: unknown) => ({ code: 0, data });
const failed = (error: Error) => ({ code: 400, msg: error.message });

/** Read at once: a real one takes moments that the clock of the test doesn't know. */
function answerOf(text: string): Response {
  const pieces = [new TextEncoder().encode(text)];
  const read = async () => ({ value: pieces[0], done: !pieces.shift() });
  return { ok: true, json: async () => JSON.parse(text), body: { getReader: () => ({ read }) } } as unknown as Response;
}

/** From 0 to 1, and the same ones for the same seed. */
function numbersFrom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
