import { useState } from "react";
import { createPortal } from "react-dom";
import type { ReplyMedia } from "../../contract/library";
import type { MessageRow, TurnEnd } from "../../contract/play";
import { MediaPanel, type MediaPanelProps } from "./media-panel";

/** The two tools under a reply that open its pictures and its sounds. */
export function Controls(props: Omit<MediaPanelProps, "kind" | "onClose">) {
  const [kind, setKind] = useState<ReplyMedia["kind"] | null>(null);
  return (
    <>
      <button type="button" className="wr-btn text" title="为这条剧情生成或导入图片" onClick={() => setKind("image")}>
        图片
      </button>
      <button type="button" className="wr-btn text" title="为这条剧情生成或导入语音" onClick={() => setKind("audio")}>
        音频
      </button>
      {kind && createPortal(<MediaPanel {...props} kind={kind} onClose={() => setKind(null)} />, document.body)}
    </>
  );
}

/** The pictures that the player has placed into a reply. */
export function Images({ row }: { row: MessageRow }) {
  if (!row.illustrations?.length) return null;
  return (
    <div className="l-scenes">
      {row.illustrations.map(({ id, name }) => (
        <img
          key={id}
          src={`/__scene-image?${new URLSearchParams({ message: row.id, item: id })}`}
          alt={name || "剧情插图"}
          loading="lazy"
        />
      ))}
    </div>
  );
}

/** What was sent under a key and isn't acknowledged yet. */
export type SendAttempts = Map<string, { id: string; text: string; images: string[]; fields: string }>;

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
  const fields = JSON.stringify(inputs);
  const last = attempts.get(key);
  if (last?.text === text && last.fields === fields && areSameTexts(last.images, images)) return last.id;
  const id = crypto.randomUUID();
  attempts.set(key, { id, text, images: [...images], fields });
  return id;
}

const areSameTexts = (one: string[], other: string[]): boolean =>
  one.length === other.length && one.every((text, place) => text === other[place]);

/** The messages after a turn: the pending row gives way to what was stored, and nothing stands twice. */
export function commitTurn(
  rows: MessageRow[],
  pending: MessageRow,
  reply: MessageRow,
  result: Pick<TurnEnd, "input_message_id"> & Partial<TurnEnd>,
): MessageRow[] {
  const question = { ...pending, id: result.input_message_id, query: result.input_text ?? pending.query };
  const kept = rows.filter(row => row.id !== pending.id);
  for (const row of [question, { ...reply, parent_id: question.id }])
    if (!kept.some(one => one.id === row.id)) kept.push(row);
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
