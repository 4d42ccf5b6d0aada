// The app's page gets three things from the desktop: the object `__TIDEWELL_DESKTOP__`, events on its window, and links
// that open beside it. This script runs before the page's own, with the private channel to the desktop process.
({ call, on, values, zoomFactor, pathOf }) => {
  const { meta, switches, memory } = values;
  /**
   * Largest file that can be sent. A larger one would end the page on its way, so it goes without its bytes and is
   * refused for its size.
   */
  const MAX_BYTES = 200_000_000;
  const withinLimit = (arg) => (arg?.bytes?.byteLength > MAX_BYTES ? { ...arg, bytes: null } : arg);
  const invokeDesktop = (command, ...args) =>
    call("tidewell:desktop:invoke", command, ...args.map(withinLimit));
  const command = (name) => (arg) => invokeDesktop(name, arg);
  const requests = (family, names) =>
    Object.fromEntries(
      names.split(" ").map((name) => [name, (...args) => call(`tidewell:${family}:${name}`, ...args)]),
    );
  const subscription = (name) => (callback) => on(name, (value) => callback(value));
  /** Sends a message that needs no answer. */
  const tell = (name, value) => void call(name, value).catch(() => {});

  /** The place of the built-in browser as it was last sent. The page may repeat itself, and only changes go on. */
  let lastGeometry = null;
  const PLACE = ["x", "y", "width", "height", "zoomFactor"];
  const place = async (name, geometry, ...more) => {
    lastGeometry = geometry;
    // A late answer must not clear a newer place.
    const forget = () => {
      if (lastGeometry === geometry) lastGeometry = null;
    };
    try {
      const isAccepted = await call(name, geometry, ...more);
      if (isAccepted === false) forget();
      return isAccepted;
    } catch (error) {
      forget();
      throw error;
    }
  };
  const measured = (bounds) => ({ ...bounds, zoomFactor: zoomFactor() });
  const forgettingPlace = (name) => (options) => {
    lastGeometry = null;
    return call(name, options);
  };
  const browserRequests =
    "openUrl setVisibleSession navigate back forward reload getState createTab closeTab suspendTab restoreTab " +
    "releaseTab closeAllTabs closeSessionTabs selectTab reorderTabs approve taskControl listTabs listWebMcpTools " +
    "executeWebMcpTool setProxy getProxy setControlEnabled showTabContextMenu find";
  const browser = {
    show: (bounds, sessionId) => place("tidewell:browser:show", measured(bounds), sessionId),
    hide: forgettingPlace("tidewell:browser:hide"),
    setBounds: async (bounds) => {
      const geometry = measured(bounds);
      if (lastGeometry && PLACE.every((key) => geometry[key] === lastGeometry[key])) return true;
      return place("tidewell:browser:setBounds", geometry);
    },
    ...requests("browser", browserRequests),
    destroy: forgettingPlace("tidewell:browser:destroy"),
    onStateChange: subscription("tidewell:browser:state-changed"),
    onPanelOpened: subscription("tidewell:browser:panel-opened"),
    onPanelClosed: subscription("tidewell:browser:panel-closed"),
  };

  /**
   * Callbacks for the output of terminals. Each piece of output is answered once the page has dealt with it, so that
   * terminals can wait for a slow page.
   */
  const outputCallbacks = new Set();
  const deliver = async (callback, output) => {
    try {
      await callback(output);
    } catch (error) {
      reportError(error);
    }
  };
  on("tidewell:terminal:data", async (output) => {
    await Promise.all([...outputCallbacks].map((callback) => deliver(callback, output)));
    tell("tidewell:terminal:acknowledge", { terminalId: output.terminalId, length: output.data.length });
  });
  let isListening = false;
  // Tells the desktop, once, that the page takes terminal output now, and hands `unsubscribe` back.
  const listening = (unsubscribe) => {
    if (!isListening) tell("tidewell:terminal:listen");
    isListening = true;
    return unsubscribe;
  };
  const onTerminalData = (callback) => {
    const own = (output) => callback(output);
    outputCallbacks.add(own);
    return listening(() => void outputCallbacks.delete(own));
  };

  const bridge = {
    invokeDesktop,
    automationRunner: {
      onCredentialRejected: (callback) =>
        on("tidewell:automation-runner:credential-rejected", () => callback()),
    },
    fileSystem: { getPathForFile: (file) => (file instanceof File ? pathOf(file) : "") },
    shell: requests("shell", "openExternal relaunch"),
    system: requests("system", "getArchitectureInfo getMicrophoneStatus askMicrophoneAccess"),
    migration: requests("migration", "readSnapshot ackSnapshot"),
    brandIcon: {
      apply: (url) => invokeDesktop("__applyBrandIcon", url ?? null),
      getState: () => invokeDesktop("__getBrandIconState"),
    },
    dev: { evalRelaunch: () => invokeDesktop("__evalRelaunch") },
    nuke: {
      preview: command("nukeTidewellAndOpencodeConfigPreview"),
      execute: command("nukeTidewellAndOpencodeConfigAndExit"),
    },
    updater: {
      ...requests("updater", "getChannel setChannel check download installAndRestart"),
      onDownloadProgress: subscription("tidewell:updater:download-progress"),
    },
    recovery: requests("recovery", "recordHealthy list restorePrevious use"),
    browser,
    browserLogins: requests(
      "browserLogins",
      "disableForManagedContext sources preview configure disconnect state syncNow pause resume forgetAll stopSite " +
        `forgetSite signedInSites${switches.browserLoginEvaluation ? " writeTestStore testWitnessUrl" : ""}`,
    ),
    ...(switches.devMode && { contextMenu: requests("contextMenu", "inspect choose dismiss") }),
    terminal: {
      ...requests("terminal", "create write resize kill"),
      onData: onTerminalData,
      onExit: (callback) => listening(on("tidewell:terminal:exit", (exit) => callback(exit))),
    },
    meta,
  };

  const elementsUnder = (event) => event.composedPath().filter((node) => node instanceof Element);
  /** Returns the link under a click if it leads to a page of the web, with the conversation in which it stands. */
  const webLink = (path) => {
    const at = path.findIndex((node) => node instanceof HTMLAnchorElement);
    const link = path[at];
    if (!link || link.isContentEditable || link.hasAttribute("download")) return undefined;
    if (!/^(https?:)?\/\//i.test(link.getAttribute("href") ?? "") || !URL.canParse(link.href))
      return undefined;
    const url = new URL(link.href);
    if (!/^https?:$/.test(url.protocol)) return undefined;
    const isThisDocument = ["origin", "pathname", "search"].every((part) => url[part] === location[part]);
    if (isThisDocument) return undefined;
    const surface = path.slice(at).find((node) => node.hasAttribute("data-session-surface-id"));
    return { url: url.href, sessionId: surface?.getAttribute("data-session-surface-id") ?? null };
  };
  const routeClick = (event) => {
    const hasModifier = event.metaKey || event.ctrlKey || event.shiftKey || event.altKey;
    if (!event.isTrusted || event.button !== 0 || hasModifier) return;
    const link = webLink(elementsUnder(event));
    if (!link) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // The page doesn't see the click, and what is typed next is for the site.
    window.dispatchEvent(new CustomEvent("tidewell:browser:coming"));
    tell("tidewell:browser:link-route", link);
  };

  const WITHOUT_TEXT = /^(button|checkbox|color|file|hidden|image|radio|range|reset|submit)$/;
  const isTextField = (node) =>
    node.isContentEditable ||
    node instanceof HTMLTextAreaElement ||
    (node instanceof HTMLInputElement && !WITHOUT_TEXT.test(node.type));
  const isSelected = (node) => {
    const selection = getSelection();
    return String(selection) !== "" && selection.containsNode(node, true);
  };
  const routeContextMenu = (event) => {
    const path = elementsUnder(event);
    if (path.some((node) => node.hasAttribute("data-native-context-menu-editable"))) return;
    const isNative =
      path.some((node) => isTextField(node) || node instanceof HTMLImageElement) ||
      isSelected(event.composedPath()[0]);
    const link = isNative ? undefined : webLink(path);
    if (!isNative && !link) return;
    // An event that isn't cancelled here gets the desktop's own menu.
    event.stopImmediatePropagation();
    if (!link) return;
    event.preventDefault();
    tell("tidewell:browser:link-context-menu", { ...link, point: { x: event.clientX, y: event.clientY } });
  };

  /** The browser tab that has the keyboard. The page marks the surface of each tab with `data-browser-tab-id`. */
  let focusedTab = null;
  const tellFocus = (element) => {
    const tab = element?.closest?.("[data-browser-tab-id]")?.getAttribute("data-browser-tab-id") ?? null;
    if (tab === focusedTab) return;
    focusedTab = tab;
    tell("tidewell:browser:shortcut-focus", tab);
  };

  // These keys take the browser's shortcuts away, so the next holder of the keyboard must be reported again.
  const onLeavingKey = ({ key }) => {
    if (key === "Tab" || key === "Escape") focusedTab = undefined;
  };

  window.addEventListener("keydown", onLeavingKey, true);
  window.addEventListener("focusin", (event) => tellFocus(event.target), true);
  window.addEventListener("focusout", (event) => tellFocus(event.relatedTarget), true);
  window.addEventListener("click", routeClick, true);
  window.addEventListener("contextmenu", routeContextMenu, true);

  const WINDOW_EVENTS =
    "app:deep-links app:open-settings app:toggle-sidebar app:check-for-updates app:zoom " +
    "browser:bounds-invalidated browser:address browser:find browser:left browser:coming automation-runner:activity";
  for (const name of WINDOW_EVENTS.split(" ").map((event) => `tidewell:${event}`)) {
    on(name, (detail) => {
      // The page measures again after this event, and its answer must go through even if it is the same.
      if (name === "tidewell:browser:bounds-invalidated") lastGeometry = null;
      window.dispatchEvent(new CustomEvent(name, { detail }));
    });
  }

  const freeze = (value) => {
    if (typeof value !== "object" || value === null) return value;
    for (const inner of Object.values(value)) freeze(inner);
    return Object.freeze(value);
  };
  const show = (name, value) =>
    Object.defineProperty(globalThis, name, { value: freeze(value), enumerable: true });
  show("__TIDEWELL_DESKTOP__", bridge);
  show("__TIDEWELL_MEMORY__", { values: memory ?? {}, ...requests("memory", "keep") });
  if (switches.recoveryEvaluation) {
    const { evalSnapshot: snapshot } = requests("recovery", "evalSnapshot");
    show("__tidewellRecoveryControl", { snapshot, select: bridge.recovery.use });
  }
};
