import { expect, test } from "vitest";
import { decodeText } from "./text-encoding";

/** What a decoder reads, turned round: no platform writes these encodings. */
function encode(text: string, encoding: string): Uint8Array {
  const decoder = new TextDecoder(encoding);
  const pairs = new Map<string, number[]>();
  for (let first = 0x81; first < 0xff; first++)
    for (let second = 0x40; second < 0xff; second++) {
      const letter = decoder.decode(Uint8Array.of(first, second));
      if ([...letter].length === 1 && !pairs.has(letter)) pairs.set(letter, [first, second]);
    }
  return Uint8Array.from([...text].flatMap(letter => pairs.get(letter) ?? [letter.charCodeAt(0)]));
}

const simplified = "第一章 归航\n他回来的时候，灯还亮着。\n“你去哪里了？”她问。";
const traditional = "第一章 歸航\n他回來的時候，燈還亮著。\n「你去哪裡了？」她問。";
const cases: [what: string, text: string, encoding: string][] = [
  ["simplified Chinese of an older system", simplified, "gb18030"],
  ["traditional Chinese of an older system", traditional, "big5"],
  ["traditional Chinese on a simplified system", traditional, "gb18030"],
  ["a few words", "潮水", "gb18030"],
  ["a name with a rare letter", "朱镕基", "gb18030"],
  ["a title in traditional letters", "他來了。", "big5"],
  ["what a shop has sold", `,单价\n${"西湖乳业,纸盒Φ,9\n".repeat(5000)}`, "gb18030"],
  ["what was laid by the square metre", "地砖,㎡,30\n".repeat(20), "gb18030"],
  ["a dialogue among English", `${"A log of the tide. ".repeat(50)}\n他说：“走。”`, "gb18030"],
];
test.each(cases)("reads %s", (_, text, encoding) => {
  expect(decodeText(encode(text, encoding))).toBe(text);
});

test("reads UTF-8 and UTF-16 without their marks, and a broken letter as what it is", () => {
  expect(decodeText(new TextEncoder().encode(`\ufeff${traditional}`))).toBe(traditional);
  const wide = Uint8Array.from([
    0xfe,
    0xff,
    ...[...simplified].flatMap(one => [one.charCodeAt(0) >> 8, one.charCodeAt(0) & 255]),
  ]);
  expect(decodeText(wide)).toBe(simplified);
  expect(decodeText(new TextEncoder().encode(simplified).slice(0, -1))).toBe(`${simplified.slice(0, -1)}\ufffd`);
});

const unknown: [what: string, bytes: Uint8Array][] = [
  [
    "French",
    Uint8Array.from("Il était une fois, près de la forêt, une maison.", one => one.charCodeAt(0)) as Uint8Array,
  ],
  [
    "German",
    Uint8Array.from(
      "Er ging zurück über die Brücke. Das Glück lag hinter ihm, ein Stück weit, und er drückte die Tür zu.",
      one => one.charCodeAt(0),
    ) as Uint8Array,
  ],
  ["Japanese", encode("吾輩は猫である。名前はまだ無い。どこで生れたかとんと見当がつかぬ。", "shift_jis")],
  ["a word whose end is missing", new TextEncoder().encode("渔网").slice(0, -1)],
  [
    "Russian",
    Uint8Array.from([..."Жили-были старик со старухой у самого синего моря"], one => {
      const code = one.charCodeAt(0);
      return code < 128 ? code : code - 0x410 + 0xc0;
    }),
  ],
];
test.each(unknown)("says so when it can't read %s", (_, bytes) => {
  expect(() => decodeText(bytes)).toThrow("请将文件另存为 UTF-8 后重试。");
});
