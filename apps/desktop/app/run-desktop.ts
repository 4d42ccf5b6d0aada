// The life of the app: one instance for each profile, its start, what the system tells it, its end.
import { type Components, composeApp } from "../composition.ts";
import { ChromiumMissing } from "../shell/index.ts";
import { bringForward } from "./main-window.ts";
import { runDetachedTask } from "./process-resilience.ts";
import { startUp } from "./start-up.ts";

const STARTUP_FAILURE =
  "Velmora hit an unexpected startup error. Quit and reopen the app. If it continues, switch to a Stable build and " +
  "share the diagnostics with support.";

export async function runDesktop(): Promise<void> {
  const components = await composeApp();
  const { app, quitSequencer } = components;
  try {
    if (!(await app.requestSingleInstanceLock())) return leaveToOtherInstance(components);
  } catch (error) {
    // The profile's folder can't be used.
    return failToStart(components, error);
  }
  app.on("before-quit", (notice) => quitSequencer.handleBeforeQuit(notice));
  app.on("will-quit", () => quitSequencer.handleWillQuit());
  app.on("window-all-closed", () => {
    if (process.platform !== "darwin") app.quit();
  });
  const started = app.ready().then(() => startUp(components));
  app.on("second-instance", ({ argv }) =>
    runDetachedTask("focus second instance", async () => {
      // Whoever opens the app while it closes wants it open.
      if (quitSequencer.phase() !== "idle") return app.relaunch({ args: argv.slice(1) });
      // Until then the window could ask for what is not prepared.
      await started;
      await bringForward(await components.mainWindow.createMainWindow());
      components.deepLinks.queueDeepLinks(components.deepLinks.forwardedDeepLinks(argv));
    }),
  );
  await started.catch((error) => failToStart(components, error));
}

/** That one has been handed this start's command line. */
function leaveToOtherInstance({ app, identity }: Components): void {
  if (!identity.isDevMode || app.isPackaged) {
    app.exit(0);
    return;
  }
  console.error("[tidewell] Another Velmora dev instance already holds this profile directory:");
  console.error(`  ${app.path("userData")}`);
  console.error("[tidewell] This one exits, so that its DevTools port is free again.");
  console.error("[tidewell] Set TIDEWELL_DEV_PROFILE=auto to run this copy with a profile of its own.");
  app.exit(1);
}

async function failToStart(components: Components, error: unknown): Promise<void> {
  console.error("[desktop] startup failed", error);
  const { app, identity, quitSequencer, showError } = components;
  // A quit ends the loading of the page, and must not be held up by a box.
  if (quitSequencer.phase() !== "idle") return;
  const reason = error instanceof ChromiumMissing ? error.message : STARTUP_FAILURE;
  await showError(`${identity.appName} could not start`, reason).catch(() => {});
  app.on("will-quit", () => app.exit(1));
  app.quit();
}
