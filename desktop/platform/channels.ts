import type { Session } from "./devtools";
import { readSmallMessage, SMALL_MESSAGE, takeApart } from "./message-format.js";
import type { Parcels } from "./parcels";
import type { AppWindow, ChannelHandler, Schemes } from "./types";

export interface Channels {
  handle(channel: string, handler: ChannelHandler): void;
  /** Answers the calls of one window's page; see page.js for the other end. */
  connect(link: PageLink): Promise<void>;
  /** Sends an event to the page; dropped when the page is gone. */
  tell(link: PageLink, channel: string, payload: unknown): void;
}

export interface PageLink {
  window: AppWindow;
  page: Session;
  /** Name of the function by which page and host reach each other. */
  binding: string;
  isMainFrame(frameId: string): boolean;
  /** What the layer's own script in the page reports. */
  reports: Record<string, (value: unknown) => unknown>;
}

interface Context {
  uniqueId: string;
  frameId: string;
}

export function createChannels(schemes: Schemes, parcels: Parcels): Channels {
  const handlers = new Map<string, ChannelHandler>();

  async function answer(link: PageLink, context: Context, payload: string): Promise<void> {
    const [id, channel = "", ticket, pageUrl = "", ...json] = payload.split("\n");
    const frame = { url: schemes.toLogical(pageUrl) ?? pageUrl, isMain: link.isMainFrame(context.frameId) };
    const head = { id: Number(id) };
    try {
      const args = (ticket ? parcels.claim(ticket) : readSmallMessage(json.join("\n"))) as unknown[];
      const report = frame.isMain && Object.hasOwn(link.reports, channel) ? link.reports[channel] : undefined;
      const handler = handlers.get(channel);
      if (!report && !handler) throw new Error("没有这个功能。");
      const value = report ? report(args[0]) : handler?.({ channel, window: link.window, frame }, ...args);
      await send(link, head, await value, context);
    } catch (error) {
      await send(link, { ...head, failed: true }, `Error invoking remote method '${channel}': ${error}`, context);
    }
  }

  /** An answer goes to the document that asked, and to no later one in its place. */
  async function send(link: PageLink, head: object, value: unknown, context?: Context): Promise<void> {
    const packed = takeApart(value, true);
    const isSmall = !packed.parts.length && packed.json.length <= SMALL_MESSAGE;
    const body = isSmall ? { json: packed.json } : { ticket: parcels.offer(packed) };
    const message = JSON.stringify({ ...head, ...body });
    // Settles when the page has opened the message, and fails when the page is gone.
    await link.page
      .evaluate(`globalThis.${link.binding}(${message})`, context && { uniqueContextId: context.uniqueId })
      .catch(() => {});
    if (body.ticket) parcels.withdraw(body.ticket);
  }

  return {
    handle: (channel, handler) => void handlers.set(channel, handler),
    async connect(link) {
      const contexts = new Map<number, Context>();
      link.page.on("Runtime.executionContextCreated", ({ context: { id, uniqueId, auxData } }) => {
        contexts.set(id, { uniqueId, frameId: auxData?.frameId ?? "" });
      });
      link.page.on("Runtime.executionContextsCleared", () => contexts.clear());
      link.page.on("Runtime.bindingCalled", ({ payload, executionContextId }) => {
        const context = contexts.get(executionContextId);
        if (context) void answer(link, context, payload);
      });
      await link.page.send("Runtime.addBinding", { name: link.binding });
    },
    tell: (link, channel, payload) => void send(link, { channel }, payload),
  };
}
