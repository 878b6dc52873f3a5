import { expect, test } from "vitest";
import { testService } from "../service/test-service";
import { pressInFrame, say } from "./harness";
import { inEachHome } from "./homes";
import { wholeWorld } from "./whole-world";

const { ask, db } = testService();
const { id } = await ask<{ id: string }>("POST /my/apps", { mode: "chat" });
const world = wholeWorld();
world.config.ai_opening_statements = "潮来了，{{name}}。((灯影一晃))";
world.config.suggest_after_answer = false;
await ask(`PUT /my/apps/${id}`, world);
await ask(`POST /my/apps/${id}/publish`);

inEachHome({ books: db.books }, home => {
  test("a world in which everything is set is played as its author meant it", async () => {
    const page = await home.play(id);
    const says = (text: string) => page.locator(".msg .bubble", { hasText: text }).last().waitFor();
    await says("潮来了，阿汐。〔灯影一晃〕");
    for (const name of ["🎲 随机开场", "翻开第一页"]) await page.getByRole("button", { name }).waitFor();
    const form = page.frameLocator("[title=对话前设置]");
    await form.locator("[name=name]").fill("阿澜");
    await pressInFrame(form.getByRole("button", { name: "登记" }));
    home.models.reply("潮声很近。((他低头))白礁到了。");
    await say(page, "俺去白礁");
    await says("海潮声很近。〔他低头〕白礁到了。");
    await says("潮来了，阿澜。");
    await page.locator(".msg img").first().waitFor();

    const asked = home.models.requests.find(({ body }) => JSON.stringify(body).includes("我去白礁"));
    const prompt = JSON.stringify(asked?.body.messages);
    for (const part of ["你是阿澜的旧友", "阿澜怕黑。", "白礁在退潮时露出来。", "初三大潮。", "（先听一听潮声）"])
      expect(prompt).toContain(part);
    expect(asked?.body).toMatchObject({ temperature: 0.7, max_tokens: 900 });
    const [save] = (await home.stored()).saves;
    expect(save?.turns.at(-1)).toMatchObject({ replicaQuery: "俺去白礁", text: "海潮声很近。((他低头))白礁到了。" });
  });
});
