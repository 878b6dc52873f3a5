import { textOf } from "../../contract/loose-values";
import type { FormField } from "../../contract/site-config";
import { esc } from "../../kit/markup";
import { startOf } from "../../story/plain-text";

/** A whole page that asks for the fields and hands the answers to the play page. */
export const preChatDocumentFromFields = (fields: FormField[]): string => `<!DOCTYPE html>
<html lang="zh-CN">
<head>
<meta charset="UTF-8">
<title>对话前设置</title>
<style>
  body { margin: 0; padding: 32px 20px; background: #15191c; color: #ece5d6; font: 16px/1.7 system-ui, sans-serif; }
  .card { box-sizing: border-box; max-width: 620px; margin: 0 auto; padding: 28px 32px; background: #1c2226; }
  h1 { margin: 0 0 24px; font-size: 22px; text-align: center; }
  .field { display: block; margin-bottom: 18px; color: inherit; font-size: 16px; }
  .field b { display: block; margin-bottom: 6px; font-weight: 400; }
  .field i { color: #f1937f; font-style: normal; }
  input, select, textarea { box-sizing: border-box; width: 100%; padding: 10px 12px; border: 1px solid #6b7276; border-radius: 3px; background: #0f1315; color: inherit; font: inherit; }
  :focus-visible { outline: 2px solid #97c5c7; outline-offset: 1px; }
  #submitBtn { width: 100%; margin-top: 10px; padding: 12px; border: 0; border-radius: 999px; background: linear-gradient(90deg, #e3b873, #d99a6c); color: #1d1710; font: inherit; font-weight: 600; cursor: pointer; }
</style>
</head>
<body>
<div class="card">
  <h1>✨ 对话前设置 ✨</h1>
${fields.map(group).join("\n")}
  <button id="submitBtn" type="button">✨ 开始 ✨</button>
</div>
<script>
  window.__collectForm = function () {
    var answers = {};
    document.querySelectorAll("[data-key], input[id], select[id]").forEach(function (field) {
      if (/^(?:checkbox|radio)$/.test(field.type) && !field.checked) return;
      answers[field.getAttribute("data-key") || field.id] = field.value || "";
    });
    return answers;
  };
  document.getElementById("submitBtn").onclick = function () {
    parent.postMessage({ type: "lxy-form", data: window.__collectForm() }, "*");
  };
</script>
</body>
</html>`;

function group(field: FormField, position: number): string {
  const label = startOf(textOf(field.label) || textOf(field.key) || `字段${position + 1}`, 30);
  const name = `<b>${esc(label)}${field.required ? " <i>*</i>" : ""}</b>`;
  // An author's own markup may hold several controls, which no single label can name.
  return field.type === "html"
    ? `  <div class="field">${name}${field.html ?? ""}</div>`
    : `  <label class="field">${name}${control(field, position)}</label>`;
}

function control({ key, type, options = [], placeholder, required }: FormField, position: number): string {
  const fallback = `k${position + 1}`;
  // Answers are told apart by the key as its author wrote it; the id is for the page's own styles and scripts.
  const id = textOf(key).replace(/\W/g, "").slice(0, 24) || fallback;
  const attributes = `id="${id}" data-key="${esc(key || fallback)}" data-required="${required ? 1 : ""}"`;
  if (type !== "select")
    return `<input type="text" ${attributes} placeholder="${esc(startOf(textOf(placeholder), 60))}">`;
  const choices = options.map(option => `<option value="${esc(option)}">${esc(option)}</option>`);
  return `<select ${attributes}><option value="">请选择</option>${choices.join("")}</select>`;
}
