import { stepByField } from "../../kit/field-steps";
import { pressOnce } from "../../kit/press-once";
import { sayWhatWasCut } from "../controls/cut-paste";
import { keepFocus } from "../controls/keep-focus";
import { askOverDialogs } from "../controls/unsaved";
import { growFields } from "./grow-fields";
import { keepTranslatable } from "./translated-page";

/** What the page does before anything is drawn. */
export function startUp(): void {
  makeUpForSafari();
  // The service worker isn't part of the pages, and a site without it works all the same.
  if ("serviceWorker" in navigator && location.protocol === "https:")
    navigator.serviceWorker.register("/sw", { updateViaCache: "none" }).catch(() => {});
  holdInstallOffer();
  followContrast();
  askOverDialogs();
  keepFocus();
  pressOnce();
  stepByField();
  sayWhatWasCut();
  refuseStrayFiles();
  keepTranslatable(document.body);
}

/** A file that is let go beside its place would be shown in place of the page, and of what is being written there. */
function refuseStrayFiles(): void {
  const refuse = (event: DragEvent) => {
    const isForField = event.target instanceof HTMLInputElement && event.target.type === "file";
    if (event.defaultPrevented || isForField || !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  };
  addEventListener("dragover", refuse);
  addEventListener("drop", refuse);
}

interface InstallOffer extends Event {
  prompt(): Promise<unknown>;
  readonly userChoice: Promise<unknown>;
}

/**
 * The browser offers once to install the site. The offer waits in a button that nobody sees; the side bar has one that
 * presses it.
 */
function holdInstallOffer(): void {
  let offer: InstallOffer | null = null;
  const end = () => document.getElementById("pwa-install")?.remove();

  addEventListener("beforeinstallprompt", event => {
    event.preventDefault();
    offer = event as InstallOffer;
    if (document.getElementById("pwa-install")) return;
    const button = Object.assign(document.createElement("button"), {
      type: "button",
      id: "pwa-install",
      hidden: true,
      textContent: "⬇ 安装 APP · 添加到桌面",
    });
    button.addEventListener("click", async () => {
      try {
        await offer?.prompt();
        await offer?.userChoice;
      } catch {
        // The browser has taken it back.
      }
      offer = null;
      end();
    });
    document.body.append(button);
  });
  addEventListener("appinstalled", end);
}

function makeUpForSafari(): void {
  globalThis.requestIdleCallback ??= run => Number(setTimeout(run, 1, { didTimeout: false, timeRemaining: () => 10 }));
  globalThis.cancelIdleCallback ??= clearTimeout;
  // An iPhone would enlarge the page for each field with small letters, and leave it so. Two fingers enlarge it all the same.
  const view =
    CSS.supports("-webkit-touch-callout", "none") && document.querySelector<HTMLMetaElement>("[name=viewport]");
  if (view) view.content += ", maximum-scale=1";
  growFields();
  keepPlaces();
}

/** Safari forgets how far everything but the window was scrolled when it puts a page away for the way back. */
function keepPlaces(): void {
  let places: [part: Element, top: number][] = [];
  const note = () => {
    const scrolled = [...document.querySelectorAll("body *")].filter(({ scrollTop }) => scrollTop > 0);
    places = scrolled.map(part => [part, part.scrollTop]);
  };
  const goBack = () => {
    for (const [part, top] of places) part.scrollTop = top;
  };
  addEventListener("pagehide", note);
  addEventListener("pageshow", goBack);
}

/** The sheets know a reader's wish for strong contrast by a class. */
function followContrast(): void {
  const query = matchMedia("(prefers-contrast: more)");
  const follow = () => document.documentElement.classList.toggle("high-contrast", query.matches);
  follow();
  query.addEventListener("change", follow);
}
