import { Suspense } from "react";
import { Navigate, Route, Routes } from "react-router";
import { OfReader, WhenReady } from "../controls/reader";
import { SiteLayout } from "../frame/site-layout";
import { RoutedPage } from "./routed-page";
import { pages } from "./routes";

const Waiting = () => <p className="loading">加载中…</p>;

/** The frame, and in it the page that the address names. */
export const SiteRoutes = () => (
  <WhenReady>
    <SiteLayout>
      <OfReader>
        <Routes>
          {pages.map(page => (
            <Route
              key={page.path}
              path={page.path}
              element={
                // One for each page: the frame moves on at once, and the new page shows that it is coming.
                <Suspense key={page.path} fallback={<Waiting />}>
                  <RoutedPage page={page} />
                </Suspense>
              }
            />
          ))}
          <Route path="/assistant" element={<Navigate to="/workshop" replace />} />
          <Route path="/images" element={<Navigate to="/workshop?kind=novel" replace />} />
          <Route path="*" element={<p className="empty">页面不存在</p>} />
        </Routes>
      </OfReader>
    </SiteLayout>
  </WhenReady>
);
