import { isTooLong } from "./refusals";
import { valueAt } from "./service-call";

type Body = Record<string, unknown>;

/**
 * The same request in a form that its service takes, by what it has against the first one; null when it minds something
 * else. Services that call themselves compatible refuse what others need: limits, sampling, an assistant who begins.
 */
export function plainerRequest(body: Body, reason: string): Body | null {
  const { model, messages, max_tokens: limit, generationConfig } = body;
  if (generationConfig) return settings.test(reason) ? { ...body, generationConfig: undefined } : null;
  if (/roles must alternate|system role not supported/i.test(reason))
    return { ...body, messages: inTurns(messages as unknown[], !/system role not/i.test(reason)) };
  if (/top_?k/i.test(reason) && body.top_k !== undefined) return { ...body, top_k: undefined };
  // A service that needs a limit says which one it takes.
  const [, most] = /max_tokens: \d+ > (\d+)/.exec(reason) ?? [];
  if (most) return { ...body, max_tokens: Number(most) };
  if (!settings.test(reason) && !(limit && isTooLong(reason))) return null;
  return {
    model,
    messages,
    // Some accounts have a right to whole replies only.
    stream: !/verified to stream/i.test(reason),
    ...(/use 'max_completion_tokens'/i.test(reason) && { max_completion_tokens: limit }),
  };
}

const settings =
  /max_?(output_?|completion_)?tokens|temperature|top_?p|_penalty|non-streaming|stream=false|only support stream|verified to stream|stream_options/i;

/** User and assistant by turns, the user first. */
function inTurns(messages: unknown[], hasSystem: boolean): Body[] {
  const turns: { role: unknown; content: string }[] = [];
  for (const message of messages) {
    const role = valueAt(message, "role");
    const speaker = role === "assistant" || (role === "system" && hasSystem) ? role : "user";
    const content = String(valueAt(message, "content"));
    const last = turns.at(-1);
    if (last?.role === speaker) last.content += `\n\n${content}`;
    else {
      if (speaker === "assistant" && last?.role !== "user") turns.push({ role: "user", content: "以下是此前的对话。" });
      turns.push({ role: speaker, content });
    }
  }
  return turns;
}
