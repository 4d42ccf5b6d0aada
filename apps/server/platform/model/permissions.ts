// What the engine lets an agent do, as it reports it.

export type PermissionAction = "allow" | "ask" | "deny";

export interface PermissionRule {
  permission: string;
  pattern: string;
  action: PermissionAction;
}

export interface EngineAgent {
  name: string;
  mode: "primary" | "subagent" | "all" | null;
  hidden: boolean;
  prompt?: string;
  /** Rules in the engine's order. The last one that matches decides. */
  permission: PermissionRule[];
}

export function isPermissionAction(value: unknown): value is PermissionAction {
  return value === "allow" || value === "ask" || value === "deny";
}
