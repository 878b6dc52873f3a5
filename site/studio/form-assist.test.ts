import { expect, test, vi } from "vitest";
import type { AssistChatAnswer, AssistChatRequest } from "../../contract/studio";
import { ask as askAuthor } from "../controls/ask";
import { applyFormCode, sendFormAssistMessage } from "./form-assist";
import { preChatDocumentFromFields } from "./form-document";
import { editorWith } from "./test-editor";
import { setWish, type Wish } from "./wishes";
import { type FormMessage, setConfigField, takeBack } from "./work-editor";

vi.mock("../controls/ask");

const requests: AssistChatRequest[] = [];
const said = () =>
  requests
    .at(-1)
    ?.history.map(({ content }) => content)
    .join("\n") ?? "";

function answerWith(answer: Partial<AssistChatAnswer> | null): void {
  vi.stubGlobal("fetch", async (_path: string, { body }: { body: string }) => {
    requests.push(JSON.parse(body));
    return Response.json(
      answer ? { code: 0, data: { reply: "", update: {}, ...answer } } : { code: 500, msg: "模型未返回内容。" },
    );
  });
}

test("the model always works on the form as it stands, and the author decides what is taken", async () => {
  const editor = editorWith({ form_html: "" });
  const wish: Wish = { state: { text: "" }, listeners: new Set() };
  const ask = async (text: string) => {
    setWish(wish, text);
    await sendFormAssistMessage(editor, wish);
    return editor.state.formTalk.messages.at(-1) as FormMessage;
  };
  answerWith({ update: { form_html: " <p>甲</p> ", pre_chat_form: [{ key: "不用" }] } });
  const first = await ask(" 问姓名 ");
  expect(said()).toBe("我还没有「对话前设置」的代码，请从零创建一份。\n\n需求：问姓名");
  expect(editor.state.formTalk.preview).toBe("<p>甲</p>");
  expect(editor.state.config.form_html).toBe("");

  answerWith({ update: { form_html: "<p>乙</p>" } });
  const second = await ask("再问年龄");
  expect(said()).toContain("```html\n<p>甲</p>\n```");
  await applyFormCode(editor, first);
  await ask("再加一行");
  expect(said()).toContain("```html\n<p>甲</p>\n```");
  setConfigField(editor, "form_html", "<p>手写</p>");
  answerWith(null);
  expect((await ask("换个颜色")).content).toBe("⚠ 模型未返回内容。");
  expect(said()).toContain("```html\n<p>手写</p>\n```");
  expect(said()).not.toContain("再加一行");
  expect(wish.state.text).toBe("换个颜色");
  expect([editor.state.formTalk.error, editor.state.assist.error]).toEqual(["模型未返回内容。", ""]);

  // Neither proposal knows what was written by hand, and both are known to each other.
  await applyFormCode(editor, first);
  expect(editor.state.config.form_html).toBe("<p>手写</p>");
  vi.mocked(askAuthor).mockResolvedValueOnce(true);
  await applyFormCode(editor, first);
  await applyFormCode(editor, second);
  expect([editor.state.config.form_html, vi.mocked(askAuthor).mock.calls.length]).toEqual(["<p>乙</p>", 2]);
  await takeBack(editor);
  await takeBack(editor);
  expect(editor.state.config.form_html).toBe("<p>手写</p>");

  // Who takes what was made of half a form would lose the other half.
  answerWith({ update: { form_html: "<p>丙</p>" } });
  expect((await ask("换个颜色")).content).not.toContain("只读到了前面的部分");
  setConfigField(editor, "form_html", "岛".repeat(20_001));
  expect((await ask("换个颜色")).content).toContain("只读到了前面的部分");
});

test("fields become a page in which each answer has its own key, and no text turns into code", () => {
  const page = preChatDocumentFromFields([
    { key: "姓名", required: true },
    { key: "home town!", type: "select", options: ['"><b>'] },
    { label: "<i>" },
  ]);
  const controls = page.match(/id="\w+" data-key="[^"]*" data-required="1?"/g);
  expect(controls).toEqual([
    'id="k1" data-key="姓名" data-required="1"',
    'id="hometown" data-key="home town!" data-required=""',
    'id="k3" data-key="k3" data-required=""',
  ]);
  expect(page).toContain('<option value="&quot;&gt;&lt;b&gt;">&quot;&gt;&lt;b&gt;</option>');
  expect(page).toContain("<b>&lt;i&gt;</b>");
});
