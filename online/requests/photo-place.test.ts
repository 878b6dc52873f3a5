import { expect, test } from "vitest";
import { addressOf, createMedia } from "./media";

const order = { II: true, MM: false };

/** A photograph that lies on its side, taken at 31° 13′ 49″ north. */
function photo(kind: keyof typeof order): Buffer {
  const notes = Buffer.alloc(80);
  const view = new DataView(notes.buffer, notes.byteOffset, notes.length);
  const entry = (at: number, ...[key, type, count, value]: [number, number, number, number]) => {
    view.setUint16(at, key, order[kind]);
    view.setUint16(at + 2, type, order[kind]);
    view.setUint32(at + 4, count, order[kind]);
    if (type === 3) view.setUint16(at + 8, value, order[kind]);
    else view.setUint32(at + 8, value, order[kind]);
  };
  notes.write(kind, "latin1");
  view.setUint32(4, 8, order[kind]);
  view.setUint16(8, 2, order[kind]);
  entry(10, 0x0112, 3, 1, 6);
  entry(22, 0x8825, 4, 1, 38);
  view.setUint16(38, 1, order[kind]);
  entry(40, 2, 5, 3, 56);
  for (const [place, value] of [31, 1, 13, 1, 49, 1].entries()) view.setUint32(56 + 4 * place, value, order[kind]);
  const head = Buffer.from([0xff, 0xd8, 0xff, 0xe1, 0, 2 + 6 + notes.length]);
  return Buffer.concat([head, Buffer.from("Exif\0\0"), notes, Buffer.from([0xff, 0xda, 0, 2, 7, 7, 0xff, 0xd9])]);
}

test.each(["II", "MM"] as const)("a photograph (%s) that others can load tells nobody where it was taken", kind => {
  const taken = photo(kind);
  const place = taken.length - 8 - 24;
  const media = createMedia();
  const load = (file: Buffer) => {
    const [name = ""] = /[\da-f]{64}/.exec(addressOf(media, `data:image/jpeg;base64,${file.toString("base64")}`)) ?? [];
    return Buffer.from(media.textOf(name)?.split(",")[1] ?? "", "base64");
  };
  expect(load(taken)).toEqual(Buffer.from(taken).fill(0, place, place + 24));
  // Broken off anywhere, it is still there.
  for (let length = 3; length < taken.length; length++) expect(load(taken.subarray(0, length))).toHaveLength(length);
});
