// Gives the updates what they need of this copy of the app: its facts, its folders, and the client that replaces its
// file.
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { externalFetch } from "@tidewell/base/transports.ts";
import { nonBlank } from "@tidewell/base/values.ts";
import type { Identity } from "../app/identity.ts";
import type { Installation } from "../app/installation.ts";
import { openPath } from "../files/launch/open-files.ts";
import { type App, createSelfUpdate, type Desk, presentPlace, type UpdateProgress } from "../shell/index.ts";
import { updaterFeedUrl } from "./channels.ts";
import { createUpdates } from "./index.ts";
import { compareVersions } from "./versions.ts";

export interface AppUpdateNeeds {
  app: App;
  identity: Identity;
  installation: Installation;
  desk: Desk;
  tellProgress(progress: UpdateProgress): void;
  mayEnd(): Promise<boolean>;
}

const UNPACK_MS = 10 * 60_000;

export function createAppUpdates(needs: AppUpdateNeeds) {
  const { app, identity, installation, desk, tellProgress, mayEnd } = needs;
  return createUpdates({
    app: {
      userData: app.path("userData"),
      home: app.path("home"),
      version: app.version,
      isPackaged: app.isPackaged,
      platform: process.platform,
      arch: process.arch,
      distribution: identity.distribution.flavor,
      recoveryFeed: updaterFeedUrl("stable"),
    },
    async loadUpdateClient() {
      const { isOneFile, launcher } = installation;
      if (!isOneFile || !launcher) return undefined;
      return createSelfUpdate({
        app,
        programFile: presentPlace(launcher),
        fetch: externalFetch,
        isOlder: (version) => compareVersions(version, app.version) === -1,
        prepare: unpack,
      });
    },
    fetch: externalFetch,
    openFile: (path) => openPath(desk, path),
    tellProgress,
    mayEnd,
  });
}

/** Unpacks the new version before it is installed. If the disk is full, the old version is still in place. */
async function unpack(file: string): Promise<void> {
  try {
    await promisify(execFile)("/bin/sh", [file, "--unpack"], { timeout: UNPACK_MS });
  } catch (error) {
    // The launcher prints the reason in words for people.
    const said = error instanceof Error && "stderr" in error && nonBlank(error.stderr);
    throw said ? new Error(said) : error;
  }
}
