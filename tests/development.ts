import { chromium } from "playwright-core";
import { openLibrary } from "../desktop/library/storage";
import { startModelService } from "../stand-in/model-service";
import { smallLibrary } from "../story/fixtures";
import { seedBooks } from "../story/seed";
import { debuggingAddress } from "./harness";

/** Gives a new profile a library whose first connection is the stand-in model service. */
export async function connectModel(profile: string): Promise<void> {
  const service = await startModelService({ paceMs: 30 });
  const library = openLibrary(profile);
  library.save(smallLibrary({ books: seedBooks, settings: { connections: [service.connection] } }));
  library.close();
}

export async function reload(profile: string): Promise<void> {
  const browser = await chromium.connectOverCDP(await debuggingAddress(profile));
  const page = browser
    .contexts()[0]
    ?.pages()
    .find(one => one.url().endsWith("/index.html"));
  page?.on("dialog", () => {});
  await page?.reload();
  await browser.close();
}
