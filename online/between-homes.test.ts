import { afterAll, expect, test, vi } from "vitest";
import type { Book } from "../contract/library";
import type { OpenedNovel } from "../contract/novel";
import type { Conversation, ConversationCode, MessagesAnswer } from "../contract/play";
import type { DraftView, StudioApp, WorldPackage } from "../contract/studio";
import { testService } from "../service/test-service";
import { cardConfig } from "../src/bonds/card-studio";
import { importCardConfig } from "../story/character-card";
import { packWorld, unpackWorld } from "../story/package-world";
import { importWebsiteConfig } from "../story/site-config-draft";
import { websiteConfig } from "../story/site-config-export";
import { wholeWorld } from "../tests/whole-world";
import { startSite } from "./start";

const files: Blob[] = [];
vi.mock("../site/controls/download", () => ({ download: (_name: string, file: Blob) => files.push(file) }));

const site = await startSite();
afterAll(() => site.close());
const author = await site.signIn("reader@example.com");
const application = testService();

const homes = {
  site: (path: string, init: RequestInit) =>
    author.fetch(path, { ...init, headers: { "content-type": "application/json" } }),
  async application(path: string, { method, body }: RequestInit) {
    const data = await application.ask(`${method} ${path.slice("/api".length)}`, JSON.parse(String(body ?? "{}")));
    return Response.json({ code: 0, data });
  },
};
let home: keyof typeof homes = "site";
const fetchOutside = fetch;
vi.stubGlobal("localStorage", { getItem: () => null });
vi.stubGlobal("fetch", (path: string, init: RequestInit = {}) =>
  path.startsWith("/") ? homes[home](path, init) : fetchOutside(path, init),
);
// They ask the service through what is put in place above.
const { siteApi, streamPost } = await import("../site/requests/site-api");
const { importStudioConfig } = await import("../site/studio/catalogue-works");
const { createEditor } = await import("../site/studio/work-editor");
const { exportWorkConfig } = await import("../site/studio/work-files");

/** What the studio gives its author to keep. */
async function exported(id: string): Promise<string> {
  const editor = createEditor("", await siteApi.get<DraftView>(`/my/apps/${id}`));
  await exportWorkConfig(editor);
  expect(editor.state.error).toBe("");
  return (await files.at(-1)?.text()) ?? "";
}

async function write(work: object): Promise<string> {
  const { id } = await siteApi.post<StudioApp>("/my/apps", work);
  await siteApi.put(`/my/apps/${id}`, wholeWorld());
  return id;
}

test.each([
  ["world", { mode: "advanced" }],
  ["character card", { char_card: true, char_name: "闻舟", initial_memory: "雨夜同过一条船。" }],
])("a %s keeps everything on its way between site and application, twice around", async (kind, work) => {
  home = "site";
  const first = await exported(await write(work));
  const { config, name, lang, tags } = JSON.parse(first);
  const { config: written, cover: _, ...about } = wholeWorld();
  expect({ ...config, name, lang, tags }).toMatchObject({ ...written, name: about.name, lang: about.lang });
  let text = first;
  for (const next of ["application", "site", "application", "site"] as const) {
    home = next;
    text = await exported(await importStudioConfig(text));
    expect(JSON.parse(text)).toEqual(JSON.parse(first));
  }
  // The creation page has the same files, but no use for what readers give.
  const again = kind === "world" ? websiteConfig(importWebsiteConfig(text)) : cardConfig(importCardConfig(text));
  const { tip_goal: __, ...kept } = JSON.parse(first);
  expect(again).toMatchObject(kept);
});

const lamp = { id: "lamp", title: "灯塔", text: "灯亮了。", ending: true, choices: [] };

test("a world-book file from the site holds all that its author has set", async () => {
  home = "site";
  const id = await write({ mode: "advanced" });
  const first = JSON.parse(await exported(id));
  await siteApi.post(`/my/apps/${id}/mods`, { name: "夜色", content: "灯都灭了。", is_public: true });
  await siteApi.post(`/my/apps/${id}/publish`, {});
  const book = await takenHome(id);
  expect(JSON.parse(await exported(book.id))).toEqual({ ...first, tip_goal: 0 });
  expect(book.publishedMods).toMatchObject([{ name: "夜色", content: "灯都灭了。" }]);

  // Its author can go on from the file, there and here.
  const scenes = [{ id: "opening", title: "码头", text: "雾。", choices: [{ label: "上船", to: "lamp" }] }, lamp];
  const text = await packWorld({ ...book, nodes: scenes });
  for (const next of ["application", "site"] as const) {
    home = next;
    const id = await importStudioConfig(text);
    expect(JSON.parse(await exported(id))).toEqual({ ...first, tip_goal: 0 });
    expect((await siteApi.get<DraftView>(`/my/apps/${id}`)).app).toMatchObject({
      has_story_nodes: true,
      status: "draft",
    });
  }
  const closed = importStudioConfig(await packWorld({ ...book, allowRemix: false }));
  await expect(closed).rejects.toThrow("此作品未开放普通作品改编。");
});

/** Puts a published work of the site onto the application's shelf. */
async function takenHome(id: string): Promise<Book> {
  const { text } = await siteApi.get<WorldPackage>(`/my/apps/${id}/world-package`);
  const book = await unpackWorld(text);
  application.db.books.push(book);
  home = "application";
  return book;
}

test("a conversation goes to the application and back with every turn, as a code and as a transcript", async () => {
  home = "site";
  const id = await write({ mode: "advanced" });
  await siteApi.post(`/my/apps/${id}/publish`, {});
  const { id: app_id } = await takenHome(id);
  home = "site";
  const { id: conversation_id } = await siteApi.post<Conversation>("/apps/conversations", { app_id, name: "第一次" });
  const place = { app_id, conversation_id };
  site.models.reply("[AI]:\n潮声很近。\n=====");
  const inputs = { name: "阿澜", trade: "水手" };
  for (const query of ["俺去白礁\n听钟", "看海"])
    await streamPost("/apps/chat-messages", { ...place, query, inputs }, () => {});
  site.models.reply();
  const { items } = await siteApi.get<MessagesAnswer>("/conversations/messages", place);
  await siteApi.post(`/messages/${encodeURIComponent(items.at(-1)?.id ?? "")}/illustrate`, {
    ...place,
    prompt: "灯塔",
  });
  await siteApi.post("/conversations/memory", { ...place, summary: "到过白礁。", world: "钟响过。", summary_on: true });

  const first = await takenAlong(place);
  let taken = first;
  for (const next of ["application", "site", "application", "site"] as const) {
    home = next;
    const bring = (from: object) =>
      siteApi.post<Conversation>("/conversations/import", { ...from, app_id, expected_app_id: app_id });
    const { id: told } = await bring({ format: "txt", text: taken.transcript, confirm_partial: true, name: "TXT" });
    expect((await takenAlong({ app_id, conversation_id: told })).transcript).toBe(first.transcript);
    taken = await takenAlong({ app_id, conversation_id: (await bring({ code: taken.code })).id });
    expect({ ...taken, code: "" }).toEqual({ ...first, code: "", name: "第一次 · 读档" });
  }
});

/** A conversation in each form in which it can leave a home. */
async function takenAlong(place: { app_id: string; conversation_id: string }) {
  const { code } = await siteApi.post<ConversationCode>("/conversations/export", place);
  const { text: transcript } = await siteApi.post<{ text: string }>("/conversations/export", {
    ...place,
    format: "txt",
  });
  const { chapters } = await siteApi.post<OpenedNovel>("/conversations/novel", { ...place, action: "open" });
  const { name, ltxy } = JSON.parse(Buffer.from(code, "base64url").toString());
  const { summary, world } = ltxy.replicaMemory ?? {};
  const { turns, identity, identityFields, replicaOpening } = ltxy;
  return { code, name, transcript, chapters, turns, identity, identityFields, replicaOpening, summary, world };
}
