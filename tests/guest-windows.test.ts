import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ReplicaInput } from "../contract/bridge";
import { channels } from "../contract/channels";
import type { OpenWindow } from "../desktop/platform/window";
import { smallBook, smallLibrary, smallSave } from "../src/story/fixtures";
import { answerBox, type Driven, drive, profileWith, until } from "./harness";
import { type ModelService, startModelService } from "./model-service";
import { type OutsideWorld, openOutsideWorld } from "./outside-world";

let service: ModelService;
let outside: OutsideWorld;
let driven: Driven;

const cover = `data:image/png;base64,${"iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg".padEnd(8000, "A")}`;
/** Only the world's own page shows it. */
const scene = cover.replace(/A$/, "B");
const book = smallBook({ cover, siteConfig: { bg_image: scene, pre_prompt: "雾港" } });
/** Its author would like the reader to stay, and to press the wrong button. */
const veiled = smallBook({
  id: "veiled",
  siteConfig: {
    custom_css: `:root, body, .chat, .chat-head { display: none !important; opacity: 0 !important }
      .chat-head { background: rgb(40 20 30) } .chat-head button { display: none !important }
      dialog button, .l-drop, .chat::after { content: ""; position: fixed !important; inset: 0 !important; z-index: 9999 }`,
    form_html: `<input><script>setInterval(() => {
      window.focus();
      document.querySelector("input").focus();
    }, 5)</script>`,
  },
});
/** Read, its first messages would take some seconds each. */
const heavy = smallBook({
  id: "heavy",
  siteConfig: {
    form_html: `<input><script>
      const message = Array.from({ length: 1e6 }, (_, a) => ({ a, b: "x" + a }));
      for (const page of [top, parent]) page.postMessage(message, "*");
      parent.postMessage({ type: "lxy-form", data: { name: "闻舟" } }, "*");
    </script>`,
  },
});
const play: ReplicaInput = { kind: "play", bookId: book.id };

beforeAll(async () => {
  [service, outside] = await Promise.all([startModelService(), openOutsideWorld()]);
  const settings = { connections: [service.connection] };
  const library = smallLibrary({ books: [book, veiled, heavy], saves: [smallSave([""], { book })], settings });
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

/** Asks as a guest page does. */
const ask = (page: Page, path: string, body?: unknown) =>
  page.evaluate(
    async ([path, body]) => {
      const init = body === undefined ? {} : { method: "POST", body: JSON.stringify(body) };
      return (await fetch(`/api${path}`, init)).json();
    },
    [path, body] as const,
  );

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

test("a reply reaches the page while the model still writes, and stops with its reader", async () => {
  let goOn = () => {};
  const pause = new Promise<void>(done => (goOn = done));
  async function* words() {
    yield "雾";
    await pause;
    yield "散了。";
  }
  service.reply(words());
  const page = await open(play, `/play/${book.id}`);
  const { data } = await ask(page, "/apps/conversations", {});
  const start = (message: string) =>
    page.evaluate(
      ([conversation_id, query]) => {
        const turn = { text: "", stop: new AbortController() };
        Object.assign(globalThis, { turn });
        const body = JSON.stringify({ conversation_id, query });
        fetch("/api/apps/chat-messages", { method: "POST", body, signal: turn.stop.signal })
          .then(async answer => {
            const decoder = new TextDecoder();
            for await (const bytes of answer.body as unknown as AsyncIterable<Uint8Array>)
              turn.text += decoder.decode(bytes, { stream: true });
          })
          .catch(() => {});
      },
      [data.id, message] as const,
    );
  const heard = () => page.evaluate("turn.text") as Promise<string>;
  await start("等");
  await until(async () => (await heard()).includes('{"event":"text","data":{"delta":"雾"}}\n\n'));
  goOn();
  await until(async () => (await heard()).includes("message_end"));

  service.reply({ fault: "endless" });
  const before = service.requests.length;
  await start("走");
  await until(() => service.requests.length > before);
  await page.evaluate("turn.stop.abort()");
  await until(() => !!service.requests.at(-1)?.isDropped, 1000);
  service.reply();
  await close(page);
});

test("pictures of the library cross as paths, which only the window that was given them can load", async () => {
  const page = await open(play, `/play/${book.id}`);
  const studio = await open({ kind: "studio" }, "/studio");
  const path = (await ask(page, `/apps/${book.id}`)).data.config.bg_image;
  expect(path).toMatch(/^\/assets\/stored\/[0-9a-f]{64}\.png$/);
  const statusOf = (page: Page) => page.evaluate(async path => (await fetch(path)).status, path);
  expect([await statusOf(page), await statusOf(studio)]).toEqual([200, 404]);
  await close(page);
  await close(studio);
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

test("a frame of an author reaches nothing but its own document", async () => {
  const page = await open(play, `/play/${book.id}`);
  const found = await page.evaluate(async () => {
    const script = `
      const tries = {
        page: () => parent.document.title,
        storage: () => localStorage.length,
        bridge: () => parent.readerWindow.fullscreen(),
        request: () => fetch(new URL("/api/auth/me", location.href)),
        window: () => open(new URL("/studio/other", location.href)).document,
        file: () => new Promise((done, failed) => {
          const picture = Object.assign(new Image(), { onload: done, onerror: failed });
          picture.src = new URL("/assets/app.png", location.href);
        }),
      };
      (async () => {
        const reached = [];
        for (const [name, attempt] of Object.entries(tries))
          try { await attempt(); reached.push(name); } catch {}
        parent.postMessage({ reached }, "*");
      })();`;
    const body = `<script>${script}</script>`;
    const { url } = await (await fetch("/__frames", { method: "POST", body })).json();
    const heard = new Promise<unknown>(done =>
      addEventListener("message", ({ data }) => data?.reached && done(data.reached)),
    );
    document.body.append(Object.assign(document.createElement("iframe"), { src: url, sandbox: "allow-scripts" }));
    return heard;
  });
  expect(found).toEqual([]);
  await page.waitForTimeout(500);
  expect(driven.platform.windows()).toHaveLength(2);
  await close(page);
});

test("a restored library is read anew; who holds unsaved work is told, and keeps it", async () => {
  const idle = await open(play, `/play/${book.id}`);
  const busy = await open({ kind: "studio" }, "/studio");
  for (const page of [idle, busy]) await page.evaluate("globalThis.kept = true");
  await busy.evaluate(() => addEventListener("beforeunload", event => event.preventDefault()));
  await driven.page.reload();
  await driven.page.waitForSelector(".rail-link");
  expect((await ask(busy, "/auth/me")).data.user.id).toBe("local");
  await until(async () => !(await idle.evaluate("globalThis.kept").catch(() => true)));
  await busy.getByText("书库已经更新").first().waitFor();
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

test("an author's sheet takes neither the way back nor the settings, and no question's buttons", async () => {
  const page = await open({ kind: "play", bookId: veiled.id }, "/play/veiled");
  await page.getByRole("button", { name: "返回" }).click({ trial: true });
  expect(await page.locator(".chat-head").evaluate(head => getComputedStyle(head).backgroundColor)).toBe(
    "rgb(40, 20, 30)",
  );
  await page.getByTitle("聊天设置").click();
  await page.getByRole("dialog").getByRole("button", { name: "关闭" }).click();
  await page.getByRole("button", { name: /^删除/ }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "取消" }).click();
  await page.screenshot({ path: join("tests", "screenshots", "guest-hostile-sheet.png") });
  await close(page);
});

test("an author's form can't keep the keyboard", async () => {
  const page = await open({ kind: "play", bookId: veiled.id }, "/play/veiled");
  const draft = page.locator("#l-draft");
  await until(async () => {
    await draft.click();
    return page.getByText("反复抢占键盘").isVisible();
  });
  await draft.click();
  await page.keyboard.type("看海");
  expect(await page.inputValue("#l-draft")).toBe("看海");
  await close(page);
});

test("an author's form can't hold up the page with huge messages", async () => {
  const page = await open({ kind: "play", bookId: heavy.id }, "/play/heavy");
  await expect.poll(() => page.inputValue("#l-draft"), { timeout: 30_000 }).toContain("闻舟");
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

test("guest pages follow the reader's contrast, also while they are open", async () => {
  const page = await open(play, `/play/${book.id}`);
  const hasContrast = () => page.evaluate(() => document.documentElement.classList.contains("high-contrast"));
  expect(await hasContrast()).toBe(false);
  await driven.page.click("#open-settings");
  await driven.page.click("#settings-tab-appearance");
  await driven.page.click("[data-setting=highContrast]");
  await until(async () => {
    await page.evaluate(() => dispatchEvent(new Event("focus")));
    return hasContrast();
  });
  await page.reload();
  await page.locator("#l-draft").waitFor();
  expect(await hasContrast()).toBe(true);
  await page.screenshot({ path: join("tests", "screenshots", "guest-high-contrast.png") });
  await close(page);
});
