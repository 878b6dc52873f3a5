import { expect, test } from "vitest";
import type { Book, Save, Turn } from "../contract/library";
import { smallBook, smallSave } from "../story/fixtures";
import { configView, findMessage, localMedia, messageId, messageRows, replyText } from "./replica-play-data";

const media: [url: unknown, address: string][] = [
  ["./assets/a/b-1.webp", "/assets/a/b-1.webp"],
  ["/assets/a.png", "/assets/a.png"],
  ["assets/a.png", "/assets/a.png"],
  ["assets/../a.png", ""],
  ["assets/a b.png", ""],
  ["https://tide/assets/a.png", ""],
  ["data:audio/mpeg;base64,AAAA", "data:audio/mpeg;base64,AAAA"],
  ["data:text/html;base64,AAAA", ""],
  [7, ""],
];
test.each(media)("%j may be loaded from %j", (url, address) => expect(localMedia(url)).toBe(address));

test("a message is found by its id, whatever the id of its save", () => {
  const save = smallSave(["雾", "灯"], { id: "a|b/%" });
  const [, turn] = save.turns;
  if (!turn) throw new Error("No turn");
  const id = messageId(save, turn, "answer");
  expect(findMessage([save], id)).toEqual({ save, index: 1, turn, kind: "answer" });
  for (const wrong of [`${id}|x`, "a|b", "%|turn-1|answer", id.replace("answer", "text"), undefined])
    expect(findMessage([save], wrong)).toBeUndefined();
});

const replies: [name: string, save: Save, texts: string[]][] = [
  ["the open choices stand under the latest reply", smallSave(["雾", "灯"]), ["雾", "灯\n\n1. 上船"]],
  ["an edited reply stays as it was written", smallSave([{ text: "雾", replicaEditedAnswer: true }]), ["雾"]],
  [
    "a greeting takes the place of the opening",
    smallSave(["雾", "灯"], { replicaOpening: "来了？" }),
    ["来了？", "灯\n\n1. 上船"],
  ],
  ["no greeting leaves the opening to the page", smallSave(["雾"], { replicaOpening: "" }), [""]],
];
test.each(replies)("%s", (_name, save, texts) =>
  expect(save.turns.map((_, index) => replyText(save, index))).toEqual(texts),
);

test("a deleted action leaves its reply behind", () => {
  const picture = { id: "p", kind: "image", type: "image/png", url: "", name: "灯塔", illustration: true } as const;
  const rows = messageRows(smallSave(["雾", { text: "灯", replicaHideQuery: true, replyMedia: [picture] }]), 1);
  expect(rows).toMatchObject([
    { parent_id: null, refreshable: false, illustrations: [{ id: "p", name: "灯塔" }], backdrop: "" },
  ]);
});

test("what an author or a player wrote doesn't count as a model's", () => {
  const turns: Partial<Turn>[] = [
    { text: "雾" },
    { text: "灯", kind: "story", replicaRefreshStatus: "authored_variant" },
    { text: "灯", kind: "story", replicaRefreshStatus: "generated" },
    { text: "船", kind: "handwritten" },
    { text: "海", kind: "model" },
  ];
  const replies = messageRows(smallSave(turns)).filter(row => row.answer);
  expect(replies.map(row => row.generated)).toEqual([false, false, true, false, true]);
});

test("a conversation shows the opening that it began with, and a gap where it speaks of somebody unknown", () => {
  const fields = [{ id: "f", label: "姓名", sourceKey: "name" }];
  const book = smallBook({ identityFields: fields });
  const save = smallSave(["{{name}}，风暴来了。"], { book });
  expect(configView(book, save).opening_statement).toBe("……，风暴来了。");
  save.identityFields = [{ id: "f", label: "姓名", value: "林舟" }];
  expect(configView(book, save).opening_statement).toBe("林舟，风暴来了。");
  // The studio's statement tells the book's own opening, and not the one that was drawn.
  book.siteConfig = { opening_statement: "雾起了。" };
  expect(configView(book, save).opening_statement).toBe("雾起了。");
  const drawn = smallSave([{ text: "灯亮了。", nodeId: "lamp" }], { book });
  expect(configView(book, drawn).opening_statement).toBe("灯亮了。");
});

const png = "data:image/png;base64,AAAA";
const configs: [name: string, book: Partial<Book>, config: object][] = [
  [
    "a native book",
    {
      cover: png,
      identityFields: [{ id: "f", label: "姓名", sourceKey: "name", required: true }],
      narration: { mode: "mixed", memoryBudget: 20 },
    },
    {
      memory_limit: 20,
      opening_statement: "闻舟把一件蓑衣递给你。",
      suggested_questions: ["上船"],
      suggest_after_answer: true,
      bg_image: png,
      bg_mobile: png,
      pre_chat_form: [{ key: "name", label: "姓名", type: "input", required: true, default: "" }],
    },
  ],
  [
    "a configured book",
    {
      cover: png,
      nodes: [{ id: "quay", title: "码头", text: "雾", choices: [] }],
      identityFields: [
        { id: "f", label: "名字", sourceKey: "name" },
        { id: "port", label: "来处", options: ["东港", "西港"] },
      ],
      siteConfig: {
        source_mode: "advanced",
        pre_chat_form: [{ key: "name", label: "名字", placeholder: "怎么称呼" }],
        opening_statement: "来了？",
        workflow: [{ prompt: "一" }, { prompt: "二" }, { prompt: "三" }, { prompt: "四", enabled: false }],
        cg_images: [
          { name: "灯", image: "https://tide/a.png" },
          { name: "雾", image: "assets/a.png" },
        ],
        custom_css: "p{}",
      },
    },
    {
      opening_statement: "来了？",
      suggested_questions: [],
      // Beside the form of the studio stands what the creation page asks.
      pre_chat_form: [
        { key: "name", placeholder: "怎么称呼" },
        { key: "port", label: "来处", type: "select" },
      ],
      bg_image: "",
      custom_css: "p{}",
      cg_images: [{ name: "雾", image: "/assets/a.png" }],
      workflow_billing: { enabled: true, extra_steps: 2, covered_by_free_reply: false },
    },
  ],
];
test.each(configs)("the settings of %s", (_name, book, config) =>
  expect(configView(smallBook(book))).toMatchObject(config),
);
