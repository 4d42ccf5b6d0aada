// Rules in the engine's settings for single tools, commands or agents. They win over the run mode, and outlast every
// change of it.
import { hashToken } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { editTextFile } from "@tidewell/base/files.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { editJsoncPath, parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { ensurePlainObject, isRecord } from "@tidewell/base/values.ts";
import {
  isPermissionAction,
  type PermissionAction,
  type PermissionRule,
} from "../../platform/model/permissions.ts";
import { externalDirectoryKeyToAuthorizedFolder } from "./authorized-folders.ts";
import { makesDifference } from "./own-wishes.ts";

export interface NarrowerRule {
  /** Id of the rule. It changes with the rule's content. */
  id: string;
  /** Name of the agent, if the rule holds for one only. */
  agent?: string;
  permission: string;
  /** The resources for which the rule holds; "*" for all. */
  pattern: string;
  action: PermissionAction;
  /** The folder's own file that holds the rule. Such a rule can be removed only there. */
  file?: string;
}

export interface PlacedRule extends NarrowerRule {
  /** Names of the members that lead to the rule in the file. */
  keyPath: string[];
}

/** Returns the rules in the file's order. */
export function narrowerRules(config: unknown): NarrowerRule[] {
  return placedRules(config).map(({ keyPath, ...rule }) => rule);
}

/**
 * Returns the rules of a folder's own file that change anything. `wishes` are those of the person, which such a file
 * can't undo.
 */
export function rulesOfFolder(
  file: string,
  config: unknown,
  wishes: readonly PermissionRule[],
): NarrowerRule[] {
  const rules = allRules(config);
  return rules.flatMap((placed) => {
    const { keyPath, ...rule } = placed;
    const others = rules.filter((one) => one !== placed && one.agent === placed.agent);
    return makesDifference(rule, others, wishes) ? [{ ...rule, file }] : [];
  });
}

export function requireNarrowerRule(config: unknown, id: string): PlacedRule {
  const rule = placedRules(config).find((one) => one.id === id);
  if (rule) return rule;
  throw new ApiError(404, "permission_rule_not_found", "This rule has been changed or removed already.");
}

/** Removes a rule, and leaves every other byte of the file unchanged. */
export async function removeNarrowerRule(path: string, id: string): Promise<void> {
  const edit = (text = "") =>
    editJsoncPath(text, requireNarrowerRule(parseJsonc(text).value, id).keyPath, undefined);
  await editTextFile(path, edit, { maxBytes: MAX_CONFIG_BYTES });
}

function placedRules(config: unknown): PlacedRule[] {
  // Leave out two kinds: the general catch-all is the run mode itself, and authorised folders have a list of their own.
  return allRules(config).filter(
    ({ agent, permission: name, pattern, action }) =>
      agent !== undefined ||
      (name !== "*" &&
        !(name === "external_directory" && externalDirectoryKeyToAuthorizedFolder(pattern, action))),
  );
}

function allRules(config: unknown): PlacedRule[] {
  const { permission, agent } = ensurePlainObject(config);
  const ofAgents = Object.entries(ensurePlainObject(agent)).flatMap(([name, settings]) =>
    rulesOf(["agent", name, "permission"], ensurePlainObject(settings).permission, name),
  );
  return [...rulesOf(["permission"], permission), ...ofAgents];
}

function rulesOf(keyPath: string[], value: unknown, agent?: string): PlacedRule[] {
  const rule = (keys: string[], action: unknown): PlacedRule[] => {
    if (!isPermissionAction(action)) return [];
    const [permission = "*", pattern = "*"] = keys;
    const place = [...keyPath, ...keys];
    const id = hashToken(JSON.stringify([place, action])).slice(0, 16);
    return [{ id, agent, permission, pattern, action, keyPath: place }];
  };
  if (!isRecord(value)) return rule([], value);
  return Object.entries(value).flatMap(([name, inner]) =>
    isRecord(inner)
      ? Object.entries(inner).flatMap(([pattern, action]) => rule([name, pattern], action))
      : rule([name], inner),
  );
}
