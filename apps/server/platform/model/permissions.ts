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
  /** In the engine's order; the last one that matches decides. */
  permission: PermissionRule[];
}

export function isPermissionAction(value: unknown): value is PermissionAction {
  return value === "allow" || value === "ask" || value === "deny";
}
