import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { readReaderSettings } from "../../contract/reader-settings";
import { readerPreferences } from "../../desktop/guest/reader-preferences";
import { createRelay } from "../../desktop/guest/relay";
import { serveSite } from "../../desktop/guest/site-scheme";
import { guestHost } from "../guest/guest-host";
import { browser } from "../requests/host";
import { bookStore } from "./reader-settings";

const cases: [stored: unknown, field: string, value: unknown][] = [
  [null, "opacity", 90],
  [{ opacity: 130 }, "opacity", 100],
  [{ opacity: 45.5 }, "opacity", 46],
  [{ opacity: "45" }, "opacity", 90],
  [{ background: 0 }, "background", true],
  [{ customBubbles: 1 }, "customBubbles", false],
  [{ commands: [{ id: "a", name: "写慢些" }] }, "commands", []],
];
test.each(cases)("%j has the %s %j", (stored, field, value) => {
  expect(readReaderSettings(stored)).toHaveProperty(field, value);
});

const folder = mkdtempSync(join(tmpdir(), "ltxy-settings-"));
afterAll(() => rmSync(folder, { recursive: true }));
const host = serveSite(
  {
    appRoot: folder,
    dataFolder: folder,
    settingsOf: readerPreferences(folder),
    relay: createRelay(() => {}),
    storedMedia: () => undefined,
  },
  { id: "window", sessionInfo: {}, media: new Set() },
);

let isDown = false;
let kept: string | null;
beforeEach(() => {
  kept = null;
  vi.stubGlobal("fetch", async (path: string, { method = "GET", body = "", signal = null }: RequestInit = {}) => {
    if (isDown) return new Response(null, { status: 500 });
    const { status, body: sent } = await host({
      url: new URL(path, "ltxy-site://app"),
      method,
      headers: {},
      signal: signal ?? new AbortController().signal,
      body: async () => Buffer.from(String(body)),
    });
    return new Response(String(sent), { status });
  });
  vi.stubGlobal("localStorage", {
    getItem: () => kept,
    setItem(_key: string, text: string) {
      if (isDown) throw new DOMException("", "QuotaExceededError");
      kept = text;
    },
  });
});
afterEach(() => vi.unstubAllGlobals());

describe.each([
  ["a window of the application", guestHost()],
  ["a browser", browser],
])("in %s", (_where, host) => {
  test("what changes shows at once, and every page of the book finds it", async () => {
    const [one, other] = [bookStore("book", host), bookStore("book", host)];
    const command = { id: "a", name: "写慢些", text: "慢" };
    one.change({ opacity: 10 });
    one.change({ opacity: 20 });
    one.change({ put: command });
    one.change({ put: { ...command, text: "更慢" } });
    expect(one.read().value).toMatchObject({ opacity: 20, commands: [{ text: "更慢" }] });
    await vi.waitFor(async () => {
      await other.load();
      expect(other.read().value).toEqual(one.read().value);
    });
    other.change({ remove: "a" });
    expect(other.read().value.commands).toEqual([]);
  });

  test("what can't be kept stays on the page, with the reason", async () => {
    const store = bookStore("book", host);
    isDown = true;
    store.change({ toolbar: false });
    await expect(store.whenKept()).rejects.toThrow("无法保存阅读设置，请重试。");
    expect(store.read().value.toolbar).toBe(false);
    isDown = false;
    await store.load();
    expect(store.read()).toMatchObject({ error: "", value: { toolbar: true } });
  });
});
