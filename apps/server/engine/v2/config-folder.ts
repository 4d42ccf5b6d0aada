// Which folder an engine reads its configuration from. Several servers on the same files have an engine each: what one
// of them tells its own, or takes back in the end, must not reach the other's.
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { ServerConfig } from "../../platform/model/types.ts";
import { hasLivingServer, readEngineRegistry } from "../process/registry.ts";
import { engineV2StateFolder } from "./cloud-skills.ts";

/** Of an engine that is alone when it starts. */
const COMMON = "config";
const ownFolder = (recordId: string) => `${COMMON}-${recordId}`;

/** The engine must be on record already: of two that start at the same time each then sees the other. */
export async function engineV2ConfigFolder(config: ServerConfig, recordId: string): Promise<string> {
  const isAlone = (await enginesInUse(config)).every((id) => id === recordId);
  return join(engineV2StateFolder(config), isAlone ? COMMON : ownFolder(recordId));
}

/** What killed servers have left holds keys that may have been deleted since. */
export async function removeLeftConfigurations(config: ServerConfig): Promise<void> {
  const state = engineV2StateFolder(config);
  const names: string[] = await readdir(state).catch(() => []);
  const inUse = (await enginesInUse(config)).map(ownFolder);
  if (inUse.every((name) => names.includes(name))) {
    await rm(join(state, COMMON, "opencode.json"), { force: true });
  }
  for (const name of names) {
    if (!name.startsWith(ownFolder("")) || inUse.includes(name)) continue;
    await rm(join(state, name), { recursive: true, force: true });
  }
}

/** The ids of their records. */
async function enginesInUse(config: ServerConfig): Promise<string[]> {
  return (await readEngineRegistry(config, "v2")).filter(hasLivingServer).map(({ id }) => id);
}
