// Has the stricter rule hold wherever the person and a folder say different things. In the engine, a folder's rules come
// after the person's own, and undo them.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir, resolveWorkspaceOpencodeConfigPath } from "@tidewell/paths";
import { readOwnEngineSettings } from "../../engine/configuration/own-settings.ts";
import type { PermissionRule } from "../../platform/model/permissions.ts";
import {
  type HeldGroup,
  heldRules,
  ofAgent,
  type Parties,
  partiesOf,
  rulesIn,
} from "../../workspace/permissions/held-rules.ts";
import { agentsIn, settingsOfFolder } from "./folder-settings.ts";

export function keepOwnWishes(config: JsonRecord, directory: string): void {
  const agents = ensurePlainObject(config.agent);
  const held = heldRules(partiesIn(config, directory), Object.keys(agents));
  if (!held) return;
  config.permission = blockOf(held.forAll);
  for (const [name, rules] of held.agents) {
    agents[name] = { ...ensurePlainObject(agents[name]), permission: blockOf(rules) };
  }
  config.agent = agents;
}

function partiesIn(config: JsonRecord, directory: string): Parties {
  const own = [
    ...readOwnEngineSettings(),
    ...agentsIn(globalOpencodeConfigDir()).map(({ settings }) => settings),
  ];
  const files = settingsOfFolder(directory);
  const known = [...own, ...files.map(({ settings }) => settings)];
  const found = unknownRules(config, known).map((settings) => ({ path: "", settings }));
  return partiesOf(own, [...files, ...found], resolveWorkspaceOpencodeConfigPath(directory));
}

/** Returns the rules that the engine has found elsewhere, such as in a folder that only it has looked into. */
function unknownRules(config: JsonRecord, known: readonly JsonRecord[]): JsonRecord[] {
  const missing = (read: (settings: JsonRecord) => PermissionRule[]) => {
    const texts = new Set(known.flatMap(read).map((rule) => JSON.stringify(rule)));
    const rules = read(config).filter((rule) => !texts.has(JSON.stringify(rule)));
    return rules.map(({ permission, pattern, action }) => ({
      permission: { [permission]: { [pattern]: action } },
    }));
  };
  const forAgents = Object.keys(ensurePlainObject(config.agent)).flatMap((name) =>
    missing(ofAgent(name)).map((rule) => ({ agent: { [name]: rule } })),
  );
  return [...missing(rulesIn), ...forAgents];
}

function blockOf(groups: readonly HeldGroup[]): JsonRecord {
  return inOrder(
    groups.map(({ permission, added }) => {
      const [[pattern, action] = []] = added;
      // Some tools take no patterns.
      return [permission, added.length === 1 && pattern === "*" ? action : inOrder(added)];
    }),
  );
}

/** An object puts names that are whole numbers first. In the engine, a more general rule behind them would undo them. */
function inOrder(entries: [string, unknown][]): JsonRecord {
  const block = Object.fromEntries(entries);
  const names = entries.map(([name]) => name);
  const isInOrder = Object.keys(block).every((name, at) => name === names[at]);
  return isInOrder ? block : new Proxy(block, { ownKeys: () => names });
}
