import gate from "./frame-gate.js?raw";

/**
 * A document of an author or a model as a frame may show it. The gate comes first, and sees what is added to the page; into
 * a shadow root that stands in the markup it couldn't look.
 */
export const behindGate = (document: string): string =>
  `<!doctype html><script>${gate}</script>${document.replace(/shadowroot(?=mode)/gi, "$&-")}`;

/** For each second. A long message counts for many. */
const MOST_MESSAGES = 2000;
const CHARACTERS_A_MESSAGE = 10_000;
const MOST_STRAYS = 50;

interface Listener {
  receive(message: unknown): void;
  /** Calls back when a frame sends more than a page can read. */
  onFlood(): void;
}

/**
 * Hears what the document in a frame tells its parent. Reading a message of a window can hold up the page for minutes, and
 * nothing tells its weight before. So none is read: the first brings the way to the document's gate.
 */
export function hearFrame(frame: () => HTMLIFrameElement | null, { receive, onFlood }: Listener): () => void {
  let heard: MessageEventSource | null = null;
  let port: MessagePort | undefined;
  let strays = 0;
  let second = 0;
  let count = 0;

  function take({ data, timeStamp }: MessageEvent<string>): void {
    if (timeStamp - second > 1000) [second, count] = [timeStamp, 0];
    count += 1 + data.length / CHARACTERS_A_MESSAGE;
    if (count < MOST_MESSAGES) receive(JSON.parse(data));
    else stop();
  }

  function listen({ source, ports }: MessageEvent): void {
    if (!source || source !== frame()?.contentWindow) return;
    if (source === heard) {
      // A single message may weigh as much as the machine can carry.
      if (++strays === MOST_STRAYS) stop();
      return;
    }
    [heard, strays] = [source, 0];
    port?.close();
    [port] = ports;
    if (port) port.onmessage = take;
  }

  function stop(): void {
    port?.close();
    onFlood();
  }

  addEventListener("message", listen);
  return () => {
    removeEventListener("message", listen);
    port?.close();
  };
}
