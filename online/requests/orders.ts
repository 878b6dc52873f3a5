import { PassThrough, Readable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { type Fields, isRecord } from "../../contract/loose-values";
import type { SchemeReply } from "../../desktop/platform/types";

/** How the service is to behave for a while, so that a test sees what a page does then. */
export interface Order {
  /** The answer comes when this has settled. What was asked is done at once. */
  until?: Promise<unknown>;
  /** Nothing is done: HTTP status and sentence. */
  refuse?: [status: number, sentence: string];
  /** The connection breaks after so many events of a stream; with 0 in place of the answer, though all was done. */
  breakAfter?: number;
  /** Holds for so many requests; for all, when absent. */
  times?: number;
}

export interface NotedRequest {
  method: string;
  path: string;
  query: Record<string, string>;
  /** Without passwords, keys and the contents of files. */
  body: Fields;
}

interface TakenOrder {
  refuse?: Order["refuse"];
  deliver(reply: SchemeReply): Promise<SchemeReply>;
}

export interface Orders {
  /** For a line as a table has it, or with the real path. Gives what ends it. */
  give(line: string, order: Order): () => void;
  /** Holds the next answer back, or its refusal, until what comes back is called: however slow the machine is. */
  hold(line: string, refuse?: Order["refuse"]): () => void;
  take(lines: string[]): TakenOrder | undefined;
  /** Starts keeping requests and gives the list. */
  record(): NotedRequest[];
  note(request: NotedRequest): void;
}

export function createOrders(): Orders {
  const given: { line: string; order: Order; left: number }[] = [];
  let noted: NotedRequest[] | undefined;
  const orders: Orders = {
    give(line, order) {
      const entry = { line, order, left: order.times ?? Number.POSITIVE_INFINITY };
      // The latest counts.
      given.unshift(entry);
      return () => void given.splice(given.indexOf(entry), given.includes(entry) ? 1 : 0);
    },
    hold(line, refuse) {
      let letGo = () => {};
      orders.give(line, { until: new Promise<void>(done => (letGo = done)), refuse, times: 1 });
      return () => letGo();
    },
    take(lines) {
      const entry = given.find(({ line, left }) => left > 0 && lines.includes(line));
      if (!entry) return undefined;
      entry.left--;
      return { refuse: entry.order.refuse, deliver: reply => deliver(reply, entry.order) };
    },
    record() {
      noted = [];
      return noted;
    },
    note: request => void noted?.push({ ...request, body: withoutSecrets(request.body) as Fields }),
  };
  return orders;
}

async function deliver(reply: SchemeReply, { until, breakAfter }: Order): Promise<SchemeReply> {
  await until;
  if (breakAfter === undefined) return reply;
  const body = new PassThrough();
  void (async () => {
    const waiting = breakAfter > 0 && reply.body instanceof Readable ? reply.body : [];
    let events = 0;
    for await (const piece of waiting)
      for (const event of String(piece).split(/(?<=\n\n)/)) {
        if (events++ < breakAfter) body.write(event);
        if (events >= breakAfter) return;
      }
  })().finally(async () => {
    // What was sent must arrive before the connection breaks.
    if (breakAfter > 0) await pause(20);
    body.destroy(new Error("Cut on purpose"));
  });
  return { ...reply, body };
}

const secrets = new Set(["authorization", "password", "api_key", "id_number", "data_url", "data_base64", "data"]);

function withoutSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name]) => !secrets.has(name))
      .map(([name, member]) => [name, withoutSecrets(member)]),
  );
}
