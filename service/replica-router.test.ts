import { expect, test, vi } from "vitest";
import type { DesktopBridge, ReplicaReply, ReplicaRequest } from "../contract/bridge";
import { playRouteId } from "../contract/guest";
import type { Settings } from "../contract/library";
import type { PageContext } from "../kit/page-context";
import { smallBook, smallSave } from "../story/fixtures";
import { connectReplica } from "./replica-router";
import { testService } from "./test-service";

test("keeps the player's preferences, and leaves out what it doesn't know", async () => {
  const service = testService();
  const read = () => service.ask("GET /user/settings");
  expect(await read()).toEqual({ font_size: 2, prefs: {} });
  await service.ask("PUT /user/settings", { font_size: 4, prefs: { auto_copy: true, theme: "x" } });
  await service.ask("PUT /user/settings", { font_size: 7, prefs: { auto_scroll: "yes" } });
  expect(await read()).toEqual({ font_size: 4, prefs: { auto_copy: true } });
  service.failSaves("磁盘已满");
  await expect(service.ask("PUT /user/settings", { font_size: 1 })).rejects.toThrow("磁盘已满");
  expect(await read()).toEqual({ font_size: 4, prefs: { auto_copy: true } });
});

test("tells guest pages how the reader wants them to look", async () => {
  const service = testService();
  const read = () => service.ask("GET /user/appearance");
  expect(await read()).toEqual({ reduceMotion: false, highContrast: false, muted: false });
  service.ctx.db.settings.highContrast = true;
  expect(await read()).toEqual({ reduceMotion: false, highContrast: true, muted: false });
});

const play = { session: { bookId: "harbour", routeId: "harbour" } };
const form = {
  title: " 初遇 ",
  name: "闻舟",
  description: "摆渡人",
  opening: "雾很大。",
  branches: [
    { label: "上船", text: "一起过了河。" },
    { label: "等", text: "等到了天亮。" },
  ],
};

test("the studio's first meeting and chapters open in the main window's editor", async () => {
  const service = testService({ books: [smallBook()] });
  await service.ask("POST /my/encounter-template", form);
  await service.ask("POST /my/apps/harbour/open-chapters");
  expect(service.opened.map(draft => draft.book.title)).toEqual(["初遇", "雾港"]);
  expect(service.db.drafts).toHaveLength(2);
  const refusals: [line: string, body: object, session: typeof play | undefined, message: string][] = [
    ["POST /my/encounter-template", form, play, "请从创作工作台开始写作。"],
    ["POST /my/encounter-template", { ...form, title: "长".repeat(51) }, undefined, "请检查作品名，最多 50 字。"],
    ["POST /my/encounter-template", { ...form, branches: ["x", "y"] }, undefined, "请检查选项，最多 80 字。"],
    [
      "POST /my/encounter-template",
      { ...form, branches: [form.branches[0], { label: "上船", text: "另一件事" }] },
      undefined,
      "两条时间线需要各自的选择与经历。",
    ],
    ["POST /my/apps/harbour/open-chapters", {}, play, "请从创作工作台打开剧情节点。"],
    ["POST /my/apps/gone/open-chapters", {}, undefined, "作品不存在或已删除。"],
    ["GET /operations/1", {}, undefined, "这个功能依赖网站在线服务。"],
  ];
  for (const [line, body, options, message] of refusals)
    await expect(service.ask(line, body, options)).rejects.toThrow(message);
});

const name = "f".repeat(64);
const cover = `/assets/stored/${name}.webp`;

function connect(service = testService()) {
  const listeners: { request?: (asked: ReplicaRequest) => void; cancel?: (id: string) => void } = {};
  const replies: ReplicaReply[] = [];
  const news: object[] = [];
  const native = {
    onReplicaRequest: (listener: (asked: ReplicaRequest) => void) => void (listeners.request = listener),
    onReplicaCancel: (listener: (id: string) => void) => void (listeners.cancel = listener),
    onReplicaClosed: () => {},
    replicaReply: async (reply: ReplicaReply) => void replies.push(reply),
    tellReplica: async (one: object) => void news.push(one),
  } as unknown as DesktopBridge;
  const refresh = vi.fn();
  const tell = connectReplica(service.ctx as unknown as PageContext, native, refresh, async value => value);
  const ask = async (req: Partial<ReplicaRequest["req"]>, sessionInfo: ReplicaRequest["sessionInfo"] = {}) => {
    const id = String(replies.length);
    listeners.request?.({
      id,
      windowId: "1",
      sessionInfo,
      req: { method: "GET", path: "/", query: {}, body: {}, ...req },
    });
    await expect.poll(() => replies.some(reply => reply.id === id && !("event" in reply))).toBe(true);
    return replies.filter(reply => reply.id === id).at(-1);
  };
  return { ask, listeners, news, replies, refresh, tell };
}

test("a guest may load the stored pictures that it is told of", async () => {
  const service = testService({ books: [smallBook({ cover })] });
  const { ask } = connect(service);
  const opened = await ask({ path: "/my/apps/harbour" });
  expect(opened).toMatchObject({ data: { app: { cover } }, media: [name] });
  await ask({ method: "PUT", path: "/my/apps/harbour", body: { name: "潮声", cover } });
  expect(service.db.drafts[0]?.book).toMatchObject({ title: "潮声", cover });
});

test("the main window is drawn anew once for all that a guest writes in one go", async () => {
  const { ask, refresh, tell } = connect();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    for (const font_size of [4, 5]) {
      tell([{ kind: "settings", id: "usage" }]);
      await ask({ method: "PUT", path: "/user/settings", body: { font_size } });
    }
    expect(refresh).not.toHaveBeenCalled();
    vi.runAllTimers();
    expect(refresh).toHaveBeenCalledOnce();
  } finally {
    vi.useRealTimers();
  }
});

test("a window hears of what others have stored also while it waits for an answer of its own", async () => {
  const { ask, news, tell } = connect(testService({ books: [smallBook()], saves: [smallSave()] }));
  const told = [{ kind: "saves", id: "save" }] as const;
  const answer = ask({ method: "PUT", path: "/user/settings", body: { font_size: 4 } }, { bookId: "harbour" });
  tell([...told]);
  await answer;
  expect(news).toEqual([{ windowId: "1", told }]);
});

test("refusals carry their number, and no word of the channel that they came through", async () => {
  const connections = [{ id: "own", name: "", model: "m", baseUrl: "" }];
  const service = testService({ settings: { connections, routes: {} } as unknown as Settings }, async () => {
    throw new Error("Error invoking remote method 'model:run': Error: 密钥无效。");
  });
  const { ask } = connect(service);
  expect(await ask({ path: "/forum" })).toMatchObject({ error: "这个功能依赖网站在线服务。", status: 404 });
  const fill = await ask({ method: "POST", path: "/studio/ai-fill", body: { info: "雾" } });
  expect(fill).toMatchObject({ error: "密钥无效。", status: 400 });
});

test("a play page's own id stands for its book", async () => {
  const bookId = "雾/港";
  const routeId = playRouteId(bookId);
  const { ask } = connect(testService({ books: [smallBook({ id: bookId })] }));
  const sessionInfo = { bookId, routeId };
  expect(await ask({ path: `/apps/${routeId}` }, sessionInfo)).toMatchObject({ data: { app: { name: "雾港" } } });
  const listed = await ask({ path: "/apps/conversations", query: { app_id: routeId } }, sessionInfo);
  expect(listed).toMatchObject({ data: { items: [] } });
});

test("an author plays the draft, and readers play what is on the shelf", async () => {
  const service = testService({ books: [smallBook()] });
  await service.ask("PUT /my/apps/harbour", { name: "潮声" });
  const preview = { session: { bookId: "harbour", routeId: "harbour", preview: true } };
  const { id } = await service.ask<{ id: string }>("POST /apps/conversations", { name: "试玩" }, preview);
  const { app } = await service.ask<{ app: object }>(`GET /apps/config?conversation_id=${id}`, {}, preview);
  expect(app).toMatchObject({ name: "潮声", status: "draft", draft_version: 2 });
  expect(await service.ask("GET /apps/harbour", {}, play)).toMatchObject({ app: { name: "雾港" } });
  expect(service.db.saves).toEqual([]);
});

test("only the previews of the last two versions are kept, since each holds a copy of the whole book", async () => {
  const service = testService({ books: [smallBook()] });
  const preview = { session: { bookId: "harbour", routeId: "harbour", preview: true } };
  for (const name of ["潮声", "灯塔", "长夜"]) {
    await service.ask("PUT /my/apps/harbour", { name });
    await service.ask("POST /apps/conversations", {}, preview);
  }
  expect(service.db.drafts[0]?.replicaPreviewSaves?.map(save => save.book.title)).toEqual(["灯塔", "长夜"]);
});
