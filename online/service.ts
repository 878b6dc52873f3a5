// The service behind the browser edition: accounts, worlds, conversations and all that readers share, in one process and
// in memory. It listens on this machine alone and begins with the same content at every start.
//
// Start it:      npm run site            (`-- --port 0` takes any free port)
// Write pages:   beside it, `npx vite --config site/web/vite.config.ts` shows them from their sources
// In a test:     const site = await startSite();             // start.ts; `close` it at the end
//                const reader = await site.signIn("reader@example.com");
//                await reader.get("/auth/me");                  // the answer's data; a refusal is thrown
//                site.order("POST /feedback", { refuse: [503, "稍后再试。"] });
// Page tests:    `openWeb` of tests/web-page.ts opens the built pages in a real browser, answered by such a service
//
// Add requests:  write a table into a module of its own and name it in `tables.ts`.
//
//     export const forum: Table<ForumRecords> = {
//       everybody: { "GET /forum/posts/:id": ({ site }, { id }) => ({ post: findPost(site, textOf(id)) }) },
//       writers: { "POST /forum/posts": ({ site, user }, fields) => addPost(site, user, fields) },
//       administrators: { … },
//     };
//
// `fields` holds the query, the body and what the path names; nobody has checked them. What a function returns goes out as
// the answer's data; nothing returned is null. It refuses with `new ServiceRefusal("一句话。", 404)` or, for 400, with any
// error. Who calls `onEvent` streams. Fixed words in a path come before names, whichever table they stand in.
//
// Add records:   what lives as long as the service is declared where it is worked on, such as `ForumRecords` in
// `community/forum.ts`. `Site` (`site.ts`) joins all of them, and is filled from plain data in `content/`. A module names
// the records that it takes, and knows nothing of the others. A time in the content is told in hours or days before the
// start.
//
// What stands ready for every table:
//
//     requests/   call.ts          what a table is made of; existing(value) refuses where there is none
//                 fields.ts        readWords(value, most): trimmed, neither blank nor too long; pageOf(items, fields, size)
//                 media.ts         readUpload(data address), addressOf(media, data address); libraries hold such addresses
//                 forced-words.ts  refuseForcedWords(site, user, …texts)
//     readers/    people.ts        findPerson, nameOf(people, id); personView
//                 ledger.ts        spendPoints(ledger, user, cost) refuses who has too few; bookPoints gives and takes
//                 notices.ts       notify(site.notices, to, kind, …)
//                 growth.ts        experience, `privilegesOf` a level, and `today()`
//     libraries/  libraries.ts     libraryOf: a reader's shelf and own works; contextOf: a model outside any conversation
//                 bills.ts         propsOf, changeProps: what is in somebody's bag
//                 models.ts        what is offered, and readers' own models
//     worlds/     reviews.ts       handIn, decide: the way of a world onto everybody's shelf
//     play/       play.ts          paid(call, fields, place): lets the local service answer, and books what its models cost
//
// A repeated `request_id` is answered from what it led to before, and `/operations/<request_id>` tells of it; no table has
// to do anything for that. What is to go on when its reader leaves, such as a job, is started and not awaited.
import { type Fields, isRecord, textOf } from "../contract/loose-values";
import { failure } from "../desktop/guest/envelope";
import { bodyOf } from "../desktop/guest/request-body";
import type { SchemeReply, SchemeRequest } from "../desktop/platform/types";
import { failureText } from "../kit/failures";
import { decoded, ServiceRefusal } from "../service/service-request";
import { refuseBanned, userOfToken } from "./readers/people";
import type { Answer, Table, UserCall } from "./requests/call";
import { findOutcome, keepOutcome, type Outcome, replyWith, run } from "./requests/outcomes";
import type { Site } from "./site";

interface Route {
  /** As it stands in its table. */
  line: string;
  method: string;
  segments: string[];
  for: Exclude<keyof Table<Site>, "files">;
  answer: Answer<UserCall<Site>>;
}

const MAX_BODY_BYTES = 44 * 1024 * 1024;
/** Guests send nothing but what signs them in. */
const MAX_GUEST_BYTES = 64 * 1024;

const signInFirst = (): ServiceRefusal => new ServiceRefusal("请先登录。", 401);

/** Answers every request under "/api". */
export function createApi(site: Site, tables: Table<Site>[]): (request: SchemeRequest) => Promise<SchemeReply> {
  const routes = tables.flatMap(readTable);

  return async request => {
    try {
      return await answer(request);
    } catch (error) {
      const { status, text } = refusalOf(error);
      return failure(status, text);
    }
  };

  async function answer(request: SchemeRequest): Promise<SchemeReply> {
    const { method, url, headers, signal } = request;
    const encoded = url.pathname.slice("/api".length);
    const segments = encoded.split("/").map(decoded);
    const found = findRoute(routes, method, segments);
    const path = segments.join("/");
    const order = site.orders.take(found ? [found.route.line, `${method} ${path}`] : [`${method} ${path}`]);

    // Whoever signs in may still send what an earlier start of the service had given them.
    const isEntrance = path.startsWith("/auth/") && method === "POST";
    const token = isEntrance ? "" : /^Bearer +(\S+)$/.exec(headers.authorization ?? "")?.[1];
    const user = token ? userOfToken(site.people, token) : undefined;
    if (token && !user) throw new ServiceRefusal("登录已失效，请重新登录。", 401);
    if (found && found.route.for !== "everybody" && !user) throw signInFirst();
    const body = await readFields(request, user ? MAX_BODY_BYTES : MAX_GUEST_BYTES);
    site.orders.note({ method, path, query: Object.fromEntries(url.searchParams), body });
    if (order?.refuse) return order.deliver(failure(...order.refuse));
    if (!found) throw new ServiceRefusal("没有这个地址。", 404);

    const { route, names } = found;
    if (route.for === "administrators" && !user?.is_admin) throw new ServiceRefusal("只有管理员可以这样做。", 403);
    // Whoever is banned reads no more of what others have entrusted to the site either.
    if (route.for === "administrators" && user) refuseBanned(user);

    const requestId = method === "POST" && user ? textOf(body.request_id) : "";
    const line = `${method} ${path}`;
    const known = user && requestId ? findOutcome(site.outcomes, user.id, requestId, line) : undefined;
    const outcome = known ?? start();
    if (!known && user && requestId) keepOutcome(site.outcomes, user.id, requestId, line, outcome);
    const reply = await replyWith(outcome, signal);
    return order ? order.deliver(reply) : reply;

    function start(): Outcome {
      const query = Object.fromEntries(url.searchParams);
      // Only routes for users read the user without a question.
      const call = { site, user, method, path, query, body } as Omit<UserCall<Site>, "onEvent" | "left">;
      return run(({ onEvent, left }) => {
        if (route.for === "writers") refuseBanned(call.user);
        return route.answer({ ...call, onEvent, left }, { ...query, ...body, ...names });
      }, refusalOf);
    }
  }
}

function readTable(table: Table<Site>): Route[] {
  return (["everybody", "users", "writers", "administrators"] as const).flatMap(who =>
    Object.entries(table[who] ?? {}).map(([line, answer]): Route => {
      const [method = "", path = ""] = line.split(" ");
      return { line, method, segments: path.split("/"), for: who, answer };
    }),
  );
}

/** A path that some route spells out is never taken for another's name: "/apps/mods" is no world. */
function findRoute(
  routes: Route[],
  method: string,
  path: string[],
): { route: Route; names: Record<string, string> } | undefined {
  const fitting = routes.filter(
    ({ segments }) =>
      segments.length === path.length &&
      segments.every((one, place) => one === path[place] || (one.startsWith(":") && path[place])),
  );
  const exactness = ({ segments }: Route) => segments.filter(one => !one.startsWith(":")).length;
  const best = Math.max(...fitting.map(exactness));
  const route = fitting.find(one => one.method === method && exactness(one) === best);
  if (!route) return undefined;
  const named = route.segments.flatMap((one, place) =>
    one.startsWith(":") ? [[one.slice(1), path[place] ?? ""]] : [],
  );
  return { route, names: Object.fromEntries(named) };
}

async function readFields(request: SchemeRequest, limit: number): Promise<Fields> {
  const type = request.headers["content-type"] ?? "";
  const takeBody = async (limit: number) => {
    // Files come in forms of several parts; one that is a single line is small.
    const bytes = await request.body(/urlencoded/i.test(type) ? MAX_GUEST_BYTES : limit);
    if (!/^multipart/i.test(type) && !isSimple(bytes)) throw new Error("It would take too long to read.");
    return bytes;
  };
  const body = await bodyOf({ ...request, body: takeBody }, limit).catch((error: unknown) => {
    if (isRecord(error) && error.status === 413) throw new ServiceRefusal("文件太大了。", 413);
    throw new ServiceRefusal("请求内容无法识别。", 400);
  });
  return isRecord(body) ? body : {};
}

/** More than the largest work has. */
const MOST_VALUES = 300_000;
/** Far deeper than any work, and not yet too deep to be copied and written out. */
const DEEPEST = 500;

/** Everybody waits while a body is read, and for millions of small values far longer than for one long text. */
function isSimple(bytes: Buffer): boolean {
  let [values, depth] = [0, 0];
  let isText = false;
  for (let at = 0; at < bytes.length; at++) {
    const sign = bytes[at];
    if (sign === 0x5c) at++;
    else if (sign === 0x22) isText = !isText;
    else if (isText) continue;
    else if (sign === 0x2c) values++;
    else if (sign === 0x5b || sign === 0x7b) {
      values++;
      depth++;
    } else if (sign === 0x5d || sign === 0x7d) depth--;
    if (values > MOST_VALUES || depth > DEEPEST) return false;
  }
  return true;
}

/** An error of the local service, or of a table that has nothing to add, is a refusal too. */
function refusalOf(error: unknown): { status: number; text: string } {
  return { status: error instanceof ServiceRefusal ? error.status : 400, text: failureText(error) };
}
