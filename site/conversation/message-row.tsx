import { memo, type ReactNode, useMemo } from "react";
import type { MessageRow, PlayConfig } from "../../contract/play";
import { exactTime, hourOf } from "../../src/kit/dates";
import { pictureAddress } from "../../src/kit/picture-address";
import { ask } from "../controls/ask";
import { copy } from "../controls/copy";
import { change, usePart } from "../controls/store";
import { useAction } from "../controls/use-action";
import { hasHtmlTags } from "../texts/prose";
import { MessageCostLine } from "./chat-widgets";
import { placeMedia } from "./conversations";
import { type DisplayTexts, matchCgImages } from "./display-text";
import { giveFocusBack } from "./draft-box";
import { MessageEditor } from "./message-editor";
import { Controls, Images } from "./message-media";
import { MessageText } from "./message-text";
import { branchFrom, deleteMessage, editMessage } from "./play-edits";
import { placeFields } from "./play-place";
import type { PlaySession } from "./play-session";
import { PENDING, refreshReply, sendTurn } from "./play-turns";

export interface MessageParts {
  session: PlaySession;
  row: MessageRow;
  texts: DisplayTexts;
  /** The last action, or the last reply. */
  isLast: boolean;
  hasTools: boolean;
  /** Opens a part of the page in front of it. */
  onOpen(dialog: { kind: "widget"; text: string; message: string } | { kind: "cost"; message: string }): void;
}

interface ReplyParts extends MessageParts {
  cgImages: PlayConfig["cg_images"];
  /** Whether what the world remembered is unfolded. */
  hits: [isOpen: boolean, setOpen: (isOpen: boolean) => void];
}

/** What the player did, in the player's own hand. */
export const ActionMessage = memo(function ActionMessage(parts: MessageParts) {
  const { session, row, texts, isLast, hasTools, onOpen } = parts;
  const { id, query, images, plain_text, created_at } = row;
  const { isPreview } = session.place;
  const isEditing = usePart(session, state => state.editing?.id === id);
  const isBusy = usePart(session, state => !!state.work);
  if (isEditing) return <MessageEditor session={session} rows={2} saveLabel={isLast ? "保存" : "保存为新分支"} />;
  return (
    <>
      <MessageText text={query} texts={texts} isPlain={plain_text} isEdited={row.edited} />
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
              <Tool onClick={() => copyText(session, query)}>复制</Tool>
              {!isLast && (
                <Tool
                  title="将这条消息和原附件重发到当前会话末尾"
                  disabled={isBusy}
                  onClick={() => sendTurn(session, query, row)}
                >
                  重发
                </Tool>
              )}
              {!plain_text && hasHtmlTags(query) && (
                <Tool onClick={() => onOpen({ kind: "widget", text: query, message: id })}>▶ 运行</Tool>
              )}
              <Tool
                title={isLast ? "修改行动并刷新回复" : "在新分支中改写这一步，保留原时间线"}
                onClick={() => editMessage(session, row)}
              >
                ✏ 编辑
              </Tool>
              {!isPreview && (
                <Tool title="在该行动得到回复前创建分支" onClick={() => branchFrom(session, id)}>
                  ⑂ 分支
                </Tool>
              )}
              <Tool onClick={() => askToDelete(session, id)}>删除</Tool>
            </>
          )}
        </div>
      </div>
    </>
  );
});

/** What the world answered, with the notes of the instruments in the margin. */
export const ReplyMessage = memo(function ReplyMessage({ cgImages, hits, ...parts }: ReplyParts) {
  const { session, row, texts, isLast, hasTools, onOpen } = parts;
  const { id, answer, plain_text, parent_id, refreshable, model, created_at } = row;
  const { isPreview } = session.place;
  const isEditing = usePart(session, state => state.editing?.id === id);
  const isBusy = usePart(session, state => !!state.work);
  const note = usePart(session, state => (state.refreshed?.id === id ? state.refreshed : null));
  const pictures = useMemo(() => matchCgImages(cgImages, answer).chat, [cgImages, answer]);
  if (isEditing) return <MessageEditor session={session} rows={3} saveLabel="保存" />;
  return (
    <>
      {note?.state === "busy" && note.preview ? (
        <div className="bubble wr-prose" aria-busy="true" translate="no">
          {note.preview.split(/\n+/).map((line, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines are only ever added
            <p key={at}>{line}</p>
          ))}
        </div>
      ) : (
        <MessageText text={answer} texts={texts} isPlain={plain_text} isEdited={row.edited} />
      )}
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
          {row.input_cost > 0 && <span>输入消耗 {row.input_cost} 积分</span>}
          {row.output_cost > 0 && <span>输出消耗 {row.output_cost} 积分</span>}
          <MessageCostLine message={row} />
          {!!row.truncated && <span>已截断</span>}
        </div>
        <div className="l-tools">
          {hasTools && (
            <>
              <Tool onClick={() => copyText(session, answer.replace(/<[^<>]*>/g, ""))}>复制</Tool>
              {parent_id && refreshable !== false && (
                <Tool
                  title="重新生成这条回复"
                  disabled={isBusy}
                  onClick={() => refreshReply(session, id).then(giveFocusBack)}
                >
                  ↻ 刷新
                </Tool>
              )}
              <Tool title="修改这条回复" onClick={() => editMessage(session, row)}>
                ✏ 编辑
              </Tool>
              <Controls
                row={row}
                scope={{ conversation_id: row.conversation_id, ...placeFields(session.place) }}
                sourceImages={session.state.messages.find(one => one.id === parent_id)?.images ?? []}
                onPlacement={(items, isNewBackdrop) => placeMedia(session, id, items, isNewBackdrop)}
              />
              {!isPreview && (
                <Tool title="从这条消息创建分支" onClick={() => branchFrom(session, id)}>
                  ⑂ 分支
                </Tool>
              )}
              {!plain_text && hasHtmlTags(answer) && (
                <Tool onClick={() => onOpen({ kind: "widget", text: answer, message: id })}>▶ 互动组件</Tool>
              )}
              {isLast && (
                <Tool title="查看消耗详情" onClick={() => onOpen({ kind: "cost", message: id })}>
                  消耗
                </Tool>
              )}
              <Tool onClick={() => askToDelete(session, id)}>删除</Tool>
            </>
          )}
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
function Tool({ title, disabled, onClick, children }: ToolParts) {
  const { run, isBusy } = useAction(async () => onClick());
  return (
    <button
      type="button"
      className="wr-btn text"
      title={title}
      disabled={disabled}
      aria-busy={isBusy || undefined}
      onClick={() => void run()}
    >
      {children}
    </button>
  );
}

function Hour({ time }: { time: number }) {
  const date = new Date(time * 1000);
  return (
    <time dateTime={date.toISOString()} title={exactTime(date)}>
      {hourOf(date)}
    </time>
  );
}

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

async function copyText(session: PlaySession, text: string): Promise<void> {
  try {
    await copy(text);
    change(session, { info: "已复制", alert: "" });
  } catch (error) {
    change(session, { alert: (error as Error).message });
  }
}

async function askToDelete(session: PlaySession, id: string): Promise<void> {
  const question = "删除本条消息及其附件？世界进度保留。要从此处重新游玩，请使用分支。";
  if (!(await ask(question, "删除消息"))) return;
  await deleteMessage(session, id);
  giveFocusBack();
}
