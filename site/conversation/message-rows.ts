import type { ReplyMedia } from "../../contract/library";
import type { MessageRow, TurnEnd } from "../../contract/play";

/** What was sent under a key and isn't acknowledged yet. */
export type SendAttempts = Map<string, { id: string; content: string }>;

/**
 * The request id of a send. A failed one that is repeated unchanged keeps its id, so that the service doesn't narrate it
 * twice. The key is the id of the message that is sent again, or of the conversation.
 */
export function submitId(
  attempts: SendAttempts,
  key: string,
  text: string,
  images: string[],
  inputs: Record<string, unknown>,
): string {
  const content = JSON.stringify([text, images, inputs]);
  const last = attempts.get(key);
  if (last?.content === content) return last.id;
  const id = crypto.randomUUID();
  attempts.set(key, { id, content });
  return id;
}

/** The messages after a turn: the pending row gives way to what was stored. Nothing stands twice or without a word. */
export function commitTurn(
  rows: MessageRow[],
  pending: MessageRow,
  reply: MessageRow,
  result: Pick<TurnEnd, "input_message_id"> & Partial<TurnEnd>,
): MessageRow[] {
  const question = { ...pending, id: result.input_message_id, query: result.input_text ?? pending.query };
  const kept = rows.filter(row => row.id !== pending.id);
  for (const row of [question, { ...reply, parent_id: question.id }])
    if ((row.query || row.answer) && !kept.some(one => one.id === row.id)) kept.push(row);
  return kept;
}

/** The messages after the media of one of them have changed. Only one picture of a conversation lies behind it. */
export function updateRows(
  rows: MessageRow[],
  id: string,
  items: ReplyMedia[],
  replaceBackdrop: boolean,
): MessageRow[] {
  const pictures = items.filter(item => item.kind === "image");
  return rows.map(row => {
    if (row.id === id)
      return {
        ...row,
        illustrations: pictures.filter(item => item.illustration).map(({ id, name }) => ({ id, name })),
        backdrop: pictures.find(item => item.backdrop)?.id ?? "",
      };
    return replaceBackdrop && row.backdrop ? { ...row, backdrop: "" } : row;
  });
}
