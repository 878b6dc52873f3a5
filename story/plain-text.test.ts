import { expect, test } from "vitest";
import {
  endOf,
  inParagraphs,
  isRefusal,
  jsonIn,
  startOf,
  wholeSentences,
  withoutElements,
  withoutTags,
  withoutThinking,
} from "./plain-text";

test("elements go with their content, an element without an end keeps it", () => {
  const text = "雾<SCRIPT src='a'>1</script >港<style>2</style><script>信";
  expect(withoutElements(text, ["script", "style"])).toBe("雾 港 <script>信");
});

test("tags go, and what people put between such signs stays", () => {
  expect(withoutTags("一<b>二</b>三<!-- 四 --> &lt;五&gt;")).toBe("一 二 三  <五>");
  expect(withoutTags("<正文>一</正文>")).toBe(" 一 ");
  for (const text of ["3 < 5，7 > 6", "爱你 <3 永远 >_<", "手机亮了：<今晚八点，老地方>"])
    expect(withoutTags(text)).toBe(text);
});

test("an account of a scene may begin like a refusal", () => {
  for (const refusal of [
    "你好，我无法给到相关内容。",
    "作为一个人工智能语言模型，我不能回答。",
    "很抱歉",
    "對不起，我無法提供。",
    "作為一個人工智慧語言模型，我不能回答。",
    "I'm sorry, but I can't.",
  ])
    expect(isRefusal(refusal), refusal).toBe(true);
  for (const account of ["作为AI，小七第一次感到难过。", "对不起三个字，沈砚写了三遍。"])
    expect(isRefusal(account), account).toBe(false);
});

test("unclosed tags are read in one pass", () => {
  const start = process.cpuUsage();
  for (const piece of ["<script", "<", "</p", "<br ", "</script "]) {
    const text = piece.repeat(400_000 / piece.length);
    withoutTags(withoutElements(text, ["script", "style"]));
  }
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(500);
});

test("a cut leaves no half character", () => {
  expect([startOf("雾🌊港", 2), startOf("雾🌊港", 3), startOf("雾", 9)]).toEqual(["雾", "雾🌊", "雾"]);
  expect([endOf("雾🌊港", 2), endOf("雾🌊港", 3), endOf("雾", 9)]).toEqual(["港", "🌊港", "雾"]);
});

test("sentences end in every language as it ends them", () => {
  expect(wholeSentences("प्रिय मित्र! जहाज़ आया। फिर वह")).toBe("प्रिय मित्र! जहाज़ आया।");
  expect(inParagraphs("جہاز آیا۔\nدھند تھی۔\nوہ چلا گیا۔")).toBe("جہاز آیا۔\n\nدھند تھی۔\n\nوہ چلا گیا۔");
});

test("reasoning is dropped, also when its end is missing", () => {
  expect(withoutThinking("<think>先想</think>闻舟来了。<Think>再想")).toBe("闻舟来了。");
});

const answers: [answer: string, found: unknown][] = [
  ['把 {{user}} 写进去了：\n{"text":"{{user}} 来了。"}\n其中 {{user}} 是玩家。', { text: "{{user}} 来了。" }],
  ['[S1] 里有两条：[{"a":1},{"a":2}]（见 [S2]）', [{ a: 1 }, { a: 2 }]],
  ['{\n  // 正文\n  "text": "见 http://a.b", // 一句\n}', { text: "见 http://a.b" }],
  ['{"a":{"text":"他说"好"。"}', { a: { text: '他说"好"。' } }],
  [String.raw`{"text":"It\'s \\d \*雾\*"}`, { text: String.raw`It's \d *雾*` }],
  ['{"a":{"text":"雾"},"b":"没有写', undefined],
  ["[S1] 和 {{user}}", undefined],
];
test.each(answers)("finds the record or list that a model was asked for: %s", (answer, found) =>
  expect(jsonIn(answer)).toEqual(found),
);
