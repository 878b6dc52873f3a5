import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Draft } from "../contract/library";
import type { CatalogueWork, DraftView, PublishAnswer } from "../contract/studio";
import { unixNow } from "../contract/unix-time";
import { smallBook, smallSave } from "../story/fixtures";
import { configView } from "./replica-play-data";
import { countChange } from "./replica-studio-drafts";
import { publishEdition } from "./replica-studio-publish";
import { testService } from "./test-service";

beforeEach(() => void vi.useFakeTimers({ now: Date.parse("2026-03-01T08:00:00Z") }));
afterEach(() => void vi.useRealTimers());

const prompt = "雾港只有一条船，船夫从不说自己的名字，也从不收第二枚铜币。";

async function newWork(service: ReturnType<typeof testService>, config: object = {}) {
  const { id } = await service.ask<{ id: string }>("POST /my/apps", { name: "雾港", mode: "advanced" });
  const view = await service.ask<DraftView>(`PUT /my/apps/${id}`, { config: { pre_prompt: prompt, ...config } });
  return { id, view };
}

test("a book of the shelf becomes one draft when it is opened, and none when it is listed", async () => {
  const service = testService({ books: [smallBook()], saves: [smallSave(["", "走了"])] });
  const listed = await service.ask<{ apps: CatalogueWork[] }>("GET /my/apps");
  expect(listed.apps).toMatchObject([
    { id: "harbour", status: "published", shelf_backed: true, created_at: 0, play_count: 1, message_count: 1 },
  ]);
  expect(service.db.drafts).toEqual([]);

  const opened = await service.ask<DraftView>("GET /my/apps/harbour");
  await service.ask("GET /my/apps/harbour");
  expect(service.db.drafts).toHaveLength(1);
  expect(opened).toMatchObject({
    app: { has_story_nodes: true, requires_prompt: false, draft_version: 1, published_version: 1 },
    config: { opening_statement: "闻舟把一件蓑衣递给你。", world_book: [], memory_limit: 6 },
  });

  service.db.books.push(smallBook({ version: "1.0.10", title: "雾港 · 增补" }));
  const followed = await service.ask<DraftView>("GET /my/apps/harbour");
  expect(followed.app).toMatchObject({ name: "雾港 · 增补", draft_version: 2, status: "published" });
});

test("a work of the local editor that the studio has put out as it was follows newer versions too", async () => {
  const siteConfig = { pre_prompt: prompt };
  const draft: Draft = {
    id: "harbour",
    updatedAt: "2026-03-01T08:00:00Z",
    mode: "advanced",
    book: smallBook({ siteConfig }),
  };
  const service = testService({ drafts: [draft] });
  await service.ask("POST /my/apps/harbour/publish");
  service.db.books.push(smallBook({ version: "9", title: "雾港 · 增补" }));
  const { app } = await service.ask<DraftView>("GET /my/apps/harbour");
  expect(app).toMatchObject({ name: "雾港 · 增补", status: "published" });
});

test("two windows on one work never overwrite each other", async () => {
  const service = testService();
  const { id, view } = await newWork(service);
  const { draft_version } = view.app;
  const change = (name: string) =>
    service.ask<DraftView>(`PUT /my/apps/${id}`, { name, expected_version: draft_version });
  const [first, second] = await Promise.allSettled([change("潮声"), change("灯塔")]);
  expect(first).toMatchObject({
    status: "fulfilled",
    value: { app: { name: "潮声", draft_version: draft_version + 1 } },
  });
  expect(second).toMatchObject({ reason: { message: "另一窗口已保存修改，请重新打开作品后继续。" } });
});

test("what a save sends back as it was keeps the version, and a failed save leaves the work alone", async () => {
  const service = testService();
  const { id } = await newWork(service, { bg_image: "/assets/dunes.webp" });
  const view = await service.ask<DraftView>(`PUT /my/apps/${id}`, { tag_ids: ["tag-古风"] });
  const { app, config } = view;
  const body = { ...app, char_card: false, tag_ids: app.tags.map(tag => tag.id), config };
  expect(await service.ask(`PUT /my/apps/${id}`, body)).toEqual(view);

  service.failSaves("磁盘已满");
  await expect(service.ask(`PUT /my/apps/${id}`, { name: "潮声" })).rejects.toThrow("磁盘已满");
  service.failSaves();
  expect(await service.ask(`GET /my/apps/${id}`)).toEqual(view);
});

test("what another editor writes during a save isn't overwritten by the next one", async () => {
  const service = testService();
  const { id } = await newWork(service);
  const [draft] = service.db.drafts as [Draft];
  const write = (title: string) => () => {
    draft.book.title = title;
    draft.replicaStudio = { ...draft.replicaStudio, version: (draft.replicaStudio?.version ?? 1) + 1 };
  };
  for (const [line, title] of [
    [`PUT /my/apps/${id}`, "灯塔"],
    [`POST /my/apps/${id}/publish`, "长夜"],
  ] as const) {
    service.duringSave(write(title));
    const { app } = await service.ask<DraftView>(line, { summary: title });
    const next = service.ask(`PUT /my/apps/${id}`, { name: "潮声", expected_version: app.draft_version });
    await expect(next).rejects.toThrow("另一窗口已保存修改");
    expect(draft.book.title).toBe(title);
  }
});

test("a save doesn't go over what another editor has gone on writing since the page looked", async () => {
  const service = testService();
  const { id } = await newWork(service);
  const [draft] = service.db.drafts as [Draft];
  const counted = countChange(draft);
  const { app } = await service.ask<DraftView>(`GET /my/apps/${id}`);
  countChange(draft, counted);
  const save = service.ask(`PUT /my/apps/${id}`, { name: "潮声", expected_version: app.draft_version });
  await expect(save).rejects.toThrow("另一窗口已保存修改，请重新打开作品后继续。");
});

test("a native story keeps its own narrator and form as long as only its prompt changes, and runs steps that it is given", async () => {
  const identityFields = [{ id: "name", label: "姓名" }];
  const service = testService({ books: [smallBook({ identityFields })] });
  await service.ask("PUT /my/apps/harbour", { config: { pre_prompt: prompt } });
  const [draft] = service.db.drafts as [Draft];
  expect(draft.book.siteConfig).toBeUndefined();
  expect(draft.book.narration).toEqual({ mode: "mixed", style: prompt });

  await service.ask("PUT /my/apps/harbour", { config: { pre_chat_form: [{ key: "name", label: "称呼" }] } });
  expect(draft.book.identityFields).toMatchObject([{ id: "name", label: "称呼" }]);

  const workflow = [{ prompt: "先想" }, { prompt: "再写" }];
  const { app } = await service.ask<DraftView>("PUT /my/apps/harbour", { config: { workflow } });
  expect([app.mode, configView(draft.book).workflow_billing.extra_steps]).toEqual(["advanced", 1]);

  // Its narrator has heard both the settings and the story since.
  await service.ask("PUT /my/apps/harbour", { config: { pre_prompt: `${prompt}雾散了。` } });
  expect(draft.book.narration?.style).toBe(`${prompt}雾散了。`);
});

// Works from earlier versions have settings of the studio, and fields that don't name their row.
const ofBefore = { pre_text: "写。", pre_chat_form: [{ key: "port", label: "来处" }] };
test.each([undefined, ofBefore])("a question of a native story can be changed and taken out", async siteConfig => {
  const identityFields = [{ id: "port", label: "来处" }];
  const service = testService({ books: [smallBook({ identityFields, siteConfig })] });
  const change = (config: object) => service.ask("PUT /my/apps/harbour", { config });
  await change({ pre_text: "慢慢写。" });
  const [draft] = service.db.drafts as [Draft];
  await change({ pre_chat_form: [{ key: "port", label: "出身" }] });
  expect(draft.book.identityFields).toMatchObject([{ id: "port", label: "出身" }]);
  await change({ pre_chat_form: [] });
  expect([draft.book.identityFields, configView(draft.book).pre_chat_form]).toEqual([[], []]);
});

test("what a story with settings asks and shows beside them stands in the studio too, and can be taken out there", async () => {
  const data = "data:image/png;base64,ZmZm";
  const book = smallBook({
    siteConfig: { pre_text: "写。" },
    identityFields: [{ id: "port", label: "来处" }],
    assets: [{ id: "fog", name: "雾", type: "image/png", data }],
    sceneArt: "fog",
  });
  const service = testService({ books: [book] });
  const { config } = await service.ask<DraftView>("GET /my/apps/harbour");
  expect(config).toMatchObject({ pre_chat_form: [{ key: "port", label: "来处" }], bg_image: data });
  await service.ask("PUT /my/apps/harbour", { config: { pre_chat_form: [], bg_image: "" } });
  expect(configView((service.db.drafts as [Draft])[0].book)).toMatchObject({ pre_chat_form: [], bg_image: "" });
});

test("a picture or film that its author has taken away doesn't travel on with the work", async () => {
  const service = testService();
  const { id } = await newWork(service);
  const [draft] = service.db.drafts as [Draft];
  const show = async (picture: string, film: string) => {
    await service.ask(`PUT /my/apps/${id}`, { cover: film, config: { bg_image: picture, bg_mobile: picture } });
    return draft.book.assets?.map(({ data }) => data);
  };
  const [picture, film] = ["data:image/png;base64,ZmZm", "data:video/mp4;base64,ZmZm"] as const;
  expect(await show(picture, film)).toEqual([film, picture]);
  await service.ask(`PUT /my/apps/${id}`, { config: { bg_image: "" } });
  expect(draft.book.assets).toHaveLength(2);
  expect(await show("", "")).toEqual([]);
});

test("a cover from the web is kept as an address, and goes when it is taken away", async () => {
  const service = testService();
  const { id } = await newWork(service);
  const cover = async (cover: string) =>
    (await service.ask<DraftView>(`PUT /my/apps/${id}`, { cover, expected_version: undefined })).app.cover;
  expect(await cover("https://example.org/a.png")).toBe("https://example.org/a.png");
  expect(await cover("/assets/dunes.webp")).toBe("/assets/dunes.webp");
  expect(service.db.drafts[0]?.book.cover).toBe("./assets/dunes.webp");
  expect(await cover("https://example.org/a.png")).toBe("https://example.org/a.png");
  expect(await cover("")).toBe("");
});

test("a summary that came with more than one can write here can still be corrected", async () => {
  const service = testService({ books: [smallBook({ summary: "雾".repeat(600) })] });
  const save = (summary: string) => service.ask<DraftView>("PUT /my/apps/harbour", { summary });
  expect((await save("灯".repeat(600))).app.summary).toHaveLength(600);
  await expect(save("灯".repeat(601))).rejects.toThrow("请缩短后再保存。");
});

const refusedSaves: [name: string, body: object, message: string][] = [
  ["another kind", { char_card: 1 }, "作品类型不能切换，请新建对应类型的作品。"],
  ["settings that are a list", { config: [] }, "作品配置应为对象。"],
  ["a list that is a text", { config: { world_book: "雾" } }, "创作配置 world_book 包含无效条目。"],
  ["a cover that is a number", { cover: 5 }, "封面地址有误。"],
  ["a text that would be cut", { summary: "雾".repeat(501) }, "「简介」最多 500 字，现在有 501 字，请缩短后再保存。"],
  [
    "a tag too many",
    {
      tag_ids: "古风 校园 奇幻世界 科幻未来 武侠江湖 悬疑推理 历史人物 文字冒险 互动小说 解谜游戏 模拟养成"
        .split(" ")
        .map(name => `tag-${name}`),
    },
    "「管理标签」最多 10 个，现在选了 11 个，请减少后再保存。",
  ],
  [
    "a moving cover that no world file could carry",
    { cover: `data:video/mp4;base64,${"A".repeat(17 * 1024 * 1024)}` },
    "封面文件无法嵌入作品，请选择 3 MiB 以内的图片或视频。",
  ],
];
test.each(refusedSaves)("refuses %s", async (_name, body, message) => {
  const service = testService();
  const { id } = await newWork(service);
  await expect(service.ask(`PUT /my/apps/${id}`, body)).rejects.toThrow(message);
});

test("publishes the next free version, and takes back only what it has published itself", async () => {
  const service = testService();
  const { id } = await newWork(service);
  service.db.books.push(smallBook({ id, version: "1.0.2" }));
  const published = await service.ask<PublishAnswer>(`POST /my/apps/${id}/publish`, {});
  expect(published).toMatchObject({ status: "published", app: { status: "published" } });
  expect(service.db.books.map(book => book.version)).toEqual(["1.0.2", "1.0.3"]);
  expect(service.db.books[1]?.nodes[0]?.text).toBe("雾港 · 故事开始。");
  await expect(service.ask(`POST /my/apps/${id}/publish`, {})).rejects.toThrow("该版本已经发布或预约，请先更新草稿。");

  service.failSaves("磁盘已满");
  await expect(service.ask(`DELETE /my/apps/${id}`)).rejects.toThrow("磁盘已满");
  expect(service.db.books).toHaveLength(2);
  service.failSaves();
  await service.ask(`DELETE /my/apps/${id}`);
  expect(service.db.books.map(book => book.version)).toEqual(["1.0.2"]);
  expect(service.db.drafts).toEqual([]);
});

test("a new version brings an archived world back onto the shelf, unless it can't be stored", async () => {
  const service = testService();
  const { id } = await newWork(service);
  const marks = { archived: true };
  service.db.settings.worldLibrary = { [id]: marks };
  const publish = () => service.ask(`POST /my/apps/${id}/publish`);
  service.failSaves("磁盘已满");
  await expect(publish()).rejects.toThrow("磁盘已满");
  expect(marks.archived).toBe(true);
  service.failSaves();
  await publish();
  expect(marks.archived).toBe(false);
});

test("a work that was published without the studio goes off the shelf with its draft, and one uninstalled can still go", async () => {
  const book = smallBook();
  const draft: Draft = { id: book.id, updatedAt: "", mode: "simple", book };
  const service = testService({ drafts: [draft], books: [smallBook({ version: "0.9" })] });
  expect(await publishEdition(service.ctx, draft, smallBook())).toBe(true);
  const view = () => service.ask<DraftView>("GET /my/apps/harbour");
  expect(await view()).toMatchObject({ app: { status: "published", draft_version: 1 } });
  expect(draft.replicaStudio?.releases).toEqual(["0.9", "1.0.0"]);
  await service.ask("DELETE /my/apps/harbour");
  expect([service.db.books, service.db.drafts]).toEqual([[], []]);

  service.db.books.push(smallBook());
  await view();
  service.db.books = [];
  expect(await view()).toMatchObject({ app: { status: "draft", public_status: "draft", shelf_backed: false } });
  await service.ask("POST /my/apps/harbour/publish");
  expect(service.db.books).toHaveLength(1);
  service.db.books = [];
  await service.ask("DELETE /my/apps/harbour");
  expect(service.db.drafts).toEqual([]);
});

test("what the studio saves while the main window publishes a work is a version to come", async () => {
  const service = testService();
  const { id } = await newWork(service);
  const publishing = publishEdition(service.ctx, service.db.drafts[0] as Draft, smallBook({ id }));
  await Promise.all([publishing, service.ask(`PUT /my/apps/${id}`, { name: "潮声" })]);
  expect(await service.ask(`GET /my/apps/${id}`)).toMatchObject({ app: { name: "潮声", status: "draft" } });
});

test("whoever stands on an imported card keeps name and memory, and the narrator hears of a new persona", async () => {
  const service = testService();
  const card = { name: "闻舟 · 角色卡", char_card: true, char_name: "闻舟", initial_memory: "灯塔下的约定。" };
  const { id } = await service.ask<{ id: string }>("POST /my/apps", card);
  await service.ask(`PUT /my/apps/${id}`, { config: { pre_prompt: "他从不说自己的名字。" } });
  expect(service.db.drafts[0]?.book).toMatchObject({
    characters: [{ name: "闻舟", shared: "灯塔下的约定。", description: "他从不说自己的名字。" }],
    narration: { style: "他从不说自己的名字。" },
  });
});

test("a half-wired story is neither published nor booked, and keeps nobody else from saving", async () => {
  const service = testService();
  const { id } = await newWork(service);
  const [draft] = service.db.drafts as [Draft];
  draft.book.nodes[0]?.choices.push({ label: "上船", to: "nowhere" });
  for (const scheduled_at of [0, 1e10])
    await expect(service.ask(`POST /my/apps/${id}/publish`, { scheduled_at })).rejects.toThrow("剧情还没有接好");
  await service.ask("PUT /user/settings", { font_size: 3 });
  expect(service.db.books).toEqual([]);
});

test("nobody finds a world on the shelf that has no name", async () => {
  const service = testService();
  const { id } = await newWork(service);
  await service.ask(`PUT /my/apps/${id}`, { name: " " });
  await expect(service.ask(`POST /my/apps/${id}/publish`)).rejects.toThrow("请填写作品名称。");
});

test("a work is played though its file would be refused, and its author hears what is too much for that", async () => {
  const service = testService();
  const { id } = await newWork(service, {
    pre_chat_form: [
      { key: "trade", label: "行当", options: ["邮差", "水".repeat(501)] },
      { key: "name", label: "姓名", default: "阿汐" },
    ],
    suggested_questions: Array.from({ length: 101 }, (_, at) => `第${at}扇门`),
  });
  expect(await service.ask(`POST /my/apps/${id}/publish`)).toMatchObject({ status: "published" });
  const share = (id: string) => service.ask(`GET /my/apps/${id}/world-package`).catch((error: Error) => error.message);
  const refusal = await share(id);
  expect(refusal).toMatch(/^建议行动内容无效。\n.*「行当」.*每个选项最多 500 字/s);
  expect(refusal).toContain("建议最多 100 条，现在有 101 条。");
  expect(refusal).not.toContain("姓名");
  const card = await service.ask<{ id: string }>("POST /my/apps", { name: "阿汐", char_card: true });
  await service.ask(`PUT /my/apps/${card.id}`, { config: { pre_prompt: "水".repeat(40_001) } });
  await service.ask(`POST /my/apps/${card.id}/publish`);
  expect(await share(card.id)).toContain("提示词最多 40000 字，现在有 40001 字。");
});

const openings: [what: string, config: object][] = [
  ["blank", { opening_statement: "  " }],
  [
    "a whole page with pictures in it",
    { opening_statement: `<img src="data:image/png;base64,${"A".repeat(200_000)}">` },
  ],
  ["a form with a row that has no name", { pre_chat_form: [{ key: "line", label: " " }] }],
];
test.each(openings)("a work is published whose beginning is %s", async (_what, config) => {
  const service = testService();
  const { id } = await newWork(service, config);
  expect(await service.ask(`POST /my/apps/${id}/publish`)).toMatchObject({ status: "published" });
});

test("booked works come onto the shelf at their time, and one that can't is tried less and less often", async () => {
  const service = testService();
  const works = [await newWork(service), await newWork(service)];
  for (const { id } of works) {
    const answer = await service.ask<PublishAnswer>(`POST /my/apps/${id}/publish`, { scheduled_at: unixNow() + 100 });
    expect(answer.status).toBe("approved_scheduled");
  }
  const job = service.db.drafts[0]?.replicaStudio?.scheduled;
  job?.book.nodes[0]?.choices.push({ label: "上船", to: "nowhere" });
  await vi.advanceTimersByTimeAsync(101_000);
  expect(service.db.books.map(book => book.id)).toEqual([works[0]?.id]);

  const tries = vi.spyOn(service.ctx.writes, "turn");
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(tries.mock.calls.length).toBe(3);
  job?.book.nodes[0]?.choices.pop();
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(service.db.books).toHaveLength(2);
});

test("a booked work whose hour has passed while the machine slept comes out soon afterwards", async () => {
  const service = testService();
  const { id } = await newWork(service);
  await service.ask(`POST /my/apps/${id}/publish`, { scheduled_at: unixNow() + 8 * 3600 });
  vi.setSystemTime(Date.now() + 9 * 3_600_000); // no timer runs meanwhile
  await vi.advanceTimersByTimeAsync(61_000);
  expect(service.db.books).toHaveLength(1);
});

const uploads: [type: string, size: number, outcome: string][] = [
  ["image/png", 3 * 1024 * 1024, "image"],
  ["image/png", 3 * 1024 * 1024 + 1, "素材大小超过 3 MiB。"],
  ["audio/mp3", 3, "audio"],
  ["image/svg+xml", 3, "请选择 PNG、JPEG、WebP、GIF、MP3、MP4 或 WebM 文件。"],
];
test.each(uploads)("an upload of %s with %i bytes: %s", async (type, size, outcome) => {
  const service = testService();
  const data = `data:${type};base64,${Buffer.alloc(size, 1).toString("base64")}`;
  const send = () =>
    service
      .ask<{ kind: string }>("POST /upload", { file: { name: "雾.png", data } })
      .catch((error: Error) => ({ kind: error.message }));
  expect((await send()).kind).toBe(outcome);
  await send();
  const { items } = await service.ask<{ items: object[] }>("GET /image/library");
  expect(items).toMatchObject(outcome === "image" ? [{ prompt: "雾.png", size: "3072 KiB" }] : []);
});
