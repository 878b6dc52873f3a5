import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Envelope } from "../contract/guest";
import type { SignedIn, SiteUser } from "../contract/online";
import { failure } from "../desktop/guest/envelope";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { people } from "./content/people";
import { compressAnswer, createPages } from "./pages";
import type { NotedRequest, Order } from "./requests/orders";
import { listen } from "./server";
import { createApi } from "./service";
import { createSite, type Site } from "./site";
import { tables } from "./tables";

export interface SiteOptions {
  /** 0 takes any free one. */
  port?: number;
  /** The repository, whose "dist-site" holds the built pages. */
  root?: string;
  /** Between two pieces of what the stand-in model service writes. */
  paceMs?: number;
  /** Whether what it is asked is kept: with each reply, one more whole conversation. */
  keepsRequests?: boolean;
}

export interface RunningSite {
  address: string;
  site: Site;
  /** It writes, paints and speaks for everybody. */
  models: ModelService;
  /** With the password that all accounts of the content share, when none is given. */
  signIn(email: string, password?: string): Promise<Visitor>;
  guest: Visitor;
  /** Somebody who has signed in elsewhere. */
  visitor(token: string): Visitor;
  /** For a line such as "POST /feedback", or a real path. Gives what ends the order. */
  order(line: string, order: Order): () => void;
  /** Holds the next answer to such a request back, or its refusal, until what comes back is called. */
  hold(line: string, refuse?: Order["refuse"]): () => void;
  /** Requests from now on, oldest first. */
  record(): NotedRequest[];
  close(): Promise<void>;
}

/** Somebody who asks the service as a page does. */
export interface Visitor {
  token: string;
  user?: SiteUser;
  get<Answer = Record<string, unknown>>(path: string): Promise<Answer>;
  post<Answer = Record<string, unknown>>(path: string, body?: object): Promise<Answer>;
  put<Answer = Record<string, unknown>>(path: string, body?: object): Promise<Answer>;
  del<Answer = Record<string, unknown>>(path: string, body?: object): Promise<Answer>;
  /** The answer as it came. */
  fetch(path: string, init?: RequestInit): Promise<Response>;
}

const ownRoot = () => fileURLToPath(new URL("..", import.meta.url));

export async function startSite({ port = 0, root = ownRoot(), ...pen }: SiteOptions = {}): Promise<RunningSite> {
  const models = await startModelService(pen);
  const site = await createSite({ baseUrl: models.url, key: "" });
  const api = createApi(site, tables);
  const showPage = createPages(site, { pages: join(root, "dist-site"), application: root }, tables);
  const server = await listen(async request => {
    if (!request.url.pathname.startsWith("/api/")) return showPage(request).catch(() => failure(400, "请求无法处理。"));
    return compressAnswer(await api(request), request);
  }, port);
  // A world that goes home to a bookshelf has a picture in place of a moving cover.
  site.loadMedium = path => fetch(new URL(path.replace(/\.webm$/, ".webp"), server.address).href);
  const guest = visitor(server.address, "");
  return {
    address: server.address,
    site,
    models,
    guest,
    visitor: token => visitor(server.address, token),
    async signIn(account, password = people[0]?.password) {
      const { token, user } = await guest.post<SignedIn>("/auth/login", { account, password });
      return { ...visitor(server.address, token), user };
    },
    order: site.orders.give,
    hold: site.orders.hold,
    record: site.orders.record,
    async close() {
      await Promise.all([server.close(), models.close()]);
    },
  };
}

/** A refusal is thrown, with the answer's number as `code`. */
class Refused extends Error {
  constructor(
    message: string,
    readonly code: number,
  ) {
    super(message);
    this.name = "Refused";
  }
}

function visitor(address: string, token: string): Visitor {
  const ask = (path: string, init: RequestInit = {}) =>
    fetch(`${address}${path}`, { ...init, headers: { authorization: `Bearer ${token}`, ...init.headers } });
  async function request<Answer>(method: string, path: string, body?: object): Promise<Answer> {
    const content = body && { headers: { "content-type": "application/json" }, body: JSON.stringify(body) };
    const answer = (await (await ask(`/api${path}`, { method, ...content })).json()) as Envelope;
    if ("data" in answer) return answer.data as Answer;
    throw new Refused(answer.msg, answer.code);
  }
  return {
    token,
    fetch: ask,
    get: path => request("GET", path),
    post: (path, body = {}) => request("POST", path, body),
    put: (path, body = {}) => request("PUT", path, body),
    del: (path, body = {}) => request("DELETE", path, body),
  };
}
