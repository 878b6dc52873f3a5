import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";
import { afterAll, expect, test } from "vitest";
import { debuggingAddress, drive, newProfile, removeProfile, until } from "./harness";

const main = fileURLToPath(new URL("../dist/desktop/main.js", import.meta.url));
const profile = newProfile();
let host: ChildProcess | undefined;
afterAll(async () => {
  host?.kill("SIGKILL");
  await removeProfile(profile);
});

/** Runs in a guest page: makes and publishes works, or begins conversations and plays a turn, until its host is gone. */
async function writeOn(isStudio: boolean): Promise<void> {
  const post = async (path: string, body: object, method = "POST") =>
    (await fetch(`/api${path}`, { method, body: JSON.stringify(body) })).text();
  const idIn = (answer: string): string => JSON.parse(answer).data.id;
  const app_id = "mist-harbor";
  for (;;) {
    const id = idIn(
      await (isStudio ? post("/my/apps", { name: "潮汐电台" }) : post("/apps/conversations", { app_id })),
    );
    if (isStudio) {
      await post(
        `/my/apps/${id}`,
        { config: { pre_prompt: "每晚零点，电台会念出一封没有寄出的信。".repeat(2) } },
        "PUT",
      );
      await post(`/my/apps/${id}/publish`, {});
    } else await post("/apps/chat-messages", { app_id, conversation_id: id, query: "2" });
    console.log(`saved ${id}`);
  }
}

test("what guest windows have saved outlives a host that is killed while they write", async () => {
  host = spawn(process.execPath, [main], { env: { ...process.env, LTXY_TEST_PROFILE: profile } });
  const browser = await chromium.connectOverCDP(await debuggingAddress(profile));
  const pageAt = async (address: string) => {
    const find = () =>
      browser
        .contexts()[0]
        ?.pages()
        .find(page => page.url().includes(address));
    await until(() => !!find());
    return find() as NonNullable<ReturnType<typeof find>>;
  };
  const page = await pageAt("/index.html");
  await page.locator(".rail-link").first().waitFor();
  const saved = { studio: new Set<string>(), play: new Set<string>() };
  for (const kind of ["studio", "play"] as const) {
    await page.evaluate(kind => desktop.openReplica({ kind, bookId: kind === "play" ? "mist-harbor" : "" }), kind);
    const guest = await pageAt(`/${kind}`);
    guest.on("console", message => {
      const [, id] = /^saved (.+)/.exec(message.text()) ?? [];
      if (id) saved[kind].add(id);
    });
    await guest.waitForLoadState();
    await guest.evaluate(`void (${writeOn})(${kind === "studio"})`);
  }
  await until(() => saved.studio.size > 2 && saved.play.size > 2);
  host.kill("SIGKILL");
  await once(host, "close");
  await browser.close();

  const next = await drive({ profile });
  const { db } = await next.page.evaluate(() => desktop.load());
  await next.close();
  const { books = [], drafts = [], saves = [] } = db ?? {};
  for (const { book, replicaStudio } of drafts)
    expect(books.filter(({ id }) => id === book.id).map(({ version }) => version)).toEqual(
      replicaStudio?.releases ?? [],
    );
  expect(books.map(({ id }) => id)).toEqual(expect.arrayContaining([...saved.studio]));
  expect(saves.filter(({ turns }) => turns.length === 2).map(({ id }) => id)).toEqual(
    expect.arrayContaining([...saved.play]),
  );
});
