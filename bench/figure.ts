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
