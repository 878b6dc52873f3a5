import { memo } from "react";
import { isRecord } from "../../contract/loose-values";
import { withoutEmphasis } from "../../kit/reply-text";
import { Dialog } from "../controls/dialog";
import { Button, TextButton } from "../controls/pieces";
import { OwnFrame } from "../texts/own-frame";
import { buildFormFrame } from "../texts/pre-chat-document";
import { AiModelSelect, AssistWords, TakeBack } from "./assist-card";
import { useEditor, useWork } from "./editor-context";
import { applyFormCode, changeFormTalk, sendFormAssistMessage } from "./form-assist";
import { TalkInput } from "./talk-input";
import { TalkThread } from "./talk-thread";
import { setWish, useWish } from "./wishes";
import type { FormMessage } from "./work-editor";

interface PreviewParts {
  html: string;
  title: string;
  /** Escape was pressed in it. */
  onEscape?(): void;
}

/** An author's form on the ground on which readers will see it. It runs, and what is entered goes nowhere. */
export const FormPreview = ({ html, title, onEscape }: PreviewParts) => (
  <div className="st-form">
    <OwnFrame
      html={buildFormFrame(html)}
      title={title}
      onMessage={message => isRecord(message) && message.type === "lxy-form-escape" && onEscape?.()}
    />
  </div>
);

/** A conversation about the form before the first turn, in which the model proposes whole documents. */
export function FormTalk({ onClose }: { onClose(): void }) {
  const editor = useEditor();
  const { messages, preview, error } = useWork(state => state.formTalk);
  const [text, wish] = useWish("form");
  const isBusy = useWork(({ assist }) => assist.isBusy);
  const isToSave = useWork(
    ({ config: { form_html }, saved }) =>
      !!form_html && form_html !== saved.config.form_html && messages.some(({ html }) => html === form_html),
  );
  const closePreview = () => changeFormTalk(editor, { preview: "" });
  return (
    <>
      <Dialog
        className="st-talk l-wide"
        title="🤖 AI 辅助 · 对话前设置（整块代码）"
        tools={<AiModelSelect />}
        onClose={onClose}
      >
        <div className="dlg-body">
          <p className="l-muted">
            把你的需求告诉 AI，它会基于当前「对话前设置」代码<b>修改、增加功能或整份重写</b>
            ，满意后点「✅ 应用这份代码」写入编辑器。
            <br />
            例如：「加一个姓名+性别+外貌输入框」「把上面的天赋改成 3 选 1
            的卡片」「加一键复制全部设定按钮」「换个暗黑哥特风格」。
          </p>
          <TalkThread count={messages.length} waiting={isBusy && "AI 正在修改代码…"}>
            {messages.length === 0 && (
              <p className="l-muted">还没有对话——输入你的需求，让 AI 帮你做出「对话前设置」代码…</p>
            )}
            {messages.map((message, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: messages are only added
              <Message key={at} message={message} isNewest={at === messages.length - 1} />
            ))}
          </TalkThread>
          <AssistWords notice={isToSave ? "✅ 已应用到对话前设置（记得点右上角「保存」）" : ""} error={error} />
        </div>
        <TalkInput
          text={text}
          onText={text => setWish(wish, text)}
          placeholder="输入新需求：加字段 / 改样式 / 增加功能…（Enter 发送）"
          isBusy={isBusy}
          onSend={() => void sendFormAssistMessage(editor, wish)}
        >
          {isBusy ? "AI 修改中…" : "发送需求"}
        </TalkInput>
      </Dialog>
      {/* Beside it, or it would lie under it where both open at once. */}
      {preview && (
        <Dialog title="🔍 放大预览" className="l-wide" onClose={closePreview}>
          <div className="dlg-body">
            <FormPreview html={preview} title="AI 表单预览" onEscape={closePreview} />
          </div>
        </Dialog>
      )}
    </>
  );
}

const Message = memo(function Message({ message, isNewest }: { message: FormMessage; isNewest: boolean }) {
  const editor = useEditor();
  const { role, content, html } = message;
  const isApplied = useWork(({ config }) => !!html && config.form_html === html);
  const isLast = useWork(({ replaced }) => replaced.at(-1)?.put.config.form_html === html);
  return (
    <article>
      <small className="l-muted">
        {role === "user" ? "你" : "AI 辅助"}
        {isApplied && " · ✅ 已应用"}
      </small>
      <p className={role === "user" ? "wr-hand" : "wr-prose"} translate="no">
        {role === "user" ? content : withoutEmphasis(content)}
      </p>
      {html && (
        <>
          {/* Otherwise it could take the focus, and the next wish with it. The large one can be tried. */}
          <div inert>
            <FormPreview html={html} title="AI 修改预览" />
          </div>
          <div className="st-row">
            <Button
              className={`small ${isNewest ? "primary" : ""}`}
              disabled={isApplied}
              onClick={() => void applyFormCode(editor, message)}
            >
              {isApplied ? "✅ 已应用到编辑器" : "✅ 应用这份代码"}
            </Button>
            {isApplied && isLast && <TakeBack />}
            <TextButton onClick={() => changeFormTalk(editor, { preview: html })}>🔍 放大预览</TextButton>
          </div>
        </>
      )}
    </article>
  );
});
