import { afterAll, expect, test } from "vitest";
import type { DraftView, PublishAnswer } from "../contract/studio";
import { type Driven, drive } from "./harness";
import { ask } from "./homes";

let driven: Driven | undefined;
afterAll(() => driven?.remove());

test("a booked work comes onto the shelf at its hour", async () => {
  driven = await drive();
  const { page } = driven;
  await page.clock.install();
  await page.reload();
  await page.waitForSelector(".rail-link");
  await page.evaluate(() => desktop.openReplica({ kind: "studio" }));
  const studio = await driven.guestPage("/studio");
  const { id } = await ask<{ id: string }>(studio, "POST", "/my/apps", { name: "潮汐电台" });
  await ask(studio, "PUT", `/my/apps/${id}`, {
    config: { pre_prompt: "每晚零点，电台会念出一封没有寄出的信，收信人总在听。" },
  });
  const scheduled_at = Math.floor((await page.evaluate(() => Date.now())) / 1000) + 3600;
  const booked = await ask<PublishAnswer>(studio, "POST", `/my/apps/${id}/publish`, { scheduled_at });
  expect(booked.status).toBe("approved_scheduled");

  const statusAfter = async (minutes: number) => {
    await page.clock.fastForward(minutes * 60_000);
    return (await ask<DraftView>(studio, "GET", `/my/apps/${id}`)).app.status;
  };
  expect(await statusAfter(58)).toBe("approved_scheduled");
  expect(await page.getByText("潮汐电台").count()).toBe(0);
  await page.clock.fastForward(3 * 60_000);
  await page.getByText("潮汐电台").first().waitFor();
});
