import { expect, test } from "vitest";
import type { ScenePerson, Turn } from "../contract/library";
import { type MediaAnswer, STYLE_OF_WORK } from "../contract/play";
import { smallBook, smallSave } from "../story/fixtures";
import { playWindow } from "./test-play";

const png = "data:image/png;base64,AAAA";
const reply = "save|turn-1|answer";

function withReply(turn: Partial<Turn> = {}) {
  const save = smallSave(["雾", { text: "<p>灯**亮了**。</p>回头<script>x</script>", ...turn }, "走"], {
    replicaIntro: true,
  });
  const window = playWindow({ books: [smallBook({ tags: ["悬疑", "海港"] })], saves: [save] });
  const post = (operation: string, body: object, message = reply) =>
    window.post<MediaAnswer>(`/messages/${message}/${operation}`, { conversation_id: "save", ...body });
  return { save, window, post };
}

test("a picture is made once for each request, and shown where it is placed", async () => {
  const { save, window, post } = withReply();
  let painted = 0;
  window.paint = async () => {
    painted++;
    return png;
  };
  const wish = { request_id: "r", prompt: " 夜里 ", characters: [{ name: "闻舟" }] };
  const [first, second] = await Promise.all([post("illustrate", wish), post("illustrate", wish)]);
  expect(await post("illustrate", wish)).toEqual(first);
  expect([first, painted]).toEqual([second, 1]);
  const settings = { prompt: "夜里", style: "", characters: [{ name: "闻舟", appearance: "" }] };
  expect(save.turns[1]?.replyMedia).toMatchObject([{ id: "r", type: "image/png", name: "场景插画", settings }]);

  const path = `/messages/${encodeURIComponent(reply)}/media`;
  await expect(window.get(path, { image_id: "r" })).rejects.toThrow("这幅插图已撤下。");
  const place = { action: "place", kind: "image", placement: "backdrop", enabled: true };
  await post("media", { ...place, itemId: "r" });
  expect(await window.get(path, { image_id: "r" })).toEqual({ type: "image/png", url: png });
  await post("media", { action: "attach", kind: "image", request_id: "s", url: png }, "save|turn-2|answer");
  await post("media", { ...place, itemId: "s" }, "save|turn-2|answer");
  expect(save.turns.map(turn => turn.replyMedia?.map(item => item.backdrop))).toEqual([undefined, [false], [true]]);
  expect(await window.get(path)).toMatchObject({ items: [{ id: "r" }], characters: [], scene: "灯亮了。\n回头" });
  expect(await post("media", { action: "remove", kind: "image", itemId: "r" })).toEqual({ items: [] });
});

test("a picture in the style of its work is painted after the work's kind", async () => {
  const { save, window, post } = withReply();
  const styles: unknown[] = [];
  window.paint = async wish => {
    styles.push("style" in wish && wish.style);
    return png;
  };
  for (const style of [STYLE_OF_WORK, "水彩手绘"]) await post("illustrate", { request_id: `r${styles.length}`, style });
  expect(styles).toEqual(["悬疑、海港", "水彩手绘"]);
  expect(save.turns[1]?.replyMedia?.[0]?.settings).toMatchObject({ style: STYLE_OF_WORK });
});

test("a picture is painted, and its people are looked for, without figures and what is only offered", async () => {
  const { window, post } = withReply({ text: "闻舟点了灯。\n【状态栏】生命：9【/状态栏】\n\n**1.** 去找林苇" });
  const told: unknown[] = [];
  window.paint = async wish => {
    told.push("sourceText" in wish && wish.sourceText);
    return png;
  };
  window.answer = ({ messages }) => {
    told.push(messages.at(-1)?.content);
    return "[]";
  };
  await post("illustrate", { request_id: "r" });
  await post("characters", { action: "extract" });
  expect(told).toEqual(["闻舟点了灯。", "故事摘录：\n闻舟点了灯。"]);
  const { scene } = await window.get<MediaAnswer>(`/messages/${encodeURIComponent(reply)}/media`);
  expect(scene, "to be read aloud").toBe("闻舟点了灯。\n\n\n1. 去找林苇");
});

test("what was made waits for the turn that is being played; what can be sent again doesn't", async () => {
  const { save, window, post } = withReply();
  window.connect();
  let made: Promise<MediaAnswer> | undefined;
  window.answer = async () => {
    made = post("illustrate", { request_id: "r" });
    await expect(post("media", { action: "attach", kind: "image", request_id: "s", url: png })).rejects.toThrow(
      "本会话正在生成回复，请稍后重试。",
    );
    return "好。";
  };
  await window.play({ conversation_id: "save", query: "走" });
  expect((await made)?.items).toMatchObject([{ id: "r" }]);
  expect(save.turns.map(turn => turn.text).at(-1)).toBe("好。");
});

test("a picture of words that have changed is not kept", async () => {
  const { save, window, post } = withReply();
  window.paint = async () => {
    await window.post("/messages/edit", { id: reply, content: "别的" });
    return png;
  };
  await expect(post("illustrate", { request_id: "r" })).rejects.toThrow("这条剧情已被编辑，请重新打开后再生成。");
  expect(save.turns[1]?.replyMedia).toBeUndefined();
});

const full = Array.from(
  { length: 12 },
  (_, index) => ({ id: `${index}`, kind: "image", type: "image/png", url: png, name: "" }) as const,
);
const large = `data:image/png;base64,${"A".repeat(11_184_912)}`;
const attach = { action: "attach", kind: "image", request_id: "r", url: png };
const refusals: [name: string, operation: string, body: object, message: string, turn?: Partial<Turn>][] = [
  ["a thirteenth item", "media", attach, "这条消息已有 12 个媒体，请先移除不再需要的文件。", { replyMedia: full }],
  ["too large a file", "media", { ...attach, url: large }, "请选择受支持的媒体文件，单个文件上限为 8 MiB。"],
  ["another kind of file", "media", { ...attach, url: png.replace("png", "bmp") }, "请选择受支持的媒体文件"],
  ["an odd request id", "media", { ...attach, request_id: "a/b" }, "无效的请求编号。"],
  ["too slow a voice", "narrate", { request_id: "r", text: "雾", speed: 0.2 }, "请填写朗读正文并选择有效语速。"],
  ["a place elsewhere", "media", { action: "place", kind: "image", enabled: 1 }, "请选择插图或阅读背景。"],
  ["a hidden reply", "media", attach, "这条回复已不存在或不属于当前会话。", { replicaHideAnswer: true }],
];
test.each(refusals)("refuses %s", async (_name, operation, body, message, turn) => {
  const { save, post } = withReply(turn);
  await expect(post(operation, body)).rejects.toThrow(message);
  expect(save.turns[1]?.replyMedia).toEqual(turn?.replyMedia);
});

test("the people of a scene are found by a model and kept for the book", async () => {
  const { save, window, post } = withReply({ text: "闻舟点了灯。" });
  const crew = Array.from({ length: 30 }, (_, at) => ({
    id: `${at}`,
    name: `船工${at}`,
    description: "雾".repeat(400),
  }));
  save.book.characters = [...crew, { id: "wen", name: "闻舟", description: "左手缺一根小指。" }];
  window.answer = ({ messages }) => {
    expect(JSON.stringify(messages)).toContain("左手缺一根小指。");
    return '```json\n[{"name":" 闻舟 ","appearance":"蓑衣"}]\n```';
  };
  const { characters } = await post("characters", { action: "extract" });
  expect(characters).toEqual([{ name: "闻舟", appearance: "蓑衣" }]);
  const crowded = [...characters, { name: "" }, ...crew].map(({ name }) => ({ name, appearance: null }));
  window.answer = () => JSON.stringify({ people: crowded });
  expect((await post("characters", { action: "extract" })).characters).toHaveLength(12);
  window.answer = () => "没有人。";
  await expect(post("characters", { action: "extract" })).rejects.toThrow("文本模型未返回有效的人物列表");
  const keep = (people: ScenePerson[]) => post("characters", { action: "save", characters: people });
  await keep([...characters, { name: "林苇", appearance: "" }]);
  const replaced = [
    { name: "闻舟", appearance: "斗笠" },
    { name: "林苇", appearance: "" },
  ];
  expect(await keep([{ name: "闻舟", appearance: "斗笠" }])).toEqual({ characters: replaced });
  window.answer = ({ messages }) => (JSON.stringify(messages).includes("斗笠") ? "[]" : "没有人。");
  expect(await post("characters", { action: "extract" })).toEqual({ characters: [] });
  const crowd = (from: number) =>
    Array.from({ length: 12 }, (_, index) => ({ name: `${from + index}`, appearance: "" }));
  for (let from = 0; from < 96; from += 12) await keep(crowd(from));
  await expect(keep(crowd(96))).rejects.toThrow("每部作品最多保存 100 个人物。");
});
