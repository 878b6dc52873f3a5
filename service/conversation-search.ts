import type { Save } from "../contract/library";
import { type Fields, textOf } from "../contract/loose-values";
import { LONGEST_SEARCH, type SearchAnswer, type SearchHit } from "../contract/play";
import { unescaped } from "../contract/sign-names";
import { withoutEmphasis } from "../kit/reply-text";
import { endOf, startOf } from "../story/plain-text";
import { messageId, replyText } from "./replica-play-data";

const PAGE = 30;

/** A page of the names and messages in which a text occurs, in the order of the saves. */
export function searchConversations(saves: Save[], { q, offset = 0 }: Fields): SearchAnswer {
  const term = inOneLine(textOf(q)).toLowerCase();
  if (!term || term.length > LONGEST_SEARCH) throw new Error(`请输入 1 至 ${LONGEST_SEARCH} 个字符。`);
  const first = Number(offset);
  if (!Number.isSafeInteger(first) || first < 0) throw new Error("搜索页码无效。");
  const items: SearchHit[] = [];
  let skipped = 0;
  for (const hit of findHits(saves, term)) {
    if (items.length === PAGE) return { items, next: first + PAGE };
    if (skipped < first) skipped++;
    else items.push(hit);
  }
  return { items, next: null };
}

/** Newest turn first. The texts behind the last hit that is asked for aren't looked at. */
function* findHits(saves: Save[], term: string): Generator<SearchHit, undefined> {
  for (const save of saves) {
    const hit = (kind: SearchHit["kind"], text: string, message_id: string | null = null): SearchHit[] => {
      const excerpt = excerptWith(term, text);
      if (!excerpt) return [];
      return [{ conversation_id: save.id, name: save.name, updated_at: save.updatedAt, kind, message_id, excerpt }];
    };
    yield* hit("title", save.name);
    for (let index = save.turns.length - 1; index >= 0; index--) {
      const turn = save.turns[index];
      if (!turn) continue;
      if (!turn.replicaHideQuery) yield* hit("query", turn.action, messageId(save, turn, "query"));
      if (!turn.replicaHideAnswer)
        yield* hit("answer", withoutEmphasis(replyText(save, index)), messageId(save, turn, "answer"));
    }
  }
}

/** The words around the first place where a text has the term. */
function excerptWith(term: string, text: string): string | undefined {
  const readable = readableText(text);
  const at = readable.toLowerCase().indexOf(term);
  if (at < 0) return undefined;
  const from = Math.max(0, at - 38);
  const to = at + term.length + 65;
  const excerpt = startOf(endOf(readable, readable.length - from), to - from);
  return `${from > 0 ? "…" : ""}${excerpt}${to < readable.length ? "…" : ""}`;
}

/** Comments, scripts and styles go with what is in them, and of tags what stands between them stays. */
const hiddenParts =
  /<!--[\s\S]*?(?:-->|$)|<(script|style)(?![\w:-])[^<>]*>[\s\S]*?(?:<\/\1(?![\w:-])[^<>]*>|$)|<\/?[a-z][^<>]*>/gi;

function readableText(text: string): string {
  const shown = text.includes("<") ? text.replace(hiddenParts, " ") : text;
  return inOneLine(unescaped(shown));
}

const inOneLine = (text: string): string => text.replace(/\s+/g, " ").trim();
