import { useEffect, useState } from "react";
import { speak } from "../../kit/speak";
import { ask } from "../controls/ask";
import { useByokSelection } from "../controls/byok";
import { beginAction, endAction } from "../controls/keep-focus";
import { Failure } from "../controls/outcome";
import { OwnModelSelect } from "../controls/own-models";
import { Button, TextButton } from "../controls/pieces";
import { useHost } from "../requests/host";
import { aiFillAll } from "./assist";
import { useEditor, useWork } from "./editor-context";
import { ModelOptions } from "./model-options";
import { setWish, useWish } from "./wishes";
import {
  changeAssist,
  chooseAssistModel,
  ifOffered,
  isWrittenOn,
  lacksPrompt,
  takeBack,
  talkAbout,
} from "./work-editor";

const BUSY = "AI 创作中…";

/** Stands beside the work's texts and lends a hand. */
export function AiAssistCard() {
  const editor = useEditor();
  const { mode, isOpen, isBusy, notice, error } = useWork(state => state.assist);
  const [brief, wish] = useWish("all");
  const { application } = useHost();
  const { eff: ownModel } = useByokSelection();
  const canAsk = !isBusy && !!brief.trim();
  useEffect(() => {
    if (!isBusy) return undefined;
    speak(BUSY);
    // The focus stays with the button that was pressed.
    beginAction();
    return endAction;
  }, [isBusy]);
  const isNext = useWork(lacksPrompt);
  // In a narrow window it stands before the fields of a work that has long been written.
  const [wasNext] = useState(isNext);
  const isFolded = !isOpen && !wasNext && !brief;
  const choose = (mode: "all" | "one") => changeAssist(editor, { mode, isOpen: true });
  return (
    <section className="st-assist" data-folded={isFolded || undefined} aria-labelledby="assist-title">
      <div className="st-label">
        <h2 id="assist-title">✨ AI 辅助创作</h2>
        {ownModel && <p className="l-muted">🌐 自定义模式：使用你的自定义 API</p>}
        {application && <p className="l-muted">使用软件设置中的模型连接</p>}
        <AiModelSelect />
      </div>
      <div className="la-tabs">
        <button type="button" aria-pressed={mode === "all"} onClick={() => choose("all")}>
          💠 全向辅助
        </button>
        <button type="button" aria-pressed={mode === "one"} onClick={() => choose("one")}>
          ➿ 单向辅助
        </button>
      </div>
      <p className="l-muted">
        {mode === "all"
          ? "全向辅助：把世界观、大致剧情、人物、详细信息一次性写下，AI 自动填写「基础设置 + 世界书 + 其他设置」。"
          : "单向辅助：你按自己节奏填写会填的字段；遇到不会的，点字段旁「🤖 帮填」弹出对话，和 AI 交流你的想法，AI 按交流结果生成该字段内容。"}
      </p>
      <textarea
        className="st-sheet desktop-author-brief"
        rows={4}
        aria-label="AI 辅助创作"
        placeholder={
          "全向辅助：输入世界观 / 大致剧情 / 人物 / 详细信息（必填）\n例如：海图画到哪里，岛就消失到哪里。主角是新来的执笔员。"
        }
        translate="no"
        value={brief}
        onChange={event => {
          changeAssist(editor, { isOpen: true });
          setWish(wish, event.target.value);
        }}
      />
      {isBusy && <div className="ui-tide" />}
      <div className="st-row">
        <Button
          className={`small ${isNext ? "primary" : ""}`}
          disabled={!canAsk}
          onClick={() => void aiFillAll(editor, brief)}
        >
          {isBusy ? BUSY : "✨ AI 自动填充全部"}
        </Button>
        <TextButton disabled={!canAsk} onClick={() => talkAbout(editor, "pre_prompt", brief)}>
          💬 只生成主要提示词
        </TextButton>
        <TextButton disabled={!canAsk} onClick={() => talkAbout(editor, "world", `${brief}\n\n写 5 条。`)}>
          📖 只生成世界书 5 条
        </TextButton>
      </div>
      <AssistWords notice={notice} error={error} />
      {mode === "one" && (
        <p className="l-muted">
          不知道怎么填？点字段旁的「🤖 帮填」——弹出对话，和 AI 交流你的想法，AI 按交流内容生成该字段。
        </p>
      )}
    </section>
  );
}

export const AssistWords = ({ notice, error }: { notice: string; error: string }) => (
  <>
    {/* Only a region that was there before is read out when words come into it. */}
    <div role="status">{notice && <p className="st-notice">{notice}</p>}</div>
    {error && <Failure text={error} />}
  </>
);

/** Gives the author back what a model's texts or a file's have taken the place of. */
export function TakeBack() {
  const editor = useEditor();
  const isOffered = useWork(({ replaced }) => replaced.length > 0);
  if (!isOffered) return null;
  const giveBack = async () => {
    const { replaced } = editor.state;
    const question = "撤销会恢复填入之前的内容，此后在这些栏里写的文字会丢失。继续？";
    if (isWrittenOn(editor) && !(await ask(question, "撤销"))) return;
    // A model's answer that has come meanwhile would go in its place.
    if (editor.state.replaced === replaced) await takeBack(editor);
  };
  return (
    <Button className="small" onClick={() => void giveBack()}>
      撤销
    </Button>
  );
}

/** Whom the author asks. */
export function AiModelSelect() {
  const editor = useEditor();
  const { application } = useHost();
  const model = useWork(state => ifOffered(state, state.assist.model));
  const own = useByokSelection();
  return (
    <div className="st-with">
      AI 模型：
      {own.eff ? (
        <OwnModelSelect {...own} eff={own.eff} title="AI 辅助使用的模型（跟随全局自定义 API 模式）" />
      ) : (
        <select
          aria-label="AI 模型"
          title={`AI 辅助使用的${application ? "" : "官方"}文本模型`}
          value={model}
          onChange={event => chooseAssistModel(editor, event.target.value)}
        >
          <ModelOptions />
        </select>
      )}
    </div>
  );
}
