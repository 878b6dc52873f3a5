import { expect, test } from "vitest";
import { actionMeant, eventsIn } from "./reply-parts";

test("a scene ends with what has come to pass, also where that begins with a time", () => {
  for (const last of ["23:47，有人敲门。", "3.5公里外，灯亮了。", "1987：她走了。"])
    for (const figures of ["", "\n【状态栏】生命：9｜金币：3【/状态栏】", "\n【状态】生命：9"])
      expect(eventsIn(`雾散了。\n${last}\n1. 开门\n（2）装睡${figures}`)).toBe(`雾散了。\n${last}`);
});

test("what a model offers at the end hasn't come to pass, in whatever way it lists that", () => {
  const endings = [
    "**1.** 追上他\n**2.** 回去\n\n请选择你的行动，或者自由描述。",
    "① 收下\n② 起身告辞",
    "1. もう一度叩く\n2. 部屋に戻る\n\nどうしますか？",
    "【A】追问\n【B】沉默",
    "> **A)** Promise\n> **B)** Say nothing\n\n*What do you do?*",
    "**选项一：追上他**\n**选项二：回去**",
    "1️⃣ 追上他\n2️⃣ 回去",
    "<div>名字：阿澄 · 性别：女 · 等级：3</div>\n1. 追上他",
    "📅 时间：黄昏 | 📍 地点：渡口",
    "HP：80\n时间：黄昏\n阵营：海盗",
    "---\n\n**生命：** 9/10\n**金币：** 3\n**物品：**\n- 铜钥匙\n\n**你可以：**\n1. 追上他\n2. 回去\n\n---",
    "```\n时间：黄昏\n地点：渡口\n心声：她来了。\n```",
    "📍 **渡口** | 🕛 黄昏 | ❤️ 35",
    "<details><summary>📊 状态栏</summary>\n- 时间：黄昏\n</details>\n▶ 追上他\n▶ 回去",
    "【狀態】\n時間：黃昏\n體力：80\n\n選項一：追上他\n選項二：回去\n\n請選擇你的行動。",
    "**Status**\nTime: dusk\nHealth: 80\n\nYour options:\nA) Follow him\nB) Go back\n\nOr describe your own action.",
    "시간: 황혼\n장소: 부두\n1. 따라간다\n2. 돌아간다",
  ];
  for (const ending of endings) expect(eventsIn(`他走了。\n\n${ending}`)).toBe("他走了。");
  for (const story of [
    "他走了。\n你不知道该怎么办。",
    "闻舟：你来了。\n林苇：嗯。",
    "- “别动。”\n- “我没动。”",
    "群里亮了。\n闻舟：到了没\n林苇：在路上\n阿澄：快点",
  ])
    expect(eventsIn(story)).toBe(story);
});

test("a list that the story introduces is a part of it, and not the choices behind it", () => {
  const stories = [
    "墙上贴着守则：\n\n1. 十点后不要应门。\n2. 不要回答。",
    "你掀开箱盖，里面有：\n- 一把铜钥匙\n- 半块玉佩",
    "她念出结果：\n闻舟：3票\n林苇：1票\n阿澄：0票",
  ];
  for (const story of stories) {
    expect(eventsIn(story)).toBe(story);
    const reply = `${story}\n\n1. 应门\n2. 装睡`;
    expect(eventsIn(reply)).toBe(story);
    for (const action of ["1", "选项 1", "我选１。"]) expect(actionMeant(action, reply)).toBe("应门");
  }
});
