// The first steps: who this process is, whether it is the only one, and the start of Chromium, which takes as long as
// everything else together. What they need loads quickly; the rest of the app loads meanwhile.
import { guardStandardOutputs } from "../../server/platform/log/stdout.ts";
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
  const shellIsReady = isOnlyInstance.then((isOnly) => (isOnly ? app.ready() : undefined));
  // Whoever waits for them is not loaded yet.
  isOnlyInstance.catch(() => {});
  shellIsReady.catch(() => {});
  return {
    installation,
    identity,
    app,
    isOnlyInstance,
    shellIsReady,
    hearLaunches(handler) {
      stopKeeping();
      app.on("second-instance", handler);
      early.forEach(handler);
    },
  };
}
