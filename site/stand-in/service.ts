import { type Envelope, framePolicy, isStreamed } from "../../contract/guest";
import type {
  ChatEvent,
  ChatTurnRequest,
  ConfigAnswer,
  Conversation,
  MessagesAnswer,
  MessagesQuery,
  WorldAnswer,
} from "../../contract/play";
import { aroundRoutes } from "./around";
import { newRecord, type Record, turnRows } from "./record";
import type { Call, Routes } from "./routes";
import { studioRoutes } from "./studio";

export { pagePolicy } from "../../contract/guest";

/** Add the routes of a page that is being built here, or hand them to `createService`. A star stands for one segment. */
const routes: Routes = {
  "GET /auth/me": () => ({ user }),
  "GET /user/appearance": () => ({ reduceMotion: false, highContrast: false }),
  "GET /user/settings": () => ({ font_size: 2, prefs: {} }),
  "PUT /user/settings": ({ members }) => members,
  "GET /system/models": () => ({
    models: [
      { id: "long", label: "长篇续写", model: "narrator", provider: "custom", price: "自定" },
      { id: "local", label: "本机写作模型", model: "writer", provider: "custom", price: "自定" },
    ],
  }),

  "GET /apps/config": ({ record }): ConfigAnswer => ({ config: record.config, model: "narrator", app_mode: "chat" }),
  "GET /apps/conversations": ({ record }) => ({ items: record.conversations }),
  "POST /apps/conversations"({ record, members }): Conversation {
    const now = seconds();
    const conversation: Conversation = {
      id: crypto.randomUUID(),
      name: String(members.name ?? `新的对话-${record.conversations.length + 1}`),
      created_at: now,
      updated_at: now,
      model: "",
      branch_root: null,
      intro_done: false,
    };
    record.conversations.unshift(conversation);
    record.messages.set(conversation.id, []);
    return conversation;
  },
  "GET /apps/*": ({ record }): WorldAnswer => ({ app: record.app, cfg: record.config, config: record.config }),
  "POST /apps/chat-messages": reply,
  "POST /apps/chat-stop": () => ({}),
  "GET /conversations/messages": ({ record, members }) => latestMessages(record, members as unknown as MessagesQuery),
  "POST /conversations/unfinished"({ record, members }) {
    if (typeof members.draft === "string") record.drafts.set(String(members.conversation_id), members.draft);
    return {};
  },
  "POST /conversations/delete"({ record, members }) {
    record.conversations = record.conversations.filter(one => one.id !== members.conversation_id);
    return {};
  },
  "POST /messages/edit"({ record, members }) {
    const row = [...record.messages.values()].flat().find(one => one.id === members.id);
    if (!row) throw new Error("消息不存在或与作品不匹配。");
    if (row.query) row.query = String(members.content);
    else row.answer = String(members.content);
    return { message_id: row.id, refreshed: true };
  },
  "POST /messages/delete"({ record, members }) {
    for (const [id, rows] of record.messages)
      record.messages.set(
        id,
        rows.filter(one => one.id !== members.id),
      );
    return { message_id: members.id, refreshed: true };
  },
  "GET /messages/*/widget": () => ({ state: null }),
  "POST /messages/*/widget": () => ({}),
  "GET /messages/cost": () => ({
    model: "narrator",
    created_at: seconds(),
    input_cost: 0,
    output_cost: 0,
    points_cost: 0,
  }),
};

const user = { id: "local", name: "本地创作者", nickname: "本地创作者", avatar: "", role: "user", level: 1, points: 0 };
const seconds = () => Math.floor(Date.now() / 1000);
const pause = (ms: number) => new Promise(done => setTimeout(done, ms));

function latestMessages(record: Record, { conversation_id, turns, before }: MessagesQuery): MessagesAnswer {
  const rows = record.messages.get(conversation_id) ?? [];
  const end = before ? rows.findIndex(row => row.id === before) : rows.length;
  const start = turns ? Math.max(0, end - 2 * Number(turns)) : 0;
  const statement = rows[0]?.answer ? "" : record.config.opening_statement;
  return {
    items: rows.slice(start, end),
    more: start > 0,
    statement,
    backdrop: null,
    draft: record.drafts.get(conversation_id) ?? "",
    changed_at: lastChange(record, conversation_id),
  };
}

const lastChange = ({ messages }: Record, id: string): string => JSON.stringify(messages.get(id));

/** An action that contains "失败" fails, so that pages can show it. */
async function reply({ record, members, signal, onEvent }: Call): Promise<void> {
  const { conversation_id, query = "", request_id } = members as unknown as ChatTurnRequest;
  const send = (event: ChatEvent) => onEvent(event);
  send({ event: "start", data: { task_id: crypto.randomUUID() } });
  if (query.includes("失败")) {
    send({ event: "error", data: { msg: "模型服务没有回应，请稍后重试。" } });
    send({
      event: "message_end",
      data: { answer: "", finish_reason: "error", err_msg: "模型服务没有回应，请稍后重试。" },
    });
    return;
  }
  const answer = `你照着心里的念头做了。没有人拦你，也没有人应声，只有风从门缝里挤进来，把桌上的纸页掀起一角，又轻轻放下。
「${query}」闻舟把这句话重复了一遍，像在掂一封信的分量。
远处的水面收起最后一点光，岸边的人家陆续点了灯，一盏，又一盏。`;
  for (const delta of answer.match(/.{1,6}/gs) ?? []) {
    if (signal.aborted) return;
    send({ event: "text", data: { delta } });
    await pause(40);
  }
  const turnId = crypto.randomUUID();
  const rows = turnRows(conversation_id, turnId, seconds(), query, answer);
  for (const row of rows) row.request_id = request_id;
  record.messages.set(conversation_id, [...(record.messages.get(conversation_id) ?? []), ...rows]);
  send({
    event: "message_end",
    data: {
      message_id: `${conversation_id}|${turnId}|answer`,
      input_message_id: `${conversation_id}|${turnId}|query`,
      input_text: query,
      conversation_id,
      answer,
      finish_reason: "normal",
      cost: 0,
      total_cost: 0,
      input_cost: 0,
      output_cost: 0,
      free: true,
      reply_free: true,
      truncated: 0,
      changed_at: lastChange(record, conversation_id),
      suggested_questions: ["是送来的", "先问她是不是沈阿满", "不回答，把信递过去"],
    },
  });
}

/**
 * Answers what the host and the local service answer together in a guest window. In a test:
 * `vi.stubGlobal("fetch", asFetch(createService()))`.
 */
export function createService(ownRoutes: Routes = {}, record = newRecord()): (request: Request) => Promise<Response> {
  const table = { ...routes, ...aroundRoutes(), ...studioRoutes(), ...ownRoutes };
  const frames = new Map<string, string>();
  const settings: { [field: string]: unknown } = {};

  return async request => {
    const { pathname, searchParams } = new URL(request.url);
    const path = decodeURIComponent(pathname);
    if (path.startsWith("/__reader-settings/")) {
      if (request.method === "PATCH") changeSettings(settings, await request.json());
      return Response.json(settings);
    }
    if (path === "/__frames") {
      const ticket = crypto.randomUUID();
      frames.set(ticket, await request.text());
      return Response.json({ url: `/__frames/${ticket}` });
    }
    if (path.startsWith("/__frames/"))
      return new Response(frames.get(path.slice("/__frames/".length)) ?? "互动页面已关闭。", {
        headers: { "content-type": "text/html; charset=utf-8", "content-security-policy": framePolicy },
      });
    if (path === "/__scene-image") return Response.redirect(new URL("/assets/mist-harbor.webp", request.url));
    if (path === "/__return")
      return new Response("这里会关闭窗口。", { headers: { "content-type": "text/plain; charset=utf-8" } });

    const route = path.slice("/api".length);
    const found = findRoute(table, request.method, route);
    if (!found) return failure("这个功能依赖网站在线服务。", 404);
    const text = request.method === "GET" ? "" : await request.text();
    const call = {
      record,
      members: request.method === "GET" ? Object.fromEntries(searchParams) : JSON.parse(text || "{}"),
      parts: found.parts,
      signal: request.signal,
    };
    if (isStreamed(request.method, route))
      return streamed(onEvent => found.answer({ ...call, onEvent }), request.signal);
    try {
      const data = (await found.answer({ ...call, onEvent() {} })) ?? null;
      return Response.json({ code: 0, data } satisfies Envelope);
    } catch (error) {
      return failure(String(error instanceof Error ? error.message : error), 400);
    }
  };
}

export const asFetch =
  (answer: (request: Request) => Promise<Response>): typeof fetch =>
  (input, init) =>
    answer(input instanceof Request ? input : new Request(new URL(input, "http://site.test"), init));

function findRoute(table: Routes, method: string, path: string) {
  const segments = path.split("/");
  for (const [route, answer] of Object.entries(table)) {
    const [routeMethod, routePath = ""] = route.split(" ");
    const wanted = routePath.split("/");
    if (routeMethod !== method || wanted.length !== segments.length) continue;
    if (wanted.every((one, place) => one === "*" || one === segments[place]))
      return { answer, parts: segments.filter((_, place) => wanted[place] === "*") };
  }
}

function streamed(work: (onEvent: Call["onEvent"]) => unknown, signal: AbortSignal): Response {
  const encoder = new TextEncoder();
  const body = new ReadableStream({
    async start(stream) {
      // As the browser does with a request that it gives up.
      signal.addEventListener("abort", () => stream.error(signal.reason));
      await work(event => {
        if (!signal.aborted) stream.enqueue(encoder.encode(`data: ${JSON.stringify(event)}\n\n`));
      });
      if (!signal.aborted) stream.close();
    },
  });
  return new Response(body, { headers: { "content-type": "text/event-stream; charset=utf-8" } });
}

const failure = (message: string, status: number): Response =>
  Response.json({ code: status, error: message, message, msg: message } satisfies Envelope, { status });

interface Command {
  id: string;
}

function changeSettings(settings: { [field: string]: unknown }, change: { [field: string]: unknown }): void {
  const { client, order, put, remove, ...fields } = change;
  Object.assign(settings, fields);
  const id = (put as Command | undefined)?.id ?? remove;
  if (!id) return;
  const commands = (settings.commands as Command[] | undefined) ?? [];
  const place = commands.findIndex(one => one.id === id);
  settings.commands = put
    ? place < 0
      ? [...commands, put]
      : commands.with(place, put as Command)
    : commands.filter(one => one.id !== id);
}
