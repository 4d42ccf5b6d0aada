// The app's first steps: its identity, the check for a running instance, and the start of Chromium, which takes as long
// as all the rest. This code loads quickly. The rest of the app loads while Chromium starts.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { endWithoutThreads } from "@tidewell/base/process-end.ts";
import { readPlacesFromHome } from "@tidewell/paths";
import { guardStandardOutputs } from "@tidewell/server/platform/log/stdout.ts";
import { processBlankSlateProfile } from "./app/blank-slate-profile.ts";
import { type Identity, resolveIdentity } from "./app/identity.ts";
import { type Installation, readInstallation } from "./app/installation.ts";
import { prepareShell } from "./app/prepare-shell.ts";
import { installSocketTypeOfServiceGuard } from "./app/process-resilience.ts";
import { PENDING_NUKE_FILENAME, settingsFolder } from "./maintenance/nuke/pending-file-name.ts";
import { type App, installCallTrace, type Launch } from "./shell/index.ts";

export interface Beginning {
  installation: Installation;
  identity: Identity;
  app: App;
  /** Set if the profile's folder can't be used. Nothing was started then. */
  profileError: unknown;
  /** Settles when Chromium runs. Fails if Chromium isn't installed. */
  shellIsReady: Promise<void>;
  /** Lets Chromium start after a fresh start was finished. Without a pending one, Chromium has started already. */
  releaseProfile(): void;
  /** Calls the handler for other starts on this profile, even for those that came before this call. */
  hearLaunches(handler: (launch: Launch) => void): void;
}

/** Returns undefined if another process holds this profile. That process has then got this start's command line. */
export async function beginApp(env = process.env): Promise<Beginning | undefined> {
  guardStandardOutputs();
  endWithoutThreads();
  installSocketTypeOfServiceGuard();
  readPlacesFromHome(env);
  const installation = readInstallation();
  const identity = resolveIdentity(installation, processBlankSlateProfile, env);
  if (env.VELMORA_BROWSER_TRACE === "1") installCallTrace();
  const app = prepareShell(installation, identity, env);
  const early: Launch[] = [];
  const stopKeeping = app.on("second-instance", (launch) => void early.push(launch));
  const beginning: Beginning = {
    installation,
    identity,
    app,
    profileError: undefined,
    shellIsReady: Promise.resolve(),
    releaseProfile() {},
    hearLaunches(handler) {
      stopKeeping();
      app.on("second-instance", handler);
      early.forEach(handler);
    },
  };
  try {
    if (!(await app.requestSingleInstanceLock())) return leaveToOtherInstance(app, identity);
  } catch (error) {
    return { ...beginning, profileError: error };
  }
  if (isToBeCleared(app)) {
    const released = new Promise<void>((resolve) => {
      beginning.releaseProfile = resolve;
    });
    beginning.shellIsReady = released.then(() => app.ready());
  } else {
    beginning.shellIsReady = app.ready();
  }
  // A failure is handled later, by a part of the app that is still loading.
  beginning.shellIsReady.catch(() => {});
  return beginning;
}

/** Whether a fresh start must still empty the profile, which isn't possible while Chromium runs. */
function isToBeCleared(app: App): boolean {
  return [app.path("userData"), settingsFolder()].some((folder) =>
    existsSync(join(folder, PENDING_NUKE_FILENAME)),
  );
}

function leaveToOtherInstance(app: App, { isDevMode, appName }: Identity): undefined {
  if (!isDevMode || app.isPackaged) {
    console.error(`${appName} is open already; its window comes to the front.`);
    app.exit(0);
    return;
  }
  console.error("[tidewell] Another Velmora dev instance already holds this profile directory:");
  console.error(`  ${app.path("userData")}`);
  console.error("[tidewell] This one exits, so that its DevTools port is free again.");
  console.error("[tidewell] Set TIDEWELL_DEV_PROFILE=auto to run this copy with a profile of its own.");
  app.exit(1);
}
