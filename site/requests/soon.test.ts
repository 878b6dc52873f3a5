import { afterEach, expect, test, vi } from "vitest";
import { soon } from "./soon";

afterEach(() => vi.useRealTimers());

test("what is due soon is done once its author rests, and within two seconds when they don't", () => {
  vi.useFakeTimers();
  const done = vi.fn();
  const keeping = soon(400, done);
  keeping.ask();
  vi.advanceTimersByTime(400);
  expect(done).toHaveBeenCalledTimes(1);
  for (let letter = 0; letter < 20; letter++) {
    keeping.ask();
    vi.advanceTimersByTime(100);
  }
  expect(done).toHaveBeenCalledTimes(2);
  keeping.ask();
  keeping.cancel();
  vi.advanceTimersByTime(5000);
  expect(done).toHaveBeenCalledTimes(2);
});
