import "../assets/interface.css";
import { lazy, StrictMode, Suspense } from "react";
import { createRoot } from "react-dom/client";
import { BrowserRouter, Route, Routes } from "react-router";
import { followAppearance } from "./core/appearance";
import { enterWindow } from "./core/guest-window";
import { SessionProvider } from "./core/session";
import { SiteLayout } from "./core/site-layout";
import { keepTextFaces } from "./core/text-faces";
import { PlayPage } from "./play/play-page";

/** Whoever plays doesn't wait for the studio. */
const StudioRoutes = lazy(() => import("./studio/studio-routes"));

enterWindow();
const root = document.getElementById("root") as HTMLElement;
keepTextFaces(root);
void followAppearance();
createRoot(root).render(
  <StrictMode>
    <BrowserRouter>
      <SessionProvider>
        <SiteLayout>
          <Suspense fallback={<p className="loading">加载中…</p>}>
            <Routes>
              <Route path="/studio/*" element={<StudioRoutes />} />
              <Route path="/play/:id" element={<PlayPage />} />
              <Route path="*" element={<p className="empty">页面不存在</p>} />
            </Routes>
          </Suspense>
        </SiteLayout>
      </SessionProvider>
    </BrowserRouter>
  </StrictMode>,
);
