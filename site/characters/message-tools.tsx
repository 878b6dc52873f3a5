import { REFRESHES_FREELY } from "../../contract/member-levels";
import type { FreeReplies } from "../../contract/online";
import type { MessageRow } from "../../contract/play";
import { TextButton } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { askToDelete, copyText, type MessageTools, shownText, Tool } from "../conversation/message-row";
import { branchFrom, editMessage } from "../conversation/play-edits";
import { nothingTold, type Play, sameView } from "../conversation/play-state";
import { refreshReply, sendTurn } from "../conversation/play-turns";
import { siteApi } from "../requests/site-api";
import { type ReplyVoice, toggleReplyAudio } from "./reply-voice";

const ABOUT_DELETING = "确认删除这条消息？";

/** What can be done with what was said. `onRefresh` asks how another reply is to be paid. */
export const createTalkTools = (voice: ReplyVoice, onRefresh: (message: string) => void): MessageTools => ({
  Action({ play, row, isLast }) {
    const { id, query } = row;
    const isBusy = usePart(play, state => !!state.work);
    return (
      <>
        <Tool onClick={() => copyText(play, shownText(id))}>复制</Tool>
        <Tool disabled={isBusy} onClick={() => sendTurn(play, query, { ...row, images: [] })}>
          重发
        </Tool>
        {isLast && <Tool onClick={() => editMessage(play, row)}>✏ 编辑</Tool>}
        <Tool onClick={() => askToDelete(play, id, ABOUT_DELETING)}>🗑 删除</Tool>
      </>
    );
  },
  Reply({ play, row, isLast, onOpen }) {
    const { id, refreshable } = row;
    const isBusy = usePart(play, state => !!state.work);
    return (
      <>
        <PlayButton play={play} voice={voice} id={id} />
        <Tool onClick={() => copyText(play, shownText(id))}>复制</Tool>
        {isLast && refreshable && (
          <Tool
            title="重新生成这条回复（可选择刷新卡或积分刷新）"
            disabled={isBusy}
            onClick={() => refresh(play, row, onRefresh)}
          >
            ↻ 刷新
          </Tool>
        )}
        {isLast && <Tool onClick={() => editMessage(play, row)}>✏ 编辑</Tool>}
        <Tool onClick={() => askToDelete(play, id, ABOUT_DELETING)}>🗑 删除</Tool>
        <Tool title="从这条消息创建分支" onClick={() => branchFrom(play, id)}>
          ⑂ 分支
        </Tool>
        <Tool title="查看消耗详情" onClick={() => onOpen({ kind: "cost", message: id })}>
          消耗
        </Tool>
      </>
    );
  },
});

/** Whoever has no card, and wants no question then, pays as they can. What was written by hand never goes without one. */
async function refresh(play: Play, { id, by_hand }: MessageRow, ask: (message: string) => void): Promise<void> {
  const holds = sameView(play);
  const free =
    !by_hand &&
    play.state.preferences.refreshesUnasked &&
    (await siteApi.get<FreeReplies>("/apps/free-chat-info", { app_id: play.place.id }).catch(() => null));
  if (!holds()) return;
  if (!free || free.refresh_cards > 0) ask(id);
  else await refreshReply(play, id, { refresh_mode: free.level >= REFRESHES_FREELY ? "card" : "points" });
}

function PlayButton({ play, voice, id }: { play: Play; voice: ReplyVoice; id: string }) {
  const isPlaying = usePart(voice, state => state.playing === id);
  const isMaking = usePart(voice, state => state.making === id);
  async function playVoice(): Promise<void> {
    change(play, nothingTold);
    try {
      await toggleReplyAudio(voice, { id, text: shownText(id) });
    } catch (error) {
      change(play, { alert: (error as Error).message });
    }
  }
  return (
    <TextButton
      className="l-play"
      title="播放这条回复的语音"
      aria-pressed={isPlaying}
      disabled={isMaking}
      onClick={() => void playVoice()}
    >
      {isPlaying ? "⏸ 暂停" : isMaking ? "⏳ 合成中…" : "▶ 播放"}
    </TextButton>
  );
}
