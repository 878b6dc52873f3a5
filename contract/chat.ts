import type { ModelMessage, ModelParams } from "./bridge";

/** One completion. Whoever needs a model receives this function and knows nothing of connections. */
export type Chat = (request: ChatRequest) => Promise<string>;

export interface ChatRequest {
  messages: ModelMessage[];
  connectionId?: string;
  signal?: AbortSignal;
  /** Receives the text as it arrives. */
  onChunk?(delta: string): void;
  /** Chooses the route: "world", "bond", "author", "office" or a name for the log. */
  purpose?: string;
  maxTokens?: number;
  params?: ModelParams;
  stream?: boolean;
}
