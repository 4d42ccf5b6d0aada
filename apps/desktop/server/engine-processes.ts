// Ends engine processes that nobody stops in order: those of earlier runs, and our own when time is up.

import { processAlive } from "@tidewell/base/process-alive.ts";
import { resolveServerConfig } from "@tidewell/server/core/config.ts";
import {
  killEngines,
  matchesEngineRecord,
  reapOrphanEngineInstances,
} from "@tidewell/server/engine/process/orphans.ts";
import { describeProcess } from "@tidewell/server/engine/process/process-description.ts";
import {
  type EngineRegistryRecord,
  hasLivingServer,
  readEngineRegistry,
} from "@tidewell/server/engine/process/registry.ts";
import { terminateVerified } from "./win-process.ts";

const KILL_WAIT_MS = 1000;

/** Ends the engines whose server is gone. Returns how many there were. */
export async function reapLeftEngines(): Promise<number> {
  const config = await resolveServerConfig({ workspaces: [] });
  const { killed } = await reapOrphanEngineInstances(config);
  return killed.length + (await reapOrphanEngineInstances(config, { engine: "v2" })).killed.length;
}

/** Returns the process ids of other servers that work on the same files with an engine of their own. */
export async function findOtherServers(): Promise<number[]> {
  const records = await recordedEngines();
  const others = await provenEngines(
    records.filter((record) => record.ownerPid !== process.pid && hasLivingServer(record)),
  );
  return [...new Set(others.map(({ ownerPid }) => ownerPid))];
}

/** Kills the engines that this process has started. Each must still have the command line of an engine. */
export async function killOwnEngines(): Promise<void> {
  const own = (await recordedEngines()).filter(
    ({ ownerPid, pid }) => ownerPid === process.pid && pid !== ownerPid && processAlive(pid),
  );
  if (process.platform === "win32") {
    for (const { pid, bin, startedAt } of own) {
      terminateVerified({ pid, expectedPath: bin, startedAtMs: startedAt });
    }
    return;
  }
  const verified = await provenEngines(own);
  await killEngines(
    verified.map(({ pid }) => pid),
    KILL_WAIT_MS,
  );
}

async function recordedEngines(): Promise<EngineRegistryRecord[]> {
  const config = await resolveServerConfig({ workspaces: [] });
  return [...(await readEngineRegistry(config)), ...(await readEngineRegistry(config, "v2"))];
}

/** Returns the records whose process is still the recorded one. */
async function provenEngines(records: EngineRegistryRecord[]): Promise<EngineRegistryRecord[]> {
  const proven = await Promise.all(
    records.map(async (record) => {
      const description = await describeProcess(record.pid);
      return description && matchesEngineRecord(description, record) ? [record] : [];
    }),
  );
  return proven.flat();
}
