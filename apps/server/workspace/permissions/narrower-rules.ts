// Rules in the engine's settings for single tools, commands or agents. They win over the run mode, and outlast every
// change of it.
import { homedir } from "node:os";
import { hashToken } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { editTextFile } from "@tidewell/base/files.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { editJsoncPath, parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import {
  isPermissionAction,
  type PermissionAction,
  type PermissionRule,
} from "../../platform/model/permissions.ts";
import { externalDirectoryKeyToAuthorizedFolder } from "./authorized-folders.ts";
import { expandPattern, winningRule } from "./effective-permissions.ts";
import { type HeldGroup, heldRules, partiesOf, type SettingsFile, toolName } from "./held-rules.ts";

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
  /** Whether a stricter rule holds in this folder. */
  isOverruled?: boolean;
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
 * Returns the rules in the person's `chosen` file, and what holds of those in the folder's other files. `own` is the
 * person's file for all folders, and `ownAgents` are those that they have written beside it.
 */
export function rulesInForce(
  own: SettingsFile,
  ownAgents: readonly JsonRecord[],
  chosen: SettingsFile,
  brought: readonly SettingsFile[],
): NarrowerRule[] {
  const isShared = own.path === chosen.path;
  const others = isShared ? brought : [chosen, ...brought];
  const parties = partiesOf([own.settings, ...ownAgents], others, chosen.path);
  const files = [own, chosen, ...brought];
  const agents = files.flatMap(({ settings }) => Object.keys(ensurePlainObject(settings.agent)));
  const held = heldRules(parties, agents);
  const rulesOfGroups = (groups: readonly HeldGroup[] = []) =>
    groups.flatMap(({ permission, added }) =>
      added.map(([pattern, action]) => ({ permission, pattern, action })),
    );
  const forAll = rulesOfGroups(held?.forAll);
  const ofAgents = new Map([...(held?.agents ?? [])].map(([name, groups]) => [name, rulesOfGroups(groups)]));
  const decides = ({ agent = "", permission, pattern }: NarrowerRule) =>
    [ofAgents.get(agent) ?? [], forAll]
      .map((rules) => winningRule(rules, permission, expandPattern(pattern, homedir())))
      .find((rule) => rule !== null);
  const ownRules = narrowerRules(chosen.settings).map((rule) => {
    const decided = decides(rule);
    return decided && decided.action !== rule.action ? { ...rule, isOverruled: true } : rule;
  });
  const known = new Set(allRules(chosen.settings).map((rule) => `${rule.agent} ${contentOf(rule)}`));
  const ofFolder = brought.flatMap(({ path, settings }) =>
    allRules(settings).flatMap(({ keyPath, ...rule }) => {
      const decided = decides(rule);
      const isHere = decided && contentOf(decided) === contentOf(rule);
      const isOwn = known.has(`${rule.agent} ${contentOf(rule)}`);
      return isHere && !isOwn ? [{ ...rule, file: path }] : [];
    }),
  );
  return [...ownRules, ...ofFolder];
}

function contentOf({ permission, pattern, action }: PermissionRule): string {
  return JSON.stringify([permission, expandPattern(pattern, homedir()), action]);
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
  const settings = ensurePlainObject(config);
  const agents = Object.entries(ensurePlainObject(settings.agent));
  return [
    rulesOf([], settings),
    ...agents.map(([name, agent]) => rulesOf(["agent", name], agent, name)),
  ].flat();
}

function rulesOf(keyPath: string[], settings: unknown, agent?: string): PlacedRule[] {
  const { permission: block, tools } = ensurePlainObject(settings);
  const rule = (keys: string[], permission: string, pattern: string, action: unknown): PlacedRule[] => {
    if (!isPermissionAction(action)) return [];
    const place = [...keyPath, ...keys];
    const id = hashToken(JSON.stringify([place, action])).slice(0, 16);
    return [{ id, agent, permission, pattern, action, keyPath: place }];
  };
  const switches = Object.entries(ensurePlainObject(tools)).flatMap(([name, isOn]) =>
    rule(["tools", name], toolName(name), "*", isOn === false ? "deny" : "allow"),
  );
  if (!isRecord(block)) return [...switches, ...rule(["permission"], "*", "*", block)];
  const rules = Object.entries(block).flatMap(([name, inner]) =>
    isRecord(inner)
      ? Object.entries(inner).flatMap(([pattern, action]) =>
          rule(["permission", name, pattern], name, pattern, action),
        )
      : rule(["permission", name], name, "*", inner),
  );
  return [...switches, ...rules];
}
