import { Activity, useState } from "react";
import { TextButton } from "../controls/pieces";
import { change } from "../controls/store";
import { useEditor, useWork } from "./editor-context";
import { Field } from "./fields";
import { FormPreview, FormTalk } from "./form-talk";
import { setConfigField } from "./work-editor";

/** The page that asks readers who they are before the first turn, as its author writes it. */
export function PreChatFormEditor() {
  const isBusy = useWork(({ assist }) => assist.isBusy);
  const editor = useEditor();
  const isPreview = useWork(state => state.isFormShown);
  const [isTalking, setTalking] = useState(false);
  return (
    <>
      <Field
        name="对话前设置"
        note="（开场前展示给玩家的自由界面 · 用 HTML/CSS/JS 代码框完全自定义）"
        tools={
          <TextButton disabled={isBusy} onClick={() => setTalking(true)}>
            {isBusy ? "✨ AI 处理中…" : "🤖 AI 辅助"}
          </TextButton>
        }
      >
        <nav className="la-tabs" aria-label="表单编辑模式">
          <button type="button" aria-pressed={!isPreview} onClick={() => change(editor, { isFormShown: false })}>
            ✏ 一整块代码（完整 HTML）
          </button>
          <button type="button" aria-pressed={isPreview} onClick={() => change(editor, { isFormShown: true })}>
            👁 整页预览
          </button>
        </nav>
        {/* Whoever has looked at the page goes on in the same line. */}
        <Activity mode={isPreview ? "hidden" : "visible"}>
          <Code />
        </Activity>
        {isPreview && <WholePage />}
      </Field>
      {isTalking && <FormTalk onClose={() => setTalking(false)} />}
    </>
  );
}

function WholePage() {
  const html = useWork(({ config }) => config.form_html ?? "");
  if (html) return <FormPreview html={html} title="对话前设置整页预览" />;
  return (
    <div className="empty">
      <h3>🖼 暂无代码</h3>
      <p>先在「✏ 代码编辑」里粘贴一整块 HTML 文档，这里会整页实时预览。</p>
    </div>
  );
}

function Code() {
  const editor = useEditor();
  const html = useWork(({ config }) => config.form_html ?? "");
  return (
    <>
      <p className="l-muted">
        <b>🔓 完全自由 · 一整块代码</b> 在这里粘贴<b>整份完整的 HTML 文档</b>（可含 <code>{"<style>"}</code> 样式与{" "}
        <code>{"<script>"}</code> 脚本，就像写一个网页）。玩家打开对话前会<b>整页渲染</b>你的代码 —— 字段用{" "}
        <code>data-key</code> 或 <code>id</code> 自动收集；也可在脚本里{" "}
        <code>{"parent.postMessage({type:'lxy-form',data:{}},'*')"}</code> 自定义提交。
      </p>
      <textarea
        id="form_html"
        className="st-sheet code st-document"
        aria-label="完整 HTML"
        placeholder={sample}
        translate="no"
        spellCheck={false}
        value={html}
        onChange={event => setConfigField(editor, "form_html", event.target.value)}
      />
      <p className="l-muted">
        整份网页：{"<!DOCTYPE html> … </html>"} 的完整文档结构（HTML + CSS + JS 全部写在一块）
        <br />✓ 玩家端将整页 iframe 渲染，样式与交互 100% 按你的代码呈现
      </p>
    </>
  );
}

const sample = `<!DOCTYPE html>
<html lang="zh-CN">
<head>
  <meta charset="UTF-8">
  <title>角色创建</title>
  <style>
    .card { max-width: 560px; margin: 40px auto; }
  </style>
</head>
<body>
  <div class="card">
    <h1>⚔ 角色创世 ⚔</h1>
    <label>名字 <input id="player_name"></label>
    <div id="talentGrid"></div>
    <button id="submitBtn">✨ 缔结契约 ✨</button>
  </div>
  <script>
    window.__collectForm = () => ({ 名字: player_name.value });
    submitBtn.onclick = () =>
      parent.postMessage({ type: "lxy-form", data: __collectForm() }, "*");
  </script>
</body>
</html>`;
