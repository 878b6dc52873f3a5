import { expect, test } from "vitest";
import { readUpload } from "./media";

test("a picture of a telephone isn't taken for a film", () => {
  const upload = (brand: string) => readUpload(`data:;base64,${btoa(`\0\0\0\x1cftyp${brand}\0\0\0\0`)}`);
  expect(upload("isom").kind).toBe("video");
  for (const brand of ["heic", "avif"]) expect(() => upload(brand)).toThrow("请选择 PNG");
});
