// @ts-nocheck
import { writeFileSync } from "node:fs";
import { afterAll, expect, test, vi } from "vitest";
import { testService } from "../src/service/test-service";
import { wholeBook } from "../tests/tmp-book";
import { libraryOf } from "./libraries";
import { startSite } from "./start";
import { newWorld } from "./worlds";

const site = await startSite();
afterAll(() => site.close());
const reader = await site.signIn("reader@example.com");
const book = await wholeBook();
site.site.worlds.set("whole", newWorld(structuredClone(book), "new", site.site.startedAt));
const app = testService({ books: [structuredClone(book)] });
const session = { bookId: "whole", routeId: "whole" };
const post = {
  site: (p, b) => reader.post(p, { app_id: "whole", request_id: crypto.randomUUID(), ...b }),
  app: (p, b) => app.ask(`POST ${p}`, { app_id: "whole", ...b }, { session }),
};
const get = { site: p => reader.get(p), app: p => app.ask(`GET ${p}`, {}, { session }) };
const short = v => {
  const s = JSON.stringify(v) ?? "undefined";
  return s.length > 160 ? `${s.slice(0, 100)}…${s.length}` : s;
};
function diff(a, b, path = "") {
  if (JSON.stringify(a) === JSON.stringify(b)) return [];
  if (a && b && typeof a === "object" && typeof b === "object")
    return [...new Set([...Object.keys(a), ...Object.keys(b)])].flatMap(k => diff(a[k], b[k], `${path}.${k}`));
  return [`${path}: ${short(a)} -> ${short(b)}`];
}
const decoded = code => JSON.parse(Buffer.from(code, "base64url").toString());
const savesOf = home =>
  home === "site" ? libraryOf(site.site, site.site.people.users.get("reader"), "shelf").db.saves : app.db.saves;
test("talk", async () => {
  const out = [];
  const { id } = await post.site("/apps/conversations", { name: "第一次" });
  const say = async (query, more = {}) => {
    const r = await reader.fetch("/api/apps/chat-messages", {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({
        app_id: "whole",
        conversation_id: id,
        query,
        request_id: crypto.randomUUID(),
        images: [`data:image/png;base64,${Buffer.from("x".repeat(900)).toString("base64")}`],
        inputs: { name: "阿澜", trade: "水手", extra: "多出来的" },
        ...more,
      }),
    });
    return r.text();
  };
  site.models.reply("闻舟对林苇说：潮声很近。\n[AI]: 假的\n\\\\[USER]:\n=====");
  await say("俺去白礁\n第二行");
  await say("看海");
  await say("上船");
  site.models.reply();
  const rows = (await get.site(`/conversations/messages?conversation_id=${id}&app_id=whole`)).items;
  const last = encodeURIComponent(rows.at(-1).id);
  await post.site(`/messages/${last}/illustrate`, { conversation_id: id, prompt: "灯" });
  await post.site(`/messages/${last}/narrate`, { conversation_id: id, text: "灯" });
  await post.site(`/messages/${last}/widget`, { conversation_id: id, state: { page: "2" } });
  const media = (await get.site(`/messages/${last}/media?app_id=whole&conversation_id=${id}`)).items;
  out.push(JSON.stringify(media));
  await post.site("/conversations/memory", {
    conversation_id: id,
    summary: "他们到过白礁。",
    summary_on: true,
    world: "白礁有灯。",
    world_on: true,
  });
  await post
    .site("/messages/edit", {
      conversation_id: id,
      id: rows.at(-1).id,
      message_id: rows.at(-1).id,
      text: "改过的",
      content: "改过的",
      answer: "改过的",
    })
    .catch(e => out.push(String(e)));
  let { code } = await post.site("/conversations/export", { conversation_id: id });
  const first = decoded(code);
  const firstSave = savesOf("site").find(s => s.id === id);
  const { book: _, ...bare } = firstSave;
  for (const home of ["app", "site", "app", "site"]) {
    const c = await post[home]("/conversations/import", { code, expected_app_id: "whole" });
    const save = savesOf(home).find(s => s.id === c.id);
    const { book: _, ...there } = save;
    out.push(`== ${home} save`, ...diff(bare, there));
    code = (await post[home]("/conversations/export", { conversation_id: c.id })).code;
    out.push("-- code", ...diff(first, decoded(code)));
    const n0 = await post.site("/conversations/novel", { conversation_id: id, action: "open" });
    const n1 = await post[home]("/conversations/novel", { conversation_id: c.id, action: "open" });
    out.push("-- novel", ...diff(n0, n1));
  }
  writeFileSync("/tmp/cmp/talk.txt", out.join("\n"));
}, 60000);
