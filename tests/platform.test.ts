import { execFileSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { findBrowser } from "../desktop/platform/find-browser.js";
import { createPlatform } from "../desktop/platform/platform";
import type { AppWindow, Download, Platform, WindowOptions } from "../desktop/platform/types";
import type { OpenWindow } from "../desktop/platform/window";
import { removeProfile, until } from "./harness";
import { openOutsideWorld } from "./outside-world";

const HOME = "ltxy://app/index.html";
const html = { "Content-Type": "text/html; charset=utf-8" };
const dataFolder = mkdtempSync(join(tmpdir(), "platform-"));
let platform: Platform;
let main: OpenWindow;
let microphoneAnswer = true;

beforeAll(async () => {
  platform = await startPlatform();
  main = await openWindow({ askBeforeClose: () => true, allowMicrophone: async () => microphoneAnswer });
});

afterAll(async () => {
  await platform.stop();
  await removeProfile(dataFolder);
});

async function startPlatform(): Promise<Platform> {
  const started = createPlatform({
    browser: findBrowser() ?? "",
    dataFolder,
    appName: "澜庭汐屿",
    extensionFolder: join(import.meta.dirname, "../desktop/platform/extension"),
    headless: true,
    extraFlags: ["--use-fake-device-for-media-stream"],
  });
  const policy = "default-src 'self'; script-src 'self'; frame-src 'self' ltxy-widget:";
  started.schemes.handle("ltxy://app", ({ url, headers }) => {
    if (url.pathname === "/ticks")
      return { headers: { "Content-Type": "text/event-stream" }, body: Readable.from(ticks()) };
    if (url.pathname === "/video" && headers.range === "bytes=2-4") return { status: 206, body: "cde" };
    return { headers: { ...html, "Content-Security-Policy": policy }, body: "<title>澜庭汐屿</title>" };
  });
  started.schemes.handle("ltxy-widget://view", () => ({
    headers: {
      ...html,
      "Content-Security-Policy": "sandbox allow-scripts; script-src 'unsafe-inline'; frame-ancestors ltxy://app",
    },
    body: "<script>parent.postMessage([origin, typeof desktop], '*')</script>",
  }));
  started.schemes.handle("ltxy-site://app", () => ({ headers: html, body: "" }), "free");
  started.handle("test:echo", (_request, ...args) => args);
  started.handle("test:sender", ({ window, frame }) => ({ window: window.id, ...frame }));
  started.handle("test:fail", () => {
    throw new Error("页面未就绪。");
  });
  started.handle("test:read", () => hasRead());
  started.handle("test:late", (_request, value) => pause(600, value));
  await started.start({ title: "澜庭汐屿", width: 1440, height: 940 });
  return started;
}

/** The next one is written when the page has read the last. */
let hasRead = () => {};
async function* ticks(): AsyncGenerator<string> {
  for (let tick = 0; tick < 3; tick++) {
    yield `data: ${tick}\n\n`;
    await new Promise<void>(done => (hasRead = done));
  }
}

async function openWindow(options: Partial<WindowOptions> = {}, url = HOME): Promise<OpenWindow> {
  const requests = {
    echo: "test:echo",
    sender: "test:sender",
    fail: "test:fail",
    late: "test:late",
    read: "test:read",
  };
  const bridge = { bridge: "desktop", requests, events: { onTick: "test:tick" } };
  const window = (await platform.open({ home: url, width: 1200, height: 800, bridge, ...options })) as OpenWindow;
  await window.load(url);
  await window.show();
  return window;
}

const run = (window: OpenWindow, code: string, options = {}) =>
  window.page.evaluate(`(async () => { ${code} })()`, options);

const nextEvent = (window: AppWindow, event: "close" | "closed" | "crashed" | "navigated" | "popup") =>
  new Promise<unknown>(done => window.once(event, (...args: unknown[]) => done(args[0])));

test("a page runs in a secure context, in the dark scheme", async () => {
  expect(await run(main, "return [isSecureContext, typeof crypto.subtle]")).toEqual([true, "object"]);
  expect(await run(main, "return matchMedia('(prefers-color-scheme: dark)').matches")).toBe(true);
});

test("a request carries its true sender, and a failure its channel", async () => {
  const other = await openWindow({}, "ltxy://app/other.html?a#b");
  expect(await run(main, "return desktop.sender()")).toEqual({ window: main.id, url: HOME, isMain: true });
  const sender = { window: other.id, url: "ltxy://app/other.html?a#b", isMain: true };
  expect(await run(other, "return desktop.sender()")).toEqual(sender);
  expect(await run(main, "return desktop.fail().catch(error => error.message)")).toBe(
    "Error invoking remote method 'test:fail': Error: 页面未就绪。",
  );
  await other.destroy();
});

test("a frame reaches no channel, and neither does the page's own way into one", async () => {
  const found = await run(
    main,
    `const frame = document.createElement("iframe");
     const loaded = new Promise(done => frame.onload = done);
     frame.src = "/frame.html";
     document.body.append(frame);
     await loaded;
     const scope = frame.contentWindow;
     const ways = Object.getOwnPropertyNames(scope).filter(name => /^(host|desktop)/.test(name));
     frame.remove();
     return ways;`,
  );
  expect(found).toEqual([]);
});

test("large texts, lists and bytes cross whole in both directions, several at once", async () => {
  const same = await run(
    main,
    `const text = "字a😀".repeat(700_000), picture = "data:image/png;base64," + "QUJD".repeat(800_000);
     const bytes = crypto.getRandomValues(new Uint8Array(60_001));
     const turns = Array.from({ length: 5000 }, (_, at) => "潮😀\\n".repeat(at % 40));
     const send = async number => {
       const [back] = await desktop.echo({ number, list: [text, { picture }, turns], bytes });
       return back.number === number && back.list[0] === text && back.list[1].picture === picture &&
         String(back.list[2]) === String(turns) && String(back.bytes) === String(bytes);
     };
     return Promise.all([1, 2, 3].map(send));`,
  );
  expect(same).toEqual([true, true, true]);
});

test("events arrive in order, though a large one has to be fetched", async () => {
  await run(main, "globalThis.seen = []; desktop.onTick(tick => seen.push(tick.length))");
  for (const length of [1, 300_000, 2]) main.tell("test:tick", "x".repeat(length));
  await until(async () => (await run(main, "return seen.length")) === 3);
  expect(await run(main, "return seen")).toEqual([1, 300_000, 2]);
});

test("closing is asked, reloading isn't", async () => {
  const events: string[] = [];
  for (const name of ["close", "navigating", "navigated"] as const) main.on(name, () => events.push(name));
  void main.page.send("Page.close").catch(() => {});
  await until(() => events.length > 0);
  expect(events.splice(0)).toEqual(["close"]);
  expect(main.isClosed).toBe(false);
  await reload("");
  expect(events).toEqual(["navigating", "navigated"]);
});

test("an answer doesn't reach a later document", async () => {
  await reload("");
  await reload("void desktop.late('old');");
  expect(await run(main, "return desktop.late('new')")).toBe("new");
});

async function reload(first: string): Promise<void> {
  const navigated = nextEvent(main, "navigated");
  await run(main, `${first} location.reload()`);
  await navigated;
  await until(async () => (await run(main, "return typeof desktop").catch(() => "")) === "object");
}

test("a page stays at its address", async () => {
  for (const address of ["https://example.com/", "/other.html", "about:blank"]) {
    await run(main, `location.href = "${address}"`).catch(() => {});
    await pause(300);
    await until(() => main.url === HOME);
  }
});

test("a page opens no window, but the host hears of it", async () => {
  const popup = nextEvent(main, "popup");
  expect(await run(main, "return String(window.open('/studio'))", { userGesture: true })).toBe("null");
  expect(await popup).toBe("ltxy://app/studio");
});

test("each partition stores for itself, also over a restart", async () => {
  const visit = async (partition: string) => {
    platform.schemes.handle("ltxy-site://app", () => ({ headers: html, body: "" }), partition);
    const window = await openWindow({ partition }, "ltxy-site://app/play/1");
    const visits = await run(window, `return localStorage.visits = (localStorage.visits ?? "") + "${partition}"`);
    await window.destroy();
    return visits;
  };
  expect([await visit("a"), await visit("b"), await visit("a")]).toEqual(["a", "b", "aa"]);
  await platform.stop();
  platform = await startPlatform();
  main = await openWindow({ askBeforeClose: () => true, allowMicrophone: async () => microphoneAnswer });
  expect(await visit("a")).toBe("aaa");
});

test("a streamed body arrives as it is written, and a part of a file as a part", async () => {
  const pieces = await run(
    main,
    `const reader = (await fetch("/ticks")).body.getReader();
     let pieces = 0;
     for (; !(await reader.read()).done; pieces++) await desktop.read();
     return pieces;`,
  );
  expect(pieces).toBe(3);
  const part = `const reply = await fetch("/video", { headers: { Range: "bytes=2-4" } }); return [reply.status, await reply.text()]`;
  expect(await run(main, part)).toEqual([206, "cde"]);
});

test("a widget's frame has neither an origin nor a bridge", async () => {
  const address = platform.schemes.toPage("ltxy-widget://view/1");
  const told = await run(
    main,
    `const told = new Promise(done => addEventListener("message", event => done(event.data)));
     document.body.append(Object.assign(document.createElement("iframe"), { src: "${address}" }));
     return told;`,
  );
  expect(told).toEqual(["null", "undefined"]);
});

test("no page reaches the network", async () => {
  const open = await openWindow({ partition: "free" }, "ltxy-site://app/");
  const { web, packets, heard, close } = await openOutsideWorld();
  const outcomes = await run(
    open,
    `const fails = promise => promise.then(() => "reached", () => "refused");
     const socket = new WebSocket("ws://${web}/");
     const peer = new RTCPeerConnection({ iceServers: [{ urls: "stun:${packets}" }] });
     peer.createDataChannel("x");
     await peer.setLocalDescription();
     await new Promise(done => setTimeout(done, 1500));
     return Promise.all([
       fails(fetch("http://${web}/", { mode: "no-cors" })),
       fails(fetch("https://${web}/", { mode: "no-cors" })),
       fails(fetch("file:///etc/hostname")),
       fails(new Promise((done, fail) => { socket.readyState === 3 ? fail() : done() })),
     ]);`,
  );
  close();
  expect(outcomes).toEqual(["refused", "refused", "refused", "refused"]);
  expect(heard).toEqual([]);
  await open.destroy();
});

test("recording sound asks each time; a camera is never given", async () => {
  const record = (constraints: object) =>
    run(
      main,
      `return navigator.mediaDevices.getUserMedia(${JSON.stringify(constraints)}).then(async stream => {
         await new Promise(done => setTimeout(done, 300));
         const state = stream.getTracks()[0].readyState;
         stream.getTracks().forEach(track => track.stop());
         return state;
       }, error => error.name)`,
    );
  microphoneAnswer = true;
  expect(await record({ audio: true })).toBe("live");
  expect(await record({ audio: true, video: true })).toBe("NotAllowedError");
  microphoneAnswer = false;
  expect(await record({ audio: true })).toBe("NotAllowedError");
});

test("a dropped file never replaces the page, and still reaches file fields", async () => {
  const outcome = await run(
    main,
    `const file = new DataTransfer(), text = new DataTransfer();
     file.items.add(new File(["x"], "a.ltworld"));
     text.setData("text/plain", "x");
     const isPrevented = (target, dataTransfer) => {
       document.body.append(target);
       return !target.dispatchEvent(new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer }));
     };
     const field = Object.assign(document.createElement("input"), { type: "file" });
     return [isPrevented(document.createElement("div"), file), isPrevented(field, file), isPrevented(document.createElement("textarea"), text)];`,
  );
  expect(outcome).toEqual([true, false, false]);
});

test("a further window appears in its own size, not in that of the first", async () => {
  const window = (await platform.open({ home: HOME, width: 500, height: 400 })) as OpenWindow;
  expect(await window.placement.read()).toMatchObject({ width: 500, height: 400 });
  await window.destroy();
});

test("a window knows its size, zoom and full screen", async () => {
  const window = await openWindow({ minWidth: 700, minHeight: 500, partition: "free" }, "ltxy-site://app/");
  await window.placement.set({ width: 400, height: 300 });
  await until(async () => (await window.placement.read()).width === 700);
  await window.setZoom(1.25);
  await until(async () => (await run(window, "return devicePixelRatio")) === 1.25);
  // Whoever changes their mind at once gets what they wanted last.
  await Promise.all([1.5, 1.25].map(window.setZoom));
  await until(async () => (await run(window, "return devicePixelRatio")) === 1.25);
  const changes: boolean[] = [];
  window.on("fullscreen", active => changes.push(active));
  await window.setFullscreen(true);
  expect(await window.isFullscreen()).toBe(true);
  await window.setFullscreen(false);
  await until(() => changes.length === 2);
  expect(changes).toEqual([true, false]);
  await window.setFullscreen(true);
  await window.minimize();
  expect((await window.placement.read()).windowState).toBe("minimized");
  await window.destroy();
});

test("a window's smallest size never reaches beyond the screen", async () => {
  const window = await openWindow({ minHeight: 5000, partition: "free" }, "ltxy-site://app/");
  await window.placement.set({ height: 300 });
  await until(async () => ((await window.placement.read()).height ?? 0) > 300);
  expect((await window.placement.read()).height).toBeLessThanOrEqual(
    Number(await run(window, "return screen.availHeight")),
  );
  await window.destroy();
});

test("a message box gives the button, and Escape or closing stand for cancel", async () => {
  const boxes = () => platform.windows().filter(window => window !== main) as OpenWindow[];
  const cases: [act: (box: OpenWindow) => Promise<unknown>, answer: number][] = [
    [box => box.page.evaluate("document.querySelectorAll('button')[1].click()"), 1],
    [box => box.page.evaluate("dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))"), 0],
    [box => box.destroy(), 0],
  ];
  for (const [act, expected] of cases) {
    const answer = platform.ask({ message: "删除《<b>雨夜</b>》？", buttons: ["取消", "删除"], cancel: 0 });
    // Its buttons are there before they can be pressed.
    const isReady = "document.readyState === 'complete' && document.hasFocus()";
    const asks = `${isReady} && document.body.innerText.includes('删除《<b>雨夜</b>》？')`;
    await until(async () => (await boxes()[0]?.page.evaluate(asks)) === true);
    const box = boxes()[0] as OpenWindow;
    const fits = "document.querySelector('main').offsetHeight === innerHeight";
    await until(async () => (await box.page.evaluate(fits)) === true);
    // A desktop may give it back the size from before.
    await box.placement.set({ height: 120 });
    await until(async () => (await box.page.evaluate(fits)) === true);
    await act(box);
    expect(await answer).toBe(expected);
  }
});

test("a question comes back before the window that somebody has turned to", async () => {
  const answer = platform.ask({ message: "离开？", buttons: ["留下"], cancel: 0 });
  const findBox = () => platform.windows().find(window => window !== main) as OpenWindow | undefined;
  await until(async () => (await findBox()?.page.evaluate("document.hasFocus()")) === true);
  const sent = vi.spyOn((findBox() as OpenWindow).page, "send");
  for (const times of [1, 2]) {
    await until(async () => {
      // Without a screen all windows have the focus at once.
      await main.page.evaluate("dispatchEvent(new Event('focus'))");
      return sent.mock.calls.filter(([method]) => method === "Page.bringToFront").length >= times;
    });
  }
  await findBox()?.destroy();
  expect(await answer).toBe(0);
});

test("over a window that was pushed aside a question still comes, and in sight", async () => {
  const { left, top } = await main.placement.read();
  await main.placement.set({ left: 1800 });
  const answer = platform.ask({ message: "离开？", buttons: ["留下"], cancel: 0 });
  const findBox = () => platform.windows().find(window => window !== main) as OpenWindow | undefined;
  const isSeen = "document.hasFocus() && screenX >= 0 && screenX + outerWidth <= screen.width";
  await until(async () => (await findBox()?.page.evaluate(isSeen)) === true);
  await findBox()?.destroy();
  expect(await answer).toBe(0);
  await main.placement.set({ left, top });
});

// Windows has no program that finds a process by its arguments.
test.skipIf(process.platform === "win32")(
  "windows open also after the system has ended the process that opens them",
  async () => {
    const processes = execFileSync("pgrep", ["-f", `${dataFolder}/.*--extension-process`], { encoding: "utf8" });
    for (const id of processes.trim().split("\n")) process.kill(Number(id), "SIGKILL");
    await pause(1000);
    await (await openWindow()).destroy();
  },
);

test("the browser's own file dialog gives the real path", async () => {
  const page = main.page as unknown as {
    send(command: string, params: object): Promise<void>;
    on: typeof main.page.on;
  };
  await page.send("Page.setInterceptFileChooserDialog", { enabled: true });
  page.on("Page.fileChooserOpened" as never, ({ backendNodeId }: { backendNodeId: number }) => {
    void page.send("DOM.setFileInputFiles", { files: [import.meta.filename], backendNodeId });
  });
  expect(await platform.pickFile(["ts"])).toBe(import.meta.filename);
});

test("a page with unsaved work is left only when the user agrees", async () => {
  const answers: boolean[] = [];
  let asked = 0;
  const askBeforeLeaving = async () => {
    asked++;
    await until(() => answers.length > 0);
    return answers.shift() ?? false;
  };
  const allowNavigation = (url: string, isMain: boolean) => !isMain || url.includes("/other");
  const window = await openWindow({ askBeforeLeaving, allowNavigation });
  const isUnsaved = window.hasUnsavedWork();
  // The host stands still, as it does while a slow disk writes.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 3200);
  expect(await isUnsaved).toBe(false);
  const type = "globalThis.typed = 1; onbeforeunload = event => event.preventDefault();";
  await run(window, type);
  expect(await window.hasUnsavedWork()).toBe(true);

  const userCloses = () => void window.page.send("Page.close").catch(() => {});
  userCloses();
  await until(() => asked === 1);
  userCloses();
  await pause(200);
  answers.push(false);
  await until(() => answers.length === 0);
  expect(await run(window, "return typed")).toBe(1);
  expect(asked).toBe(1);

  await run(window, "location.href = '/other'");
  await until(() => asked === 2);
  expect(await run(window, "return typed")).toBe(1);
  answers.push(true);
  await until(() => window.url.endsWith("/other"));

  await run(window, type);
  await window.load("ltxy://app/other/2");
  expect(asked).toBe(2);
  await run(window, type);
  answers.push(false, true);
  expect([await window.close(), await window.close(), window.isClosed]).toEqual([false, true, true]);
});

test("a file that a page has made is handed over under its name; others can't be downloaded", async () => {
  const taken: [name: string, size: number, start: string][] = [];
  const takeDownload = async ({ name, path, size }: Download) => {
    taken.push([name, size, path && readFileSync(path, "utf8").slice(0, 6)]);
  };
  const window = await openWindow({ takeDownload });
  const offer = (to: OpenWindow, address: string, name: string) =>
    run(to, `Object.assign(document.createElement("a"), { href: ${address}, download: "${name}" }).click()`);
  await offer(window, '"data:text/plain,%E9%9B%BE%E6%B8%AF"', "第一章：雾.txt");
  await until(() => taken.length === 1);
  // Of two texts at once, the browser would write both into one file, and lose the first with the refused one.
  await offer(window, '"/video"', "影像.txt");
  await offer(main, '"data:,x"', "别处.txt");
  await offer(window, 'URL.createObjectURL(new Blob(["潮", "x".repeat(2 ** 26 - 3)]))', "潮声 📖.ltworld");
  await until(() => taken.length === 2);
  expect(taken).toEqual([
    ["第一章：雾.txt", 6, "雾港"],
    ["潮声 📖.ltworld", 2 ** 26, "潮xxxxx"],
  ]);
  const folder = join(dataFolder, "web", "downloads");
  await until(() => readdirSync(folder).length === 0);
  // Nobody waits for a file that the browser couldn't write.
  rmSync(folder, { recursive: true });
  writeFileSync(folder, "");
  await offer(window, '"data:,x"', "没有地方.txt");
  await until(() => taken.length === 3);
  expect(taken.at(-1)).toEqual(["没有地方.txt", 0, ""]);
  rmSync(folder);
  await window.destroy();
});

test("a maximised window knows its normal size", async () => {
  const window = await openWindow({ width: 900, height: 700 });
  await window.maximize();
  expect([await window.isMaximized(), await window.normalSize()]).toEqual([true, { width: 900, height: 700 }]);
  await window.destroy();
});

test("a crashed or hanging page can be closed", async () => {
  const crashing = await openWindow();
  const crashed = nextEvent(crashing, "crashed");
  void crashing.page.send("Page.crash").catch(() => {});
  await crashed;
  await crashing.destroy();
  const hanging = await openWindow({ askBeforeClose: () => true });
  void run(hanging, "while (true);").catch(() => {});
  await hanging.destroy();
  expect(platform.windows()).toEqual([main]);
});
