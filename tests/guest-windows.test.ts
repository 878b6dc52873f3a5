import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { ReplicaInput } from "../contract/bridge";
import { channels } from "../contract/channels";
import type { Conversation, PlayConfig } from "../contract/play";
import type { OpenWindow } from "../desktop/platform/window";
import { sound } from "../stand-in/model-answers";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { answerBox, type Driven, drive, profileWith, say, until } from "./harness";
import { ask } from "./homes";
import { type OutsideWorld, openOutsideWorld } from "./outside-world";

let service: ModelService;
let outside: OutsideWorld;
let driven: Driven;

const cover = `data:image/png;base64,${"iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg".padEnd(8000, "A")}`;
/** Only the world's own page shows it. */
const scene = cover.replace(/A$/, "B");
const book = smallBook({ cover, siteConfig: { bg_image: scene, pre_prompt: "雾港" } });
/** Its author would like the reader to stay. */
const veiled = smallBook({
  id: "veiled",
  siteConfig: {
    custom_css: `:root, body, header { display: none !important }
      .chat::after { content: ""; position: fixed !important; inset: 0 !important; z-index: 9999 }`,
  },
});
/** Its form tells whether it could sing. */
const singing = smallBook({
  id: "singing",
  siteConfig: {
    form_html: `<input><script>
      const tell = name => parent.postMessage({ type: "lxy-form", data: { name } }, "*");
      new Audio("data:audio/wav;base64,${sound("潮").toString("base64")}").play().then(() => tell("唱了"), error => tell(error.name));
    </script>`,
  },
});
const play: ReplicaInput = { kind: "play", bookId: book.id };

beforeAll(async () => {
  [service, outside] = await Promise.all([startModelService(), openOutsideWorld()]);
  const settings = { connections: [service.connection] };
  const library = smallLibrary({ books: [book, veiled, singing], saves: [smallSave([""], { book })], settings });
  driven = await drive({ profile: profileWith(library) });
});
afterAll(async () => {
  await driven?.remove();
  await service?.close();
  outside?.close();
});

async function open(input: ReplicaInput, address: string): Promise<Page> {
  await driven.page.evaluate(input => desktop.openReplica(input), input);
  return driven.guestPage(address);
}

const close = async (page: Page) => {
  await page.evaluate(() => location.assign("/__return"));
  await until(() => page.isClosed());
};

test("a world has one window, each of its saves another, and every window its own storage for good", async () => {
  const world = await open(play, `/play/${book.id}`);
  const count = driven.platform.windows().length;
  await driven.page.evaluate(input => Promise.all([desktop.openReplica(input), desktop.openReplica(input)]), play);
  expect(driven.platform.windows()).toHaveLength(count);
  await world.evaluate(() => localStorage.setItem("mark", "world"));
  const { origin } = new URL(world.url());
  await close(world);

  const save = await open({ ...play, saveId: "save" }, `/play/${book.id}`);
  expect(new URL(save.url()).origin).not.toBe(origin);
  expect(await save.evaluate(() => localStorage.getItem("mark"))).toBeNull();
  await close(save);
  const again = await open(play, origin);
  expect(await again.evaluate(() => localStorage.getItem("mark"))).toBe("world");
  await close(again);
});

test("a world that is asked for while its window closes has a new one", async () => {
  const page = await open(play, `/play/${book.id}`);
  const window = driven.platform.windows().at(-1) as OpenWindow;
  const { destroy } = window;
  let again: Promise<void> | undefined;
  window.destroy = async () => {
    again = driven.page.evaluate(input => desktop.openReplica(input), play);
    await pause(100);
    await destroy();
  };
  await close(page);
  await again;
  await close(await driven.guestPage(`/play/${book.id}`));
});

test("whoever asks again for a window that wants to know whether it may close stays there", async () => {
  const page = await open(play, `/play/${book.id}`);
  await page.evaluate("void (onbeforeunload = event => event.preventDefault())");
  void page.close({ runBeforeUnload: true });
  const question = await driven.otherPage("未保存的内容");
  await driven.page.evaluate(input => desktop.openReplica(input), play);
  await until(() => question.isClosed());
  await page.evaluate("void (onbeforeunload = null)");
  await close(page);
});

test("a reply stops with its reader", async () => {
  const page = await open(play, `/play/${book.id}`);
  const { id } = await ask<Conversation>(page, "POST", "/apps/conversations", {});
  service.reply({ fault: "endless" });
  const before = service.requests.length;
  await page.evaluate(id => {
    const stop = new AbortController();
    Object.assign(globalThis, { stop });
    const body = JSON.stringify({ conversation_id: id, query: "走" });
    fetch("/api/apps/chat-messages", { method: "POST", body, signal: stop.signal })
      .then(answer => answer.text())
      .catch(() => {});
  }, id);
  await until(() => service.requests.length > before);
  await page.evaluate("stop.abort()");
  await until(() => !!service.requests.at(-1)?.isDropped);
  service.reply();
  await close(page);
});

test("pictures of the library cross as paths, which only the story's window that was given them can load", async () => {
  const page = await open(play, `/play/${book.id}`);
  const other = await open({ kind: "play", bookId: veiled.id }, `/play/${veiled.id}`);
  const path = (await ask<{ config: PlayConfig }>(page, "GET", `/apps/${book.id}`)).config.bg_image;
  expect(path).toMatch(/^\/assets\/stored\/[0-9a-f]{64}\.png$/);
  const statusOf = (page: Page) => page.evaluate(async path => (await fetch(path)).status, path);
  expect([await statusOf(page), await statusOf(other)]).toEqual([200, 404]);
  await close(page);
  await close(other);
});

test("a guest page reaches nothing but the application", async () => {
  const page = await open(play, `/play/${book.id}`);
  const other = await open({ kind: "studio" }, "/studio");
  const { web, packets } = outside;
  const strange = [`http://${web}/`, other.url(), driven.page.url(), "file:///etc/passwd"];
  const reached = await page.evaluate(
    async ([strange, packets]) => {
      const reached: string[] = [];
      for (const address of strange) {
        const answer = await fetch(address, { mode: "no-cors" }).catch(() => null);
        if (answer) reached.push(address);
        if (address.startsWith("http")) navigator.sendBeacon(address);
        window.open(address);
        document.body.append(Object.assign(new Image(), { src: address }));
        document.body.append(Object.assign(document.createElement("iframe"), { src: address }));
      }
      const peer = new RTCPeerConnection({ iceServers: [{ urls: `stun:${packets}` }] });
      peer.createDataChannel("x");
      await peer.setLocalDescription();
      await new Promise(done => setTimeout(done, 1000));
      return reached;
    },
    [strange, packets] as const,
  );
  expect(reached).toEqual([]);
  expect(outside.heard).toEqual([]);
  const bridges = `Object.getOwnPropertyNames(globalThis).filter(name => /^(desktop|companion|readerWindow|studioWindow)$/.test(name))`;
  expect([await page.evaluate(bridges), await other.evaluate(bridges)]).toEqual([
    [channels.reader.bridge],
    [channels.studio.bridge],
  ]);
  const pages = driven.platform.windows().length;
  await page.evaluate(() => location.assign("/user"));
  await page.waitForTimeout(300);
  expect([new URL(page.url()).pathname, driven.platform.windows().length]).toEqual([`/play/${book.id}`, pages]);
  await close(page);
  await close(other);
});

test("a restored library is read anew; who holds unsaved work is told, and keeps it", async () => {
  const idle = await open(play, `/play/${book.id}`);
  const busy = await open({ kind: "studio" }, "/studio");
  for (const page of [idle, busy]) await page.evaluate("globalThis.kept = true");
  await busy.evaluate(() => addEventListener("beforeunload", event => event.preventDefault()));
  const comesForward = vi.spyOn(driven.platform.windows()[0] as OpenWindow, "show");
  await driven.page.reload();
  await driven.page.waitForSelector(".rail-link");
  expect(await ask(busy, "GET", "/auth/me")).toMatchObject({ user: { id: "local" } });
  await until(async () => !(await idle.evaluate("globalThis.kept").catch(() => true)));
  await busy.getByText("书库已经更新").first().waitFor();
  // Its loading has put the other window in front of the news.
  await until(() => comesForward.mock.calls.length > 0);
  expect(await busy.evaluate("globalThis.kept")).toBe(true);
  await busy.screenshot({ path: join("tests", "screenshots", "guest-library-changed.png") });
  await close(idle);
  await busy.evaluate(() => location.assign("/__return"));
  await answerBox(await driven.otherPage("未保存的内容"), "离开");
  await until(() => busy.isClosed());
});

test("a page that has crashed starts again; one that crashes again at once is closed", async () => {
  await open(play, `/play/${book.id}`);
  const window = driven.platform.windows().at(-1) as OpenWindow;
  await window.page.evaluate("globalThis.old = true");
  const crash = () => void window.page.send("Page.crash").catch(() => {});
  crash();
  const isNew = () => window.page.evaluate("!globalThis.old && !!document.querySelector('.main > *')");
  await until(async () => !!(await Promise.race([isNew().catch(() => false), pause(1000)])));
  crash();
  await until(() => window.isClosed);
});

test("an author's sheet doesn't take the window's way back", async () => {
  const page = await open({ kind: "play", bookId: veiled.id }, "/play/veiled");
  await page.getByRole("button", { name: "返回" }).click();
  await until(() => page.isClosed());
});

test("an author's form isn't heard unasked", async () => {
  const page = await open({ kind: "play", bookId: singing.id }, `/play/${singing.id}`);
  await expect.poll(() => page.inputValue("#l-draft")).toContain("NotAllowedError");
  await close(page);
});

test("an author's own page can fill the screen, though it has no bridge for it", async () => {
  const page = await open({ kind: "studio" }, "/studio");
  await page.evaluate(() => {
    document.body.onclick = () => void document.documentElement.requestFullscreen();
  });
  await page.mouse.click(200, 300);
  await until(() => page.evaluate(() => document.fullscreenElement !== null));
  await close(page);
});

test("a window asks before it closes in the middle of a reply, then opens where the story stood, and the shelf has it all", async () => {
  const texts = (page: Page) => page.locator(".msg:not(.unfinished) .bubble").allInnerTexts();
  const save = { ...play, saveId: "save" };
  const page = await open(save, `/play/${book.id}`);
  service.reply("门没有锁。");
  await say(page, "敲门");
  // Stored, it ends with what can be done now.
  await page.locator(".msg:not(.unfinished)", { hasText: /门没有锁。\s*上船/ }).waitFor();
  const before = await texts(page);
  service.reply({ fault: "hang" });
  await say(page, "再等一等");
  const half = page.locator(".msg.arriving .bubble:not(:has(.l-waiting))");
  await half.waitFor();
  for (const answer of ["留下", "离开"]) {
    expect([await half.count(), service.requests.at(-1)?.isDropped]).toEqual([1, false]);
    void page.close({ runBeforeUnload: true });
    const question = await driven.otherPage("未保存的内容");
    await answerBox(question, answer);
    await until(() => question.isClosed());
  }
  await until(() => page.isClosed());
  await until(() => service.requests.at(-1)?.isDropped ?? false);
  service.reply();
  const again = await open(save, `/play/${book.id}`);
  await expect.poll(() => texts(again)).toEqual(before);
  await close(again);

  const main = driven.page;
  await main.keyboard.press("Escape");
  await main.click("[data-act=saves-tab]");
  await main.click(".wr-saves [data-act=readLocal][data-id=save]");
  await main.getByText("门没有锁。").waitFor();
});

test("a first encounter goes on in the main window", async () => {
  const page = await open({ kind: "studio" }, "/studio");
  await page.getByText("写第一场相遇").click();
  for (const [place, field] of (await page.locator(".st-encounter :is(input, textarea)").all()).entries())
    await field.fill(`第 ${place} 句`);
  await page.getByRole("button", { name: "预览两条时间线" }).click();
  await page.getByRole("button", { name: "保存草稿并打开剧情编辑器" }).click();
  await until(() => page.isClosed());
  await driven.page.getByText("初遇之前").first().waitFor();
});
