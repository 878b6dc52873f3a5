import "../../assets/interface.css";
import "../texts/message.css";
import "./site-layout.css";
import { lazy, StrictMode, Suspense } from "react";
import { createRoot } from "react-dom/client";
import { BrowserRouter, Route, Routes } from "react-router";
import { PlayPage } from "../play/play-page";
import { SessionProvider } from "../requests/session";
import { prepareRichText } from "../texts/message";
import { keepTextFaces } from "../texts/text-faces";
import { SiteLayout } from "./site-layout";
import { arrival } from "./start";

/** Whoever plays doesn't wait for the studio. */
const StudioRoutes = lazy(() => import("../studio/studio-routes"));

void arrival.then(draw);

// The host asks before it closes a window that objects.
addEventListener("beforeunload", event => {
  if (document.querySelector("dialog[open][data-unsaved]")) event.preventDefault();
});

function draw(): void {
  const root = document.getElementById("root") as HTMLElement;
  keepTextFaces(root);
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
  requestIdleCallback(() => void prepareRichText());
}
