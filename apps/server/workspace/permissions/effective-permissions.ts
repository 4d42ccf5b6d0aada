// Names, for the decisions that people care about, the engine's winning rule and who wrote it. The engine has
// decided; this only mirrors its matching.
import { homedir } from "node:os";
import { isRecord } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import {
  type EngineAgent,
  isPermissionAction,
  type PermissionAction,
  type PermissionRule,
} from "../../platform/model/permissions.ts";

const PROBES = [
  { key: "shell", permission: "bash", pattern: "*" },
  { key: "edit", permission: "edit", pattern: "*" },
  { key: "web", permission: "webfetch", pattern: "*" },
  // A tool that no configuration spells out, so that only catch-all rules decide.
  { key: "mcp", permission: "tidewell_effective_mcp_probe", pattern: "*" },
  { key: "outside_folders", permission: "external_directory", pattern: "*" },
  { key: "env_files", permission: "read", pattern: "/workspace/.env" },
  { key: "doom_loop", permission: "doom_loop", pattern: "*" },
] as const;

/** The `permission` block of each configuration, in the order in which the engine lays them over each other. */
export interface PermissionLayers {
  global?: unknown;
  tidewell?: unknown;
  workspace?: unknown;
}

export type PermissionSource = "workspace" | "tidewell" | "global" | "engine";

export interface EffectivePermissionRow {
  key: string;
  permission: string;
  action: PermissionAction;
  rule: PermissionRule | null;
  source: PermissionSource | null;
  /** How many rules speak of particular resources. */
  exceptions: number;
}

export function summarizeEffectivePermissions(
  rules: readonly PermissionRule[],
  layers: PermissionLayers,
  home = homedir(),
): EffectivePermissionRow[] {
  return PROBES.map(({ key, permission, pattern }) => {
    const rule = winningRule(rules, permission, pattern);
    const isException = (other: PermissionRule) =>
      other.permission === permission && other.pattern !== "*" && !(rule && isSameRule(other, rule));
    // What stands before a rule for all resources decides nothing any more.
    const general = rules.findLastIndex(
      (other) => other.pattern === "*" && matchesPermissionPattern(permission, other.permission),
    );
    return {
      key,
      permission,
      action: rule?.action ?? "ask",
      rule,
      source: rule && attributeRule(rule, layers, home),
      exceptions: rules.slice(general + 1).filter(isException).length,
    };
  });
}

export function winningRule(
  rules: readonly PermissionRule[],
  permission: string,
  pattern: string,
): PermissionRule | null {
  const matches = (rule: PermissionRule) =>
    matchesPermissionPattern(permission, rule.permission) && matchesPermissionPattern(pattern, rule.pattern);
  return rules.findLast(matches) ?? null;
}

/** Later layers win, so the last one that holds the rule has written it. */
export function attributeRule(
  rule: PermissionRule,
  layers: PermissionLayers,
  home = homedir(),
): PermissionSource {
  const holds = (layer: unknown) =>
    rulesFromPermissionConfig(layer, home).some((other) => isSameRule(other, rule));
  return (["workspace", "tidewell", "global"] as const).find((name) => holds(layers[name])) ?? "engine";
}

/** One layer's block as the engine flattens it. */
export function rulesFromPermissionConfig(value: unknown, home = homedir()): PermissionRule[] {
  if (isPermissionAction(value)) return [{ permission: "*", pattern: "*", action: value }];
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([permission, entry]) => {
    if (isPermissionAction(entry)) return [{ permission, pattern: "*", action: entry }];
    if (!isRecord(entry)) return [];
    return Object.entries(entry).flatMap(([pattern, action]) =>
      isPermissionAction(action) ? [{ permission, pattern: expandPattern(pattern, home), action }] : [],
    );
  });
}

/** The agent whose rules govern new conversations. */
export function selectGoverningAgent(
  agents: readonly EngineAgent[],
  defaultAgent: string | null,
): EngineAgent | undefined {
  const named = (name: string | null) => agents.find((agent) => agent.name === name);
  return named(defaultAgent) ?? named("tidewell") ?? named("build");
}

/** A home folder written as "~" or "$HOME", spelled out. */
export function expandPattern(pattern: string, home: string): string {
  if (pattern === "~" || pattern.startsWith("~/")) return home + pattern.slice(1);
  return pattern.startsWith("$HOME") ? home + pattern.slice("$HOME".length) : pattern;
}

function isSameRule(a: PermissionRule, b: PermissionRule): boolean {
  return a.permission === b.permission && a.pattern === b.pattern && a.action === b.action;
}
