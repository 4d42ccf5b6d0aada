// Which folder an engine reads its configuration from. Several servers on the same files have an engine each: what one
// of them tells its own, or takes back in the end, must not reach the other's.
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { ServerConfig } from "../../platform/model/types.ts";
import { hasLivingServer, readEngineRegistry } from "../process/registry.ts";
import { cloudSkillsFolder, engineV2StateFolder } from "./cloud-skills.ts";

/** Of an engine that is alone when it starts. */
const COMMON = "config";
const ownFolder = (recordId: string) => `${COMMON}-${recordId}`;

/** The engine must be on record already: of two that start at the same time each then sees the other. */
export async function engineV2ConfigFolder(config: ServerConfig, recordId: string): Promise<string> {
  const isAlone = (await enginesInUse(config)).every((id) => id === recordId);
  return join(engineV2StateFolder(config), isAlone ? COMMON : ownFolder(recordId));
}

/** What killed servers have left holds keys that may have been deleted since, and skills of an organisation. */
export async function removeLeftConfigurations(config: ServerConfig): Promise<void> {
  const state = engineV2StateFolder(config);
  const names = await namesIn(state);
  const engines = await enginesInUse(config);
  const inUse = engines.map(ownFolder);
  if (inUse.every((name) => names.includes(name))) {
    await rm(join(state, COMMON, "opencode.json"), { force: true });
  }
  for (const name of names) {
    if (!name.startsWith(ownFolder("")) || inUse.includes(name)) continue;
    await rm(join(state, name), { recursive: true, force: true });
  }
  const skills = cloudSkillsFolder(config);
  for (const name of await namesIn(skills)) {
    if (!engines.includes(name)) await rm(join(skills, name), { recursive: true, force: true });
  }
}

function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}

/** The ids of their records. */
async function enginesInUse(config: ServerConfig): Promise<string[]> {
  return (await readEngineRegistry(config, "v2")).filter(hasLivingServer).map(({ id }) => id);
}
