// Rules in the engine's settings that speak of single tools, commands or agents. They win over the run mode, and outlast
// every change of it.
import { hashToken } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { editTextFile } from "@tidewell/base/files.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { editJsoncPath, parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { ensurePlainObject, isRecord } from "@tidewell/base/values.ts";
import { isPermissionAction, type PermissionAction } from "../../platform/model/permissions.ts";
import { externalDirectoryKeyToAuthorizedFolder } from "./authorized-folders.ts";

export interface NarrowerRule {
  /** Another one as soon as the rule says something else. */
  id: string;
  /** Only of a rule that holds for one agent. */
  agent?: string;
  permission: string;
  /** "*" for all that the permission is about. */
  pattern: string;
  action: PermissionAction;
}

export interface PlacedRule extends NarrowerRule {
  /** The names of the members that lead to it. */
  keyPath: string[];
}

/** In the order in which the file has them. */
export function narrowerRules(config: unknown): NarrowerRule[] {
  return placedRules(config).map(({ keyPath, ...rule }) => rule);
}

export function requireNarrowerRule(config: unknown, id: string): PlacedRule {
  const rule = placedRules(config).find((one) => one.id === id);
  if (rule) return rule;
  throw new ApiError(404, "permission_rule_not_found", "This rule has been changed or removed already.");
}

/** Every other byte of the file stays as it was. */
export async function removeNarrowerRule(path: string, id: string): Promise<void> {
  const edit = (text = "") =>
    editJsoncPath(text, requireNarrowerRule(parseJsonc(text).value, id).keyPath, undefined);
  await editTextFile(path, edit, { maxBytes: MAX_CONFIG_BYTES });
}

function placedRules(config: unknown): PlacedRule[] {
  const { permission, agent } = ensurePlainObject(config);
  // The catch-all for everybody is the run mode itself, and the folders have a list of their own.
  const general = rulesOf(["permission"], permission).filter(
    ({ permission: name, pattern, action }) =>
      name !== "*" &&
      !(name === "external_directory" && externalDirectoryKeyToAuthorizedFolder(pattern, action)),
  );
  const ofAgents = Object.entries(ensurePlainObject(agent)).flatMap(([name, settings]) =>
    rulesOf(["agent", name, "permission"], ensurePlainObject(settings).permission, name),
  );
  return [...general, ...ofAgents];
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
