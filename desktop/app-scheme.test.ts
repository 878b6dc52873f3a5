import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { afterAll, expect, test, vi } from "vitest";
import { serveApplication } from "./app-scheme";
import { serveStoredMedia } from "./guest/medium-reply";
import type { SchemeRequest } from "./platform/types";

const folder = mkdtempSync(join(tmpdir(), "ltxy-app-"));
afterAll(() => rmSync(folder, { recursive: true }));

const medium = `site-media/${"a".repeat(64)}`;
mkdirSync(join(folder, "data/site-media"), { recursive: true });
mkdirSync(join(folder, "app/assets"), { recursive: true });
for (const path of [`data/${medium}.mp3`, `data/${medium}.jpeg`, "app/assets/site-catalog.json"])
  writeFileSync(join(folder, path), "bytes");

const stored = "b".repeat(64);
const picture = `data:image/png;base64,${btoa("bytes")}`;
const cases: [path: string, type: string | undefined][] = [
  [`assets/${medium}.mp3`, "audio/mpeg"],
  [`assets/${medium}.jpeg`, "image/jpeg"],
  ["assets/site-catalog.json", undefined],
  [`assets/stored/${stored}.png`, "image/png"],
  [`assets/stored/${medium}.png`, undefined],
];
for (const [path, type] of cases)
  test(`The main window gets ${path.replace(/a{64}/, "…")} as ${type ?? "nothing"}`, async () => {
    const request = { url: new URL(path, "ltxy://app/"), headers: {} } as SchemeRequest;
    const storedMedia = serveStoredMedia(name => (name === stored ? picture : null));
    const reply = await serveApplication(join(folder, "app"), join(folder, "data"), storedMedia)(request);
    const content = reply.body instanceof Readable ? await text(reply.body) : String(reply.body ?? "");
    expect([reply.headers?.["Content-Type"], content]).toEqual([type, type ? "bytes" : ""]);
  });

test("a sound that is played in parts is read once", () => {
  const read = vi.fn(() => `data:audio/mpeg;base64,${btoa("bytes")}`);
  const media = serveStoredMedia(read);
  const parts = ["bytes=0-", "bytes=1-2"].map(range => String(media(stored, range)?.body));
  expect([parts, read.mock.calls.length]).toEqual([["bytes", "yt"], 1]);
});
