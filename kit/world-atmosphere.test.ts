import assert from "node:assert/strict";
import { test } from "vitest";
import { type BookLooks, worldJacket, worldPalette, worldStyle } from "./world-atmosphere";

const jackets: [book: BookLooks, art: string, position: string][] = [
  [{ id: "mist-harbor", tags: ["悬疑", "海港"] }, "jacket-nocturne", "37% 49%"],
  [{ id: "mountain-library", title: "山中有座旧书楼", tags: ["东方幻想", "寻访"] }, "jacket-city", "38% 47%"],
  [{ id: "last-star-train", tags: ["科幻", "旅途"] }, "dunes", "45% 54%"],
  [{}, "jacket-nocturne", "49% 63%"],
  [{ tags: ["Sea"] }, "jacket-tide", "49% 63%"],
  [{ tags: ["seaside"] }, "jacket-nocturne", "49% 63%"],
  [{ tags: ["sea-side"] }, "jacket-tide", "49% 63%"],
  [{ id: "mist-harbor", tags: ["历史"], title: "宇宙" }, "jacket-city", "37% 49%"],
];
for (const [book, art, position] of jackets)
  test(`the jacket of ${JSON.stringify(book)}`, () => {
    const jacket = worldJacket(book);
    assert.deepEqual([jacket.art, jacket.position], [art, position]);
  });

const tide = { accent: "#addbd3", ground: "#1e353b" };
const palettes: [cover: string, palette: { accent: string; ground: string }][] = [
  ["./assets/mist-harbor.webp", { accent: "hsl(210 48% 77%)", ground: "hsl(210 23% 19%)" }],
  ["assets/site-media/dunes.webp", { accent: "hsl(345 48% 77%)", ground: "hsl(345 23% 19%)" }],
  ["assets/site-media/dunes.png", tide],
  ["assets/unknown.webp", tide],
  ["data:image/webp;base64,AAAA", tide],
];
for (const [cover, palette] of palettes)
  test(`the palette of a book with the cover ${cover}`, () =>
    assert.deepEqual(worldPalette({ tags: ["ocean"], cover }), palette));

test("the palette as a style", () =>
  assert.equal(worldStyle({ tags: ["ocean"] }), "--world-accent:#addbd3;--world-ground:#1e353b"));
