import type { MessageRow } from "../../contract/play";
import { usePart } from "../controls/store";
import { giveFocusBack } from "../conversation/draft-box";
import { askToDelete, copyText, type MessageTools, shownText, Tool } from "../conversation/message-row";
import { askToReplace, branchFrom, editMessage } from "../conversation/play-edits";
import type { Play } from "../conversation/play-state";
import { refreshReply, sendTurn } from "../conversation/play-turns";
import { hasHtmlTags } from "../texts/prose";

/** What players can do with their story. */
export const storyTools: MessageTools = {
  Action({ play, row, isLast, onOpen }) {
    const { id, query, plain_text } = row;
    const isBusy = usePart(play, state => !!state.work);
    return (
      <>
        <Tool onClick={() => copyText(play, query)}>复制</Tool>
        {!isLast && (
          <Tool
            title="将这条消息和原附件重发到当前会话末尾"
            disabled={isBusy}
            onClick={() => sendTurn(play, query, row)}
          >
            重发
          </Tool>
        )}
        {!plain_text && hasHtmlTags(query) && (
          <Tool onClick={() => onOpen({ kind: "widget", text: query, message: id })}>▶ 运行</Tool>
        )}
        <Tool
          title={isLast ? "修改行动并刷新回复" : "在新分支中改写这一步，保留原时间线"}
          onClick={() => editMessage(play, row)}
        >
          ✏ 编辑
        </Tool>
        {!play.place.isPreview && (
          <Tool title="在该行动得到回复前创建分支" onClick={() => branchFrom(play, id)}>
            ⑂ 分支
          </Tool>
        )}
        <Tool onClick={() => askToDelete(play, id, ABOUT_DELETING)}>删除</Tool>
      </>
    );
  },
  Reply({ play, row, isLast, onOpen }) {
    const { id, answer, plain_text, parent_id, refreshable } = row;
    const isBusy = usePart(play, state => !!state.work);
    return (
      <>
        <Tool onClick={() => copyText(play, shownText(id))}>复制</Tool>
        {parent_id && refreshable !== false && (
          <Tool title="重新生成这条回复" disabled={isBusy} onClick={() => askToRefresh(play, row)}>
            ↻ 刷新
          </Tool>
        )}
        <Tool title="修改这条回复" onClick={() => editMessage(play, row)}>
          ✏ 编辑
        </Tool>
        <Tool onClick={() => askToDelete(play, id, ABOUT_DELETING)}>删除</Tool>
        <Tool title="为这条剧情生成或导入图片" onClick={() => onOpen({ kind: "image", row })}>
          图片
        </Tool>
        <Tool title="为这条剧情生成或导入语音" onClick={() => onOpen({ kind: "audio", row })}>
          音频
        </Tool>
        {!play.place.isPreview && (
          <Tool title="从这条消息创建分支" onClick={() => branchFrom(play, id)}>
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
      </>
    );
  },
};

const ABOUT_DELETING = "删除本条消息及其附件？世界进度保留。要从此处重新游玩，请使用分支。";

async function askToRefresh(play: Play, { id, by_hand, generated }: MessageRow): Promise<void> {
  // Without a model, an author's scene only changes between the tellings that its author gave it.
  const { models, preferences } = play.state;
  const isExpected = generated === false ? models.length === 0 : play.knowsRefresh || preferences.refreshesUnasked;
  if (by_hand || !isExpected) {
    if (!(await askToReplace("重新生成"))) return;
    play.knowsRefresh = true;
  }
  await refreshReply(play, id);
  giveFocusBack();
}
