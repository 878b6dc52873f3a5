import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { OpenedNovel } from "../../contract/novel";
import type { SiteUser } from "../../contract/online";
import type {
  CreativeWork,
  GenerationAction,
  GenerationJob,
  PublicWork,
  Quote,
  WorkReview,
  WorkSources,
} from "../../contract/works";
import { type RunningSite, startSite, type Visitor } from "../start";
import { jobPace } from "./generation";

let site: RunningSite;
let author: Visitor;
let other: Visitor;
let admin: Visitor;
beforeAll(async () => {
  Object.assign(jobPace, { queuedMs: 0, runningMs: 0 });
  site = await startSite();
  author = await site.signIn("reader@example.com");
  other = await site.signIn("new@example.com");
  admin = await site.signIn("admin@example.com");
});
afterAll(() => site.close());

type Opened = { work: CreativeWork };
const chapters = [
  { title: "渡口", text: "船到的时候，没有人下来。" },
  { title: "对岸", text: "他数了数灯。" },
];
const novel = { kind: "novel", title: "青溪渡", content: { chapters }, rights_confirmed: true };
const begin = async (): Promise<CreativeWork> => (await author.post<Opened>("/ip/workshop", novel)).work;
const save = (work: CreativeWork, changes: Partial<CreativeWork>) =>
  author.put<Opened>(`/ip/works/${work.id}`, { ...work, ...changes });

test("a save that rests on an old state is refused, and one that changes nothing leaves the version", async () => {
  const work = await begin();
  const { work: saved } = await save(work, { title: "青溪渡口" });
  expect(saved).toMatchObject({ title: "青溪渡口", version: 2, draft_version: 2, content: { chapters } });
  await expect(save(work, { title: "旧的" })).rejects.toMatchObject({ code: 409 });
  expect((await save(saved, {})).work.version).toBe(2);
  await expect(save(saved, { content: { chapters: "x" } as never })).rejects.toMatchObject({ code: 400 });
});

test("a manuscript is brought in by who may do so", async () => {
  await expect(author.post("/ip/workshop", { ...novel, rights_confirmed: false })).rejects.toMatchObject({ code: 400 });
});

test("readers see what was approved, and nothing of how it was made", async () => {
  const work = await begin();
  const content = {
    chapters: [...chapters, { title: "灯下的第二个人", text: "\n" }],
    character_notes: "摆渡人不说真名。",
    production: { chapter_briefs: { "0": "空船" } },
  };
  const { work: saved } = await save(work, { content });
  const submit = (version: number, rights_confirmed = true) =>
    author.post<Opened>(`/ip/works/${work.id}/submit`, { version, rights_confirmed });
  await expect(submit(2, false)).rejects.toMatchObject({ code: 400 });
  await expect(submit(1)).rejects.toMatchObject({ code: 409 });
  const { work: pending } = await submit(2);
  expect(pending).toMatchObject({ status: "pending", pending_revision_id: expect.any(String) });
  await expect(submit(2)).rejects.toMatchObject({ code: 409 });
  await save(saved, { title: "改过的名字" });
  await expect(site.guest.get(`/ip/catalog/${work.id}`)).rejects.toMatchObject({ code: 404 });

  const { items } = await admin.get<{ items: WorkReview[] }>("/ip/reviews");
  expect(items.find(one => one.work_id === work.id)).toMatchObject({ title: "青溪渡", version: 2 });
  const review = `/ip/reviews/${pending.pending_revision_id}`;
  await expect(admin.post(review, { action: "reject", note: " " })).rejects.toMatchObject({ code: 400 });
  await admin.post(review, { action: "approve", note: "" });
  await expect(admin.post(review, { action: "approve", note: "" })).rejects.toMatchObject({ code: 409 });
  const { work: shown } = await site.guest.get<{ work: PublicWork }>(`/ip/catalog/${work.id}`);
  expect(shown).toMatchObject({ title: "青溪渡", author_name: "林舟", content: { chapters } });
  expect(JSON.stringify(shown)).not.toMatch(/摆渡人|空船|灯下的第二个人/);
  expect((await author.get<Opened>(`/ip/works/${work.id}`)).work).toMatchObject({
    status: "draft",
    pending_revision_id: null,
    published_revision_id: shown.revision_id,
  });
});

test("somebody else's work can't be read, saved, handed in or written on", async () => {
  const { id, version } = await begin();
  const order = { work_id: id, version, action: "draft", index: 0, prompt: "" };
  const attempts: Promise<unknown>[] = [
    other.get(`/ip/works/${id}`),
    other.put(`/ip/works/${id}`, { version, title: "我的了", content: { chapters } }),
    other.post(`/ip/works/${id}/submit`, { version, rights_confirmed: true }),
    other.post("/ip/generation/quote", order),
  ];
  for (const attempt of attempts) await expect(attempt).rejects.toMatchObject({ code: 404 });
  const { quote_id } = await author.post<Quote>("/ip/generation/quote", order);
  await expect(other.post("/ip/generation/jobs", { quote_id })).rejects.toMatchObject({ code: 404 });
});

test("what was played becomes a novel with its line of descent, where the world is open to adaptation", async () => {
  const { archives } = await author.get<WorkSources>("/ip/sources");
  const from = (isOpen: boolean) => archives.find(one => one.can_import === isOpen)?.id;
  const take = (archive_id?: string, rights_confirmed = true) =>
    author.post<Opened>("/ip/import-save", { archive_id, language: "zh-Hans", rights_confirmed });
  await expect(take(from(false))).rejects.toMatchObject({ code: 403 });
  await expect(take(from(true), false)).rejects.toMatchObject({ code: 400 });
  await expect(other.post("/ip/import-save", { archive_id: from(true), rights_confirmed: true })).rejects.toMatchObject(
    {
      code: 404,
    },
  );
  const { work } = await take(from(true));
  expect(work.content.chapters?.[0]?.text).toBeTruthy();
  expect(work.source).toMatchObject({ type: "interactive", attribution: [{ title: work.source?.title }] });
});

test("an author adapts a world of their own also once they have taken it back", async () => {
  const { apps } = await author.get<WorkSources>("/ip/sources");
  const app_id = apps[0]?.app_id;
  const { id } = await author.post<{ id: string }>("/apps/conversations", { app_id });
  await author.del(`/my/apps/${app_id}`);
  const { conversations } = await author.get<WorkSources>("/ip/sources");
  expect(conversations.find(one => one.id === id)?.can_import).toBe(true);
  const { work } = await author.post<Opened>("/ip/import-save", { conversation_id: id, rights_confirmed: true });
  expect(work.source?.attribution[0]?.author_name).toBeTruthy();
});

test("a novel that was written from a conversation goes on as its author left it", async () => {
  const { conversations } = await author.get<WorkSources>("/ip/sources");
  const conversation_id = conversations.find(one => one.can_import)?.id;
  const novel = await author.post<OpenedNovel>("/conversations/novel", { conversation_id, action: "open" });
  const text = "船是他**自己**放走的。\n他没有回头。";
  await author.post("/conversations/novel", {
    ...novel,
    conversation_id,
    action: "save",
    title: "空船",
    chapters: novel.chapters.map((chapter, at) => (at ? chapter : { ...chapter, text })),
  });
  const { work } = await author.post<Opened>("/ip/import-save", { conversation_id, rights_confirmed: true });
  expect([work.title, work.content.chapters?.[0]?.text]).toEqual(["空船", "船是他自己放走的。\n\n他没有回头。"]);
});

// what models do

const points = async () => (await author.get<{ user: SiteUser }>("/auth/me")).user.points;

async function order(
  work: CreativeWork,
  action: GenerationAction,
  prompt = "写得安静一些。",
  index = 1,
): Promise<Quote> {
  const { id: work_id, version } = work;
  return author.post("/ip/generation/quote", { work_id, version, action, index, prompt });
}

async function finished(work: CreativeWork, { quote_id }: Quote): Promise<GenerationJob> {
  const { job } = await author.post<{ job: GenerationJob }>("/ip/generation/jobs", { quote_id });
  return vi.waitFor(async () => {
    const { items } = await author.get<{ items: GenerationJob[] }>(`/ip/generation/jobs?work_id=${work.id}`);
    const found = items.find(one => one.id === job.id);
    if (!found || found.status === "queued" || found.status === "running") throw new Error("Not yet.");
    return found;
  });
}

test("a draft costs what was quoted, once, and goes into its chapter alone", async () => {
  const work = await begin();
  const before = await points();
  const quote = await order(work, "draft");
  expect(await points()).toBe(before);
  const job = await finished(work, quote);
  expect(job).toMatchObject({ status: "succeeded", progress: 100, version: 1, applied_at: null });
  expect(job.result?.content.chapters).toEqual([null, { title: "对岸", text: expect.any(String) }]);
  // Started again after a lost answer.
  expect((await finished(work, quote)).id).toBe(job.id);
  expect(await points()).toBe(before - quote.cost);

  const apply = (version: number) => author.post<Opened>(`/ip/generation/jobs/${job.id}/apply`, { version });
  const { work: applied } = await apply(1);
  expect(applied).toMatchObject({
    version: 2,
    content: { chapters: [chapters[0], job.result?.content.chapters?.[1]] },
  });
  await expect(apply(2)).rejects.toMatchObject({ code: 409 });
});

test("a chapter that is gone on with keeps what is written in it", async () => {
  const work = await begin();
  site.models.reply("【续】\n\n船又空着回来了。");
  const { result } = await finished(work, await order(work, "draft", "接着写。", 0));
  site.models.reply();
  expect(result?.content.chapters?.[0]?.text).toBe(`${chapters[0]?.text}\n\n船又空着回来了。`);
});

test("whoever plans a novel knows what its author has planned, and where the text stands", async () => {
  const production = { outline: [{ title: "灯下", brief: "信是他自己写的。" }] };
  const character_notes = `${"摆渡人不说真名。".repeat(1000)}守灯人已经死了。`;
  const { work } = await save(await begin(), { content: { chapters, production, character_notes } });
  for (const action of ["outline", "plan"] as const) {
    await finished(work, await order(work, action));
    const { prompt = "" } = site.models.requests.at(-1) ?? {};
    for (const text of ["信是他自己写的。", "船到的时候，没有人下来。", "他数了数灯。", "守灯人已经死了。"])
      expect(prompt).toContain(text);
  }
});

const toldChapters: [action: GenerationAction, index: number, first: number, last: number][] = [
  ["draft", 20, 0, 59],
  ["draft", 70, 12, 71],
  ["draft", 99, 40, 99],
  ["plan", 0, 40, 99],
];
test.each(toldChapters)(
  "in a long novel, a %s for chapter %i tells what happens in %i to %i",
  async (action, index, first, last) => {
    const long = Array.from({ length: 100 }, (_, place) => ({ title: "", text: `第${place}盏灯。` }));
    const { work } = await save(await begin(), { content: { chapters: long } });
    await finished(work, await order(work, action, "", index));
    const written: Record<string, string>[] = JSON.parse(site.models.requests.at(-1)?.prompt ?? "").已有章节;
    const told = written.flatMap(({ 摘录 }) => 摘录 ?? []);
    expect([told.length, told[0], told.at(-1)]).toEqual([60, `第${first}盏灯。`, `第${last}盏灯。`]);
  },
);

test("a plan holds no steps for chapters that the novel doesn't have", async () => {
  const step = (action: GenerationAction, index: number) => ({ title: "写", instruction: "", index, action });
  const steps = [step("outline", 9), step("draft", 1), step("draft", 2), step("polish", 9)];
  // Many models leave out the record around a list.
  site.models.reply(JSON.stringify(steps));
  const work = await begin();
  const { result } = await finished(work, await order(work, "plan"));
  site.models.reply();
  expect(result?.content.production?.plan?.steps).toMatchObject(steps.slice(0, 2));
});

test("whoever polishes a long chapter goes on from its last piece as that has been polished", async () => {
  const text = `${"雾".repeat(5900)}灯下有信。\n${"汐".repeat(1000)}`;
  const { work } = await save(await begin(), {
    content: { chapters: [...chapters.slice(0, 1), { title: "只有题目", text: "" }, { title: "对岸", text }] },
  });
  site.models.reply("**对岸**\n\n灯下那封信，我*拆开*了。\n&emsp;里面是空的。");
  const { result } = await finished(work, await order(work, "polish", "", 2));
  site.models.reply();
  // Some models write one line for each paragraph, a title above them, stars around what is stressed, or blanks by their names.
  const paragraphs = ["灯下那封信，我拆开了。", "里面是空的。"];
  expect(result?.content.chapters?.[2]?.text.split("\n\n")).toEqual([...paragraphs, ...paragraphs]);
  const asked = site.models.requests.slice(-2).map(({ prompt }) => JSON.parse(prompt).衔接前文);
  expect(asked).toEqual([chapters[0]?.text, "灯下那封信，我*拆开*了。\n&emsp;里面是空的。"]);
});

test("a result for an older state isn't applied, and stays with its job", async () => {
  const work = await begin();
  const job = await finished(work, await order(work, "outline"));
  expect(job.result?.content.production?.outline).toHaveLength(4);
  await save(work, { summary: "渡一次人，收一句实话。" });
  await expect(author.post(`/ip/generation/jobs/${job.id}/apply`, { version: 2 })).rejects.toMatchObject({ code: 409 });
  const { items } = await author.get<{ items: GenerationJob[] }>(`/ip/generation/jobs?work_id=${work.id}`);
  expect(items[0]).toMatchObject({ status: "conflict", result: job.result });
});

test("a step of the plan that was done is ticked off", async () => {
  const work = await begin();
  const apply = async (action: GenerationAction, from: CreativeWork, prompt?: string) => {
    const { id } = await finished(from, await order(from, action, prompt));
    return (await author.post<Opened>(`/ip/generation/jobs/${id}/apply`, { version: from.version })).work;
  };
  const planned = await apply("plan", work);
  const { steps = [] } = planned.content.production?.plan ?? {};
  const own = { ...planned.content, production: { plan: { summary: "", steps: [{ ...steps[1], index: 1 }] } } };
  const { work: saved } = await save(planned, { content: own as CreativeWork["content"] });
  const drafted = await apply("draft", saved, steps[1]?.instruction);
  expect(drafted.content.production?.plan?.steps).toMatchObject([{ action: "draft", completed: true }]);
});

test("no other model writes at the price of one that was turned off", async () => {
  const before = await points();
  const { quote_id, model } = await order(await begin(), "outline");
  const quoted = site.site.models.find(one => one.model === model);
  if (quoted) quoted.is_enabled = false;
  const started = author.post("/ip/generation/jobs", { quote_id });
  await expect(started).rejects.toThrow("这个模型已经不在，请重新选择。");
  if (quoted) quoted.is_enabled = true;
  expect(await points()).toBe(before);
});

test("nobody pays for what a model would write from an older state of the work", async () => {
  const before = await points();
  const work = await begin();
  const { quote_id } = await order(work, "draft");
  await save(work, { summary: "渡一次人，收一句实话。" });
  await expect(author.post("/ip/generation/jobs", { quote_id })).rejects.toMatchObject({ code: 409 });
  expect(await points()).toBe(before);
});

test("who gets no result gets the points back, and its keepers count none", async () => {
  const work = await begin();
  const before = await points();
  const counted = () => site.site.ledger.calls.reduce((sum, call) => sum + call.points_cost, 0);
  const countedBefore = counted();
  const failures: [answer: Parameters<typeof site.models.reply>[0], action: GenerationAction, error: string][] = [
    ["好的，这是大纲。", "outline", "模型没有按要求的格式回答，请重试。"],
    [{ cut: "他还没有说完" }, "polish", "模型没有把内容写完，请缩短要求后重试。"],
  ];
  for (const [answer, action, error] of failures) {
    site.models.reply(answer);
    expect(await finished(work, await order(work, action))).toMatchObject({ status: "failed", error, result: null });
  }
  site.models.reply({ fault: "hang" });
  const { quote_id } = await order(work, "draft");
  const { job } = await author.post<{ job: GenerationJob }>("/ip/generation/jobs", { quote_id });
  expect(await points()).toBeLessThan(before);
  expect(await author.post(`/ip/generation/jobs/${job.id}/cancel`)).toMatchObject({ job: { status: "cancelled" } });
  site.models.reply();
  expect([await points(), counted()]).toEqual([before, countedBefore]);
});

test("a job that is cancelled before it begins gives its points back once, however often it is pressed", async () => {
  const work = await begin();
  const before = await points();
  const { quote_id } = await order(work, "outline");
  jobPace.queuedMs = 60_000;
  const { job } = await author.post<{ job: GenerationJob }>("/ip/generation/jobs", { quote_id });
  jobPace.queuedMs = 0;
  for (let pressed = 1; pressed <= 2; pressed++) await author.post(`/ip/generation/jobs/${job.id}/cancel`);
  const { items } = await author.get<{ items: GenerationJob[] }>(`/ip/generation/jobs?work_id=${work.id}`);
  expect([items[0]?.status, await points()]).toEqual(["cancelled", before]);
});

// pictures

test("a picture of a work opens for its author and administrators alone, until readers see it", async () => {
  const data_url = `data:image/png;base64,${PIXEL}`;
  const { url } = await author.post<{ url: string }>("/upload", { data_url });
  const work = await begin();
  await save(work, { cover: url });
  await author.post("/ip/assets/migrate");
  const { work: kept } = await author.get<Opened>(`/ip/works/${work.id}`);
  expect(kept).toMatchObject({ version: 2, cover: expect.stringMatching(/^\/uploads\/ip-/) });
  const opens = async (visitor?: Visitor) => {
    const pass = visitor && (await visitor.get<{ media_token: string }>("/ip/generation/capabilities")).media_token;
    return (await site.guest.fetch(`${kept.cover}${pass ? `?ip_access=${pass}` : ""}`)).status;
  };
  // Whoever names it in a work of their own opens nothing by it.
  const { work: thief } = await other.post<Opened>("/ip/workshop", novel);
  await other.put(`/ip/works/${thief.id}`, { ...thief, cover: kept.cover });
  expect([await opens(), await opens(other), await opens(author), await opens(admin)]).toEqual([403, 403, 200, 200]);

  const { work: pending } = await author.post<Opened>(`/ip/works/${work.id}/submit`, {
    version: 2,
    rights_confirmed: true,
  });
  await admin.post(`/ip/reviews/${pending.pending_revision_id}`, { action: "approve", note: "" });
  expect(await opens()).toBe(200);
});

const PIXEL = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
