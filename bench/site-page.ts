import { buildSiteWhenStale } from "../scripts/prepare.mjs";
import { openWeb, type WebPage } from "../tests/web-page";

declare global {
  /** In the pages of the site that are measured: settles when the next picture is drawn, and tells when that was. */
  function drawn(): Promise<number>;
}

/** The site as its readers have it. */
export async function openSite(): Promise<WebPage> {
  await buildSiteWhenStale();
  const web = await openWeb({ width: 1440, height: 900, isWhole: true });
  await web.page.addInitScript(() => {
    window.drawn = () =>
      new Promise(done =>
        requestAnimationFrame(() => {
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = () => done(performance.now());
          port2.postMessage(null);
        }),
      );
  });
  return web;
}
