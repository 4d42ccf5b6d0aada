// Names the engine's winning rule for the decisions that people care about, and the configuration from which it comes.
// The engine decides; this code only repeats its matching.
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
  // No configuration names this tool, so only catch-all rules apply to it.
  { key: "mcp", permission: "tidewell_effective_mcp_probe", pattern: "*" },
  { key: "outside_folders", permission: "external_directory", pattern: "*" },
  { key: "env_files", permission: "read", pattern: "/workspace/.env" },
  { key: "doom_loop", permission: "doom_loop", pattern: "*" },
] as const;

/** The `permission` block of each configuration, in the order in which the engine merges them. */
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
  /** Number of rules for particular resources. */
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
    // Rules before a rule for all resources have no effect any more.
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

/** Returns the configuration from which a rule comes. Later layers win, so the last one with this rule counts. */
export function attributeRule(
  rule: PermissionRule,
  layers: PermissionLayers,
  home = homedir(),
): PermissionSource {
  const holds = (layer: unknown) =>
    rulesFromPermissionConfig(layer, home).some((other) => isSameRule(other, rule));
  return (["workspace", "tidewell", "global"] as const).find((name) => holds(layers[name])) ?? "engine";
}

/** Returns the rules of one layer's block, as the engine flattens it. */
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

/** Returns the agent whose rules apply to new conversations. */
export function selectGoverningAgent(
  agents: readonly EngineAgent[],
  defaultAgent: string | null,
): EngineAgent | undefined {
  const named = (name: string | null) => agents.find((agent) => agent.name === name);
  return named(defaultAgent) ?? named("tidewell") ?? named("build");
}

/** Replaces "~" or "$HOME" by the home folder. */
export function expandPattern(pattern: string, home: string): string {
  if (pattern === "~" || pattern.startsWith("~/")) return home + pattern.slice(1);
  return pattern.startsWith("$HOME") ? home + pattern.slice("$HOME".length) : pattern;
}

function isSameRule(a: PermissionRule, b: PermissionRule): boolean {
  return a.permission === b.permission && a.pattern === b.pattern && a.action === b.action;
}
