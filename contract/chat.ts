import type { Cut, ModelMessage, ModelParams } from "./bridge";
import type { ModelConnection, Settings } from "./library";

/** Whoever asks for Chinese uses these words: with another output language they are taken out of the instructions. */
export const IN_CHINESE = "输出使用简体中文。";

/** What a call fails with when the service has had too many of them. Whoever can wait tries again. */
export const TOO_MANY_CALLS = "供应商限流或额度不足，请稍后重试。";

/** What a call fails with while the service still loads its model. It costs nothing. */
export const MODEL_LOADING = "模型还在载入，请过一会儿再试。";

/** What a call fails with when its messages are longer than the service can read. */
export const INPUT_TOO_LONG = "本次材料过长，请分段处理。";

/** The longest that a model may write, as the two texts below have it. */
export const LONGEST_REPLY_MS = 240_000;

/** What a call fails with when a model hasn't come to its end in time. */
export const REPLY_LATE = "模型用了四分钟还没有写完，请让回复短一些，或换一个更快的模型。";

const cuts: Record<Cut, string> = {
  limit: "达到了模型的输出上限，在中途结束。",
  filter: "被服务的内容审核打断，在中途结束。",
  busy: "因为模型服务资源不足，在中途结束。",
  time: "写了四分钟还没有写完，在中途结束。让它短一些，或换一个更快的模型，就能写完。",
};

/** Says how a text came to its end too early. */
export const cutText = (cut: Cut, text = "这段回复"): string => text + cuts[cut];

/** What a call fails with when a model has thought until nothing was left for its answer. */
export const ONLY_THOUGHTS = "模型只写了思考过程，还没有写出正文，请重试或换一个模型。";

/** Models that think before they write do so within the limit for output. Short answers leave them this much more. */
export const ROOM_FOR_THOUGHTS = 2048;

/** One completion. Whoever needs a model receives this function and knows nothing of connections. */
export type Chat = (request: ChatRequest) => Promise<string>;

export interface ChatRequest {
  messages: ModelMessage[];
  /**
   * Tells the same in less, for a model with a small window: of each thing that can be told in less, at most so many
   * characters. Without it, what is too long for a model is refused.
   */
  within?(room: number): ModelMessage[];
  connectionId?: string;
  signal?: AbortSignal;
  /** Receives the text as it arrives. */
  onChunk?(delta: string): void;
  /**
   * Called before the answer is given when that has ended too early. Only whoever listens gets what a slow model has
   * written when its time is up; for everybody else the call has failed.
   */
  onCut?(cut: Cut): void;
  /**
   * Chooses the route: "worlds", "bonds", "create" or "office"; "memory" goes the way of "worlds", and gives way to whatever
   * somebody waits for. Anything else only names the call in the log.
   */
  purpose?: string;
  maxTokens?: number;
  params?: ModelParams;
  stream?: boolean;
}

/** The messages of somebody who asks once: what is to be done, and with which words. */
export const instructed = (instruction: string, ...texts: string[]): ModelMessage[] => [
  { role: "system", content: instruction },
  ...texts.map(content => ({ role: "user" as const, content })),
];

/** A request that its writer tells at any length. */
export const inAnyRoom = (within: (room: number) => ModelMessage[]): Pick<ChatRequest, "messages" | "within"> => ({
  messages: within(Infinity),
  within,
});

/**
 * The connection that answers a call: the one that the caller names, the one chosen for its area, or the first. Worlds and
 * tasks may still name one that has been removed.
 */
export function answeringConnection(
  { connections, routes }: Pick<Settings, "connections" | "routes">,
  area: string,
  wanted?: string,
): ModelConnection | undefined {
  const chosen = Object.hasOwn(routes, area) ? routes[area] : undefined;
  const find = (id?: string) => connections.find(one => one.id === id);
  return find(wanted) ?? find(chosen) ?? connections[0];
}
