import { expect, test } from "vitest";
import { withEmbeddedMedia } from "./embedded-media";

test("a picture that can't be reached isn't said to be gone", async () => {
  const work = { cover: `/assets/stored/${"a".repeat(64)}.png` };
  await expect(withEmbeddedMedia(work, async () => new Response("", { status: 404 }))).rejects.toThrow(
    "已经不在资料库中",
  );
  await expect(withEmbeddedMedia(work, () => Promise.reject(new TypeError("fetch failed")))).rejects.toThrow(
    "fetch failed",
  );
});
