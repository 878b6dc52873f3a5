import { isRecord, textOf } from "../../contract/loose-values";
import type { FormField } from "../../contract/site-config";
import { startOf } from "../../story/plain-text";

/** An author's form: a list of fields, or a record that holds it among other members. */
type FormValue = FormField[] | { fields?: FormField[] } | null | undefined;

export function preChatFields(form: FormValue): FormField[] {
  const fields = Array.isArray(form) ? form : form?.fields;
  return Array.isArray(fields) ? fields : [];
}

export const withPreChatFields = (form: FormValue, fields: FormField[]): FormValue =>
  Array.isArray(form) ? fields : { ...form, fields };

/** A field of any other type is shown and edited as a text. */
export const preChatFieldTypes = [
  { type: "text", icon: "✏️", label: "文本" },
  { type: "number", icon: "🔢", label: "数字" },
  { type: "select", icon: "📋", label: "下拉选择" },
  { type: "multi-select", icon: "📌", label: "多选" },
  { type: "radio", icon: "🔘", label: "单选" },
  { type: "checkbox", icon: "☑️", label: "复选框" },
  { type: "textarea", icon: "📄", label: "多行文本" },
  { type: "slider", icon: "🎚️", label: "滑块" },
  { type: "color", icon: "🎨", label: "颜色" },
  { type: "html-block", icon: "🖼️", label: "HTML 区块" },
] as const;

/** The form as the author typed it, in JSON. */
export function parseUiBlocks(text: string): FormField[] {
  const blocks: unknown = JSON.parse(text);
  if (!Array.isArray(blocks)) throw new Error("必须是 JSON 数组");
  return blocks
    .filter(isRecord)
    .slice(0, 20)
    .map(block => ({
      ...block,
      key: startOf(textOf(block.key), 40),
      label: startOf(textOf(block.label) || textOf(block.key), 60),
      css: startOf(textOf(block.css), 4000),
      html: startOf(textOf(block.html), 4000),
    }));
}
