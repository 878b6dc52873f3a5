import { availableParallelism } from "node:os";
import { expect, test } from "vitest";
import { killBusyLibraries } from "../../tests/killing";

test("a process killed at any moment leaves the old library or the new one, whole", async () => {
  const killed = await killBusyLibraries(300, Math.min(availableParallelism(), 4), 25_000);
  expect(killed).toBeGreaterThan(10);
});
