import { expect, test } from "vitest";
import { sha256 } from "../story/media-bytes";
import { lastChosen } from "./last-chosen";

test("a file takes its place only when nothing has been chosen there since", async () => {
  let cover = "data:image/png;base64,AAAA";
  const choose = (file: Promise<string>) => lastChosen("cover", file, () => cover);

  // The cover that was there before has been saved: now its path stands there.
  const path = `/assets/stored/${await sha256(new TextEncoder().encode(cover))}.png`;
  const first = choose(Promise.resolve("一"));
  cover = path;
  expect(await first).toBe("一");

  const slow = choose(Promise.resolve("二"));
  cover = "https://";
  expect(await slow).toBeUndefined();

  // Nobody needs to know why one couldn't be had when another one is chosen.
  const [before, after] = [choose(Promise.reject(new Error("上传失败"))), choose(Promise.resolve("三"))];
  expect([await before, await after]).toEqual([undefined, "三"]);
  await expect(choose(Promise.reject(new Error("文件太大了。")))).rejects.toThrow("文件太大了。");
});
