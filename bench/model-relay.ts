import { setTimeout as pause } from "node:timers/promises";
import type { ModelChunk } from "../contract/bridge";
import { startModelService } from "../stand-in/model-service";
import { connectionTo, openGateway } from "../tests/model-gateway";
import { type Figure, median } from "./figure";

const ROUNDS = 20;
const PIECES = 50;

/** Reads one streamed reply and passes its text on as it comes. */
type Read = (onText: (text: string) => void) => Promise<void>;

/** Milliseconds, one entry for each reply and for each piece. */
interface Times {
  first: number[];
  pieces: number[];
}

/** A streamed piece's way from the service to the page's event, beside a plain `fetch` that reads the same stream. */
export async function benchModelRelay(): Promise<Figure[]> {
  const service = await startModelService();
  // Each piece says when it was written.
  service.reply(async function* () {
    for (let piece = 0; piece < PIECES; piece++) {
      yield `${performance.now()};`;
      await pause(2);
    }
  });

  const relayed: Read = async onText => {
    const gateway = openGateway({ connections: [connectionTo(service.url)] });
    const call = gateway.openPage(1, chunk => onText((chunk as ModelChunk).delta));
    await call("model:run", { id: "call", connectionId: "own", messages: [] });
  };
  const fetched: Read = async onText => {
    const body = JSON.stringify({ stream: true, messages: [] });
    const reply = await fetch(`${service.url}/chat/completions`, { method: "POST", body });
    const decoder = new TextDecoder();
    for await (const bytes of reply.body ?? []) onText(decoder.decode(bytes, { stream: true }));
  };

  try {
    const ours = noTimes();
    const bare = noTimes();
    for (const read of [relayed, fetched]) await measure(read, noTimes()); // warms up
    for (let round = 0; round < ROUNDS; round++) {
      await measure(relayed, ours);
      await measure(fetched, bare);
    }
    return [
      { name: "model relay, first piece", unit: "ms", ours: median(ours.first), bare: median(bare.first) },
      { name: "model relay, each piece", unit: "ms", ours: median(ours.pieces), bare: median(bare.pieces) },
    ];
  } finally {
    await service.close();
  }
}

const noTimes = (): Times => ({ first: [], pieces: [] });

async function measure(read: Read, times: Times): Promise<void> {
  const started = performance.now();
  let isFirst = true;
  await read(text => {
    const now = performance.now();
    for (const [, written] of text.matchAll(/([\d.]+);/g)) {
      if (isFirst) times.first.push(now - started);
      isFirst = false;
      times.pieces.push(now - Number(written));
    }
  });
}
