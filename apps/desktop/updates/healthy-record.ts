// The last two versions that have started well.
import { join } from "node:path";
import { changeFile, jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { Flavor, UpdatedApp } from "./channels.ts";
import { stableVersion } from "./versions.ts";

/**
 * The previous version is the one recorded before, not the lower one: after a step back from 2.1.0
 * to 2.0.0, it is 2.1.0.
 */
export interface RecoveryState {
  distribution: Flavor;
  currentVersion: string;
  previousVersion: string | null;
  writtenAt: string;
}

export interface KnownVersions {
  currentVersion: string | null;
  previousVersion: string | null;
}

type Owner = Pick<UpdatedApp, "userData" | "distribution">;

/** Reads the versions. A record of another distribution doesn't count. */
export async function readRecoveryState(app: Owner): Promise<KnownVersions> {
  // A read that fails counts as empty text and so as a record without versions, which lets a first
  // start go on.
  const text = await readBoundedRegularTextFile(pathOf(app), { maxBytes: 65_536 }).catch(() => "");
  const stored = ensurePlainObject(parseJsonOrNothing(text));
  // After a change of distribution both versions read as null, so the next healthy start begins a
  // new record without a previous version.
  const isOurs = stored.distribution === app.distribution;
  return {
    currentVersion: isOurs ? stableVersion(stored.currentVersion) : null,
    previousVersion: isOurs ? stableVersion(stored.previousVersion) : null,
  };
}

export async function recordHealthyVersion(app: Owner, rawVersion: unknown): Promise<RecoveryState> {
  const version = stableVersion(rawVersion);
  if (!version) throw new Error("Healthy app version must use the stable x.y.z format.");
  // The record is read inside the change because the new previous version derives from it. Read
  // earlier, it could miss what another call has written since.
  return changeFile(pathOf(app), async () => {
    const before = await readRecoveryState(app);
    // Each start may record the same version again, and that must not push out the one before.
    // With 2.1.0 and 2.0.0 on record, 2.1.0 leaves both as they are, while 2.2.0 turns them into
    // 2.2.0 and 2.1.0.
    const isNew = before.currentVersion !== null && before.currentVersion !== version;
    const state = {
      distribution: app.distribution,
      currentVersion: version,
      previousVersion: isNew ? before.currentVersion : before.previousVersion,
      writtenAt: new Date().toISOString(),
    };
    await writeFileAtomic(pathOf(app), jsonFileText(state));
    return state;
  });
}

/**
 * Returns the installed version and the healthy one before it. If the installed version has not started well yet, the
 * one before it is the last that was recorded.
 */
export function recoveryVersionMarkers(installedVersion: string, known: KnownVersions): KnownVersions {
  const currentVersion = stableVersion(installedVersion);
  // With 2.1.0 and 2.0.0 on record, an installed 2.2.0 has 2.1.0 before it, and an installed 2.1.0
  // has 2.0.0. Nothing is written here.
  const isOther = known.currentVersion !== null && known.currentVersion !== currentVersion;
  return { currentVersion, previousVersion: isOther ? known.currentVersion : known.previousVersion };
}

function pathOf({ userData }: Owner): string {
  return join(userData, "app-recovery.v1.json");
}
