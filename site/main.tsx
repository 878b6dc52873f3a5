import "../assets/interface.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { BrowserRouter, Route, Routes } from "react-router";
import { enterWindow } from "./core/guest-window";
import { SessionProvider } from "./core/session";
import { SiteLayout } from "./core/site-layout";
import { keepTextFaces } from "./core/text-faces";
import { PlayPage } from "./play/play-page";
import { StudioCatalogue } from "./studio/catalogue";
import { createCatalogue } from "./studio/catalogue-works";
import { StudioEditorPage } from "./studio/studio-editor-page";

enterWindow();
const catalogue = createCatalogue();

const root = document.getElementById("root") as HTMLElement;
keepTextFaces(root);
createRoot(root).render(
  <StrictMode>
    <BrowserRouter>
      <SessionProvider>
        <SiteLayout>
          <Routes>
            <Route path="/studio" element={<StudioCatalogue catalogue={catalogue} />} />
            <Route path="/studio/:id" element={<StudioEditorPage />} />
            <Route path="/play/:id" element={<PlayPage />} />
            <Route path="*" element={<p className="empty">页面不存在</p>} />
          </Routes>
        </SiteLayout>
      </SessionProvider>
    </BrowserRouter>
  </StrictMode>,
);
