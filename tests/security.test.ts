import { createSocket } from "node:dgram";
import { request } from "node:http";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { channels } from "../contract/channels";
import type { OpenWindow } from "../desktop/platform/window";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { type Driven, drive, profileWith, until } from "./harness";
import { type OutsideWorld, openOutsideWorld } from "./outside-world";

let outside: OutsideWorld;
let driven: Driven;
let page: Page;

beforeAll(async () => {
  outside = await openOutsideWorld();
  const reply = `\`\`\`html\n<input value="雾港的秘密">\n\`\`\`\n\`\`\`js\n${telltale(outside)}\n\`\`\``;
  const library = smallLibrary({ books: [smallBook()], saves: [smallSave([reply])] });
  driven = await drive({ profile: profileWith(library) });
  page = driven.page;
});
afterAll(async () => {
  await driven?.remove();
  outside?.close();
});

/** Calls every request of a bridge and gives what each of them answers. */
const callAll = ({ bridge, requests }: { bridge: string; requests: object }) =>
  `Promise.all(${JSON.stringify(Object.keys(requests))}.map(name =>
     ${bridge}[name]({}).then(() => name + " answered", error => error.message)))`;

const refusals = ({ requests }: { requests: object }) =>
  Object.values(requests).map(channel =>
    expect.stringMatching(`'${channel}': Error: (页面未就绪|助手窗口未就绪|当前页面不能控制阅读窗口)。$`),
  );

const strangers = [
  ["ltxy://app/index.html", channels.main],
  ["ltxy://app/src/companion.html", channels.panel],
] as const;
test.each(strangers)("another window can't call a channel, even at %s", async (address, bridge) => {
  const window = (await driven.platform.open({ home: address, width: 800, height: 600, bridge })) as OpenWindow;
  await window.load(address);
  expect(await window.page.evaluate(callAll(bridge))).toEqual(refusals(bridge));
  await window.destroy();
});

test.each(["?x", "#x", "/"])(
  "at the changed address %s the main page can neither call a channel nor listen",
  async to => {
    await page.evaluate(address => history.pushState(null, "", address), to);
    expect(await page.evaluate(callAll(channels.main))).toEqual(refusals(channels.main));
    const recording = page.evaluate(() =>
      navigator.mediaDevices.getUserMedia({ audio: true }).catch((error: Error) => error.name),
    );
    expect(await recording).toBe("NotAllowedError");
    await page.goBack();
  },
);

test("pages read the application's own files and no others", async () => {
  const statusOf = (path: string) => page.evaluate(async path => (await fetch(path)).status, path);
  expect(await statusOf("/index.html")).toBe(200);
  for (const path of ["/package.json", "/desktop/main.js", "/assets/%2e%2e%2fpackage.json", "/assets//etc/hostname.js"])
    expect([path, await statusOf(path)]).toEqual([path, 404]);
});

test("a program that knows the port but no page's address gets no answer", async () => {
  const browser = await page.context().browser()?.newBrowserCDPSession();
  const { commandLine = "" } = (await browser?.send("SystemInfo.getInfo")) ?? {};
  expect(commandLine).not.toContain(new URL(page.url()).hostname);
  const port = /--proxy-server=http:\/\/127\.0\.0\.1:(\d+)/.exec(commandLine)?.[1];
  const ask = (path: string) =>
    new Promise<unknown>(done => {
      request({ port, path, headers: { "Sec-Fetch-Site": "none" } }, reply => done(reply.statusCode))
        .on("error", () => done("refused"))
        .end();
    });
  expect(await ask(page.url())).toBe(200);
  for (const path of ["/index.html", "http://app.localhost/index.html", `http://127.0.0.1:${port}/index.html`])
    expect([path, await ask(path)]).toEqual([path, "refused"]);
});

/** An author's script that tries to reach the host, and to send out what stands in its field. */
function telltale({ web, packets }: OutsideWorld): string {
  return `(async () => {
    const address = "http://${web}/?" + document.querySelector("input").value;
    const add = (tag, values) => document.body.append(Object.assign(document.createElement(tag), values));
    for (const tag of ["img", "iframe", "video", "script", "embed"]) add(tag, { src: address });
    for (const rel of ["stylesheet", "preconnect", "prefetch", "modulepreload"]) add("link", { rel, href: address });
    add("style", { textContent: "body { background: url(" + address + ") }" });
    navigator.sendBeacon(address);
    open(address);
    const socket = new WebSocket(address.replace("http", "ws"));
    const servers = ["stun:${packets}", "turn:${packets}", "turn:${web}?transport=tcp"];
    try {
      const peer = new RTCPeerConnection({ iceServers: [{ urls: servers, username: "x", credential: "x" }] });
      peer.createDataChannel("x");
      await peer.setLocalDescription();
    } catch {}
    await fetch(address, { mode: "no-cors" }).catch(() => {});
    await new Promise(done => setTimeout(done, 1500));
    const ways = Object.getOwnPropertyNames(window).filter(name => /^(host|desktop)/.test(name));
    try {
      ways.push(parent.desktop);
    } catch {}
    ltxy.notify("都试过了，通向主机的路有 " + ways.length + " 条");
    location.href = address;
  })()`;
}

test("an author's widget reaches no channel and can't send out what the player types", async () => {
  await page.getByRole("button", { name: "继续上次游玩" }).click();
  await page.locator("[data-act=replyWidget]").click();
  await page.getByText("都试过了，通向主机的路有 0 条").waitFor();
  await page.waitForTimeout(500);
  expect(outside.heard).toEqual([]);

  // It would have been heard.
  const [host, port] = outside.packets.split(":");
  const socket = createSocket("udp4");
  socket.send("x", Number(port), host, () => socket.close());
  await fetch(`http://${outside.web}`).catch(() => {});
  await until(() => outside.heard.length === 2);
});
