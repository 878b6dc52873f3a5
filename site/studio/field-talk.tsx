import { useEffect, useRef, useState } from "react";
import { withoutEmphasis } from "../../kit/reply-text";
import { Dialog } from "../controls/dialog";
import { Button } from "../controls/pieces";
import { applyFieldSuggestion, mayReplace, storyContext, type TalkField, type TalkTurn, talk } from "./assist";
import { AiModelSelect, AssistWords, TakeBack } from "./assist-card";
import { useEditor, useWork } from "./editor-context";
import { appFieldLabels } from "./studio-choices";
import { TalkInput } from "./talk-input";
import { TalkThread } from "./talk-thread";
import { giveBackWish, setWish, useWish } from "./wishes";
import { changeAssist } from "./work-editor";

/** A conversation about one field, which ends with a proposal that the author can take. */
export function FieldTalk({ field }: { field: TalkField }) {
  const editor = useEditor();
  const { isBusy, notice, error } = useWork(state => state.assist);
  const brief = useWork(({ assist }) => assist.brief);
  const [written, wish] = useWish(field);
  const text = written || brief;
  const setText = (text: string) => {
    changeAssist(editor, { brief: "" });
    setWish(wish, text);
  };
  const [history, setHistory] = useState<TalkTurn[]>([]);
  const [suggestion, setSuggestion] = useState<TalkTurn | null>(null);
  const label = appFieldLabels[field];
  const asking = useRef<AbortController>(null);
  // Whoever closes it wants no answer.
  useEffect(() => () => asking.current?.abort(), []);

  async function sendFieldAssistMessage(): Promise<void> {
    const stood = storyContext(editor.state)[field];
    const content = text.trim();
    // What got no answer and is sent once more has been said once.
    const isAgain = history.at(-1)?.role === "user" && history.at(-1)?.content === content;
    const asked: TalkTurn[] = [...(isAgain ? history.slice(0, -1) : history), { role: "user", content, stood }];
    setText("");
    setHistory(asked);
    const { signal } = (asking.current = new AbortController());
    const answer = await talk(editor, field, asked, signal);
    if (!answer) {
      changeAssist(editor, { brief });
      giveBackWish(wish, written);
      return;
    }
    const update = Object.keys(answer.update).length > 0 ? answer.update : undefined;
    const said: TalkTurn = { role: "assistant", content: answer.reply || "（方案已就绪）", update, stood };
    setHistory([...asked, said]);
    setSuggestion(update ? said : null);
  }

  async function apply({ update = {}, stood }: TalkTurn): Promise<void> {
    if (!(await mayReplace(label, storyContext(editor.state)[field], [stood]))) return;
    const error = applyFieldSuggestion(editor, field, update);
    changeAssist(editor, { error, notice: error ? "" : `✓ ${label} 已填入（可继续沟通调整）` });
    if (!error) setSuggestion(null);
  }

  return (
    <Dialog
      className="st-talk"
      title={`🤖 帮填 · ${label}`}
      tools={<AiModelSelect />}
      onClose={() => changeAssist(editor, { field: null })}
    >
      <div className="dlg-body">
        <p className="l-muted">
          和 AI 说说你想要的效果（如：悬念强一点 / 改成男主视角 / 结尾问玩家要不要合作），AI 按交流内容生成「{label}
          」，满意后点「🪄 填入该字段」。
        </p>
        <TalkThread count={history.length} waiting={isBusy && "AI 正在思考…"}>
          {history.length === 0 && <p className="l-muted">描述你想要的效果或修改点…</p>}
          {history.map(({ role, content }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: turns are only added
            <p key={at} className={role === "user" ? "wr-hand" : "wr-prose"} translate="no">
              {role === "user" ? content : withoutEmphasis(content)}
            </p>
          ))}
        </TalkThread>
        <AssistWords notice={notice} error={error} />
        {notice && <TakeBack />}
      </div>
      {suggestion && (
        <div className="st-offer">
          <Button className="primary" onClick={() => void apply(suggestion)}>
            🪄 填入该字段
          </Button>
          <p className="l-muted">AI 已给出方案，点「填入该字段」写入「{label}」，可继续对话再改</p>
        </div>
      )}
      <TalkInput
        text={text}
        onText={setText}
        placeholder="继续沟通…（Enter 发送）"
        isBusy={isBusy}
        onSend={() => void sendFieldAssistMessage()}
      >
        发送
      </TalkInput>
    </Dialog>
  );
}
