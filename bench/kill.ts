import { availableParallelism } from "node:os";
import { killBusyLibraries } from "../tests/killing";
import type { Figure } from "./figure";

const LONGEST_MS = 60_000;

/** The test's loop for a whole minute. It fails at the first library that isn't whole. */
export async function benchKill(): Promise<Figure[]> {
  const killed = await killBusyLibraries(Infinity, availableParallelism(), LONGEST_MS);
  return [{ name: "libraries whole after a kill", unit: "times", ours: killed, bare: killed }];
}
