// What the running engine makes of MCP servers: it alone knows which of its many files count, and in what order rules do.
import {
  type EngineMcpEntry,
  effectiveToolDecision,
} from "../diagnostics/evidence/agent-context-engine-inspection.ts";
import { projectedMcpToolName } from "../mcp/entries/tool-names.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { selectGoverningAgent } from "../workspace/permissions/effective-permissions.ts";
import { readEngineSnapshot } from "./effective-permissions.ts";

export interface ServersInEngine {
  entries: readonly EngineMcpEntry[];
  /** A rule takes all tools of the server away from the agent. */
  deniesTools(name: string): boolean;
}

/** Somebody waits for the answer, and an engine that is still starting gives none. */
const LIMIT_MS = 1500;
/** As short as a tool's name can be, since long ones are hidden by a rule for them alone. */
const ANY_TOOL = "-";

/** Knows nothing of an engine that doesn't answer. */
export async function readServersInEngine(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<ServersInEngine> {
  const snapshot = await readEngineSnapshot(config, workspace, LIMIT_MS).catch(() => null);
  const agent = snapshot && selectGoverningAgent(snapshot.agents, snapshot.defaultAgent);
  const rules = agent?.permission ?? [];
  return {
    entries: snapshot?.mcps ?? [],
    deniesTools(name) {
      const beginning = projectedMcpToolName(name, "");
      // Single tools may be let through by their names.
      const named = rules.flatMap(({ permission }) => (permission.startsWith(beginning) ? [permission] : []));
      return [beginning + ANY_TOOL, ...named].every((id) => effectiveToolDecision(rules, id) === "deny");
    },
  };
}
