// The life of the app: one instance for each profile, its start, messages of the system, and its end.
import { errorCode } from "@tidewell/base/errors.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import { nearestThere } from "@tidewell/server/core/disk-failure.ts";
import { bringForward } from "./app/main-window.ts";
import { createRendererCrashRecovery, runDetachedTask } from "./app/process-resilience.ts";
import type { Beginning } from "./begin.ts";
import { type Components, composeApp } from "./composition.ts";
import { ChromiumFailed, ChromiumMissing, openPartition } from "./shell/index.ts";
import { openWindow, startUp } from "./start-up.ts";

const STARTUP_FAILURE =
  "Velmora hit an unexpected startup error. Quit and reopen the app. If it continues, switch to a Stable build and " +
  "share the diagnostics with support.";

const CHROMIUM_ADVICE =
  "The app draws its window with Chromium. See whether that opens by itself. If it doesn't, install it again.";

/** Advice by the system's code for a file or folder that can't be used. */
const FAULTS = new Map([
  ["ENOSPC", "The disk is full: make room"],
  ["EDQUOT", "Your share of the disk is full: make room"],
  ["EROFS", "The disk can only be read: make it writable"],
  ["EACCES", "You may not read or write there: change the permissions"],
  ["EPERM", "You may not read or write there: change the permissions"],
  ["ENOTDIR", "It is not a folder: move away what stands there"],
  ["EEXIST", "It is not a folder: move away what stands there"],
  ["EISDIR", "It is a folder in the place of a file: move it away"],
]);

export async function runDesktop(beginning: Beginning): Promise<void> {
  performance.mark("program loaded");
  const components = await composeApp(beginning);
  const { app, quitSequencer } = components;
  app.on("before-quit", (notice) => quitSequencer.handleBeforeQuit(notice));
  app.on("will-quit", () => quitSequencer.handleWillQuit());
  app.quitOnSignals();
  if (beginning.profileError) return failToStart(components, beginning.profileError);
  const reopen = createRendererCrashRecovery({
    reload: () => openWindow(components).catch((error) => failToStart(components, error)),
    onRepeatedCrash: () => app.quit(),
  });
  app.on("window-all-closed", () => {
    // The browser was ended from outside. Open the window again, as the agent may be at work. A failed start is
    // reported elsewhere.
    if (openPartition("app", app).wasLost)
      void started.then(
        () => reopen({ reason: "the browser was ended from outside" }),
        () => {},
      );
    else if (process.platform !== "darwin") app.quit();
  });
  const started = finishFreshStart(components).then(() => {
    beginning.releaseProfile();
    return startUp(components, beginning.shellIsReady);
  });
  beginning.hearLaunches(({ argv }) =>
    runDetachedTask("focus second instance", async () => {
      // The app is just quitting, so it starts again afterwards.
      if (quitSequencer.phase() !== "idle") return app.relaunch({ args: argv.slice(1) });
      // Wait for the start, as the window may ask for things that are still being prepared.
      await started;
      await bringForward(await components.mainWindow.createMainWindow());
      components.deepLinks.queueDeepLinks(components.deepLinks.forwardedDeepLinks(argv));
    }),
  );
  await started.catch((error) => failToStart(components, error));
}

/** Finishes a fresh start. Must be called before Chromium opens the profile. */
function finishFreshStart({ maintenance }: Components): Promise<void> {
  return maintenance
    .finishFreshStart()
    .catch((error) => console.warn("[nuke] pending cleanup failed", error));
}

async function failToStart(components: Components, error: unknown): Promise<void> {
  const { app, desk, identity, quitSequencer, updates } = components;
  const known = explain(error, components);
  console.error("[desktop] startup failed:", known ?? error);
  // The app is quitting, which has stopped the page from loading. No box must delay that.
  if (quitSequencer.phase() !== "idle") return;
  const title = `${identity.appName} could not start`;
  const restorePrevious = known ? undefined : await updates.findPrevious().catch(() => undefined);
  const buttons = restorePrevious ? ["Restore previous version", "Quit"] : ["OK"];
  const show = (message: string, choices = ["OK"]) =>
    desk.messageBox({ type: "error", title, message, buttons: choices }).catch(() => undefined);
  const answer = await show(known ?? STARTUP_FAILURE, buttons);
  if (restorePrevious && answer === 0) {
    const restored = await restorePrevious();
    // The app quits and starts again by itself.
    if (restored.ok && restored.action === "install") return;
    if (!restored.ok) await show(restored.reason);
  }
  app.on("will-quit", () => app.exit(1));
  app.quit();
}

/** Explains the failure. Returns undefined if the person can't do anything about it. */
function explain(error: unknown, { app, identity }: Components): string | undefined {
  if (error instanceof ChromiumMissing) return error.message;
  if (error instanceof ChromiumFailed) return `${error.message}\n\n${CHROMIUM_ADVICE}`;
  const fault = FAULTS.get(errorCode(error) ?? "");
  const place = nearestThere(nonBlank(ensurePlainObject(error).path) ?? app.path("userData"));
  return fault && `${identity.appName} needs ${place} and can't use it. ${fault}, and start the app again.`;
}
