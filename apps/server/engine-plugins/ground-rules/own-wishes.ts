// Lets no folder's settings allow what the person wants to be asked about, or has forbidden. In the engine, a folder's
// rules come after the person's own.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { ensurePlainObject, isRecord, type JsonRecord, mergeConfigObjects } from "@tidewell/base/values.ts";
import { globalEngineConfigEnabled, globalOpencodeConfigDir } from "@tidewell/paths";
import { readOwnEngineSettings } from "../../engine/configuration/own-settings.ts";
import { rulesFromPermissionConfig } from "../../workspace/permissions/effective-permissions.ts";
import { heldToWishes, USUAL_RULES, wishesOf } from "../../workspace/permissions/own-wishes.ts";
import { keepNarrowerRules } from "./run-mode-rules.ts";

export function keepOwnWishes(config: JsonRecord): void {
  // Without one file for all workspaces, the folder's file holds what the person has chosen for it.
  if (!globalEngineConfigEnabled()) return;
  const own = readOwnEngineSettings().reduce(mergeConfigObjects, {});
  keepNarrowerRules(own);
  const wishes = wishesOf(own.permission);
  const held = heldToWishes(config.permission, wishes, USUAL_RULES);
  if (held !== undefined) config.permission = held;
  for (const [name, agent] of Object.entries(ensurePlainObject(config.agent))) {
    if (!isRecord(agent) || agent.permission === undefined || hasOwnFile(name)) continue;
    const { permission } = ensurePlainObject(ensurePlainObject(own.agent)[name]);
    agent.permission = heldToWishes(agent.permission, [...wishes, ...rulesFromPermissionConfig(permission)]);
  }
}

/** Whether the person has written the agent for all folders. */
function hasOwnFile(agent: string): boolean {
  return ["agent", "agents"].some((folder) =>
    existsSync(join(globalOpencodeConfigDir(), folder, `${agent}.md`)),
  );
}
