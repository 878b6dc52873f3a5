import { afterAll, beforeAll, expect, test } from "vitest";
import type { ModelChunk, ModelResult } from "../contract/bridge";
import type { Chat } from "../contract/chat";
import type { Bond } from "../contract/library";
import type { PageContext } from "../kit/page-context";
import { type RunningSite, startSite } from "../online/start";
import { createModelCalls } from "../service/model-calls";
import { testService } from "../service/test-service";
import { sendDraft } from "../src/bonds/bond-replies";
import { checkLetters, watchLetters } from "../src/bonds/letters";
import { task } from "../src/office/fixtures";
import { executeTask } from "../src/office/office-engine";
import { askForSign } from "../src/shell/settings-models";
import { type ModelService, type ServiceRequest, startModelService } from "../stand-in/model-service";
import { smallBook, smallSave } from "../story/fixtures";
import { jsonIn } from "../story/plain-text";
import { generateStory } from "../story/world-engine";
import { connectionTo, openGateway } from "./model-gateway";
import { makers, playMaker } from "./model-makers";

let service: ModelService;
let site: RunningSite;
beforeAll(async () => {
  [service, site] = await Promise.all([startModelService(), startSite()]);
});
afterAll(() => Promise.all([service.close(), site.close()]));

const WORDS = "灯亮了。雾往后退了半步。";

/** What a model writes: a plan or a field where it is asked for one, with a word before and a wish behind. */
function write({ prompt }: ServiceRequest): string {
  // Where there is no system message, the directions stand before it.
  const asked = jsonIn(prompt.split("\n\n").at(-1) ?? "") as { roles?: { id: string }[] } | undefined;
  const steps = asked?.roles?.map(({ id }) => ({ botId: id, instruction: "核对潮位" }));
  if (steps) return `好的，以下是计划：\n${JSON.stringify({ steps })}\n祝工作顺利！`;
  return prompt.includes("雾港来信") ? `好的：{"value":"${WORDS}"}` : WORDS;
}

const friend = {
  id: "wen",
  saveId: "save",
  bookId: "harbour",
  version: "1",
  title: "雾港",
  saveName: "一",
  identity: "",
  character: { id: "wen", name: "闻舟", description: "摆渡人。" },
  origin: { turnId: "turn-0", title: "码头", encounter: "" },
  memories: [],
  draft: "潮几点？",
  updatedAt: "",
  messages: Array.from({ length: 40 }, (_, at) => ({
    id: `${at}`,
    role: at % 2 ? "assistant" : "user",
    at: "",
    text: "水退到第三级台阶的时候，我在。".repeat(8),
  })),
} as Bond;

/** The application without its windows, connected to a maker's model. */
function connect(protocol: "openai" | "anthropic" | "gemini" = "openai") {
  const connection = connectionTo(service.url, { protocol });
  let tell = (_chunk: ModelChunk) => {};
  const page = openGateway({ connections: [connection] }).openPage(1, chunk => tell(chunk as ModelChunk));
  const chat: Chat = request => calls.chat(request);
  const window = testService({ books: [smallBook()], bonds: [structuredClone(friend)] }, chat);
  window.db.settings.connections = [connection];
  window.db.settings.usage = [];
  const calls = createModelCalls({
    db: window.db,
    save: async () => {},
    desktop: {
      onChunk(listener) {
        tell = listener;
        return () => {};
      },
      runModel: async run => (await page("model:run", run)) as ModelResult,
      cancelModel: async id => void (await page("model:cancel", id)),
      generateMessageMedia: async () => ({ type: "", dataUrl: "" }),
    },
  });
  return { chat, ...window, ctx: { ...window.ctx, toast: () => {} } as unknown as PageContext };
}

test.each(Object.entries(makers))("%s answers wherever it is asked", async (_name, maker) => {
  service.reply(playMaker(maker, write));
  const { chat, ctx, db, ask } = connect(maker.protocol);
  expect(await askForSign(chat, "own")).toBeTruthy();

  const turns = Array.from({ length: 40 }, () => "雾很浓，灯还亮着，船在桩上轻轻地碰。".repeat(12));
  let shown = "";
  const onChunk = (delta: string) => void (shown += delta);
  const preferences = { temperature: 0.8, max_tokens: 2000 };
  const told = await generateStory(smallSave(turns), "点灯", preferences, { chat, onChunk });
  expect([told.trim(), shown.trim()]).toEqual([WORDS, WORDS]);
  const book = smallBook({ siteConfig: { pre_prompt: "守灯人的故事。", memory_limit: 30 } });
  expect(await generateStory(smallSave(turns, { book }), "点灯", preferences, { chat })).toBe(WORDS);

  const [bond] = db.bonds as [Bond];
  await sendDraft(ctx, bond);
  expect(bond.messages.at(-1)?.text).toBe(WORDS);
  watchLetters(ctx);
  bond.mail = { enabled: true, days: 7, quietStart: 0, quietEnd: 0, limit: 4, tokens: 256 };
  await checkLetters(db);
  expect(bond.messages.at(-1)).toMatchObject({ kind: "letter", text: WORDS });

  const master = connectionTo(service.url);
  const work = task({ mode: "team", master });
  for (const bot of work.bots) bot.connectionId = master.id;
  await executeTask(work, { chat, save: async () => {}, signal: new AbortController().signal });
  expect(work).toMatchObject({ status: "completed", error: "", versions: [{ text: WORDS }] });

  const help = await ask("POST /studio/ai-fill", { field: "summary", info: "雾港来信" });
  expect(help).toEqual({ field: "summary", value: WORDS });
});

test.each(Object.entries(makers).filter(([, { protocol }]) => !protocol))(
  "%s answers on the site, in a story and at an author's desk",
  async (_name, maker) => {
    const author = await site.signIn("new@example.com");
    site.models.reply(playMaker(maker, write));
    const { id: conversation_id } = await author.post<{ id: string }>("/apps/conversations", { app_id: "lamp-keeper" });
    const turn = { app_id: "lamp-keeper", conversation_id, query: "点灯" };
    const told = await author.fetch("/api/apps/chat-messages", { method: "POST", body: JSON.stringify(turn) });
    expect(await told.text()).toContain(`"answer":"${WORDS}"`);
    const help = await author.post("/studio/ai-fill", { field: "summary", info: "雾港来信" });
    expect(help).toEqual({ field: "summary", value: WORDS });
  },
);
