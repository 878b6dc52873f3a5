import { expect, test } from "vitest";
import { smallBook } from "../../story/fixtures";
import { worldDetail } from "./world-detail";

test("a story that begins with a page of its author's shows the words of that page", () => {
  const text = '<div style="padding: 20px">\n<p>雾很大。</p>\n<p>有人敲门。</p></div>\n\n【状态栏】潮位：3';
  const book = smallBook({ nodes: [{ id: "quay", title: "码头", text, choices: [] }] });
  const page = worldDetail(book, []).toString();
  expect(page).toMatch(/class="wr-prose"[^>]*><p>雾很大。<\/p>/);
});
