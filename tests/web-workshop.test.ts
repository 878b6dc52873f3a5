import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { CreativeWork, GenerationJob } from "../contract/works";
import type { Visitor } from "../online/start";
import { jobPace } from "../online/works/generation";
import { isKept, openWeb, type WebPage } from "./web-page";

const READER = "reader@example.com";

let web: WebPage;
let author: Visitor;
beforeAll(async () => {
  Object.assign(jobPace, { queuedMs: 100, runningMs: 500 });
  web = await openWeb();
  author = await web.site.signIn(READER);
});
afterAll(() => web.close());

let novels = 0;

async function newNovel(text: string, next?: string) {
  const title = `青溪渡（第 ${++novels} 稿）`;
  const chapters = [{ title: "渡口", text }, ...(next ? [{ title: "对岸", text: next }] : [])];
  const novel = { kind: "novel", title, content: { chapters }, rights_confirmed: true };
  const { id } = (await author.post<{ work: CreativeWork }>("/ip/workshop", novel)).work;
  const stored = async () => (await author.get<{ work: CreativeWork }>(`/ip/works/${id}`)).work;
  return { id, title, path: `/workshop?kind=novel&work=${id}`, stored };
}

const bodyOf = (page: Page) => page.getByPlaceholder("先写章节目标，再起草正文。");
const textOf = (page: Page) => bodyOf(page).inputValue();

/** At the end of the open chapter, as with the keyboard. */
async function write(page: Page, text: string): Promise<void> {
  await bodyOf(page).focus();
  await page.keyboard.press("Control+End");
  await page.keyboard.type(text);
}

const isSaved = (page: Page) => page.getByText("已保存到云端").waitFor();
const save = (page: Page) => page.keyboard.press("Control+s");
/** The browser's own question on leaving is answered with yes. */
const agree = (page: Page) => page.on("dialog", dialog => void dialog.accept());

test("a novel from its first line to its submission, with a draft that a model wrote meanwhile", async () => {
  const { page, visit, site } = web;
  const draft = "船舱里没有灯。他数到第七级，脚下是水。";
  site.models.reply(draft);
  await visit("/workshop", READER);
  await page.getByRole("button", { name: "新建小说" }).click();
  await write(page, "船到的时候，没有人下来。");
  await page.getByRole("button", { name: "添加章节" }).click();
  await page.getByLabel("章节目标").fill("他上船去找那个没有下来的人。");
  await page.getByRole("button", { name: "AI 起草当前章节" }).click();
  await page.getByText(/^\d+ 点$/).waitFor();
  const answer = site.hold("POST /ip/generation/jobs");
  await page.getByRole("button", { name: "确认费用并开始" }).click();
  // While it is at work, the dialog stays, however often one wants it to close.
  for (let press = 0; press < 4; press++) await page.keyboard.press("Escape");
  expect(await page.getByRole("dialog").isVisible()).toBe(true);
  answer();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await write(page, "船舱");
  await page.getByRole("button", { name: "预览生成候选" }).click();
  await page.getByRole("button", { name: "应用结果 · 2" }).click();
  await expect.poll(() => textOf(page)).toBe("船舱");
  await page.getByRole("alertdialog").getByRole("button", { name: "应用结果" }).click();
  await expect.poll(() => textOf(page)).toBe(draft);
  expect(await page.getByRole("button", { name: "预览生成候选" }).count()).toBe(0);
  site.models.reply();

  await page.getByRole("button", { name: "项目与发布" }).click();
  const reason = page.getByText("请先勾选上面的权利确认");
  await reason.waitFor();
  await page.getByRole("checkbox", { name: "我拥有改编所需权利或已获得授权" }).check();
  expect(await reason.count()).toBe(0);
  await page.getByRole("button", { name: "提交审核" }).click();
  await page.getByText("已提交审核").waitFor();
  const id = new URL(page.url()).searchParams.get("work");
  const { work } = await author.get<{ work: CreativeWork }>(`/ip/works/${id}`);
  expect(work).toMatchObject({
    status: "pending",
    content: { chapters: [{ text: "船到的时候，没有人下来。" }, { text: draft }] },
  });
});

test("a step back over a draft brings back the plan that it was ordered from", async () => {
  const { page, visit, site } = web;
  const step = { title: "起草渡口", instruction: "写雾", index: 0, action: "draft" };
  site.models.reply(({ prompt }) =>
    prompt.includes("写雾") ? "雾起。" : JSON.stringify({ summary: "", steps: [step] }),
  );
  const novel = await newNovel("雾");
  await visit(novel.path, READER);
  const press = (name: string | RegExp) => page.getByRole("button", { name }).first().click();
  await press("AI 助手");
  for (const order of ["生成 AI 制作方案", /^执行这一步/]) {
    await press(order);
    await press("确认费用并开始");
    await press("预览生成候选");
    await page.getByRole("dialog").getByRole("button", { name: "应用结果", exact: true }).click();
    await page.getByRole("dialog").waitFor({ state: "detached" });
  }
  await page.getByRole("button", { name: "已完成", exact: true }).waitFor();
  await press("撤销");
  expect(await textOf(page)).toBe("雾");
  await page.getByRole("button", { name: /^执行这一步/ }).waitFor();
  site.models.reply();
});

test("letters typed while a save is under way stay, and are saved by the next one", async () => {
  const { page, visit, site } = web;
  const novel = await newNovel("雾");
  await visit(novel.path, READER);
  await write(page, "一");
  const answer = site.hold("PUT /ip/works/:id");
  await save(page);
  await page.getByText("处理中…").waitFor();
  await page.keyboard.type("二三");
  answer();
  await page.getByText("保存项目").waitFor();
  await page.keyboard.type("四");
  expect(await textOf(page)).toBe("雾一二三四");
  expect((await novel.stored()).content.chapters?.[0]?.text).toBe("雾一");
  await save(page);
  await isSaved(page);
  expect((await novel.stored()).content.chapters?.[0]?.text).toBe("雾一二三四");
});

test("after a save whose answer was lost, one goes on, here or after the page was loaded anew", async () => {
  const { page, visit, site } = web;
  const novel = await newNovel("雾");
  agree(page);
  await visit(novel.path, READER);
  for (const isLeft of [false, true]) {
    // The browser itself asks once more on a connection that it has used before.
    const mend = site.order("PUT /ip/works/:id", { breakAfter: 0 });
    await write(page, "一");
    await save(page);
    await page.getByRole("alert").filter({ hasText: "网络连接中断" }).waitFor();
    mend();
    await write(page, "二");
    if (isLeft) {
      await page.reload();
      await page.getByText("已恢复当前标签页未保存的草稿。").waitFor();
    }
    await save(page);
    await isSaved(page);
  }
  expect((await novel.stored()).content.chapters?.[0]?.text).toBe("雾一二一二");
});

test("a save that is asked for while something else is being done comes after it", async () => {
  const { page, visit, site } = web;
  const novel = await newNovel("雾");
  await visit(novel.path, READER);
  await write(page, "一");
  const answer = site.hold("PUT /ip/works/:id");
  await save(page);
  await write(page, "二");
  await save(page);
  answer();
  await isSaved(page);
  expect((await novel.stored()).content.chapters?.[0]?.text).toBe("雾一二");

  // So does one that is asked for during something else, also when that fails.
  const refuse = site.hold("POST /ip/generation/quote", [400, "积分不足。"]);
  await page.getByRole("button", { name: "AI 润色当前章节" }).click();
  await write(page, "三");
  await save(page);
  refuse();
  await page.getByText("积分不足。").waitFor();
  await expect.poll(async () => (await novel.stored()).content.chapters?.[0]?.text).toBe("雾一二三");
  await isSaved(page);
  expect(await page.getByText("积分不足。").isVisible()).toBe(true);
});

test("of two tabs on one novel, none takes the other's words away", async () => {
  const { page, visit, another } = web;
  const novel = await newNovel("雾");
  await visit(novel.path, READER);
  const second = await another();
  agree(second.page);
  await second.visit(novel.path);
  await write(second.page, "，第二扇窗写的");
  await second.page.getByLabel("章节目标").fill("写第二扇窗。");
  await write(page, "，第一扇窗写的");
  await save(page);
  await isSaved(page);

  await save(second.page);
  await second.page.getByRole("alert").filter({ hasText: "作品已在别处更新" }).waitFor();
  expect(await textOf(second.page)).toBe("雾，第二扇窗写的");
  await second.page.reload();
  await expect.poll(() => textOf(second.page)).toBe("雾，第一扇窗写的");
  // It stays when this tab writes and saves something of its own.
  await write(second.page, "。");
  await save(second.page);
  await isSaved(second.page);
  await second.page.getByRole("button", { name: "查看本机草稿" }).click();
  await second.page.getByRole("dialog").getByText("雾，第二扇窗写的").waitFor();
  await second.page.getByRole("dialog").getByText("写第二扇窗。").waitFor();
  await second.page.keyboard.press("Escape");
  await second.page.locator(".lip-info").getByRole("button", { name: "删除" }).click();
  await second.page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await second.page.reload();
  await second.page.getByRole("button", { name: "项目与发布" }).click();
  await expect.poll(() => second.page.getByRole("button", { name: "查看本机草稿" }).count()).toBe(0);
  // The first tab has nothing unsaved, and shows the newest when its reader comes back.
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await expect.poll(() => textOf(page)).toBe("雾，第一扇窗写的。");
  await second.page.close();
});

test("what is deleted is the chapter that was asked about, wherever another tab has moved it meanwhile", async () => {
  const { page, visit } = web;
  const novel = await newNovel("雾", "灯");
  await visit(novel.path, READER);
  const chapters = page.locator(".lpb-rows li");
  await chapters.getByText("对岸").click();
  await page.getByRole("button", { name: "删除", exact: true }).click();
  const { version, content, title } = await novel.stored();
  const moved = { ...content, chapters: content.chapters?.toReversed() };
  await author.put(`/ip/works/${novel.id}`, { version, title, content: moved });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await expect.poll(() => chapters.first().textContent()).toContain("对岸");
  await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await expect.poll(() => chapters.allTextContents()).toEqual([expect.stringContaining("渡口")]);

  // A double click adds or deletes one chapter, but moves one by two places.
  await page.getByRole("button", { name: "项目与发布" }).click();
  const panel = page.locator(".lip-form");
  for (const count of [2, 3]) {
    await panel.getByRole("button", { name: "添加章节" }).dblclick();
    await expect.poll(() => chapters.count()).toBe(count);
  }
  await panel.getByRole("button", { name: "上一章" }).dblclick();
  await expect.poll(() => chapters.last().textContent()).not.toContain("渡口");
  await expect.poll(() => panel.getByRole("button", { name: "上一章" }).isDisabled()).toBe(true);
  // A further press of the Enter key wouldn't delete it.
  await panel.getByRole("button", { name: "下一章" }).and(page.locator(":focus")).waitFor();
  await page.getByRole("button", { name: "后移" }).dblclick();
  await expect.poll(() => page.getByRole("button", { name: "后移" }).isDisabled()).toBe(true);
  await panel.getByRole("button", { name: "删除" }).dblclick();
  await expect.poll(() => chapters.count()).toBe(2);
});

test("an open or ticked chapter stays the one that is meant, wherever others are added, moved or deleted", async () => {
  const { page, visit } = web;
  const novel = await newNovel("雾", "灯");
  await visit(novel.path, READER);
  const ticked = page.locator(".lpb-rows li:has(input:checked)");
  await page.getByRole("checkbox", { name: "对岸" }).check();
  const { version, content, title } = await novel.stored();
  const chapters = [{ title: "码头", text: "" }, ...(content.chapters ?? [])];
  await bodyOf(page).focus();
  await author.put(`/ip/works/${novel.id}`, { version, title, content: { ...content, chapters } });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await expect.poll(() => page.locator(".lpb-rows li").count()).toBe(3);
  await page.keyboard.press("Control+End");
  await page.keyboard.type("起");
  expect(await textOf(page)).toBe("雾起");
  expect(await ticked.textContent()).toContain("03对岸");

  await page.getByRole("button", { name: "项目与发布" }).click();
  const panel = page.locator(".lip-form");
  await panel.getByRole("button", { name: "下一章" }).click();
  await expect.poll(() => ticked.allTextContents()).toEqual([expect.stringContaining("02对岸")]);
  await panel.getByRole("button", { name: "删除" }).click();
  await expect.poll(() => page.locator(".lpb-rows li").count()).toBe(2);
  expect(await ticked.textContent()).toContain("对岸");
});

test("what is held, focused or written in stays the same row when another tab adds one before it", async () => {
  const { page, visit } = web;
  const novel = await newNovel("雾", "灯");
  const addElsewhere = async (title: string) => {
    const { version, content, ...work } = await novel.stored();
    const { chapters = [], production = {} } = content;
    const outline = [{ title, brief: "" }, ...(production.outline ?? [{ title: "上", brief: "" }])];
    const more = { chapters: [{ title, text: "" }, ...chapters], production: { ...production, outline } };
    await author.put(`/ip/works/${novel.id}`, { version, title: work.title, content: { ...content, ...more } });
    await page.evaluate(() => dispatchEvent(new Event("focus")));
    await page.locator(".lpb-rows li").first().filter({ hasText: title }).waitFor();
  };
  await visit(novel.path, READER);
  await page.getByLabel("章节目标").focus();
  await addElsewhere("栈桥");
  await page.keyboard.type("写雾");
  expect([await page.getByLabel("章节目标").inputValue(), await textOf(page)]).toEqual(["写雾", "雾"]);
  await save(page);
  await isSaved(page);

  // One that is deleted elsewhere leaves nothing that letters would press, and none of them in the next one.
  await bodyOf(page).focus();
  const { version, content, title } = await novel.stored();
  const left = content.chapters?.filter(one => one.text !== "雾") ?? [];
  const chapters = [{ title: "引子", text: "" }, ...left];
  await author.put(`/ip/works/${novel.id}`, { version, title, content: { ...content, chapters } });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await expect.poll(() => textOf(page)).toBe("灯");
  await page.waitForTimeout(100);
  await page.keyboard.type("还 在");
  expect([await textOf(page), await page.getByRole("alertdialog").count()]).toEqual(["灯", 0]);
  await page.getByRole("button", { name: "故事大纲" }).click();
  const entry = page.locator(".lpb-outline li input");
  await entry.last().focus();
  await page.keyboard.press("End");
  await addElsewhere("码头");
  await page.keyboard.type("篇");
  expect(await entry.last().inputValue()).toBe("上篇");
  await save(page);
  await isSaved(page);

  await page.getByRole("button", { name: "画布视图" }).click();
  const card = page.locator(".lpb-card", { hasText: "对岸" });
  const { x = 0, y = 0 } = (await card.boundingBox()) ?? {};
  await page.mouse.move(x + 40, y + 60);
  await page.mouse.down();
  await page.mouse.move(x + 70, y + 60);
  await addElsewhere("灯塔");
  await page.mouse.move(x + 100, y + 60);
  await page.mouse.up();
  await save(page);
  await isSaved(page);
  const { chapters: now = [], production } = (await novel.stored()).content;
  expect(Object.keys(production?.positions ?? {}).map(place => now[Number(place)]?.title)).toEqual(["对岸"]);
});

test("what a killed tab had not saved is there in the next one, and in no living one before", async () => {
  const { page, visit, another } = web;
  // The browser gives large records later than small ones, and packs them before: a single letter wouldn't do.
  const letters = Array.from({ length: 60_000 }, () => String.fromCharCode(0x4e00 + Math.random() * 20_000));
  const novel = await newNovel("雾", letters.join(""));
  const killed = await another();
  await killed.visit(novel.path, READER);
  await write(killed.page, "里有人在数数");
  await isKept(killed.page, "里有人在数数");
  await visit(novel.path);
  await expect.poll(() => textOf(page)).toBe("雾");
  const devTools = await killed.page.context().newCDPSession(killed.page);
  const crashed = killed.page.waitForEvent("crash");
  devTools.send("Page.crash").catch(() => undefined);
  await crashed;
  await page.reload();
  await expect.poll(() => textOf(page)).toBe("雾里有人在数数");
  await save(page);
  await isSaved(page);
  expect((await novel.stored()).content.chapters?.[0]?.text).toBe("雾里有人在数数");
});

test("somebody else in the same window sees nothing of it, and its author finds it again", async () => {
  const { page, visit, site } = web;
  const novel = await newNovel("雾");
  await visit(novel.path, READER);
  await write(page, "散了");
  const { token } = await site.signIn("new@example.com");
  const own = await page.evaluate(token => {
    const own = localStorage.getItem("brightmoor_token");
    localStorage.setItem("brightmoor_token", token);
    dispatchEvent(new StorageEvent("storage", { key: "brightmoor_token" }));
    return own;
  }, token);
  await page.getByText("没有找到这项内容").waitFor();
  await page.getByText("你的第一部小说，从这里开始").waitFor();
  expect(await page.getByText("散了").count()).toBe(0);
  await page.evaluate(token => {
    localStorage.setItem("brightmoor_token", token ?? "");
    dispatchEvent(new StorageEvent("storage", { key: "brightmoor_token" }));
  }, own);
  await expect.poll(() => textOf(page)).toBe("雾散了");
});

test("models can be asked soon after the page couldn't learn which there are", async () => {
  const { page, visit, site } = web;
  const novel = await newNovel("雾从河上来。");
  site.order("GET /ip/generation/capabilities", { refuse: [502, "网关没有回答。"], times: 1 });
  await visit(novel.path, READER);
  await expect.poll(() => page.getByRole("button", { name: "AI 润色当前章节" }).isEnabled()).toBe(true);
});

test("a job whose start was never answered is done and paid once", async () => {
  const { page, visit, site } = web;
  const novel = await newNovel("雾从河上来。");
  await visit(novel.path, READER);
  await page.getByRole("button", { name: "AI 润色当前章节" }).click();
  const start = page.getByRole("button", { name: "确认费用并开始" });
  const mend = site.order("POST /ip/generation/jobs", { breakAfter: 0 });
  await start.click();
  await page.getByRole("dialog").getByRole("alert").waitFor();
  mend();
  await start.click();
  await start.waitFor({ state: "detached" });
  const { items } = await author.get<{ items: GenerationJob[] }>(`/ip/generation/jobs?work_id=${novel.id}`);
  expect(items).toHaveLength(1);
});

test("what was paid for can be taken when the novel has moved on, and when the answer was lost", async () => {
  const { page, visit, site } = web;
  const novel = await newNovel("雾从河上来。");
  await visit(novel.path, READER);
  const order = async (action: string, answer: string) => {
    site.models.reply(answer);
    await page.getByRole("button", { name: action }).last().click();
    await page.getByRole("button", { name: "确认费用并开始" }).click();
    await page.getByText("已完成").first().waitFor();
    await page.getByText("生成中").waitFor({ state: "detached" });
  };
  await page.getByRole("button", { name: "AI 助手" }).first().click();
  const outline = [{ title: "退潮以前", brief: "每条船都少了一块板。" }];
  await order("生成章节大纲", JSON.stringify({ outline }));
  await write(page, "桥不见了。");
  await save(page);
  await isSaved(page);
  await page.getByRole("button", { name: "应用结果" }).click();
  await page.getByRole("button", { name: "采纳大纲" }).click();
  await save(page);
  await isSaved(page);
  expect((await novel.stored()).content).toMatchObject({
    chapters: [{ text: "雾从河上来。桥不见了。" }],
    production: { outline },
  });

  await order("AI 润色当前章节", "雾来了，桥没了。");
  const mend = site.order("POST /ip/generation/jobs/:id/apply", { breakAfter: 0 });
  await page.getByRole("button", { name: "预览生成候选" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "应用结果", exact: true }).click();
  await expect.poll(() => textOf(page)).toBe("雾来了，桥没了。");
  mend();
  site.models.reply();
});

test("the browser's own button loses no letter, and a chosen picture becomes the cover", async () => {
  const { page, visit } = web;
  const novel = await newNovel("雾");
  const book = page.locator(".lip-book", { hasText: novel.title });
  await visit("/workshop", READER);
  await book.click();
  await write(page, "散了");
  await page.goBack();
  await book.click();
  await expect.poll(() => textOf(page)).toBe("雾散了");

  await page.getByRole("button", { name: "项目与发布" }).click();
  await page.locator("input[type=file]").setInputFiles("assets/mist-harbor.webp");
  await expect.poll(() => page.getByLabel("封面").inputValue()).toMatch(/^\/assets\/stored\//);
  await save(page);
  await isSaved(page);
  const { cover } = await novel.stored();
  await visit("/workshop");
  await expect
    .poll(() =>
      page
        .locator(".lip-book img")
        .first()
        .evaluate((one: HTMLImageElement) => one.naturalWidth),
    )
    .toBeGreaterThan(0);
  expect(cover).toBeTruthy();
});

test("whoever writes in another novel by the time a new one is made isn't called there", async () => {
  const { page, visit, site } = web;
  const novel = await newNovel("雾");
  await visit("/workshop", READER);
  const answer = site.hold("POST /ip/workshop");
  await page.getByRole("button", { name: "新建小说" }).click();
  await page.locator(".lip-book", { hasText: novel.title }).click();
  await write(page, "一");
  const made = page.waitForResponse(response => response.url().endsWith("/ip/workshop"));
  answer();
  await (await made).finished();
  await page.getByText("处理中…").waitFor({ state: "detached" });
  await page.keyboard.type("二");
  expect(await textOf(page)).toBe("雾一二");
});

test("why a novel couldn't be saved is told of no other, and no longer once it was left", async () => {
  const { page, visit, site } = web;
  const [novel, next] = [await newNovel("雾"), await newNovel("灯")];
  const answer = site.hold("PUT /ip/works/:id", [400, "今天不能保存。"]);
  const told = () => page.locator(".lip-notices").innerText();
  const leave = async () => {
    await page.getByRole("button", { name: "返回项目空间" }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "确定" }).click();
  };
  await visit(novel.path, READER);
  await write(page, "一");
  await save(page);
  await leave();
  await page.getByRole("button", { name: next.title }).first().click();
  await bodyOf(page).waitFor();
  const refusal = page.waitForResponse(response => response.status() === 400);
  answer();
  await (await refusal).finished();
  expect(await told()).toBe("");

  site.hold("PUT /ip/works/:id", [400, "今天不能保存。"])();
  await write(page, "二");
  await save(page);
  await page.getByText("今天不能保存。").waitFor();
  await leave();
  await page.getByRole("button", { name: "新建小说" }).waitFor();
  expect(await told()).toBe("");
});

test("that a novel has been handed in is told of no other, whose author has confirmed their rights by then", async () => {
  const { page, visit, site } = web;
  const [novel, next] = [await newNovel("雾"), await newNovel("灯")];
  const rights = page.getByRole("checkbox", { name: "我拥有改编所需权利或已获得授权" });
  const confirm = async () => {
    await page.getByRole("button", { name: "项目与发布" }).click();
    await rights.check();
  };
  await visit(novel.path, READER);
  await confirm();
  const answer = site.hold("POST /ip/works/:id/submit");
  await page.getByRole("button", { name: "提交审核" }).click();
  await page.getByRole("button", { name: "返回项目空间" }).click();
  await page.getByRole("button", { name: next.title }).first().click();
  await confirm();
  const arrival = page.waitForResponse(response => response.url().endsWith("/submit"));
  answer();
  await (await arrival).finished();
  await page.evaluate(() => new Promise(requestAnimationFrame));
  expect(await page.locator(".lip-notices").innerText()).toBe("");
  expect(await rights.isChecked()).toBe(true);
});

test("who goes back from a novel finds the list as it was, also while it still loads, and can open it again", async () => {
  const { page, visit, site } = web;
  const novel = await newNovel("雾");
  const book = page.locator(".lip-book", { hasText: novel.title });
  await visit("/workshop", READER);
  await book.waitFor();
  const answer = site.hold("GET /ip/works/:id");
  await page.getByLabel("搜索项目").fill(novel.title);
  await book.click();
  await book.waitFor({ state: "detached" });
  await page.goBack();
  await book.click();
  answer();
  await expect.poll(() => textOf(page)).toBe("雾");
  await page.getByRole("button", { name: "返回项目空间" }).click();
  await book.and(page.locator(":focus")).waitFor();
  expect(await page.locator(".lip-book").count()).toBe(1);

  // A new novel stands there, whatever was searched for.
  const buffer = Buffer.from("盐是最后一班船带来的。");
  await page.getByRole("button", { name: "导入小说文件" }).click();
  await page.locator("input[type=file]").setInputFiles({ name: "盐.txt", mimeType: "text/plain", buffer });
  await page.getByRole("checkbox").check();
  await page.getByRole("button", { name: "创建私有草稿" }).click();
  await page.getByRole("button", { name: "返回项目空间" }).click();
  await page.locator(".lip-book", { hasText: "盐" }).waitFor();
});

test("what was written in the place of a chapter comes again after it was taken back", async () => {
  const { page, visit } = web;
  const novel = await newNovel("雾。\n");
  await visit(novel.path, READER);
  await bodyOf(page).focus();
  await page.keyboard.press("Control+a");
  await page.keyboard.insertText("灯亮了。");
  await page.keyboard.press("Control+z");
  expect(await textOf(page)).toBe("雾。\n");
  await page.keyboard.press("Control+Shift+z");
  expect(await textOf(page)).toBe("灯亮了。");

  // The browser itself would take back what was written last, wherever that was.
  const goal = page.getByLabel("章节目标");
  await goal.focus();
  await page.keyboard.type("写灯");
  await write(page, "船来了。");
  await goal.focus();
  await page.keyboard.press("Control+z");
  expect([await goal.inputValue(), await textOf(page)]).toEqual(["", "灯亮了。船来了。"]);

  // Nor does the outline take anything out of the text beside it.
  await page.getByRole("button", { name: "故事大纲" }).click();
  await page.getByRole("button", { name: "项目与发布" }).click();
  const beside = page.locator(".lip-form").getByLabel("正文");
  await beside.focus();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("有人下来。");
  await page.getByRole("button", { name: "添加大纲章节" }).click();
  await page.keyboard.type("对岸");
  for (let press = 0; press < 4; press++) await page.keyboard.press("Control+z");
  expect(await beside.inputValue()).toBe("灯亮了。船来了。有人下来。");
  await page.getByRole("button", { name: "章节写作" }).click();
  await page.getByRole("button", { name: "当前内容" }).click();

  // The next chapter takes the place of a deleted one, but none of its words.
  await page.getByRole("button", { name: "添加章节" }).click();
  await page.getByRole("button", { name: "添加章节" }).click();
  await page.getByRole("button", { name: "前移" }).click();
  await write(page, "雾");
  await page.keyboard.press("Backspace");
  await page.getByRole("button", { name: "删除", exact: true }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await expect.poll(() => page.locator(".lpb-rows li").count()).toBe(2);
  await bodyOf(page).focus();
  await page.keyboard.press("Control+z");
  expect(await textOf(page)).toBe("");
});

test("paragraphs from a word processor stay paragraphs for readers, and verses stay verses", async () => {
  const { page, visit } = web;
  const novel = await newNovel("");
  await visit(novel.path, READER);
  const pasted: [text: string, written: string][] = [
    ["　　雾来了。\r\n　　灯亮着。\r\n", "雾来了。\n\n灯亮着。"],
    ["潮来，\n潮去，\n灯亮。", "潮来，\n潮去，\n灯亮。"],
  ];
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  for (const [text, written] of pasted) {
    await page.evaluate(text => navigator.clipboard.writeText(text), text);
    await bodyOf(page).focus();
    await page.keyboard.press("Control+v");
    await expect.poll(() => textOf(page)).toBe(written);
    await page.keyboard.press("Control+z");
    await expect.poll(() => textOf(page)).toBe("");
  }
  await page.evaluate(text => navigator.clipboard.writeText(text), "雾来了。\n".repeat(1000));
  await page.keyboard.press("Control+v");
  await expect.poll(() => textOf(page)).toHaveLength(6 * 1000 - 2);
  await page.getByRole("button", { name: "撤销" }).click();
  await expect.poll(() => textOf(page)).toBe("");

  await page.getByLabel("章节目标").focus();
  await page.keyboard.press("Control+v");
  await page.getByText("这里最多 3000 字，粘贴内容超出的部分没有放进来。").waitFor();
});

test("what was played becomes a novel that says where it comes from", async () => {
  const { page, visit } = web;
  await visit("/workshop", READER);
  await page.getByRole("button", { name: "从探索存档导入" }).click();
  const bringIn = page.getByRole("dialog").getByRole("button", { name: "导入" });
  expect(await page.getByRole("radio", { name: "原作品尚未开放改编" }).first().isDisabled()).toBe(true);
  await page.getByRole("radio", { name: "第五班船" }).check();
  await expect.poll(() => bringIn.isDisabled()).toBe(true);
  await page.getByRole("checkbox", { name: "我拥有改编所需权利或已获得授权" }).check();
  await bringIn.click();
  await expect.poll(() => textOf(page)).not.toBe("");
  await page.getByRole("button", { name: "项目与发布" }).click();
  await page.locator(".lip-lineage", { hasText: "雾港来信" }).waitFor();
  // The address names it.
  await page.reload();
  await expect.poll(() => textOf(page)).not.toBe("");
});
