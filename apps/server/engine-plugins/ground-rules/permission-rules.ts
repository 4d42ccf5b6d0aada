// Has the stricter rule hold wherever the person and a folder say different things. In the engine, a folder's rules
// come after the person's own, and undo them.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir, resolveWorkspaceOpencodeConfigPath } from "@tidewell/paths";
import { readOwnEngineSettings } from "../../engine/configuration/own-settings.ts";
import type { PermissionRule } from "../../platform/model/permissions.ts";
import { agentsIn } from "../../workspace/permissions/agent-files.ts";
import {
  readAuthorizedFoldersFromOpencodeConfig,
  rulesWithinFolders,
} from "../../workspace/permissions/authorized-folders.ts";
import {
  type HeldGroup,
  heldRules,
  ofAgent,
  type Parties,
  partiesOf,
  rulesIn,
} from "../../workspace/permissions/held-rules.ts";
import { type EngineFolder, settingsOfFolder } from "./folder-settings.ts";
import { serverSettings } from "./organisation-limits.ts";

export function keepStricterRules(config: JsonRecord, folder: EngineFolder): void {
  const agents = ensurePlainObject(config.agent);
  const held = heldRules(partiesIn(config, folder), Object.keys(agents));
  if (!held) return;
  config.permission = blockOf(held.forAll);
  for (const [name, rules] of held.agents) {
    agents[name] = { ...ensurePlainObject(agents[name]), permission: blockOf(rules) };
  }
  config.agent = agents;
}

function partiesIn(config: JsonRecord, folder: EngineFolder): Parties {
  const settings = readOwnEngineSettings();
  const { folders } = readAuthorizedFoldersFromOpencodeConfig(serverSettings());
  const within = rulesWithinFolders(folders, settings.flatMap(rulesIn));
  const own = [
    ...settings,
    ...within.map(({ pattern, action }) => ({ permission: { external_directory: { [pattern]: action } } })),
    ...agentsIn(globalOpencodeConfigDir()),
  ];
  const files = settingsOfFolder(folder);
  const known = [...own, ...files.map(({ settings }) => settings)];
  const found = unknownRules(config, known).map((settings) => ({ path: "", settings }));
  return partiesOf(own, [...files, ...found], resolveWorkspaceOpencodeConfigPath(folder.directory));
}

/** Returns the rules that the engine has found elsewhere, such as in a folder that only it has looked into. */
function unknownRules(config: JsonRecord, known: readonly JsonRecord[]): JsonRecord[] {
  const texts = new Set(known.flatMap(singleRules).map((rule) => JSON.stringify(rule)));
  return singleRules(config).filter((rule) => !texts.has(JSON.stringify(rule)));
}

/** Returns each rule in settings of its own. */
function singleRules(settings: JsonRecord): JsonRecord[] {
  const alone = ({ permission, pattern, action }: PermissionRule) => ({
    permission: { [permission]: { [pattern]: action } },
  });
  const names = Object.keys({ ...ensurePlainObject(settings.mode), ...ensurePlainObject(settings.agent) });
  const forAgents = names.flatMap((name) =>
    ofAgent(name)(settings).map((rule) => ({ agent: { [name]: alone(rule) } })),
  );
  return [...rulesIn(settings).map(alone), ...forAgents];
}

function blockOf(groups: readonly HeldGroup[]): JsonRecord {
  const rules = groups.map(({ permission, added }) => {
    const [[pattern, action] = []] = added;
    // Some tools take no patterns.
    if (added.length === 1 && pattern === "*") return [permission, action];
    return [permission, Object.fromEntries(added.map(([one, outcome]) => [inPlace(one), outcome]))];
  });
  return Object.fromEntries(rules);
}

/**
 * Changes a pattern that is a whole number, which would lose its place: objects list such keys first, and a more
 * general rule behind it would win. With " *" at its end, it still matches the number alone.
 */
function inPlace(pattern: string): string {
  return /^\d+$/.test(pattern) ? `${pattern} *` : pattern;
}
