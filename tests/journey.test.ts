import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallLibrary } from "../story/fixtures";
import { type Driven, drive, profileWith, say, until } from "./harness";

let service: ModelService;
let author: Driven;
let friend: Driven;

beforeAll(async () => {
  service = await startModelService();
  [author, friend] = await Promise.all([emptyShelf(), emptyShelf()]);
});
afterAll(async () => {
  await Promise.all([author?.remove(), friend?.remove()]);
  await service?.close();
});

const emptyShelf = (): Promise<Driven> =>
  drive({ profile: profileWith(smallLibrary({ settings: { connections: [service.connection] } })) });

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).first().click();
const rule = (text: string) => `群岛上有七盏灯，玩家是新来的守灯人。${text}叙事用第二人称，句子短。`;

async function publish(studio: Page, text: string): Promise<void> {
  await studio.fill("#pre_prompt", rule(text));
  await press(studio, "发布");
  await studio.locator("dialog").getByRole("button", { name: "发布", exact: true }).click();
  await studio.locator("dialog").waitFor({ state: "detached" });
  await studio.getByText("已发布至汐屿轮回 ✓").waitFor();
}

async function enter({ page, guestPage }: Driven): Promise<Page> {
  await press(page, "进入");
  const play = await guestPage("/play/");
  await play.locator("#l-draft:enabled").waitFor();
  return play;
}

/** Plays a turn, and gives what the model was told. */
async function turn(play: Page, action: string, reply: string): Promise<string> {
  const count = service.requests.length;
  service.reply(reply);
  await say(play, action);
  await play.locator(".msg .bubble", { hasText: reply }).waitFor();
  return JSON.stringify(service.requests[count]?.body);
}

test("a world is written, played, mended while its story goes on, and carried to a friend with that story", async () => {
  await press(author.page, "创作");
  const catalogue = await author.guestPage("/studio");
  await expect.poll(() => catalogue.title()).toBe("创作 · 澜庭汐屿");
  await catalogue.getByRole("link", { name: "返回软件" }).click();
  await until(() => catalogue.isClosed());
  await press(author.page, "创作");
  const studio = await author.guestPage("/studio");
  await studio.getByRole("button", { name: "简易创作" }).click();
  await studio.fill("#work-name", "第七盏灯");
  await publish(studio, "灯只在夜里亮。");

  const play = await enter(author);
  expect(await turn(play, "点第一盏灯", "第一盏灯亮了。")).toContain("灯只在夜里亮。");
  await publish(studio, "灯只在白天亮。");
  expect(await turn(play, "点第二盏灯", "第二盏灯亮了。")).toContain("灯只在夜里亮。");
  await play.getByRole("button", { name: /新对话/ }).click();
  await play.locator(".wr-session", { hasText: "新的对话-2" }).waitFor();
  expect(await turn(play, "看海", "海面很平。")).toContain("灯只在白天亮。");

  await press(studio, "分享世界书");
  const [file] = await Promise.all([studio.waitForEvent("download"), press(studio, "导出已发布版本")]);
  const world = join(friend.profile, file.suggestedFilename());
  await file.saveAs(world);
  const code = await play.evaluate(async () => {
    const ask = async (path: string, body?: string) =>
      (await (await fetch(`/api/conversations/${path}`, { method: body && "POST", body })).json()).data;
    const list = (await (await fetch("/api/apps/conversations")).json()).data.items;
    const { id } = list.find(({ name }: { name: string }) => name === "新的对话-1");
    return (await ask("export", JSON.stringify({ conversation_id: id }))).code;
  });

  friend.answers.push(world);
  await press(friend.page, "导入作品");
  await press(friend.page, "确认导入");
  const there = await enter(friend);
  await press(there, "⚙ 设置");
  await press(there, "导入聊天记录");
  await there.getByPlaceholder("粘贴存档码…").fill(code);
  await press(there, "导入");
  await there.locator(".msg .bubble", { hasText: "第二盏灯亮了。" }).waitFor();
  expect(await turn(there, "点第三盏灯", "第三盏灯亮了。")).toContain("第一盏灯亮了。");
});
