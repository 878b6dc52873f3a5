import { type ComponentType, memo, type ReactNode, useMemo } from "react";
import type { ReplyMedia } from "../../contract/library";
import type { MessageRow, PlayConfig } from "../../contract/play";
import { exactTime, hourOf } from "../../kit/dates";
import { pictureAddress } from "../../kit/picture-address";
import { ask } from "../controls/ask";
import { copy } from "../controls/copy";
import { TextButton } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { Time } from "../controls/time";
import { useAction } from "../controls/use-action";
import { MessageCostLine } from "./chat-widgets";
import { type DisplayTexts, matchCgImages } from "./display-text";
import { giveFocusBack } from "./draft-box";
import { MessageEditor } from "./message-editor";
import { MessageText } from "./message-text";
import { numberOf } from "./numbered-choices";
import { deleteMessage } from "./play-edits";
import { nothingTold, type Play } from "./play-state";
import { PENDING } from "./play-turns";

/** A part of the page that opens in front of it, about one message. */
export type MessageDialog =
  | { kind: "widget"; text: string; message: string }
  | { kind: "cost"; message: string }
  | { kind: ReplyMedia["kind"]; row: MessageRow };

export interface MessageParts {
  play: Play;
  row: MessageRow;
  texts: DisplayTexts;
  /** The last action, or the last reply. */
  isLast: boolean;
  hasTools: boolean;
  tools: MessageTools;
  onOpen(dialog: MessageDialog): void;
}

/** What a page lets its readers do with a message. */
export interface MessageTools {
  Action: ComponentType<MessageParts>;
  Reply: ComponentType<MessageParts>;
}

interface ShownParts extends MessageParts {
  /** Nobody reads it: only its text is drawn. */
  isFar: boolean;
}

interface ReplyParts extends ShownParts {
  cgImages: PlayConfig["cg_images"];
  /** Whether what the world remembered is unfolded. */
  hits: [isOpen: boolean, setOpen: (isOpen: boolean) => void];
}

/** What the player did, in the player's own hand. */
export const ActionMessage = memo(function ActionMessage({ isFar, ...parts }: ShownParts) {
  const { play, row, texts, isLast, hasTools, tools } = parts;
  const { id, query, images, plain_text, created_at } = row;
  const isEditing = usePart(play, state => state.editing?.id === id);
  if (isEditing) return <MessageEditor play={play} rows={2} saveLabel={isLast ? "保存" : "保存为新分支"} />;
  const text = <MessageText text={query} texts={texts} isPlain={plain_text} isEdited={row.edited} />;
  if (isFar) return text;
  return (
    <>
      {text}
      {images.length > 0 && (
        <div className="l-sent">
          {images.map(pictureAddress).map((address, index) => (
            <img key={address} src={address} alt={`行动配图 ${index + 1}`} />
          ))}
        </div>
      )}
      <div className="meta">
        <div className="l-tools">
          {hasTools && id !== PENDING && (
            <>
              <Hour time={created_at} />
              <tools.Action {...parts} />
            </>
          )}
        </div>
      </div>
    </>
  );
});

/** What the world answered, with the notes of the instruments in the margin. */
export const ReplyMessage = memo(function ReplyMessage({ isFar, cgImages, hits, ...parts }: ReplyParts) {
  const { play, row, texts, hasTools, tools } = parts;
  const { id, answer, plain_text, model, created_at, input_cost, output_cost } = row;
  const isEditing = usePart(play, state => state.editing?.id === id);
  const note = usePart(play, state => (state.refreshNote?.id === id ? state.refreshNote : null));
  const pictures = useMemo(() => matchCgImages(cgImages, answer).chat, [cgImages, answer]);
  if (isEditing) return <MessageEditor play={play} rows={3} saveLabel="保存" />;
  const text =
    note?.state === "busy" && note.preview ? (
      <div className="bubble wr-prose" aria-busy="true" translate="no">
        {note.preview.split(/\n+/).map((line, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines are only ever added
          <p key={at}>{line}</p>
        ))}
      </div>
    ) : (
      <MessageText text={answer} texts={texts} isPlain={plain_text} isEdited={row.edited && row.by_hand} />
    );
  if (isFar) return text;
  return (
    <>
      {text}
      <Images row={row} />
      {pictures.length > 0 && (
        <div className="l-scenes">
          {pictures.map(pictureAddress).map(address => (
            <img key={address} src={address} alt="" loading="lazy" />
          ))}
        </div>
      )}
      <WorldHits row={row} hits={hits} />
      <div className="meta">
        <div className="l-log">
          <Hour time={created_at} />
          {row.generated && <span>🤖 AI 生成</span>}
          {model && <span translate="no">{model.split("-")[0]}</span>}
          {input_cost > 0 && <span>输入消耗 {input_cost} 积分</span>}
          {output_cost > 0 && <span>输出消耗 {output_cost} 积分</span>}
          <MessageCostLine message={row} />
          {!!row.truncated && <span>已截断</span>}
        </div>
        <div className="l-tools">
          {hasTools && <tools.Reply {...parts} />}
          {note && <p role={note.state === "failed" ? "alert" : "status"}>{note.text}</p>}
        </div>
      </div>
    </>
  );
});

interface ToolParts {
  title?: string;
  disabled?: boolean;
  onClick(): unknown;
  children: ReactNode;
}

/** Pressed twice, it works once. It stays open for the focus meanwhile. */
export function Tool({ title, disabled, onClick, children }: ToolParts) {
  const { run, isBusy } = useAction(async () => onClick());
  return (
    <TextButton title={title} disabled={disabled} aria-busy={isBusy || undefined} onClick={() => void run()}>
      {children}
    </TextButton>
  );
}

/** The pictures that the player has placed into a reply. */
function Images({ row }: { row: MessageRow }) {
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

const Hour = ({ time }: { time: number }) => (
  <Time at={time} title={exactTime}>
    {hourOf}
  </Time>
);

/** The entries of the world book that the reply was written with. */
function WorldHits({ row: { world_hits }, hits: [isOpen, setOpen] }: Pick<ReplyParts, "row" | "hits">) {
  if (world_hits.length === 0) return null;
  return (
    <div className="l-hits">
      <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        💾 记忆区（{world_hits.length} 条触发）{isOpen ? "▲" : "▼"}
      </button>
      {isOpen && (
        <ul translate="no">
          {world_hits.map(({ name, content }) => (
            <li key={name}>
              <b>「{name}」</b>
              {content && `：${content}`}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/** The words of a message as they stand on the page. Cut out of its source, those between two (>_<) would go too. */
export function shownText(id: string): string {
  const bubble = document.querySelector<HTMLElement>(`[data-session-message="${CSS.escape(id)}"] .bubble`);
  const note = bubble?.querySelector<HTMLElement>(".l-edited");
  if (note) note.hidden = true;
  // The page draws the numbers of a list, and no text holds them.
  const numbers = Array.from(bubble?.querySelectorAll<HTMLLIElement>("ol > li") ?? [], line => {
    const number = new Text(`${numberOf(line)}. `);
    (line.querySelector("p") ?? line).prepend(number);
    return number;
  });
  // biome-ignore lint/performance/useDomNodeTextContent: paragraphs and table cells stay apart
  const text = bubble?.innerText ?? "";
  for (const number of numbers) number.remove();
  if (note) note.hidden = false;
  return text.trim();
}

export async function copyText(play: Play, text: string): Promise<void> {
  change(play, nothingTold);
  try {
    await copy(text);
    change(play, { info: "已复制" });
  } catch (error) {
    change(play, { alert: (error as Error).message });
  }
}

export async function askToDelete(play: Play, id: string, question: string): Promise<void> {
  if (!(await ask(question, "删除消息"))) return;
  await deleteMessage(play, id);
  giveFocusBack();
}
