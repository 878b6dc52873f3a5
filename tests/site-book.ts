import type { Book } from "../contract/library";
import { picture } from "../stand-in/model-answers";
import { smallBook } from "../story/fixtures";

const image = (name: string) => `data:image/png;base64,${picture(name).toString("base64")}`;

/** A book with everything that an author can add on the web site: questions, openings, panels, commands, colours. */
export function siteBook(): Book {
  return smallBook({
    catalogKind: "world",
    source: { id: "site-1", title: "雾港", author: "林舟", version: 7 },
    openingMode: "select",
    openings: [
      { nodeId: "quay", label: "码头的清晨" },
      { nodeId: "storm", label: "风暴的夜里" },
    ],
    identityFields: [
      { id: "name", label: "姓名", required: true },
      { id: "trade", label: "行当", options: ["邮差", "水手"], defaultValue: "邮差" },
    ],
    nodes: [
      {
        id: "quay",
        title: "码头",
        text: "{{name}}，闻舟念出你的名字。",
        encounters: ["wen"],
        choices: [
          { label: "上船", to: "storm", effects: { set: { ticket: true } } },
          { label: "敲钟", to: "lamp", requires: { ticket: true } },
        ],
      },
      { id: "storm", title: "风暴", text: "灯先灭，然后是风。", choices: [{ label: "点灯", to: "lamp" }] },
      { id: "lamp", title: "灯塔", text: "灯亮了。", ending: true, choices: [] },
    ],
    panels: [{ title: "随身物品", items: [{ key: "ticket", label: "渡票" }] }],
    flagLabels: { ticket: "渡票" },
    suggestedActions: ["看海"],
    assets: [{ id: "sea", name: "sea.png", type: "image/png", data: image("海") }],
    sceneArt: "sea",
    siteConfig: {
      preset_chats: ["我推开门。", "我先看潮位。"],
      quick_commands: [{ command: "查看四周", content: "我停下来，看看四周。" }],
      suggest_after_answer: true,
      completion_params: { temperature: 0.8 },
      custom_css: ".msg.bot .bubble { color: #bcd6d2 }",
      regex_replaces: [
        { name: "旁白", pattern: "\\(\\((.+?)\\)\\)", replacement: "〔$1〕", target: "ai", display_only: true },
      ],
      form_html: '<form><input name="name"><input name="怕黑"><button>登记</button></form>',
      form_css: "form { color: #e3b873 }",
    },
  });
}

/** A reply with a state bar and a small page that hands words to the reader, and knows how often. */
export const widgetReply = `指针停了一下。((灯影一晃))

\`\`\`html
<button onclick="ltxy.fillDraft('往北走'); ltxy.saveState({ steps: 1 })">北</button>
<output></output><script>document.querySelector("output").textContent = "走了 " + (ltxy.loadState()?.steps ?? 0) + " 步"</script>
\`\`\`

【状态栏】潮位：213｜警觉`;
