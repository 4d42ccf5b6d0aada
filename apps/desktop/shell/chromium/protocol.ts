// The part of the DevTools protocol that the layer speaks: parameters and result of each command, and the events.

import type { EditCommand, KeyInput, MouseInput } from "../page.ts";
import type { Cookie } from "../partition.ts";

type None = Record<never, never>;
type Headers = { name: string; value: string }[];

export interface FrameFacts {
  id: string;
  parentId?: string;
  loaderId: string;
  url: string;
  urlFragment?: string;
  securityOrigin: string;
  unreachableUrl?: string;
}

export interface TargetInfo {
  targetId: string;
  type: string;
  title: string;
  url: string;
  openerId?: string;
}

export interface WindowBounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: "normal" | "minimized" | "maximized" | "fullscreen";
}

export interface RemoteValue {
  type: string;
  subtype?: string;
  value?: unknown;
  unserializableValue?: string;
  description?: string;
  objectId?: string;
}

interface Evaluation {
  result: RemoteValue;
  exceptionDetails?: { text: string; exception?: RemoteValue };
}

/** [parameters, result] */
export interface Commands {
  "Browser.getVersion": [None, { product: string; userAgent: string }];
  "Browser.close": [None, None];
  "Browser.getWindowForTarget": [{ targetId?: string }, { windowId: number; bounds: WindowBounds }];
  "Browser.setWindowBounds": [{ windowId: number; bounds: WindowBounds }, None];
  "Browser.setDownloadBehavior": [
    { behavior: "deny" | "allowAndName"; downloadPath?: string; eventsEnabled?: boolean },
    None,
  ];
  "Browser.cancelDownload": [{ guid: string }, None];
  "Browser.setPermission": [
    { permission: { name: string }; setting: "granted" | "denied" | "prompt"; origin?: string },
    None,
  ];
  "Debugger.enable": [None, None];
  "Debugger.evaluateOnCallFrame": [{ callFrameId: string; expression: string; silent?: boolean }, Evaluation];
  "Debugger.resume": [None, None];
  "DOM.resolveNode": [{ backendNodeId: number; executionContextId: number }, { object: RemoteValue }];
  "DOM.setFileInputFiles": [{ files: string[]; backendNodeId: number }, None];
  "DOM.getFileInfo": [{ objectId: string }, { path: string }];
  "Emulation.setDeviceMetricsOverride": [
    { width: number; height: number; deviceScaleFactor: number; mobile: boolean },
    None,
  ];
  "Emulation.setEmulatedMedia": [{ features: Headers }, None];
  "Extensions.loadUnpacked": [{ path: string }, { id: string }];
  "Fetch.enable": [
    { patterns: { urlPattern: string; resourceType?: string; requestStage?: "Request" | "Response" }[] },
    None,
  ];
  "Fetch.continueRequest": [{ requestId: string }, None];
  "Fetch.continueResponse": [{ requestId: string }, None];
  "Fetch.failRequest": [{ requestId: string; errorReason: string }, None];
  "Input.dispatchKeyEvent": [KeyInput & { commands?: EditCommand[] }, None];
  "Input.dispatchMouseEvent": [MouseInput, None];
  "Input.imeSetComposition": [{ text: string; selectionStart: number; selectionEnd: number }, None];
  "Input.insertText": [{ text: string }, None];
  "Network.enable": [None, None];
  "Page.addScriptToEvaluateOnNewDocument": [
    { source: string; worldName?: string; runImmediately?: boolean },
    { identifier: string },
  ];
  "Page.bringToFront": [None, None];
  "Page.captureScreenshot": [
    { format?: "png" | "jpeg"; quality?: number; captureBeyondViewport?: boolean },
    { data: string },
  ];
  "Page.enable": [None, None];
  "Page.getNavigationHistory": [
    None,
    { currentIndex: number; entries: { id: number; url: string; title: string }[] },
  ];
  "Page.getResourceContent": [{ frameId: string; url: string }, { content: string; base64Encoded: boolean }];
  "Page.handleJavaScriptDialog": [{ accept: boolean; promptText?: string }, None];
  "Page.navigate": [{ url: string }, { frameId: string; loaderId?: string; errorText?: string }];
  "Page.navigateToHistoryEntry": [{ entryId: number }, None];
  "Page.printToPDF": [{ printBackground?: boolean }, { data: string }];
  "Page.reload": [{ ignoreCache?: boolean }, None];
  "Page.removeScriptToEvaluateOnNewDocument": [{ identifier: string }, None];
  "Page.resetNavigationHistory": [None, None];
  "Page.screencastFrameAck": [{ sessionId: number }, None];
  "Page.setInterceptFileChooserDialog": [{ enabled: boolean }, None];
  "Page.setLifecycleEventsEnabled": [{ enabled: boolean }, None];
  "Page.startScreencast": [{ format: "jpeg" | "png"; quality?: number; everyNthFrame?: number }, None];
  "Page.stopLoading": [None, None];
  "Page.stopScreencast": [None, None];
  "Runtime.addBinding": [{ name: string; executionContextName?: string }, None];
  "Runtime.callFunctionOn": [
    {
      functionDeclaration: string;
      objectId?: string;
      uniqueContextId?: string;
      arguments?: { value?: unknown; objectId?: string }[];
      silent?: boolean;
      returnByValue?: boolean;
      awaitPromise?: boolean;
      userGesture?: boolean;
    },
    Evaluation,
  ];
  "Runtime.enable": [None, None];
  "Runtime.evaluate": [
    {
      expression: string;
      uniqueContextId?: string;
      awaitPromise?: boolean;
      returnByValue?: boolean;
      userGesture?: boolean;
    },
    Evaluation,
  ];
  "Runtime.runIfWaitingForDebugger": [None, None];
  "Security.enable": [None, None];
  "Security.handleCertificateError": [{ eventId: number; action: "continue" | "cancel" }, None];
  "Security.setOverrideCertificateErrors": [{ override: boolean }, None];
  "Storage.clearDataForOrigin": [{ origin: string; storageTypes: string }, None];
  "Storage.getCookies": [None, { cookies: Cookie[] }];
  "Storage.setCookies": [{ cookies: Partial<Cookie>[] }, None];
  "Target.closeTarget": [{ targetId: string }, None];
  "Target.createTarget": [
    { url: string; newWindow?: boolean; width?: number; height?: number; hidden?: boolean },
    { targetId: string },
  ];
  "Target.openDevTools": [{ targetId: string }, { targetId: string }];
  "Target.setAutoAttach": [{ autoAttach: boolean; waitForDebuggerOnStart: boolean; flatten: true }, None];
  "Target.setDiscoverTargets": [{ discover: boolean }, None];
}

export interface ProtocolEvents {
  "Browser.downloadWillBegin": { frameId: string; guid: string; url: string; suggestedFilename: string };
  "Browser.downloadProgress": {
    guid: string;
    state: "inProgress" | "completed" | "canceled";
    filePath?: string;
  };
  "Debugger.paused": { callFrames: { callFrameId: string }[]; reason: string };
  "Fetch.requestPaused": {
    requestId: string;
    request: { url: string; method: string; hasPostData?: boolean };
    resourceType: string;
    frameId: string;
    networkId?: string;
    responseErrorReason?: string;
    responseStatusCode?: number;
    responseHeaders?: Headers;
  };
  "Network.responseReceived": {
    requestId: string;
    frameId?: string;
    type: string;
    response: { url: string; status: number; headers: Record<string, string>; fromServiceWorker?: boolean };
  };
  "Page.fileChooserOpened": { mode: "selectSingle" | "selectMultiple"; backendNodeId?: number };
  "Page.frameAttached": { frameId: string; parentFrameId: string };
  "Page.frameDetached": { frameId: string; reason: "remove" | "swap" };
  "Page.frameNavigated": { frame: FrameFacts };
  "Page.frameRequestedNavigation": { frameId: string; url: string; reason: string; disposition: string };
  "Page.frameStartedNavigating": { frameId: string; url: string; navigationType: string };
  "Page.frameStartedLoading": { frameId: string };
  "Page.frameStoppedLoading": { frameId: string };
  "Page.javascriptDialogOpening": {
    type: "alert" | "confirm" | "prompt" | "beforeunload";
    message: string;
    defaultPrompt?: string;
  };
  "Page.lifecycleEvent": { frameId: string; loaderId: string; name: string };
  "Page.navigatedWithinDocument": { frameId: string; url: string };
  "Page.screencastFrame": {
    data: string;
    sessionId: number;
    metadata: { deviceWidth: number; deviceHeight: number };
  };
  "Page.windowOpen": { url: string; userGesture: boolean };
  "Runtime.bindingCalled": { name: string; payload: string; executionContextId: number };
  "Runtime.consoleAPICalled": { type: string; args: RemoteValue[]; executionContextId: number };
  "Runtime.executionContextCreated": {
    context: {
      id: number;
      uniqueId: string;
      name: string;
      auxData?: { isDefault?: boolean; frameId?: string };
    };
  };
  "Runtime.executionContextDestroyed": { executionContextId: number };
  "Runtime.executionContextsCleared": None;
  "Security.certificateError": { eventId: number; errorType: string; requestURL: string };
  "Target.attachedToTarget": { sessionId: string; targetInfo: TargetInfo; waitingForDebugger: boolean };
  "Target.detachedFromTarget": { sessionId: string };
  "Target.targetCrashed": { targetId: string; status: string; errorCode: number };
  "Target.targetDestroyed": { targetId: string };
}
