import type { DesktopBridge, MediaResult, MediaWish, ModelMessage, ModelResult } from "../contract/bridge";
import {
  answeringConnection,
  type Chat,
  type ChatRequest,
  IN_CHINESE,
  ONLY_THOUGHTS,
  REPLY_LATE,
} from "../contract/chat";
import type { Library, ModelConnection, UsageRecord } from "../contract/library";
import type { PageContext } from "../kit/page-context";
import { type ModelWindows, modelWindows } from "../story/model-windows";
import { startsInThoughts, withoutThinking } from "../story/plain-text";
import { thinkingFilter } from "../story/thinking-filter";

export interface ModelCalls {
  chat: Chat;
  generateMessageMedia(wish: MediaWish & { signal?: AbortSignal }): Promise<MediaResult>;
  isBusy(): boolean;
  /** Refuses new calls, cancels the running ones and settles when the last of them has ended. */
  stop(): Promise<void>;
  /** Accepts calls again. */
  resume(): void;
}

/** What earlier calls have taught of the models, and what those still do for nobody who waits. */
export interface KnownModels {
  /** Models whose last answer has started in their thoughts. */
  thinkers: Set<string>;
  windows: ModelWindows;
  /** What cancels a call that keeps a memory, to its connection's id. */
  remembering: Map<() => void, string>;
}

export const newModels = (): KnownModels => ({
  thinkers: new Set(),
  windows: modelWindows(),
  remembering: new Map(),
});

interface ModelCallParts {
  desktop: Pick<DesktopBridge, "runModel" | "cancelModel" | "generateMessageMedia" | "onChunk">;
  db: Library;
  save: PageContext["save"];
  known?: KnownModels;
}

const SHORT_REPLY = 1000;
const LOG_LENGTH = 250;
const STOPPED = "操作已停止。";

export function createModelCalls({ desktop, db, save, known = newModels() }: ModelCallParts): ModelCalls {
  /** Call id to what cancels it. */
  const inFlight = new Map<string, () => void>();
  const modelIdleWaiters = new Set<() => void>();
  const listeners = new Map<string, (delta: string) => void>();
  const { thinkers, windows, remembering } = known;
  let stopping = false;
  desktop.onChunk(({ id, delta }) => listeners.get(id)?.(delta));

  const isStopped = (signal?: AbortSignal) => stopping || !!signal?.aborted;
  const refuseWhenStopped = (signal?: AbortSignal) => {
    if (isStopped(signal)) throw stopped();
  };

  const isCancelled = (error: unknown, signal?: AbortSignal) => isStopped(signal) || says(error, STOPPED);

  /** Runs one call under an id of its own, so that it can be cancelled and waited for. */
  async function track<Result>(
    signal: AbortSignal | undefined,
    call: (id: string, cancel: () => void) => Promise<Result>,
  ): Promise<Result> {
    refuseWhenStopped(signal);
    const id = crypto.randomUUID();
    const cancel = () => void desktop.cancelModel(id).catch(() => {});
    inFlight.set(id, cancel);
    signal?.addEventListener("abort", cancel, { once: true });
    try {
      return await call(id, cancel);
    } catch (error) {
      throw isCancelled(error, signal) ? stopped() : error;
    } finally {
      signal?.removeEventListener("abort", cancel);
      inFlight.delete(id);
      if (inFlight.size === 0) {
        for (const release of modelIdleWaiters) release();
        modelIdleWaiters.clear();
      }
    }
  }

  async function chat(request: ChatRequest): Promise<string> {
    const { signal, onChunk, onCut, maxTokens, params, stream = true, purpose = "office" } = request;
    const group = purpose === "memory" ? "worlds" : purpose;
    const { settings } = db;
    const connection = answeringConnection(settings, group, request.connectionId);
    if (!connection) throw new Error("请打开设置，添加一个本机或在线模型连接。");
    const { id: connectionId, model, baseUrl } = connection;
    refuseWhenStopped(signal);
    // The host reads connections from the stored library.
    await save(settings, "connections");

    // A service on this machine answers one request after the other, and a player would wait for the memory of the last turn.
    if (purpose !== "memory" && baseUrl.startsWith("http:"))
      for (const [cancel, id] of remembering) if (id === connectionId) cancel();
    const writer = `${connectionId} ${model}`;
    const limit = maxTokens || params?.max_tokens || undefined;
    const ask = async (asked: ModelMessage[]) => {
      const answer = await track(signal, (id, cancel) => run(id, cancel, asked));
      if (!answer.trim()) throw new Error(ONLY_THOUGHTS);
      return answer;
    };
    const run = async (id: string, cancel: () => void, asked: ModelMessage[]) => {
      const filter = thinkingFilter(delta => {
        if (!signal?.aborted) onChunk?.(delta);
      }, thinkers.has(writer));
      let received = "";
      listeners.set(id, delta => {
        received += delta;
        filter.push(delta);
      });
      if (purpose === "memory") remembering.set(cancel, connectionId);
      const started = performance.now();
      const log = (outcome: Partial<UsageRecord>) => {
        const record: UsageRecord = {
          time: new Date().toISOString(),
          group,
          model: model || connectionId,
          ms: Math.round(performance.now() - started),
          input: null,
          output: null,
          ...outcome,
        };
        settings.usage.unshift(record);
        settings.usage.length = Math.min(settings.usage.length, LOG_LENGTH);
        // A reply that was paid for outlives a failed save; the save queue has told the user.
        return save(settings, "usage").catch(() => {});
      };
      try {
        const messages = inLanguage(asked, settings.generationLanguage);
        const running = desktop.runModel({ id, connectionId, messages, maxTokens, params, stream });
        const answer = await (onCut ? running.catch(error => inTime(error, received)) : running);
        if (signal?.aborted) throw stopped();
        const { content, cut, usage } = answer;
        // Whose thoughts have no beginning has written nothing else yet when they have no end.
        const mayThink = thinkers.has(writer) || (cut === "time" && /r1|qwq|think|reason/i.test(model));
        const isThinking = !!cut && mayThink && !/<\/?think>/i.test(content);
        const text = isThinking ? "" : withoutThinking(content);
        if (cut === "time" && !text.trim()) throw new Error(REPLY_LATE);
        filter.end();
        await log(costs(answer, connection));
        if (startsInThoughts(content)) thinkers.add(writer);
        else if (!isThinking) thinkers.delete(writer);
        if (cut && text.trim()) onCut?.(cut);
        // What ends so early, and not at our limit, has met the end of the model's window.
        const isOurs = limit !== undefined && (usage?.completion_tokens ?? limit) >= limit;
        if (request.within && cut === "limit" && text.length < SHORT_REPLY && !isOurs)
          windows.endedShort(writer, asked, text.length);
        return text;
      } catch (error) {
        if (request.within && !limit && says(error, ONLY_THOUGHTS)) windows.endedShort(writer, asked, 0);
        await log({ status: isCancelled(error, signal) ? "cancelled" : "failed" });
        throw error;
      } finally {
        listeners.delete(id);
        remembering.delete(cancel);
      }
    };
    return windows.ask(writer, request, ask);
  }

  return {
    chat,
    async generateMessageMedia({ signal, ...wish }) {
      refuseWhenStopped(signal);
      // The host reads the media models from the stored library.
      await save(db.settings, "connections", "mediaModels");
      return track(signal, id => desktop.generateMessageMedia({ ...wish, id }));
    },
    isBusy: () => inFlight.size > 0,
    async stop() {
      stopping = true;
      if (inFlight.size === 0) return;
      const idle = new Promise<void>(release => modelIdleWaiters.add(release));
      for (const cancel of inFlight.values()) cancel();
      await idle;
    },
    resume() {
      stopping = false;
    },
  };
}

/** What a slow model has written when its time is up is a reply that was cut. */
function inTime(error: unknown, received: string): ModelResult {
  if (!received.trim() || !says(error, REPLY_LATE)) throw error;
  return { content: received, cut: "time", usage: null };
}

/** A channel puts a prefix before the host's sentence. */
const says = (error: unknown, sentence: string): boolean => error instanceof Error && error.message.endsWith(sentence);

const stopped = (): DOMException => new DOMException(STOPPED, "AbortError");

/** Where the office or an author asks for Chinese, and where a story and its people ask for the language of its author. */
const USUAL_LANGUAGE = [
  new RegExp(`(除非另有要求，)?${IN_CHINESE}`),
  /(?<=^请)用[^。]+?(?=扮演)|(?<=。)用[^。]+(?=叙述玩家行动的后果)|(?<=^你是互动小说作者的)[^。]+(?=写作助手)/,
];

/** The caller's list and records stay as they are. */
function inLanguage(messages: ModelMessage[], language: string): ModelMessage[] {
  if (!language) return messages;
  const instruction = `Use ${language} for human-facing output. Keep JSON keys, code, IDs and verbatim citations unchanged.`;
  const [first, ...rest] = messages;
  if (first?.role !== "system") return [{ role: "system", content: instruction }, ...messages];
  const content = USUAL_LANGUAGE.reduce((text, words) => text.replace(words, ""), first.content);
  return [{ ...first, content: `${content}\n${instruction}` }, ...rest];
}

function costs({ usage }: ModelResult, connection: ModelConnection): Partial<UsageRecord> {
  const input = usage?.prompt_tokens ?? null;
  const output = usage?.completion_tokens ?? null;
  const { inputPrice, outputPrice, currency } = connection;
  const isKnown = input !== null && output !== null && isPrice(inputPrice) && isPrice(outputPrice);
  return {
    input,
    output,
    estimate: isKnown ? (input * inputPrice + output * outputPrice) / 1_000_000 : null,
    ...(currency && { currency }),
  };
}

const isPrice = (price: number | null | undefined): price is number => Number.isFinite(price);
