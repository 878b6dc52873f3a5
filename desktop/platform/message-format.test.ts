import { expect, test } from "vitest";
import { bytesOf, type Message, readMessage, readSmallMessage, takeApart } from "./message-format.js";

const decode = (bytes: Uint8Array) => Buffer.from(bytes).toString();

/** Sends a message in pieces that end anywhere. */
async function cross(message: Message, pieceLength = 50_001): Promise<unknown> {
  const bytes = Buffer.concat([...bytesOf(message, Buffer.byteLength, text => Buffer.from(text))]);
  let from = 0;
  return readMessage(async () => {
    const piece = bytes.subarray(from, from + pieceLength);
    from += pieceLength;
    return piece.length ? piece : null;
  }, decode);
}

const picture = `data:image/png;base64,${"QUJD".repeat(50_000)}`;
const cases: Record<string, unknown> = {
  "a library with pictures in it": {
    books: [
      { name: "雨夜", cover: picture },
      { cover: picture, turns: [{ text: "潮" }] },
    ],
  },
  "a long text whose pieces would cut a character in two": `${"x".repeat(32_767)}${"😀".repeat(70_000)}`,
  "a long text with half a character": `${"x".repeat(70_000)}\ud83d`,
  "a long text that begins with a byte order mark": `\ufeff${"字".repeat(70_000)}`,
  "bytes anywhere": [new Uint8Array([1, 2, 3]), { deep: [{ bytes: new Uint8Array(3000).fill(7) }] }, new Uint8Array(0)],
  "a member that looks like a prototype": JSON.parse(`{ "__proto__": { "cover": "${picture}" } }`),
  "a text alone": picture,
  "long lists in each other, with pictures in them": [1, 2, 3].map(save => ({
    cover: picture,
    summary: "夜".repeat(30_000),
    turns: Array.from({ length: 90 }, (_, turn) => ({ text: `${save}.${turn}${"潮".repeat(1000)}`, cover: picture })),
  })),
};
for (const [name, value] of Object.entries(cases)) {
  test(`${name} arrives as it was, and the sender keeps it`, async () => {
    const before = structuredClone(value);
    for (const isLasting of [false, true]) expect(await cross(takeApart(value, isLasting))).toEqual(before);
    expect(value).toEqual(before);
  });
}

test("bytes arrive in memory of their own", async () => {
  const [first, second] = (await cross(takeApart([new Uint8Array([1]), new Uint8Array([2])]))) as Uint8Array[];
  expect(first?.buffer.byteLength).toBe(1);
  expect(first?.buffer).not.toBe(second?.buffer);
});

test("a small message is its JSON text", () => {
  const { json, parts } = takeApart({ name: "雨夜", none: undefined });
  expect(parts).toEqual([]);
  expect(readSmallMessage(json)).toEqual({ name: "雨夜" });
});

test("a forged message reaches no prototype", async () => {
  for (const path of [["value", "__proto__", "polluted"], ["value", "constructor"], ["__proto__"]]) {
    const json = JSON.stringify({ value: {}, places: [{ path, kind: "text" }] });
    await expect(cross({ json, parts: ["x"] })).rejects.toThrow();
  }
  expect(({} as Record<string, unknown>).polluted).toBeUndefined();
});

test("a message that breaks off is no message", async () => {
  const { json } = takeApart({ picture });
  await expect(cross({ json, parts: [] })).rejects.toThrow();
});
