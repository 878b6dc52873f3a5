import "./print.css";
import "typefaces/common.css";
import "../../assets/interface.css";
import "../controls/boot-splash.css";
import "../texts/message.css";
import "./site.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { BrowserRouter } from "react-router";
import { initialUiLanguage } from "../languages/languages";
import { loadLanguage } from "../languages/site-texts";
import { LanguageProvider } from "../languages/use-language";
import { SessionProvider } from "../requests/session";
import { keepTextFaces } from "../texts/text-faces";
import { loadAhead, loadNear } from "./routed-page";
import { SiteRoutes } from "./site-routes";
import { startUp } from "./start-up";

startUp();
const root = document.getElementById("root") as HTMLElement;
keepTextFaces(root);
// Mostly the page itself is there in a moment. When it takes longer, its frame comes first.
const page = Promise.race([loadAhead(location.pathname), new Promise(done => setTimeout(done, 200))]);
Promise.all([page, loadLanguage(initialUiLanguage())]).then(draw, error => {
  console.warn(error);
  // Its sentence stands in the page in every language.
  document.getElementById("boot-splash")?.classList.add("failed");
});

function draw(): void {
  createRoot(root).render(
    <StrictMode>
      <BrowserRouter>
        <LanguageProvider>
          <SessionProvider>
            <SiteRoutes />
          </SessionProvider>
        </LanguageProvider>
      </BrowserRouter>
    </StrictMode>,
  );
}

// A page is on its way before its link is pressed.
for (const type of ["pointerover", "focusin"]) document.addEventListener(type, loadNear);
// Rare characters, and all that reads Markdown, can wait for the first picture.
requestIdleCallback(() => {
  void import("typefaces/rare.css");
  void import("../texts/message").then(({ prepareRichText }) => prepareRichText()).catch(console.warn);
});
