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
  const skills = cloudSkillsFolder(config);
  // Listed before the engines are: a folder that a new engine makes meanwhile is not taken for a left one.
  const configFolders = await namesIn(state);
  const skillFolders = await namesIn(skills);
  const engines = await enginesInUse(config);
  const left = [
    ...configFolders
      .filter((name) => name.startsWith(ownFolder("")) && !engines.map(ownFolder).includes(name))
      .map((name) => join(state, name)),
    ...skillFolders.filter((name) => !engines.includes(name)).map((name) => join(skills, name)),
  ];
  // An engine without a folder of its own reads the common one.
  const isCommonInUse = engines.some((id) => !configFolders.includes(ownFolder(id)));
  if (!isCommonInUse) left.push(join(state, COMMON, "opencode.json"));
  for (const path of left) await rm(path, { recursive: true, force: true });
}

function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}

/** The ids of their records. */
async function enginesInUse(config: ServerConfig): Promise<string[]> {
  return (await readEngineRegistry(config, "v2")).filter(hasLivingServer).map(({ id }) => id);
}
