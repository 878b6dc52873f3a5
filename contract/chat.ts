import type { ModelMessage, ModelParams } from "./bridge";

/** Whoever asks for Chinese uses these words: with another output language they are taken out of the instructions. */
export const IN_CHINESE = "输出使用简体中文。";

/** What a call fails with when the service has had too many of them. Whoever can wait tries again. */
export const TOO_MANY_CALLS = "供应商限流或额度不足，请稍后重试。";

/** One completion. Whoever needs a model receives this function and knows nothing of connections. */
export type Chat = (request: ChatRequest) => Promise<string>;

export interface ChatRequest {
  messages: ModelMessage[];
  connectionId?: string;
  signal?: AbortSignal;
  /** Receives the text as it arrives. */
  onChunk?(delta: string): void;
  /** Called before the answer is given when the service has ended it too early, mostly at a limit. */
  onCut?(): void;
  /** Chooses the route: "world", "bond", "author", "office" or a name for the log. */
  purpose?: string;
  maxTokens?: number;
  params?: ModelParams;
  stream?: boolean;
}
