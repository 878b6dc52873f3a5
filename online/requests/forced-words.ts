import { textOf } from "../../contract/loose-values";
import { unixNow } from "../../contract/unix-time";
import { ServiceRefusal } from "../../service/service-request";
import type { User } from "../readers/people";

export interface WordRecords {
  forcedWords: string[];
  /** Confirmed ones. */
  violations: { user_id: string; at: number }[];
}

/** Refuses what holds a word that nobody may send, in any conversation, room or post. */
export function refuseForcedWords({ forcedWords, violations }: WordRecords, user: User, ...texts: unknown[]): void {
  const written = texts.map(textOf).join("\n").toLowerCase();
  if (!forcedWords.some(word => written.includes(word.toLowerCase()))) return;
  violations.push({ user_id: user.id, at: unixNow() });
  throw new ServiceRefusal("消息含有强制违规词，已被拦截。", 400);
}
