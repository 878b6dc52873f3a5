import { readFile } from "node:fs/promises";
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { Book, Save } from "../contract/library";
import { seedBooks } from "../story/seed";
import { advance, availableChoices, startSave } from "../story/world-engine";
import { say, until } from "./harness";
import { ask, inEachHome } from "./homes";

const book = seedBooks.find(({ id }) => id === "mist-harbor") as Book;
const saves = ["第一夜", "第二夜"].map(name => startSave(book, name, "代班邮差", book.opening));
for (const save of saves)
  for (const label of ["去北堤，扶住小艇", "去水文站确认低潮"]) {
    const choice = availableChoices(save).find(one => one.label === label);
    if (choice) advance(save, choice);
  }
const long = startSave(book, "长夜", "代班邮差", book.opening);
const [first] = long.turns;
for (let night = 1; first && night < 90; night++) {
  const text = `第${night}夜的灯\n[灯塔](/__return)\n${"雾很浓，灯还亮着。\n".repeat(4 + ((night * 7) % 30))}`;
  long.turns.push({ ...first, id: `night-${night}`, action: "等", text, kind: "model" });
}
saves.push(startSave(book, "第三夜", "代班邮差", book.opening), long);

inEachHome({ books: [book], saves }, home => {
  let page: Page;
  beforeAll(async () => {
    page = await home.play("mist-harbor", saves[0]?.id);
    await page.locator(".msg.bot").first().waitFor();
  });

  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();

  test("a line is found in another conversation, and the search leads there", async () => {
    await page.keyboard.press("Control+Shift+F");
    await page.keyboard.type("水文站");
    await page.keyboard.press("Enter");
    const hits = page.locator(".l-found button", { hasText: "第二夜" }).filter({ hasText: "玩家输入" });
    await hits.first().waitFor();
    await hits.first().click();
    const found = page.locator("[data-session-match]");
    await found.waitFor();
    expect(await found.innerText()).toContain("去水文站确认低潮");
    expect(await page.locator("dialog").count()).toBe(0);
    expect(await page.locator(".wr-session[aria-pressed=true]").innerText()).toBe("第二夜");
  });

  test("in a long story it leads to the very line, whose links lead nowhere, and another story can be deleted", async () => {
    await page.keyboard.press("Control+Shift+F");
    await page.keyboard.type("第7夜的灯");
    await page.keyboard.press("Enter");
    await page.locator(".l-found button").first().click();
    const found = page.locator("[data-session-match]");
    await found.waitFor();
    await page.waitForTimeout(300); // whatever comes near gets its height
    const place = async () => {
      const story = await page.locator(".chat-body").boundingBox();
      const line = await found.getByText("第7夜的灯").boundingBox();
      return (line?.y ?? 0) - (story?.y ?? 0);
    };
    await expect.poll(place).toBeLessThan(200);
    expect(await place()).toBeGreaterThan(0);
    await found.getByText("灯塔", { exact: true }).click();
    await page.getByText("已复制链接地址").waitFor();
    await press("↓ 回到底部");
    await expect
      .poll(() => page.locator(".chat-body").evaluate(it => it.scrollHeight - it.clientHeight - it.scrollTop))
      .toBe(0);

    const others = page.locator(".wr-session", { hasText: "第三夜" });
    await others.hover();
    await press("删除第三夜");
    await press("删除会话");
    await others.waitFor({ state: "detached" });
    expect(await page.locator(".wr-session[aria-pressed=true]").innerText()).toBe("长夜");
  });

  test("a long story is copied and found as a whole, and costs no more afterwards", async () => {
    const open = async (name: string) => {
      await page.locator(".wr-session", { hasText: name }).click();
      await page.locator(".wr-session[aria-pressed=true]", { hasText: name }).waitFor();
      await page.locator(".msg.latest .bubble").waitFor();
    };
    const texts = page.locator(".msg .bubble");
    await open("第二夜");
    await open("长夜");
    const atFirst = await texts.count();
    await page.locator(".chat-body").focus();
    await page.keyboard.press("Control+A");
    await page.keyboard.press("Control+C");
    // What is marked by the time that all of it has come is copied.
    await page.locator(".l-older").waitFor({ state: "detached" });
    const draft = page.locator("#l-draft");
    await draft.evaluate(field =>
      field.addEventListener("paste", event =>
        field.setAttribute("data-types", String((event as ClipboardEvent).clipboardData?.types)),
      ),
    );
    await expect
      .poll(async () => {
        await draft.focus();
        await page.keyboard.press("Control+A");
        await page.keyboard.press("Control+V");
        return (await draft.inputValue()).match(/第\d+夜的灯/g)?.length;
      })
      .toBe(89);
    expect(await draft.getAttribute("data-types"), "a document gets its looks too").toContain("text/html");
    await draft.fill("");
    await expect.poll(() => texts.count()).toBeLessThanOrEqual(atFirst);

    await open("第二夜");
    await open("长夜");
    let goOn = () => {};
    const isSearching = new Promise<void>(done => (goOn = done));
    home.models.reply(async function* () {
      yield "雾";
      await isSearching;
      yield "散了。";
    });
    await say(page, "听");
    await page.locator(".arriving").getByText("雾").waitFor();
    await page.keyboard.press("Control+F");
    goOn();
    await page.locator(".msg.latest .bubble").getByText("雾散了。").waitFor();
    // As the browser's own search does, from the beginning again when the end is reached.
    await expect.poll(() => page.evaluate('find("第1夜的灯", false, false, true)')).toBe(true);
    home.models.reply();
    await say(page, "等");
    await page.locator(".msg.latest .bubble").waitFor();
    await expect.poll(() => texts.count()).toBeLessThanOrEqual(atFirst + 2);
    expect(await page.locator(".msg").count()).toBeLessThan(90);
  });

  test("a correction far back in a long story is gone on with there when its page has ended", async () => {
    await page.keyboard.press("Control+Shift+F");
    await page.keyboard.type("第7夜的灯");
    await page.keyboard.press("Enter");
    await page.locator(".l-found button").first().click();
    await page.locator("[data-session-match]").getByRole("button", { name: "✏ 编辑" }).click();
    const field = page.getByLabel("修改回复");
    await field.fill("灯灭了。");
    await home.reload(page);
    await field.waitFor();
    expect(await field.inputValue()).toBe("灯灭了。");
    const isInSight = () =>
      field.evaluate(it => it.getBoundingClientRect().top > 0 && it.getBoundingClientRect().bottom < innerHeight);
    await expect.poll(isInSight).toBe(true);
    await page.locator(".wr-session", { hasText: "第二夜" }).click();
    await press("舍弃修改");
  });

  test("a scene is painted, placed into its reply, and hung behind the story", async () => {
    const reply = page.locator(".msg.bot").last();
    await reply.getByRole("button", { name: "图片" }).click();
    let paint = () => {};
    const painted = new Promise<undefined>(done => (paint = () => done(undefined)));
    home.models.reply(() => painted);
    await press("生成场景图");
    // It would be paid for and lost.
    await home.stay(page);
    // Nor is it paid for twice by somebody who has read on meanwhile, and whose page has drawn the reply anew.
    await press("关闭");
    await page.getByTitle("修改这条回复").last().click();
    await press("取消");
    await reply.getByRole("button", { name: "图片" }).click();
    await page.getByText("正在生成这一幕的插画…").waitFor();
    paint();
    await press("插入这条回复");
    await page.getByText("已插入这条回复，可随小说导出。").waitFor();
    await press("设为阅读背景");
    await page.getByText("已设为这份存档的阅读背景。").waitFor();
    await press("关闭");
    const shown = reply.locator(".l-scenes img");
    await until(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth > 0));
  });

  test("the summary can be corrected, and says so when the story has moved on meanwhile", async () => {
    await press("记忆强化");
    const summary = page.getByLabel("本轮回的自动总结");
    await summary.fill("1. 信还没有拆。");
    await press("保存确认");
    await page.getByText("已保存到本次轮回").waitFor();
    const open = (await page.locator(".wr-session[aria-pressed=true]").innerText()).trim();
    const { id } = (await home.stored()).saves.find(save => save.name === open) as Save;
    const writeElsewhere = (summary: string) =>
      ask(page, "POST", "/conversations/memory", { conversation_id: id, summary });
    await summary.fill("1. 信拆了。");
    await writeElsewhere("1. 信还没有拆。\n2. 天亮了。");
    await press("保存确认");
    await press("重新读取");
    await until(async () => (await summary.inputValue()) === "1. 信拆了。\n2. 天亮了。");
    await press("保存确认");
    await page.getByText("已保存到本次轮回").waitFor();

    await summary.fill("2. 信拆了。");
    await writeElsewhere("别处写的。");
    await press("保存确认");
    await page.getByText("本轮回的记忆已经更新，请重新读取后再保存。").waitFor();
    await press("重新读取");
    await press("取消");
    await home.stay(page);
    expect(await summary.inputValue()).toBe("2. 信拆了。");
    await press("人物关系网");
    await page.locator(".l-chart, .l-focus, .l-network > p").first().waitFor();
    await press("关闭");
    await press("不保存并关闭");
    await expect.poll(() => page.locator("dialog").count()).toBe(0);
  });

  test("a conversation leaves as a text and comes back as another conversation", async () => {
    await press("⚙ 设置");
    await press("导出记录");
    const [download] = await Promise.all([page.waitForEvent("download"), press("导出 TXT 文件")]);
    expect(download.suggestedFilename()).toBe("第二夜.txt");
    const text = await readFile(await download.path());
    expect(text.toString()).toMatch(/^\ufeff\[USER\]:/);
    const file = (buffer: Buffer) => ({ name: "旧.txt", mimeType: "text/plain", buffer });
    await press("导入聊天记录");
    const code = page.getByPlaceholder("粘贴存档码…");
    await code.fill("LTXY");
    await press("导入");
    await page.getByText("存档码无效").waitFor();
    await press("导出记录");
    await press("导入聊天记录");
    expect([await code.inputValue(), await page.getByText("存档码无效").count()]).toEqual(["LTXY", 0]);
    const picker = page.locator("input[type=file]");
    await picker.setInputFiles(file(Buffer.from("près", "latin1")));
    await page.getByText("无法读取为 UTF-8 文本").waitFor();
    await picker.setInputFiles(file(text));
    await page.getByText(/已识别 \d+ 轮对话/).waitFor();
    const keeps = page.getByLabel("保留不完整回合并导入");
    if (await keeps.count()) await keeps.check();
    const name = page.getByLabel("新会话名称");
    await name.fill("抄本");
    // Whoever sends it by key and is refused goes on in the name.
    await page.route("**/conversations/import", request => request.abort(), { times: 1 });
    await name.press("Enter");
    await page.locator(".l-transcript [role=alert]").waitFor();
    expect(await name.evaluate(field => field === document.activeElement)).toBe(true);
    await press("导入为新会话");
    await page.getByText("已打开新会话").waitFor();
    expect(await page.locator(".wr-session[aria-pressed=true]").innerText()).toBe("抄本");
  });
});
