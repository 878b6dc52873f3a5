/** The part of the browser's DevTools protocol that this layer speaks. */
export interface Commands {
  "Browser.cancelDownload": Command<{ guid: string }>;
  "Browser.close": Command;
  "Browser.getVersion": Command<object, { product: string }>;
  "Browser.getWindowBounds": Command<{ windowId: number }, { bounds: Bounds }>;
  "Browser.getWindowForTarget": Command<{ targetId: string }, { windowId: number }>;
  "Browser.setDownloadBehavior": Command<{ behavior: "allowAndName"; downloadPath: string; eventsEnabled: boolean }>;
  "Browser.setPermission": Command<{ permission: { name: string }; setting: "granted" | "prompt"; origin: string }>;
  "Browser.setWindowBounds": Command<{ windowId: number; bounds: Bounds }>;
  "DOM.getFileInfo": Command<{ objectId: string }, { path: string }>;
  "Emulation.setDefaultBackgroundColorOverride": Command<{ color: { r: number; g: number; b: number; a: number } }>;
  "Extensions.loadUnpacked": Command<{ path: string }, { id: string }>;
  "Fetch.continueRequest": Command<{ requestId: string }>;
  "Fetch.enable": Command<{ patterns: { urlPattern: string; resourceType: "Document" }[] }>;
  "Fetch.failRequest": Command<{ requestId: string; errorReason: "Aborted" }>;
  "Network.clearBrowserCache": Command;
  "Page.addScriptToEvaluateOnNewDocument": Command<{ source: string }>;
  "Page.bringToFront": Command;
  "Page.close": Command;
  "Page.crash": Command;
  "Page.enable": Command;
  "Page.getLayoutMetrics": Command<object, { cssVisualViewport: { zoom?: number } }>;
  "Page.handleJavaScriptDialog": Command<{ accept: boolean }>;
  "Page.navigate": Command<{ url: string }, { errorText?: string; loaderId?: string }>;
  "Page.resetNavigationHistory": Command;
  "Page.setLifecycleEventsEnabled": Command<{ enabled: boolean }>;
  "Runtime.addBinding": Command<{ name: string }>;
  "Runtime.enable": Command;
  "Runtime.evaluate": Command<EvaluateOptions & { expression: string }, Evaluation>;
  "Target.attachToTarget": Command<{ targetId: string; flatten: true }, { sessionId: string }>;
  "Target.closeTarget": Command<{ targetId: string }>;
  "Target.getTargets": Command<object, { targetInfos: TargetInfo[] }>;
  "Target.setDiscoverTargets": Command<{ discover: boolean }>;
}

interface Command<Params = object, Result = object> {
  params: Params;
  result: Result;
}

export interface Events {
  "Browser.downloadProgress": { guid: string; state: "inProgress" | "completed" | "canceled" };
  "Browser.downloadWillBegin": { frameId: string; guid: string; url: string; suggestedFilename: string };
  "Fetch.requestPaused": { requestId: string; frameId: string; request: { url: string } };
  "Inspector.targetCrashed": object;
  "Page.frameNavigated": { frame: Frame };
  "Page.frameRequestedNavigation": { frameId: string; url: string };
  "Page.frameStartedNavigating": { frameId: string; url: string };
  "Page.frameStoppedLoading": { frameId: string };
  "Page.javascriptDialogOpening": { type: string; hasBrowserHandler: boolean };
  "Page.lifecycleEvent": { frameId: string; name: string; loaderId: string };
  "Page.navigatedWithinDocument": { frameId: string; url: string };
  "Page.windowOpen": { url: string };
  "Runtime.bindingCalled": { payload: string; executionContextId: number };
  "Runtime.executionContextCreated": {
    context: { id: number; uniqueId: string; auxData?: { frameId?: string } };
  };
  "Runtime.executionContextsCleared": object;
  "Target.attachedToTarget": { sessionId: string };
  "Target.detachedFromTarget": { sessionId: string };
  "Target.targetCreated": { targetInfo: TargetInfo };
  "Target.targetInfoChanged": { targetInfo: TargetInfo };
}

interface Frame {
  id: string;
  parentId?: string;
  loaderId: string;
  /** Without the fragment. */
  url: string;
  urlFragment?: string;
}

export interface TargetInfo {
  targetId: string;
  type: string;
  title: string;
  url: string;
}

export interface Bounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: "normal" | "minimized" | "maximized" | "fullscreen";
}

export interface EvaluateOptions {
  awaitPromise?: boolean;
  returnByValue?: boolean;
  uniqueContextId?: string;
  userGesture?: boolean;
}

interface Evaluation {
  result: { value?: unknown; objectId?: string };
  exceptionDetails?: { text: string; exception?: { description?: string } };
}
