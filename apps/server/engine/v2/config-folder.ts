// Chooses the folder from which an engine reads its configuration. Several servers that share their files have an
// engine each. A change for one engine must not reach the others.
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { ServerConfig } from "../../platform/model/types.ts";
import { hasLivingServer, readEngineRegistry } from "../process/registry.ts";
import { cloudSkillsFolder, engineV2StateFolder } from "./cloud-skills.ts";

/** The folder of an engine that is the only one when it starts. */
const COMMON = "config";
const ownFolder = (recordId: string) => `${COMMON}-${recordId}`;

/** Returns the engine's folder. Record the engine first: if two start at the same time, each must see the other. */
export async function engineV2ConfigFolder(config: ServerConfig, recordId: string): Promise<string> {
  const isAlone = (await enginesInUse(config)).every((id) => id === recordId);
  return join(engineV2StateFolder(config), isAlone ? COMMON : ownFolder(recordId));
}

/**
 * Removes configurations that killed servers have left. They hold keys that may have been deleted since, and an
 * organisation's skills.
 */
export async function removeLeftConfigurations(config: ServerConfig): Promise<void> {
  const state = engineV2StateFolder(config);
  const skills = cloudSkillsFolder(config);
  // List the folders before the engines. Otherwise the folder of an engine that is just starting would look abandoned.
  const configFolders = await namesIn(state);
  const skillFolders = await namesIn(skills);
  const engines = await enginesInUse(config);
  const left = [
    ...configFolders
      .filter((name) => name.startsWith(ownFolder("")) && !engines.map(ownFolder).includes(name))
      .map((name) => join(state, name)),
    ...skillFolders.filter((name) => !engines.includes(name)).map((name) => join(skills, name)),
  ];
  // An engine without its own folder reads the common one.
  const isCommonInUse = engines.some((id) => !configFolders.includes(ownFolder(id)));
  if (!isCommonInUse) left.push(join(state, COMMON, "opencode.json"));
  for (const path of left) await rm(path, { recursive: true, force: true });
}

function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}

/** Returns the record ids of all engines whose server is alive. */
async function enginesInUse(config: ServerConfig): Promise<string[]> {
  return (await readEngineRegistry(config, "v2")).filter(hasLivingServer).map(({ id }) => id);
}
