// Engine processes that nobody stops in order: those of earlier runs, and our own when time is up.
import { resolveServerConfig } from "../../server/core/config.ts";
import {
  type EngineTrace,
  killEngines,
  matchesEngineRecord,
  reapOrphanEngineInstances,
} from "../../server/engine/process/orphans.ts";
import { describeProcess } from "../../server/engine/process/process-description.ts";
import { readEngineRegistry } from "../../server/engine/process/registry.ts";
import { engineV2StateFolder } from "../../server/engine/v2/cloud-skills.ts";
import { endLeftEnginesV2, tracedEnginesV2 } from "../../server/engine/v2/left-engines.ts";
import { processAlive } from "../../server/platform/base/process-alive.ts";

const KILL_WAIT_MS = 1000;

/** Ends the engines whose server is gone; answers how many there were. */
export async function reapLeftEngines(): Promise<number> {
  const config = await resolveServerConfig({ workspaces: [] });
  const { killed } = await reapOrphanEngineInstances(config);
  return killed.length + (await endLeftEnginesV2(engineV2StateFolder(config)));
}

/** Kills the engines that this process has started, each only while its command line is that of an engine. */
export async function killOwnEngines(): Promise<void> {
  const config = await resolveServerConfig({ workspaces: [] });
  const traces: EngineTrace[] = [
    ...(await readEngineRegistry(config)),
    ...(await tracedEnginesV2(engineV2StateFolder(config))),
  ];
  const own = traces.filter(({ ownerPid, pid }) => ownerPid === process.pid && processAlive(pid));
  const verified = await Promise.all(
    own.map(async (trace) => {
      const description = await describeProcess(trace.pid);
      return description && matchesEngineRecord(description, trace) ? [trace.pid] : [];
    }),
  );
  await killEngines(verified.flat(), KILL_WAIT_MS);
}
