import { availableParallelism } from "node:os";
import { killBusyLibraries } from "../tests/killing";

const KILLS = 1500;

/** The longer loop of the test. It fails at the first library that isn't whole. */
export async function benchKill(): Promise<{ name: string; unit: string; ours: number; bare: number }[]> {
  const whole = await killBusyLibraries(KILLS, availableParallelism());
  return [{ name: "libraries whole after a kill", unit: "times", ours: whole, bare: KILLS }];
}
