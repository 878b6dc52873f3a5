import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { sound } from "../stand-in/model-answers";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { type Driven, drive, profileWith, until } from "./harness";
import { weigh } from "./weigh";

let profile: string;
let service: ModelService;
let driven: Driven;
let page: Page;

const passage = "雾把北堤削得只剩一条边。他把灯举高，慢慢地数着船上的人，数到第三遍，才肯放下。";
const story = (turns: number): string[] =>
  Array.from({ length: turns }, (_, turn) =>
    Array.from({ length: 9 }, (_, line) => `${turn}.${line} ${passage}`).join("\n"),
  );

/** Each test has a save of its own. */
const saves = {
  近岸: story(3),
  远岸: story(2),
  断线: story(1),
  合窗: story(1),
  拔线: story(1),
  拼音: story(12),
  长卷: story(12),
  引号: ["他说：“走。”又说：「好。」他问：“谁？”然后（悄悄地），念了《雾》，喊道：「走！」又说「好」。\nHe didn’t go."],
  新客: story(1),
  迟手: ["雾。"],
  短句: ["雾。"],
  整读: ["雾。"],
};

const song = {
  id: "song",
  name: "船歌",
  type: "audio/wav",
  data: `data:audio/wav;base64,${sound("潮".repeat(200)).toString("base64")}`,
};
const singing = smallBook({ assets: [song], nodes: smallBook().nodes.map(node => ({ ...node, media: [song.id] })) });

beforeAll(async () => {
  service = await startModelService();
  const library = smallLibrary({
    books: [smallBook()],
    saves: [
      ...Object.entries(saves).map(([name, turns]) => smallSave(turns, { id: name, name })),
      smallSave(["他唱起来。"], { id: "song", name: "船歌", book: singing }),
    ],
    settings: { connections: [service.connection] },
  });
  profile = profileWith(library);
  await start();
});
afterEach(() => service.reply());
afterAll(async () => {
  await driven?.remove();
  await service?.close();
});

async function start(): Promise<void> {
  driven = await drive({ profile });
  page = driven.page;
  await page.getByRole("button", { name: "继续上次游玩" }).click();
}

const read = (save: keyof typeof saves) => page.locator(".wr-session", { hasText: save }).click();
const draft = () => page.getByRole("textbox", { name: "自由行动" });
const turns = () => page.locator("[data-session-turn]");
const arriving = (text: string) => page.locator(".wr-stream .wr-prose").getByText(text).waitFor();
const arrived = (text: string) => turns().last().getByText(text).waitFor();

async function act(action: string): Promise<void> {
  if (!(await draft().isVisible())) await page.getByText("自由行动与手写续章").click();
  await draft().fill(action);
  await draft().press("Control+Enter");
}

/** Lets a test write the reply to an action, as slowly as it likes. */
function dictate(action: string) {
  const { readable, writable } = new TransformStream<string, string>(undefined, undefined, { highWaterMark: 100 });
  const writer = writable.getWriter();
  replies.set(action, readable);
  service.reply(({ prompt }) => [...replies].find(([action]) => prompt.includes(action))?.[1]);
  return { write: (text: string) => void writer.write(text), end: () => void writer.close() };
}
const replies = new Map<string, ReadableStream<string>>();

const topOf = (text: string) =>
  page
    .getByText(text)
    .last()
    .evaluate(one => Math.round(one.getBoundingClientRect().top));

test("two stories are written at once, each into its own save, and the text stays where it is read", async () => {
  const near = dictate("举灯");
  const far = dictate("等船");
  await read("近岸");
  await act("举灯");
  near.write("<think>他该说话了。</think>火苗立起来的时候，雾往后退了半步。\n“走");
  await arriving("“走");
  const top = await topOf("火苗立起来");

  await read("远岸");
  await act("等船");
  far.write("船没有来。");
  await arriving("船没有来。");

  await read("近岸");
  await arriving("“走");
  near.write("吧，”他说。");
  near.end();
  far.end();
  await arrived("“走吧，”他说。");
  expect(await topOf("火苗立起来")).toBe(top);
  expect(await page.getByText("他该说话了").count()).toBe(0);

  await read("远岸");
  await arrived("船没有来。");
  expect(await turns().count()).toBe(3);
});

test("who wants to read a reply only as a whole sees none of it before, also after a look elsewhere", async () => {
  const show = async (how: string) => {
    await page.getByRole("button", { name: "阅读偏好" }).click();
    await page.getByLabel("显示模型文字").selectOption(how);
    await page.getByRole("button", { name: "保存偏好" }).click();
  };
  await read("整读");
  await show("complete");
  const { write, end } = dictate("点灯");
  await act("点灯");
  write("灯亮了。");
  const isHere = async () => (await desktop.load()).db?.saves.some(save => save.responseDraft?.text === "灯亮了。");
  await expect.poll(() => page.evaluate(isHere)).toBe(true);
  await read("远岸");
  await read("整读");
  await arriving("正在等待模型…");
  end();
  await arrived("灯亮了。");
  await show("live");
});

test("a short reply stands as close to its buttons and to the next turn as others, also while that arrives", async () => {
  await read("短句");
  const gaps = () =>
    page.locator(".wr-tools-line").evaluateAll(all =>
      all.flatMap(tools => {
        const next = tools.parentElement?.nextElementSibling;
        const text = tools.parentElement?.querySelector(".wr-prose > :last-child");
        if (!next?.checkVisibility() || !text) return [];
        const { top, bottom } = tools.getBoundingClientRect();
        const room = [top - text.getBoundingClientRect().bottom, next.getBoundingClientRect().top - bottom];
        return [room.map(Math.round).join()];
      }),
    );
  for (const [place, action] of ["敲门", "再敲", "等着"].entries()) {
    const reply = dictate(action);
    await act(action);
    reply.write(`没有人应。\n你${action}。`);
    await arriving(`你${action}。`);
    const found = await gaps();
    expect(found).toEqual(Array(place + 1).fill(found[0]));
    reply.end();
    await arrived(`你${action}。`);
  }
});

test("after a break the words are still there, with what had arrived, and a second try takes its place", async () => {
  await read("断线");
  service.reply({ fault: "cut" });
  await act("举灯");
  await page.locator(".wr-draft").getByText("与服务的连接中断").waitFor();
  await page.getByText("上次未完成的模型草稿").waitFor();
  expect(await draft().inputValue()).toBe("举灯");

  service.reply({ cut: "灯亮了。" });
  await draft().press("Control+Enter");
  await arrived("灯亮了。");
  await page.getByText("在中途结束").waitFor();
  await page.getByText("已截断").waitFor();
  expect(await page.getByText("上次未完成的模型草稿").count()).toBe(0);
  expect(await turns().count()).toBe(2);
  await page.getByRole("button", { name: "上船" }).waitFor();
});

test("choices that have just come in the place of 停止生成 aren't reached by a press that was meant for that", async () => {
  await read("迟手");
  const { write, end } = dictate("剪烛");
  await act("剪烛");
  await page.getByRole("button", { name: "停止生成" }).waitFor();
  const first = await page.evaluateHandle(() => ({
    isReached: new Promise<boolean>(resolve => {
      new MutationObserver((_changes, observer) => {
        const choice = document.querySelector(".wr-choices[open] button");
        if (!choice) return;
        observer.disconnect();
        const { x, y } = choice.getBoundingClientRect();
        resolve(choice.contains(document.elementFromPoint(x + 9, y + 9)));
      }).observe(document.body, { childList: true, subtree: true });
    }),
  }));
  write("灯亮了。");
  end();
  expect(await first.evaluate(({ isReached }) => isReached)).toBe(false);
  await page.getByRole("button", { name: "上船" }).click();
  await page.getByText("本篇已完结").waitFor();
});

const ends: [how: string, save: keyof typeof saves, end: () => Promise<unknown>][] = [
  [
    "closed",
    "合窗",
    async () => {
      await page.close({ runBeforeUnload: true });
      await page.getByRole("button", { name: "停止并退出" }).click();
      await driven.application.ended;
    },
  ],
  ["killed", "拔线", async () => {}],
];
test.each(ends)("%s in the middle of a reply, the next start shows what had arrived", async (_how, save, end) => {
  await read(save);
  const { write } = dictate("数船");
  await act("数船");
  write("火苗立起来");
  await arriving("火苗立起来");
  // The first piece is stored at once, later ones about every second.
  await page.waitForTimeout(1000);
  write("的时候，");
  await arriving("的时候，");
  await until(() =>
    page.evaluate(async () => JSON.stringify((await desktop.load()).db?.saves).includes("火苗立起来的时候，")),
  );
  await end();
  await driven.platform.stop();

  await start();
  await read(save);
  await page.getByText("火苗立起来的时候，").waitFor();
  expect(await draft().inputValue()).toBe("数船");
});

test("a word that is being composed survives whatever the page draws meanwhile", async () => {
  await read("拼音");
  await page.getByText("自由行动与手写续章").click();
  await draft().fill("先");
  const keyboard = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    keyboard.send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
  const drawAgain = () => page.locator("[data-act=side]").evaluate((button: HTMLElement) => button.click());
  await compose("ni");
  await drawAgain();
  await compose("ni'hao");
  await drawAgain();
  expect(await draft().inputValue()).toBe("先ni'hao");
  await keyboard.send("Input.insertText", { text: "你好" });
  await drawAgain();
  expect(await draft().inputValue()).toBe("先你好");
});

test("the line that is being read stays, whatever changes around it", async () => {
  await read("长卷");
  const record = page.locator(".ordinary-record");
  /** The first line on the page. */
  const line = () =>
    record.evaluate(area => {
      const { top } = area.getBoundingClientRect();
      const lines = [...area.querySelectorAll(".wr-prose > p")];
      return lines.find(one => one.getBoundingClientRect().top >= top)?.textContent?.slice(0, 4);
    });
  await record.evaluate(area => (area.scrollTop = 900));
  const reading = await line();
  await driven.resize(800);
  await until(async () => (await line()) === reading);
  await driven.resize(1440);
  await until(async () => (await line()) === reading);

  await page.locator("[data-act=older]").evaluate((button: HTMLElement) => button.click());
  await expect.poll(() => line()).toBe(reading);
  await page.getByRole("button", { name: "阅读偏好" }).click();
  await page.locator("dialog [name=size]").selectOption("24");
  await page.locator("dialog [type=submit]").click();
  await page.locator("dialog").waitFor({ state: "detached" });
  expect(await line()).toBe(reading);
  await page.click("[data-page=office]");
  await page.click("[data-page=worlds]");
  expect(await line()).toBe(reading);
  await read("近岸");
  await read("长卷");
  expect(await line()).toBe(reading);
});

test("the history is found where it was left, and at its end once the story has gone on", async () => {
  await read("长卷");
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const left = () =>
    page
      .locator(".rt-list")
      .evaluate(({ scrollTop: top, scrollHeight: end, clientHeight }) => end - clientHeight - top);
  await page.getByText("此刻的故事").click();
  await press("经历与分支");
  expect(await left()).toBe(0);
  await page.locator(".rt-list").evaluate(
    list =>
      new Promise(done => {
        list.addEventListener("scroll", done, { once: true });
        list.scrollTop = list.scrollHeight - list.clientHeight - 300;
      }),
  );
  await press("当前章节");
  expect(await page.locator(".wr-now").getAttribute("open")).toBeNull();
  await press("经历与分支");
  expect(await left()).toBe(300);
  await press("当前章节");
  service.reply("船来了。");
  await act("等船");
  await arrived("船来了。");
  await press("经历与分支");
  expect(await left()).toBe(0);
  await press("当前章节");
});

test("the wheel moves the story also over its foot, but not while it moves a long draft there", async () => {
  await read("长卷");
  await page.getByText("自由行动与手写续章").click();
  const record = page.locator(".ordinary-record");
  const tops = () => Promise.all([record, draft()].map(area => area.evaluate(one => one.scrollTop)));
  const turnWheelOver = async (text: string) => {
    await draft().fill(text);
    await draft().evaluate(box => (box.scrollTop = 0));
    await record.evaluate(area => (area.scrollTop = 900));
    await draft().hover();
    await page.mouse.wheel(0, 120);
  };
  await turnWheelOver("潮");
  await expect.poll(tops).toEqual([1020, 0]);
  await turnWheelOver("潮\n".repeat(60));
  await expect.poll(tops).toEqual([900, 120]);
  await draft().fill("");
});

test("in a narrow window the sessions lie over the story until one turns back to it", async () => {
  await read("近岸");
  await driven.resize(780);
  const other = page.locator(".wr-session", { hasText: "远岸" });
  const turnBack = [
    () => page.keyboard.press("Escape"),
    () =>
      turns()
        .last()
        .click({ position: { x: 420, y: 5 } }),
  ];
  for (const back of turnBack) {
    await page.getByRole("button", { name: "会话列表" }).click();
    await other.waitFor();
    await back();
    await other.waitFor({ state: "hidden" });
  }
  await driven.resize(1440);
});

test("a song of the story ends when its reader turns to another page", async () => {
  await page.locator(".wr-session", { hasText: "船歌" }).click();
  const isPaused = () => page.locator("audio").evaluate((song: HTMLAudioElement) => song.paused);
  await page.locator("audio").evaluate((song: HTMLAudioElement) => song.play());
  expect(await isPaused()).toBe(false);
  await page.click("#page-bonds");
  expect(await isPaused()).toBe(true);
  await page.click("#page-worlds");
});

test("whoever comes back to a story that fills the screen reads on there by keyboard", async () => {
  const rail = page.locator("#page-worlds");
  await page.getByRole("button", { name: "纯净模式" }).click();
  await rail.waitFor({ state: "hidden" });
  await page.keyboard.press("Control+K");
  await page.keyboard.type("vozi");
  await page.keyboard.press("Enter");
  await rail.press("Enter");
  await expect.poll(() => page.locator(".wr-turn:focus").count()).toBe(1);
  await page.getByRole("button", { name: "退出全屏" }).click();
  await rail.waitFor();
});

test("quotes close up with the signs beside them, and are narrow in other languages", async () => {
  await read("引号");
  /** In ems. */
  const width = (signs: string) =>
    turns()
      .locator("p", { hasText: signs })
      .evaluate((line, signs) => {
        const text = line.firstChild as Text;
        const range = document.createRange();
        range.setStart(text, text.data.indexOf(signs));
        range.setEnd(text, text.data.indexOf(signs) + signs.length);
        return range.getBoundingClientRect().width / Number.parseFloat(getComputedStyle(line).fontSize);
      }, signs);
  for (const pair of ["：“", "。”", "：「", "。」", "？”", "），", "》，", "！」", "」。"])
    expect([pair, await width(pair)]).toEqual([pair, expect.closeTo(1.5, 1)]);
  expect(await width("’")).toBeLessThan(0.4);
});

test("a story that has been left is there again, and none of its page was held meanwhile", async () => {
  await read("近岸");
  const before = await weigh(page);
  for (const save of ["远岸", "长卷", "断线", "合窗", "近岸"] as const) await read(save);
  await page.locator(".wr-session[aria-pressed=true]", { hasText: "近岸" }).waitFor();
  expect((await weigh(page)).nodes).toBeLessThan(1.1 * before.nodes);
});

test("a reader without a model is led to one and goes on writing", async () => {
  await read("新客");
  await page.click("#open-settings");
  await page.getByRole("button", { name: "移除" }).click();
  await page.getByRole("button", { name: "移除连接" }).click();
  await page.locator(".s-page .ui-line").waitFor({ state: "detached" });
  await page.keyboard.press("Escape");

  await page.getByText("自由行动与手写续章").click();
  await draft().fill("举灯");
  await page.getByRole("button", { name: "连接模型" }).click();
  await page.getByRole("button", { name: "添加模型连接" }).click();
  for (const [name, value] of Object.entries({ name: "替身", baseUrl: service.url, model: "stand-in" }))
    await page.fill(`.s-form [name=${name}]`, value);
  await page.keyboard.press("Enter");
  await page.getByText("模型连接已保存").waitFor();
  await page.keyboard.press("Escape");
  service.reply("灯亮了。");
  await page.getByRole("button", { name: "由模型续写" }).click();
  await arrived("灯亮了。");
});
