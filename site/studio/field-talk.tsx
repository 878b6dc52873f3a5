import { useEffect, useRef, useState } from "react";
import { isSameTree } from "../../contract/clone-tree";
import { withoutEmphasis } from "../../kit/reply-text";
import { ask } from "../controls/ask";
import { Dialog } from "../controls/dialog";
import { Button } from "../controls/pieces";
import { applyFieldSuggestion, storyContext, type TalkField, type TalkTurn, talk } from "./assist";
import { AiModelSelect, AssistWords, TakeBack } from "./assist-card";
import { useEditor, useWork } from "./editor-context";
import { appFieldLabels } from "./studio-choices";
import { TalkInput } from "./talk-input";
import { TalkThread } from "./talk-thread";
import { changeAssist, setWish } from "./work-editor";

/** A conversation about one field, which ends with a proposal that the author can take. */
export function FieldTalk({ field }: { field: TalkField }) {
  const editor = useEditor();
  const { isBusy, notice, error } = useWork(state => state.assist);
  const text = useWork(({ wishes, assist }) => wishes[field] || assist.brief);
  const setText = (text: string) => {
    changeAssist(editor, { brief: "" });
    setWish(editor, field, text);
  };
  const [history, setHistory] = useState<TalkTurn[]>([]);
  const [suggestion, setSuggestion] = useState<Record<string, unknown> | null>(null);
  const label = appFieldLabels[field];
  const asking = useRef<AbortController>(null);
  const unanswered = useRef("");
  useEffect(
    () => () => {
      asking.current?.abort();
      // Whoever closes it before an answer, or after a failure, finds their words again.
      if (unanswered.current && !editor.state.wishes[field]) setWish(editor, field, unanswered.current);
    },
    [editor, field],
  );

  async function sendFieldAssistMessage(): Promise<void> {
    const asked: TalkTurn[] = [
      ...history,
      { role: "user", content: text.trim(), stood: storyContext(editor.state)[field] },
    ];
    // A brief is still there.
    unanswered.current = editor.state.wishes[field] ?? "";
    setText("");
    setHistory(asked);
    const { signal } = (asking.current = new AbortController());
    const answer = await talk(editor, field, asked, signal);
    if (!answer) return;
    unanswered.current = "";
    const update = Object.keys(answer.update).length > 0 ? answer.update : undefined;
    setHistory([...asked, { role: "assistant", content: answer.reply || "（方案已就绪）", update }]);
    setSuggestion(update ?? null);
  }

  async function apply(): Promise<void> {
    const { stood } = history.findLast(({ role }) => role === "user") ?? {};
    // The dialog lies over the field, so another window has written there.
    const isNews = !isSameTree(stood, storyContext(editor.state)[field]);
    if (isNews && !(await ask(`「${label}」在别的窗口有了改动，AI 还没有读到。仍用这份方案填入？`, "填入"))) return;
    const error = applyFieldSuggestion(editor, field, suggestion ?? {});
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
          <Button className="primary" onClick={() => void apply()}>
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
