// The first steps: who this process is, whether it is the only one, and the start of Chromium, which takes as long as
// everything else together. What they need loads quickly; the rest of the app loads meanwhile.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { guardStandardOutputs } from "../../server/platform/log/stdout.ts";
import { PENDING_NUKE_FILENAME, settingsFolder } from "../maintenance/nuke/pending-file-name.ts";
import { type App, installCallTrace, type Launch } from "../shell/index.ts";
import { processBlankSlateProfile } from "./blank-slate-profile.ts";
import { type Identity, resolveIdentity } from "./identity.ts";
import { type Installation, readInstallation } from "./installation.ts";
import { prepareShell } from "./prepare-shell.ts";
import { installSocketTypeOfServiceGuard } from "./process-resilience.ts";

export interface Beginning {
  installation: Installation;
  identity: Identity;
  app: App;
  /** False when another process holds this profile. Fails when the profile's folder can't be used. */
  isOnlyInstance: Promise<boolean>;
  /** Fails when there is no Chromium. */
  shellIsReady: Promise<void>;
  /** Chromium waits for it while a fresh start has still to be finished. */
  releaseProfile(): void;
  /** Other starts on this profile, those included that came before anybody could ask. */
  hearLaunches(handler: (launch: Launch) => void): void;
}

export async function beginApp(env = process.env): Promise<Beginning> {
  guardStandardOutputs();
  installSocketTypeOfServiceGuard();
  const installation = readInstallation();
  const identity = resolveIdentity(installation, processBlankSlateProfile, env);
  if (env.VELMORA_BROWSER_TRACE === "1") installCallTrace();
  const app = await prepareShell(installation, identity, env);
  const early: Launch[] = [];
  const stopKeeping = app.on("second-instance", (launch) => void early.push(launch));
  const isOnlyInstance = app.requestSingleInstanceLock();
  let releaseProfile = () => {};
  const profileIsFree = new Promise<void>((resolve) => {
    releaseProfile = resolve;
    const isToBeCleared = [app.path("userData"), settingsFolder()].some((folder) =>
      existsSync(join(folder, PENDING_NUKE_FILENAME)),
    );
    if (!isToBeCleared) resolve();
  });
  const shellIsReady = isOnlyInstance.then(async (isOnly) => {
    if (!isOnly) return;
    await profileIsFree;
    await app.ready();
  });
  // Whoever waits for them is not loaded yet.
  isOnlyInstance.catch(() => {});
  shellIsReady.catch(() => {});
  return {
    installation,
    identity,
    app,
    isOnlyInstance,
    shellIsReady,
    releaseProfile,
    hearLaunches(handler) {
      stopKeeping();
      app.on("second-instance", handler);
      early.forEach(handler);
    },
  };
}
