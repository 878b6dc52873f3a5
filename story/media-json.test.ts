import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { checksum, isSameJson, sizeOf, writePieces } from "./media-json";

const address = (content: string) => `data:image/png;base64,${Buffer.from(content.repeat(20_000)).toString("base64")}`;
const [fog, tide] = [address("雾🌊"), address("潮")];
const record = {
  cover: fog,
  text: '"引号"\\n\u2028\ud800 data:image/png;base64,',
  assets: [{ data: fog }, { data: tide }],
};

test("a record with large media has the text and the checksum of its JSON", async () => {
  const pieces = writePieces(record, value => JSON.stringify(value, null, 2));
  const json = JSON.stringify(record, null, 2);
  expect(pieces.join("")).toBe(json);
  expect(sizeOf(pieces)).toBe(Buffer.byteLength(json));
  expect(await checksum(record)).toBe(createHash("sha256").update(JSON.stringify(record)).digest("hex"));
});

test("records are the same only with the same media in the same places", () => {
  expect(isSameJson(record, structuredClone(record))).toBe(true);
  expect(isSameJson(record, { ...record, cover: tide })).toBe(false);
  expect(isSameJson(record, { ...record, assets: record.assets.toReversed() })).toBe(false);
});
