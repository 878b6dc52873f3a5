import { Suspense } from "react";
import { renderToString } from "react-dom/server";
import { expect, test, vi } from "vitest";
import { forget, loadAhead, RoutedPage } from "./routed-page";
import { pages, type SitePage } from "./routes";

vi.mock("./routes", () => ({ pages: [{ path: "/here", title: "", load: async () => () => "潮" }] }));

test("a page that has been fetched before is drawn at once, unless it has failed since", async () => {
  await loadAhead("/here");
  const [page] = pages as [SitePage];
  const drawn = () =>
    renderToString(
      <Suspense fallback="…">
        <RoutedPage page={page} />
      </Suspense>,
    );
  expect(drawn()).toContain("潮");
  forget(page);
  expect(drawn()).toContain("…");
});
