// Puts the page together, and draws it anew when its state changes.
import { isShortcut, SHORTCUTS } from "@tidewell/types/shortcuts.ts";
import { render } from "preact";
import { ignoreHeldEnter, keepWriting, returnToComposer, turnToSite, watchFocus } from "./cards/focus.ts";
import { createControlSurface } from "./control.ts";
import { answerControlRequests } from "./control-requests.ts";
import { FileActions } from "./files/file-actions.ts";
import type { DesktopBridge } from "./host/bridge.ts";
import { createBrowserHost } from "./host/browser.ts";
import { createDesktopHost } from "./host/desktop.ts";
import { Attention } from "./model/attention.ts";
import { Automations } from "./model/automations.ts";
import { showBrand } from "./model/brand.ts";
import { Browser } from "./model/browser.ts";
import { ConnectLinks } from "./model/connect-links.ts";
import { followDeletions } from "./model/deletions.ts";
import { desktopStorage } from "./model/desktop-storage.ts";
import { followHistory } from "./model/history.ts";
import { showLastState } from "./model/last-state.ts";
import { createMemory, type Memory } from "./model/memory.ts";
import { createStore, NO_CONVERSATIONS, type Store } from "./model/state.ts";
import { createWorkbench, type Workbench } from "./model/workbench.ts";
import { Zoom } from "./model/zoom.ts";
import { rememberHealthyVersion } from "./settings/app/updates.tsx";
import { createSettings, followSettings } from "./settings/entry.ts";
import { followFailedAnswers } from "./settings/organisation/failed-answers.ts";
import { keepSignedIn, requireSignIn } from "./settings/organisation/required-sign-in.ts";
import { Terminals } from "./terminal/terminals.ts";
import { App, type AppProps } from "./view/app.tsx";
import { moveWorkingDots } from "./view/working-dots.ts";

// Never start inside a frame: another site could lay its own content over the page, and have the person click on what
// they don't see.
if (window === window.top) start();

function start(): void {
  const { __TIDEWELL_DESKTOP__: desktop, __TIDEWELL_MEMORY__: kept } = window;
  const host = desktop ? createDesktopHost(desktop) : createBrowserHost(window);
  // Screen readers read a page from its beginning, and take letters for commands meanwhile, unless its address names a
  // place in it.
  if (desktop) history.replaceState(history.state, "", "#message");
  const store = createStore();
  const onKept = (isKept: boolean) =>
    isKept === store.get().isForgetful && store.set({ isForgetful: !isKept });
  const memory = createMemory(kept ? desktopStorage(kept, onKept) : localStorage);
  const workbench = createWorkbench(host, store, memory);
  // A failure means that there is no server yet. The sign-in is checked again once there is one.
  const afterConnect = () => requireSignIn(settings).catch(() => {});
  const links = desktop && new ConnectLinks(desktop, store, sessionStorage, afterConnect);
  const ofWindow = createMemory(sessionStorage);
  const terminals = desktop && new Terminals(desktop.terminal, ofWindow);
  const files = desktop && new FileActions(desktop, store);
  const automations = desktop && new Automations(desktop, store);

  const settings = createSettings({
    appName: host.appName,
    store,
    workbench,
    memory,
    links,
    automations,
    desktop,
  });
  // If a sign-in is required, nothing may be shown before it.
  if (desktop && !desktop.meta.desktopBootstrap?.requireSignin) showLastState(store, memory);

  document.title = host.appName;
  const control = createControlSurface(store, workbench, automations);
  window.__tidewellControl = control;
  if (!desktop) {
    followHistory(store, workbench, memory);
    void answerControlRequests(control, () => workbench.connection.address);
  }
  if (links) window.addEventListener("tidewell:app:deep-links", ({ detail }) => void links.take(detail));
  if (desktop) followDesktop(desktop, memory);
  window.addEventListener("keydown", (event) => onKey(event, workbench, store));
  const browser = desktop && new Browser(desktop, store, memory);
  const { engineOf } = workbench;
  followDeletions(store, engineOf, workbench.conversations);
  watchFocus(document.body, ofWindow);
  moveWorkingDots();
  window.addEventListener("keydown", ignoreHeldEnter);
  window.addEventListener("mousedown", keepWriting);
  drawOnChange({
    appName: host.appName,
    store,
    workbench,
    memory,
    links,
    terminals,
    files,
    browser,
    settings,
  });
  followSettings(store);
  keepSignedIn(settings);
  followFailedAnswers(settings);
  rememberHealthyVersion(settings);
  automations?.watch();
  new Attention({
    store,
    memory,
    engineOf,
    notify: host.notify?.bind(host),
  }).watch();
  workbench.run();
}

/**
 * Returns the focus to the message field when the person has closed the built-in browser with a key. Applies the zoom
 * that was chosen in the app's menu, and the organisation's name and icon.
 */
function followDesktop(desktop: DesktopBridge, memory: Memory): void {
  const zoom = new Zoom((factor) => desktop.invokeDesktop("__setZoomFactor", factor), memory);
  const orWarn = (task: Promise<void>) => void task.catch((error) => console.warn(error));
  window.addEventListener("tidewell:browser:left", returnToComposer);
  window.addEventListener("tidewell:browser:coming", () => turnToSite(""));
  window.addEventListener("tidewell:app:zoom", ({ detail }) => orWarn(zoom.change(detail)));
  orWarn(zoom.restore());
  orWarn(showBrand(desktop));
}

function onKey(event: KeyboardEvent, workbench: Workbench, store: Store): void {
  if (isShortcut(event, SHORTCUTS.newConversation)) {
    event.preventDefault();
    // Not while the settings are open, as nobody would see the new conversation behind them.
    if (store.get().settings !== undefined) return;
    void workbench.conversations.open("");
    returnToComposer();
  }
  // If a menu is open, Escape only closes the menu.
  if (event.key === "Escape" && !event.isComposing && !document.querySelector(":popover-open")) {
    void workbench.conversations.stop();
  }
}

/** Draws the page after changes. Those that come together are drawn once. */
function drawOnChange(props: AppProps): void {
  const root = document.querySelector("#app");
  if (!root) return;
  let isDue = false;
  const draw = () => {
    isDue = false;
    render(<App {...props} state={props.store.get()} />, root);
  };
  props.store.subscribe(() => {
    if (isDue) return;
    isDue = true;
    queueMicrotask(draw);
  });
  try {
    draw();
  } catch (error) {
    // Begin without what was shown last, or no start would get any further.
    console.warn(error);
    props.store.set({ ...NO_CONVERSATIONS, workspaces: [], workspaceId: "" });
    render(null, root);
    draw();
  }
}
