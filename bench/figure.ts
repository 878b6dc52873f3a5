import type { Page } from "playwright-core";

/** One measured thing beside the bare thing of the same run. */
export interface Figure {
  name: string;
  unit: string;
  ours: number;
  bare: number;
}

export const median = (values: number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;

export function timeMs(work: () => unknown): number {
  const started = performance.now();
  work();
  return performance.now() - started;
}

/** How long a page can't answer its user, within a second and a half from here. */
export const longestPause = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    let longest = 0;
    const end = performance.now() + 1500;
    for (let last = performance.now(); last < end; ) {
      await new Promise(done => setTimeout(done));
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
    }
    return longest;
  });
