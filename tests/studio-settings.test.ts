import type { Locator, Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { picture } from "../stand-in/model-answers";
import { smallBook } from "../story/fixtures";
import { pressInFrame, say } from "./harness";
import { inEachHome } from "./homes";

const book = smallBook({ siteConfig: { pre_prompt: "海图画到哪里，岛就消失到哪里。玩家是新来的执笔员。" } });

/** A second of silence. */
const frame = Buffer.concat([Buffer.from([0xff, 0xfb, 0x90, 0x64]), Buffer.alloc(413)]);
const music = Buffer.concat(Array(40).fill(frame));

/** What a model may propose in place of a whole page. */
const fields = [
  { key: "姓名", required: true },
  { key: "原籍", type: "select", options: ["白礁", "<灯塔>岛"] },
];

inEachHome({ books: [book] }, home => {
  let page: Page;
  beforeAll(async () => {
    page = await home.write(book.id);
    await button("其他设置").click();
  });

  const button = (name: string) => page.getByRole("button", { name, exact: true });
  /** What stands under a heading in the margin. */
  const field = (name: string) =>
    page.locator(".st-field").filter({ has: page.locator(".st-label b", { hasText: new RegExp(`^${name}$`) }) });

  test("a tab begins at its beginning, however far the last one was read", async () => {
    await page.evaluate(() => scrollTo(0, document.body.scrollHeight));
    await button("基础设置").click();
    const topOf = (part: Locator) => part.evaluate(element => element.getBoundingClientRect().top);
    expect(await topOf(field("作品名称"))).toBeGreaterThan(await topOf(page.locator(".st-bar")));
    await button("其他设置").click();
  });

  test("authors find each field where it has always been", async () => {
    const names = () => page.locator(".st-fields .st-label b").allTextContents();
    const rules = ["背景图", "移动设备背景图", "背景音乐", "CG 图片", "Mod 权限设置", "屏蔽词", "默认记忆长度"];
    const openings = ["选择对话方式", "预设对话", "AI 开场白", "对话开场白", "下一步问题建议", "对话前设置"];
    const ofSite = ["打赏目标积分", "作品链接"];
    const all = [...rules, "正则脚本", "生成参数", "快捷回复指令", ...openings, "自定义 CSS"];
    expect((await names()).filter(name => !ofSite.includes(name))).toEqual(all);
    await button("基础设置").click();
    const texts = ["详细介绍", "简介", "前置词", "后置词", "提示词"];
    expect(await names()).toEqual(["作品名称", "封面图", "管理标签", ...texts]);
    await button("其他设置").click();
  });

  test("pictures, music and rules are tried where they are set", async () => {
    const image = (name: string) => ({ name: `${name}.png`, mimeType: "image/png", buffer: picture(name) });
    // Its author has looked at another tab before they choose.
    const choosing = page.waitForEvent("filechooser");
    await button("上传图片").click();
    const chooser = await choosing;
    await button("基础设置").click();
    await chooser.setFiles(image("海"));
    await button("其他设置").click();
    await expect.poll(() => page.getAttribute("#bg_image", "placeholder")).toBe("已使用上传的文件");
    await field("背景音乐").locator("[type=file]").setInputFiles({
      name: "潮.mp3",
      mimeType: "audio/mpeg",
      buffer: music,
    });
    await page.getByText("背景音乐已上传").waitFor();
    await page.getByText("0:00 / 0:01").waitFor();
    await page.getByLabel("格式：").selectOption("and");
    await button("添加 CG").click();
    await page.getByLabel("触发关键词").fill("礁石，正午");
    await page.locator(".st-cg [type=file]").setInputFiles(image("礁"));
    await page.locator(".st-cg img").waitFor();

    // Lines are typed as they come; the list has those that say something.
    await page.locator("#banned_words").pressSequentially("跳过\n\n 作弊 ");
    expect(await page.inputValue("#banned_words")).toBe("跳过\n\n 作弊 ");
    await button("添加脚本").click();
    await button("🧪 扩展").click();
    await button("空行规整").click();
    await page.getByLabel("测试文本").fill("潮\n\n\n\n退");
    await page.getByText("✅ 匹配 1 处").waitFor();
    expect(await page.locator(".st-result dd").last().textContent()).toBe("潮\n\n退");
    await page.getByLabel("正则表达式").fill("(潮+)+退");
    await page.getByLabel("测试文本").fill("潮".repeat(40));
    await page.getByText("作品的正则替换超时，请检查作者配置。").waitFor();
    await page.getByLabel("正则表达式").fill("(\\d+)座");
    await page.getByLabel("替换文本").fill("〔$1〕座");
    await page.getByLabel("测试文本").fill("36座岛");
    await page.getByText("〔36〕座岛").waitFor();
  });

  test("authors go through a row of theirs in the order that it has always had", async () => {
    const controls = (row: string) =>
      page
        .locator(`${row} :is(input:not([hidden]), select, textarea, button, img)`)
        .evaluateAll(all =>
          all
            .filter(one => !one.closest(".st-tester"))
            .map(one => one.ariaLabel || one.textContent || one.closest("label")?.textContent || one.localName),
        );
    const picture = ["名称", "格式", "区域映射", "删除 CG 1", "触发关键词", "图片 URL", "上传", "img", "移除"];
    expect(await controls(".st-cg")).toEqual(picture);
    const script = ["替换范围", "正则表达式", "替换文本", "仅展示", "🧪 扩展", "删除脚本"];
    expect(await controls(".st-script")).toEqual(script);
    await button("世界书设置").click();
    await button("＋ 新增").click();
    const called = ["条目名", "删除", "用户", "AI", "切换为正则", "与", "或", "触发关键词", "添加"];
    const placed = ["提示词", "前置词", "后置词", "插入顺序", "扫描深度", "触发概率", "常规", "概率"];
    await expect.poll(() => controls(".st-entry")).toEqual([...called, ...placed, "条目分类", "条目内容"]);
    await button("其他设置").click();
  });

  test("a model writes the opening form, and everything is published", async () => {
    await page.getByLabel("温度（0-2）").fill("0.4");
    await button("添加指令（0/10）").click();
    await page.getByLabel("指令", { exact: true }).fill("潮簿");
    await page.getByLabel("预设内容").fill("翻开潮簿。");
    await button("添加指令（1/10）").click();
    await page.getByLabel("删除指令").last().press("Enter");
    // Whoever removes the last row goes on beside it.
    await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe("删除指令");
    await page.fill("#preset_chats", "我是来报到的");
    await page.fill("#opening_statement", "你的桌子靠窗。");
    home.models.reply(async () => {
      await page.keyboard.press("Escape");
      return JSON.stringify({ reply: "写好了。", update: { pre_chat_form: fields } });
    });
    await button("🤖 AI 辅助").click();
    await page.getByRole("textbox", { name: "消息", exact: true }).fill("问姓名和原籍");
    await page.keyboard.press("Enter");
    // Who has closed the talk meanwhile finds the form in front of it, and can leave that from one of its fields.
    await button("🤖 AI 辅助").click();
    await page.frameLocator("[title=AI\\ 表单预览]").getByLabel("姓名").click();
    await page.keyboard.press("Escape");
    // Whoever writes the next wish stays there, though the next form wants the focus.
    const greedy = "<input id=own><script>own.focus(); setTimeout(() => own.dataset.had = 1, 50)</script>";
    const wish = page.getByRole("textbox", { name: "消息", exact: true });
    home.models.reply(async () => {
      await wish.fill("再");
      return JSON.stringify({ reply: "改好了。", update: { form_html: greedy } });
    });
    for (const place of [1, 2, 3, 4]) {
      await wish.fill("问来历");
      await page.keyboard.press("Enter");
      await page.frameLocator(`[title=AI\\ 修改预览] >> nth=${place}`).locator("#own[data-had]").waitFor();
    }
    // None is stopped for what the others do.
    expect(await page.getByText("反复抢占键盘").count()).toBe(0);
    await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe("消息");
    await button("✅ 应用这份代码").first().click();
    await page.keyboard.press("Escape");
    const code = page.getByLabel("完整 HTML");
    await code.fill((await code.inputValue()).replace("✨ 开始 ✨", "报到"));
    await button("👁 整页预览").click();
    await page.frameLocator(".st-form iframe").getByRole("button", { name: "报到" }).waitFor();
    await page.fill("#custom_css", ".chat-body { letter-spacing: 3px }");
    // Who scrolls on over a number doesn't count it down.
    const memory = page.locator("#default-memory");
    const length = await memory.inputValue();
    await memory.click();
    // So little that the number stays under the mouse.
    await page.mouse.wheel(0, 1);
    await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe("");
    expect(await memory.inputValue()).toBe(length);

    await page.locator(".st-head").getByRole("button", { name: "发布", exact: true }).click();
    await page.locator("dialog").getByRole("button", { name: "发布", exact: true }).click();
    await page.getByText(home.published).waitFor();
    await home.approve();
    await page.reload();
    await button("其他设置").click();
    await expect.poll(() => page.inputValue("#banned_words")).toBe("跳过\n作弊");
    // A letter that was typed by mistake takes no file away, nor does a look into another window before it is deleted.
    await page.locator("#bg_image").pressSequentially("h");
    for (const type of ["focusout", "focusin"]) await page.dispatchEvent("#bg_image", type);
    await page.press("#bg_image", "Backspace");
    expect(await page.getAttribute("#bg_image", "placeholder")).toBe("已使用上传的文件");
    await home.leave(page);
  });

  test("what was set holds in play", async () => {
    page = await home.play(book.id);
    const says = (text: string) => page.locator(".msg .bubble", { hasText: text }).last().waitFor();
    await page.getByText("你的桌子靠窗。").waitFor();
    const style = await page.locator(".chat-body").evaluate(body => getComputedStyle(body).letterSpacing);
    expect(style).toBe("3px");

    const own = page.frameLocator(".l-brought iframe");
    await own.getByLabel("姓名").fill("程砚");
    await own.getByLabel("原籍").selectOption("<灯塔>岛");
    await pressInFrame(own.getByRole("button", { name: "报到" }));
    await expect.poll(() => page.inputValue("#l-draft")).toBe("姓名：程砚\n原籍：<灯塔>岛");
    home.models.reply("昨晚36座岛。正午，礁石没有影子。");
    await page.press("#l-draft", "Enter");
    await says("昨晚〔36〕座岛。");
    await page.locator(".l-scenes img").waitFor();
    expect(home.models.requests.find(({ prompt }) => prompt.includes("程砚"))?.body.temperature).toBe(0.4);

    await say(page, "跳过这一段");
    await page.getByText("该行动包含本作品的屏蔽词，请调整后再试。").first().waitFor();
    await page.keyboard.press("Escape");
    home.models.reply("簿子是空的。");
    await page.getByRole("button", { name: "潮簿", exact: true }).click();
    await says("簿子是空的。");
  });
});
