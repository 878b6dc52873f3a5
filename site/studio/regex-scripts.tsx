import { memo } from "react";
import type { RegexRule } from "../../contract/site-config";
import { rowKey, withRow } from "../../kit/row-keys";
import { isTooLong, LONGEST_PATTERN, LONGEST_REPLACEMENT } from "../../story/site-regex";
import { copy } from "../controls/copy";
import { Outcome } from "../controls/outcome";
import { Button, TextButton, Tick } from "../controls/pieces";
import { change } from "../controls/store";
import { useAction } from "../controls/use-action";
import { useHost } from "../requests/host";
import { useEditor, useWork } from "./editor-context";
import { Field, Sheet } from "./fields";
import { addRow, changeRow, removeRow } from "./list-rows";
import { RegexTestResult } from "./regex-test-result";
import { regexPresets } from "./studio-choices";
import { replaceWords } from "./work-editor";

/** Rules that change what is said: as it is shown, or as it is stored and sent. */
export function RegexScripts() {
  const editor = useEditor();
  const scripts = useWork(({ config }) => config.regex_replaces);
  const trial = useWork(state => state.trial);
  return (
    <>
      <Field
        className="st-over"
        name="正则脚本"
        note="（将匹配的内容替换为「替换文本」；真实替换会影响模型实际收到/落库的内容）"
      />
      {scripts.map(script => (
        <Script key={rowKey(script)} script={script} tried={trial.row === rowKey(script) ? trial.text : null} />
      ))}
      <div className="st-row st-end">
        <Button
          className="small"
          onClick={() =>
            addRow(editor, "regex_replaces", { pattern: "", replacement: "", display_only: false, target: "ai" })
          }
        >
          添加脚本
        </Button>
        <Tutorial />
      </div>
    </>
  );
}

const TUTORIAL = "https://developer.mozilla.org/zh-CN/docs/Web/JavaScript/Guide/Regular_expressions";

/** Windows of the application open nothing of the web, so that one gives the address. */
function Tutorial() {
  const { application } = useHost();
  const copying = useAction(async () => {
    await copy(TUTORIAL);
    return "已复制链接地址";
  });
  const title = "JavaScript 正则表达式教程 ↗";
  if (!application)
    return (
      <a className="wr-btn text" href={TUTORIAL} target="_blank" rel="noopener noreferrer">
        {title}
      </a>
    );
  return (
    <>
      <TextButton onClick={() => void copying.run()}>{title}</TextButton>
      <Outcome of={copying} />
    </>
  );
}

interface ScriptParts {
  script: RegexRule;
  /** The text that it is tried on, or null. */
  tried: string | null;
}

const Script = memo(function Script({ script, tried }: ScriptParts) {
  const editor = useEditor();
  const { pattern = "", replacement = "", target, display_only } = script;
  const set = (fields: RegexRule) => changeRow(editor, "regex_replaces", script, fields);
  const fill = (rule: RegexRule) => {
    const regex_replaces = withRow(editor.state.config.regex_replaces, script, rule);
    replaceWords(editor, { app: {}, config: { regex_replaces } }, "模板已填入。");
  };
  const isOpen = tried !== null;
  return (
    <section className="st-field st-script">
      <div className="st-label">
        <select aria-label="替换范围" value={target || "ai"} onChange={event => set({ target: event.target.value })}>
          <option value="ai">替换AI回复</option>
          <option value="user">替换用户输入</option>
          <option value="all">全部替换</option>
        </select>
      </div>
      <div className="st-rule">
        <Sheet
          kind="code"
          rows={1}
          placeholder="正则表达式"
          aria-label="正则表达式"
          value={pattern}
          onChange={pattern => set({ pattern })}
        />
        <span className="st-arrow">→</span>
        <Sheet
          kind="code"
          rows={1}
          placeholder="替换文本（支持多行 HTML 代码）"
          aria-label="替换文本"
          value={replacement}
          onChange={replacement => set({ replacement })}
        />
        {isTooLong(script) && (
          <p className="ui-error" role="alert">
            表达式最多 {LONGEST_PATTERN} 字，替换文本最多 {LONGEST_REPLACEMENT} 字。更长的脚本在游玩时不会生效，请缩短。
          </p>
        )}
        <div className="st-row">
          <Tick
            title="仅展示：只在页面显示时替换，不改变 AI 实际内容"
            isOn={!!display_only}
            onChange={display_only => set({ display_only })}
          >
            仅展示
          </Tick>
          <TextButton
            title="正则扩展：测试与模板"
            aria-expanded={isOpen}
            onClick={() => change(editor, { trial: { ...editor.state.trial, row: isOpen ? "" : rowKey(script) } })}
          >
            🧪 扩展
          </TextButton>
          <TextButton aria-label="删除脚本" onClick={() => void removeRow(editor, "regex_replaces", script)}>
            ✕
          </TextButton>
        </div>
        {isOpen && (
          <div className="st-tester">
            <label className="ui-field">
              测试文本
              <textarea
                rows={1}
                placeholder="粘贴一段 AI 回复原文，实时查看匹配与替换结果"
                translate="no"
                value={tried}
                onChange={event => change(editor, { trial: { row: rowKey(script), text: event.target.value } })}
              />
            </label>
            <div className="ui-field">
              常用模板（点击填入上方表达式）
              <div className="st-row">
                {regexPresets.map(({ name, description, ...rule }) => (
                  <TextButton key={name} title={description} onClick={() => fill(rule)}>
                    {name}
                  </TextButton>
                ))}
              </div>
            </div>
            <RegexTestResult pattern={pattern} replacement={replacement} text={tried} />
          </div>
        )}
      </div>
    </section>
  );
});
