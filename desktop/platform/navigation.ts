import { EventEmitter } from "node:events";
import type { Session } from "./devtools";
import type { SchemeListener } from "./schemes";
import type { WindowEvents, WindowOptions } from "./types";

interface NavigationParts {
  page: Session;
  /** The main frame has the id of its page at first. */
  targetId: string;
  schemes: SchemeListener;
  options: WindowOptions;
  emit<Name extends keyof WindowEvents>(event: Name, ...args: WindowEvents[Name]): void;
}

/** Which document a window shows, and where its page may go. */
interface Navigation {
  /** Logical address of the main frame. */
  url(): string;
  isMainFrame(frameId: string): boolean;
  /** Page address of the document that the main frame is on its way to; empty while it stays. */
  destination(): string;
  /** The page isn't left after all. */
  stay(): void;
  /** Settles once the document has been read and its scripts have run. */
  load(url: string): Promise<void>;
  start(): Promise<unknown>;
}

export function createNavigation({ page, targetId, schemes, options, emit }: NavigationParts): Navigation {
  const changes = new EventEmitter();
  let document = { id: "", url: "", isLoaded: false };
  let mainFrame = targetId;
  /** The address that the main frame keeps to, without a fragment. */
  let home = "";
  let destination = "";
  let isOver = false;

  const isMainFrame = (frameId: string) => frameId === mainFrame;
  const stay = () => {
    destination = "";
  };

  function isAllowed(pageUrl: string, isMain: boolean): boolean {
    const url = schemes.toLogical(pageUrl);
    if (!url) return false;
    if (isMain && url === home) return true;
    return options.allowNavigation ? options.allowNavigation(url, isMain) : !isMain;
  }

  /** A page may replace the document before it has loaded; then the next one counts. */
  function hasLoaded(documentId: string): Promise<void> {
    return new Promise((resolve, reject) => {
      let hasBegun = false;
      const look = () => {
        hasBegun ||= document.id === documentId;
        if (!isOver && !(hasBegun && document.isLoaded)) return;
        changes.off("changed", look);
        if (isOver) reject(new Error("窗口已经关闭。"));
        else resolve();
      };
      changes.on("changed", look);
      look();
    });
  }

  async function load(url: string): Promise<void> {
    home = url.replace(/#.*/, "");
    const { errorText, loaderId } = await page.send("Page.navigate", { url: schemes.toPage(url, options.partition) });
    if (!schemes.wasReached()) {
      throw new Error("浏览器的代理由管理策略指定，应用页面无法打开。请换用另一个浏览器，或联系管理员。");
    }
    if (errorText) throw new Error(`页面没有打开（${errorText}）。`);
    if (loaderId) await hasLoaded(loaderId);
    // From now on each further document is asked about. Earlier, all that the page loads would take this way too.
    await page.send("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] });
    await page.send("Page.resetNavigationHistory"); // no way back to the blank page
    await page.evaluate("0", { userGesture: true }); // without a gesture the browser never asks before closing
  }

  page.onEnded(() => {
    isOver = true;
    changes.emit("changed");
  });
  for (const event of ["Page.frameRequestedNavigation", "Page.frameStartedNavigating"] as const) {
    page.on(event, ({ frameId, url }) => {
      if (isMainFrame(frameId)) destination = url;
    });
  }
  page.on("Page.frameStoppedLoading", ({ frameId }) => {
    if (isMainFrame(frameId)) stay();
  });
  page.on("Fetch.requestPaused", ({ requestId, frameId, request }) => {
    const isMain = isMainFrame(frameId);
    if (isAllowed(request.url, isMain)) {
      if (isMain) emit("navigating");
      page.send("Fetch.continueRequest", { requestId }).catch(() => {});
    } else {
      // An aborted navigation leaves the page as it is.
      if (isMain) stay();
      page.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }).catch(() => {});
    }
  });
  page.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId) return;
    mainFrame = frame.id;
    document = {
      id: frame.loaderId,
      url: schemes.toLogical(frame.url + (frame.urlFragment ?? "")) ?? "",
      isLoaded: false,
    };
    changes.emit("changed");
    if (isAllowed(frame.url, true)) emit("navigated");
    else if (home) load(home).catch(() => {}); // a blank page makes no request that could be refused
  });
  page.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
    if (isMainFrame(frameId)) document.url = schemes.toLogical(url) ?? "";
  });
  page.on("Page.lifecycleEvent", ({ name, loaderId }) => {
    if (name !== "DOMContentLoaded" || loaderId !== document.id) return;
    document.isLoaded = true;
    changes.emit("changed");
  });

  return {
    url: () => document.url,
    isMainFrame,
    destination: () => destination,
    stay,
    load,
    start: () => page.send("Page.setLifecycleEventsEnabled", { enabled: true }),
  };
}
