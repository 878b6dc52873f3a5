import { expect, test } from "vitest";
import { rotationTo, sectorPath, wheelSectorAngles } from "./wheel-geometry";

const shares = (...probabilities: number[]) => probabilities.map(probability => ({ probability }));

test("the wheel turns on until the middle of what was drawn stands under the pointer", () => {
  const angles = wheelSectorAngles(shares(50, 30, 20));
  expect(angles).toEqual([0, 180, 288, 360]);
  const first = rotationTo(0, angles, 1);
  expect([first, rotationTo(first, angles, 0)]).toEqual([1926, 3870]);
});

test.each([
  ["no prize", [], 0],
  ["prizes without any chance", [0, 0], 1800],
])("%s can be drawn all the same", (_what, probabilities, rotation) => {
  expect(rotationTo(0, wheelSectorAngles(shares(...probabilities)), 0)).toBe(rotation);
});

test("more than half of the disc takes the long way round, and all of it has no corners", () => {
  expect(sectorPath(0, 190)).toContain("A50 50 0 1 1");
  expect(sectorPath(0, 180)).toContain("A50 50 0 0 1");
  expect(sectorPath(0, 360)).toBeUndefined();
});
