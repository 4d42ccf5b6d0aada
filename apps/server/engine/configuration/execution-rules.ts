// Turns the organisation's desktop policy into permissions of the engines. There are none as long as this build doesn't
// enforce policies.

import type { JsonRecord } from "@tidewell/base/values.ts";
import {
  DESKTOP_POLICY_ENFORCEMENT_ENABLED,
  type DesktopConfig,
  type DesktopExecutionPolicy,
} from "@tidewell/types";

export interface ExecutionRule {
  action: "shell" | "webfetch" | "websearch";
  /** A command pattern, or "*". */
  resource: string;
  effect: "deny";
}

export function executionRules(execution: DesktopExecutionPolicy | undefined): ExecutionRule[] {
  if (!DESKTOP_POLICY_ENFORCEMENT_ENABLED || !execution) return [];
  const { commands, blockedCommands = [], browserOrigins } = execution;
  const deny = (action: ExecutionRule["action"], resource = "*") => ({
    action,
    resource,
    effect: "deny" as const,
  });
  return [
    ...(commands === "deny" ? [deny("shell")] : []),
    ...blockedCommands.map((pattern) => deny("shell", pattern)),
    // Leave listed sites to the built-in browser, as the engine follows redirects unchecked.
    ...(browserOrigins ? [deny("webfetch"), deny("websearch")] : []),
  ];
}

/** Returns the same rules as members of a first-generation `permission`. */
export function legacyExecutionPermissions(execution: DesktopExecutionPolicy | undefined): JsonRecord {
  const rules = executionRules(execution);
  const bash = rules.filter(({ action }) => action === "shell").map(({ resource }) => [resource, "deny"]);
  // For the web tools, this generation takes a single word.
  const others = rules.filter(({ action }) => action !== "shell").map(({ action }) => [action, "deny"]);
  return { ...(bash.length > 0 && { bash: Object.fromEntries(bash) }), ...Object.fromEntries(others) };
}

/** Returns the providers that the engine may use, or undefined if it may use all. */
export function policyEnabledProviders(
  policy: DesktopConfig | undefined,
  providerIds: readonly string[],
): string[] | undefined {
  if (!DESKTOP_POLICY_ENFORCEMENT_ENABLED || policy?.allowCustomProviders !== false) return undefined;
  const assigned = providerIds.filter((id) => /^(?:lpr_|ipr_|tidewell$)/i.test(id));
  return policy.allowZenModel === false ? assigned : [...assigned, "opencode"];
}
