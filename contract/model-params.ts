import type { ModelParams } from "./bridge";

/** What model services take, from the least to the most. */
const ranges: Record<keyof ModelParams, [least: number, most: number]> = {
  temperature: [0, 2],
  top_p: [0, 1],
  frequency_penalty: [-2, 2],
  presence_penalty: [-2, 2],
  top_k: [0, 100],
  max_tokens: [1, 32_768],
};

/** The most that the messages of one call may hold, in characters of their compact JSON. */
export const MAX_INPUT_LENGTH = 2_000_000;

export const paramNames = Object.keys(ranges) as (keyof ModelParams)[];

/** The nearest value that a service takes. */
export function withinRange(name: keyof ModelParams, value: number): number {
  const [least, most] = ranges[name];
  return Math.min(most, Math.max(least, value));
}
