import { Suspense } from "react";
import { Route, Routes } from "react-router";
import { OfReader, WhenReady } from "../controls/reader";
import { RedirectTo } from "../controls/redirect-to";
import { RenderErrorBoundary } from "../controls/render-error-boundary";
import { Translated } from "../controls/translated";
import { SiteLayout } from "../frame/site-layout";
import { useLanguage } from "../languages/use-language";
import { forget, RoutedPage } from "./routed-page";
import { pages } from "./routes";

/** The frame, and in it the page that the address names. */
export function SiteRoutes() {
  const { lang, t } = useLanguage();
  return (
    <WhenReady around={lang === "zh-Hans" ? undefined : Translated}>
      <SiteLayout>
        <OfReader>
          <Routes>
            {pages.map(page => (
              <Route
                key={page.path}
                path={page.path}
                element={
                  // One for each page: the frame moves on at once, and the new page shows that it is coming.
                  <RenderErrorBoundary key={page.path} onLeave={() => forget(page)}>
                    <Suspense fallback={<p className="loading">{t("ip.label.loading")}</p>}>
                      <RoutedPage page={page} />
                    </Suspense>
                  </RenderErrorBoundary>
                }
              />
            ))}
            <Route path="/assistant" element={<RedirectTo to="/workshop" />} />
            <Route path="/images" element={<RedirectTo to="/workshop?kind=novel" />} />
            <Route path="*" element={<p className="empty">{t("frame.not_found")}</p>} />
          </Routes>
        </OfReader>
      </SiteLayout>
    </WhenReady>
  );
}
