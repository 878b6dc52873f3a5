import type { Page } from "playwright-core";

/** How much the browser holds for a page, once it has given up what nothing on the page leads to any more. */
export async function weigh(page: Page): Promise<{ nodes: number; listeners: number }> {
  const tools = await page.context().newCDPSession(page);
  await tools.send("Performance.enable");
  // What one round gives up may have held more.
  for (let round = 0; round < 3; round++) await tools.send("HeapProfiler.collectGarbage");
  const { metrics } = await tools.send("Performance.getMetrics");
  await tools.detach();
  const read = (wanted: string) => metrics.find(({ name }) => name === wanted)?.value ?? Number.NaN;
  return { nodes: read("Nodes"), listeners: read("JSEventListeners") };
}
