import { readSiteConfig } from "../../contract/site-config";
import { startOf } from "../../story/plain-text";
import { change } from "../controls/store";
import { mayReplace, talk } from "./assist";
import { preChatDocumentFromFields } from "./form-document";
import { giveBackWish, setWish, type Wish } from "./wishes";
import { changeAssist, type FormMessage, type FormTalk, replaceWords, type WorkEditor } from "./work-editor";

/** Lets a model write the form before the first turn, from what the author wants and the form as it is. */

/** Characters of the form that the service passes on. */
const FORM_LENGTH = 20_000;
const HALF_READ = "\n\n⚠ 原来的代码超过 20,000 字，AI 只读到了前面的部分。应用前请确认后面的内容没有丢。";

export const changeFormTalk = (editor: WorkEditor, fields: Partial<FormTalk>): void =>
  change(editor, { formTalk: { ...editor.state.formTalk, ...fields } });

export async function sendFormAssistMessage(editor: WorkEditor, wish: Wish): Promise<void> {
  const { config, formTalk } = editor.state;
  const text = wish.state.text.trim();
  if (!text) return;
  setWish(wish, "");
  say(editor, { role: "user", content: text }, { error: "" });
  const { form_html: before = "" } = config;
  const { open } = formTalk;
  // Whoever goes on talking means the form that was proposed last, unless they have written on their own since.
  const whole = (open?.before === before && open.html) || before;
  const form_html = startOf(whole, FORM_LENGTH);
  const told = form_html
    ? `这是我当前的「对话前设置」完整 HTML 代码，请以此为基础做修改：\n\`\`\`html\n${form_html}\n\`\`\`\n`
    : "我还没有「对话前设置」的代码，请从零创建一份。";
  const history = [{ role: "user" as const, content: `${told}\n\n需求：${text}` }];
  const answer = await talk(editor, "form", history);
  if (!answer) {
    giveBackWish(wish, text);
    const { error } = editor.state.assist;
    // It is told here, not beside the work's other texts.
    changeAssist(editor, { error: "" });
    return say(editor, { role: "ai", content: `⚠ ${error}` }, { error });
  }
  const { form_html: page = "", pre_chat_form: fields = [] } = readSiteConfig(answer.update);
  const html = page.trim() || (fields.length > 0 ? preChatDocumentFromFields(fields) : "");
  const reply = answer.reply.trim() || "已生成/修改完成，可点下方「应用到对话前设置」。";
  const content = html && form_html !== whole ? reply + HALF_READ : reply;
  // In front of somebody who is writing on, it would take their next letters.
  const preview = wish.state.text ? "" : html;
  const message: FormMessage = { role: "ai", content, html, before };
  say(editor, message, { preview, ...(html && { open: message }) });
}

/** The work takes the proposed document; the author saves it. */
export async function applyFormCode(editor: WorkEditor, { html = "", before }: FormMessage): Promise<void> {
  const { config, formTalk } = editor.state;
  // The author can go from one proposal to another and back.
  const known = [before, ...formTalk.messages.map(one => one.html)];
  if (!(await mayReplace("对话前设置", config.form_html ?? "", known))) return;
  replaceWords(editor, { app: {}, config: { form_html: html } }, "「对话前设置」已填入。");
  changeFormTalk(editor, { error: "", open: undefined });
}

function say(editor: WorkEditor, message: FormMessage, fields: Partial<FormTalk>): void {
  changeFormTalk(editor, { messages: [...editor.state.formTalk.messages, message], ...fields });
}
