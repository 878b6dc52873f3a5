import "../../assets/interface.css";
import "../controls/boot-splash.css";
import "../texts/message.css";
import "./site-layout.css";
import { lazy, StrictMode, Suspense } from "react";
import { createRoot } from "react-dom/client";
import { BrowserRouter, Route, Routes } from "react-router";
import { stepByField } from "../../kit/field-steps";
import { pressOnce } from "../../kit/press-once";
import { sayWhatWasCut } from "../controls/cut-paste";
import { keepFocus } from "../controls/keep-focus";
import { WhenReady } from "../controls/reader";
import { askOverDialogs } from "../controls/unsaved";
import { PlayPage } from "../play/play-page";
import { HostContext } from "../requests/host";
import { SessionProvider } from "../requests/session";
import { usePageName } from "../requests/tab-title";
import { prepareRichText } from "../texts/message";
import { keepTextFaces } from "../texts/text-faces";
import { guestHost } from "./guest-host";
import { SiteLayout } from "./site-layout";
import { arrival, early } from "./start";

/** Whoever plays doesn't wait for the studio. */
const StudioRoutes = lazy(() => import("../studio/studio-routes"));

void arrival.then(draw);

askOverDialogs();
keepFocus();
pressOnce();
stepByField();
sayWhatWasCut();

/** The studio waits until its author is known. A story doesn't: here there is only the one reader. */
function Studio() {
  usePageName("创作");
  return (
    <WhenReady>
      <StudioRoutes />
    </WhenReady>
  );
}

function draw(): void {
  const root = document.getElementById("root") as HTMLElement;
  keepTextFaces(root);
  createRoot(root).render(
    <StrictMode>
      <BrowserRouter>
        <HostContext value={guestHost()}>
          <SessionProvider>
            <SiteLayout>
              <Suspense fallback={<p className="loading">加载中…</p>}>
                <Routes>
                  <Route path="/studio/*" element={<Studio />} />
                  <Route path="/play/:id" element={<PlayPage early={early} />} />
                  <Route path="*" element={<p className="empty">页面不存在</p>} />
                </Routes>
              </Suspense>
            </SiteLayout>
          </SessionProvider>
        </HostContext>
      </BrowserRouter>
    </StrictMode>,
  );
  requestIdleCallback(() => void prepareRichText());
}
