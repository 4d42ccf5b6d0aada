// The one window that shows the app's page: made when first needed, and again after it was closed.
import { sharedRun } from "@tidewell/base/concurrency.ts";
import { type AppWindow, createWindow, type Sender, type WindowHost } from "../shell/index.ts";
import { guardNavigation, type NavigationTargets } from "./main-window-navigation.ts";
import { createRendererCrashRecovery, runDetachedTask } from "./process-resilience.ts";

export interface MainWindowOptions extends NavigationTargets {
  host: WindowHost;
  pageUrl: string;
  /** The window's title. The page has no say in it. */
  title(): string;
  /** The icon for a new window, as `createWindow` takes it. */
  icon(): Promise<string | Uint8Array | undefined>;
  /** Gives a new window its bridge, before its page is loaded. */
  connect(window: AppWindow): void;
  /** Asked when the person closes the window: whether websites may lose what was entered there. */
  mayLeavePages(): Promise<boolean>;
  /** Asked after that: whether the agent may be interrupted. */
  mayClose(): Promise<boolean>;
  onPageLoaded(): void;
  quitInProgress(): boolean;
  onRepeatedCrash(reason: string): void;
}

export interface MainWindow {
  /** Returns the existing window at once, or a new one when its page has loaded. */
  createMainWindow(): Promise<AppWindow>;
  current(): AppWindow | undefined;
  /** Takes "light" or "dark". Any other text means the system's theme. */
  applyNativeTheme(mode: string): Promise<true>;
}

export const MAIN_WINDOW_SIZE = { width: 1180, height: 820 };

export function createMainWindowKeeper(options: MainWindowOptions): MainWindow {
  let current: AppWindow | undefined;
  let theme: "system" | "light" | "dark" = "system";

  const create = sharedRun(async (): Promise<AppWindow> => {
    const icon = await options.icon();
    const window = await createWindow({
      host: options.host,
      title: options.title(),
      icon,
      ...MAIN_WINDOW_SIZE,
    });
    performance.mark("window made");
    if (window.destroyed) throw new Error("The window was closed");
    current = window;
    window.on("closed", () => {
      current = undefined;
    });
    if (theme !== "system") await window.setTheme(theme);
    window.on("close-wish", () =>
      runDetachedTask("close the window", async () => {
        if ((await options.mayLeavePages()) && (await options.mayClose())) await window.close();
      }),
    );
    options.connect(window);
    guardNavigation(window, options);
    recoverFromCrashes(window, options);
    window.page.on("loaded", options.onPageLoaded);
    try {
      await window.page.load(options.pageUrl);
    } finally {
      // Show the window even after a failure: nobody could close a window that can't be seen.
      if (!window.destroyed) await window.show();
      performance.mark("window shown");
    }
    return window;
  });

  return {
    current: () => current,
    createMainWindow: async () => {
      if (current) return current;
      if (options.quitInProgress()) throw new Error("The app is closing");
      return create();
    },
    applyNativeTheme: async (mode) => {
      theme = mode === "light" || mode === "dark" ? mode : "system";
      await current?.setTheme(theme);
      return true;
    },
  };
}

/** Brings the window before the user, wherever it is. */
export async function bringForward(window: AppWindow): Promise<void> {
  if (window.destroyed) return;
  if ((await window.state()) === "minimized") await window.restore();
  await window.focus();
}

/** Whether a request comes from the window's page itself, not from a frame within it. */
export function isAskedBy(window: AppWindow | undefined, sender: Sender): boolean {
  return window !== undefined && sender.window === window && sender.frame === window.page.mainFrame;
}

function recoverFromCrashes(window: AppWindow, options: MainWindowOptions): void {
  const { page } = window;
  const recover = createRendererCrashRecovery({
    reload: async () => {
      const { focused } = window;
      // A crashed page takes no scripts: reloaded at once, it would remember only what it did at its last load. So an
      // empty document brings it back to life first.
      await page.send("Page.navigate", { url: "about:blank" });
      await page.run("0").catch(() => {});
      // The browser has taken the keys from the crashed page. Give them back before the long load: afterwards, the person
      // may have turned to another window.
      if (focused) await window.focus();
      await page.load(options.pageUrl);
      // "Back" must not lead to the empty document.
      await page.send("Page.resetNavigationHistory");
    },
    onRepeatedCrash: ({ reason }) => options.onRepeatedCrash(reason || "unknown reason"),
  });
  page.on("crashed", (details) => {
    if (!options.quitInProgress()) recover(details);
  });
}
