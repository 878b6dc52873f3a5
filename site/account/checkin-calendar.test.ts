import { expect, test } from "vitest";
import { daysOf } from "./checkin-calendar";

test.each([
  ["2026-02", 28, 7, "2026-02-01"],
  ["2028-02", 29, 2, "2028-02-01"],
  ["2026-12", 31, 2, "2026-12-01"],
])("%s has %i days, and begins in column %i", (month, length, column, key) => {
  const days = daysOf(month);
  expect([days.length, days[0]]).toEqual([length, { day: 1, key, column }]);
});
