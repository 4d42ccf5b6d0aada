// The life of the app: one instance for each profile, its start, what the system tells it, its end.
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { bringForward } from "./app/main-window.ts";
import { createRendererCrashRecovery, runDetachedTask } from "./app/process-resilience.ts";
import type { Beginning } from "./begin.ts";
import { type Components, composeApp } from "./composition.ts";
import { ChromiumMissing, openPartition } from "./shell/index.ts";
import { openWindow, startUp } from "./start-up.ts";

const STARTUP_FAILURE =
  "Velmora hit an unexpected startup error. Quit and reopen the app. If it continues, switch to a Stable build and " +
  "share the diagnostics with support.";

/** What the system says of a folder that can't be written to. */
const FOLDER_FAULTS = new Map([
  ["ENOSPC", "The disk is full."],
  ["EDQUOT", "Your share of the disk is full."],
  ["EROFS", "The disk can only be read."],
  ["EACCES", "This user may not write there."],
  ["EPERM", "This user may not write there."],
  ["ENOTDIR", "It is not a folder."],
  ["EEXIST", "It is not a folder."],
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
    // Ended from outside, but the agent may be at work: the window comes back. A failed start reports itself.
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
      // Opened again while it quits: it starts anew afterwards.
      if (quitSequencer.phase() !== "idle") return app.relaunch({ args: argv.slice(1) });
      // The window may ask for things that the start still prepares.
      await started;
      await bringForward(await components.mainWindow.createMainWindow());
      components.deepLinks.queueDeepLinks(components.deepLinks.forwardedDeepLinks(argv));
    }),
  );
  await started.catch((error) => failToStart(components, error));
}

/** To be called before Chromium opens the profile. */
function finishFreshStart({ maintenance }: Components): Promise<void> {
  return maintenance
    .finishFreshStart()
    .catch((error) => console.warn("[nuke] pending cleanup failed", error));
}

async function failToStart(components: Components, error: unknown): Promise<void> {
  console.error("[desktop] startup failed", error);
  const { app, identity, quitSequencer, showError } = components;
  // A quit ends the loading of the page, and must not be held up by a box.
  if (quitSequencer.phase() !== "idle") return;
  await showError(`${identity.appName} could not start`, explain(error, components)).catch(() => {});
  app.on("will-quit", () => app.exit(1));
  app.quit();
}

function explain(error: unknown, { app, identity }: Components): string {
  if (error instanceof ChromiumMissing) return error.message;
  const fault = FOLDER_FAULTS.get(errorCode(error) ?? "");
  if (!fault) return STARTUP_FAILURE;
  const folder = app.path("userData");
  return `${identity.appName} can't keep its files in ${folder}. ${fault}\n\n${errorMessage(error)}`;
}
