import type { Page } from "playwright-core";
import { buildSiteWhenStale } from "../scripts/prepare.mjs";
import { openWeb } from "../tests/web-page";
import { type Figure, median } from "./figure";

const ROUNDS = 5;

/** A first visit to the site, beside an empty page from the same service in the same browser. */
export async function benchSite(): Promise<Figure[]> {
  await buildSiteWhenStale();
  const web = await openWeb({ width: 1440, height: 900, isWhole: true });
  const { address } = web.site;
  const measure = async (open: (page: Page) => Promise<unknown>): Promise<Visit> => {
    const visits: Visit[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      // Nothing is there from an earlier visit.
      const { page } = await web.another(true);
      visits.push(await firstPicture(page, open));
      await page.context().close();
    }
    return { ms: median(visits.map(one => one.ms)), kb: median(visits.map(one => one.kb)) };
  };
  try {
    const ours = await measure(page => page.goto(`${address}/`));
    const bare = await measure(async page => {
      await page.route(`${address}/`, route => route.fulfill({ contentType: "text/html", body: "<main>bare" }));
      await page.goto(`${address}/`);
    });
    return [
      { name: "the first picture of the site", unit: "ms", ours: ours.ms, bare: bare.ms },
      { name: "what is sent before it, packed", unit: "KB", ours: ours.kb, bare: bare.kb },
    ];
  } finally {
    await web.close();
  }
}

interface Visit {
  /** Until the page itself stands in the window, and no longer the sentence before it. */
  ms: number;
  /** Page, scripts and sheets, which hold it up. */
  kb: number;
}

async function firstPicture(page: Page, open: (page: Page) => Promise<unknown>): Promise<Visit> {
  await page.addInitScript(() => {
    const look = () => {
      if (!document.querySelector("main")) requestAnimationFrame(look);
      // The next frame begins when this one has been drawn.
      else requestAnimationFrame(() => performance.mark("drawn"));
    };
    look();
  });
  await open(page);
  const { ms, bytes } = await page.evaluate(async () => {
    const first = () => performance.getEntriesByName("drawn")[0]?.startTime;
    while (first() === undefined) await new Promise(done => setTimeout(done, 20));
    const ms = first() ?? 0;
    const entries = [
      ...performance.getEntriesByType("navigation"),
      ...performance.getEntriesByType("resource"),
    ] as PerformanceResourceTiming[];
    const early = entries.filter(
      one => one.responseEnd <= ms && ["navigation", "script", "link"].includes(one.initiatorType),
    );
    return { ms, bytes: early.reduce((sum, one) => sum + one.transferSize, 0) };
  });
  return { ms, kb: bytes / 1024 };
}
