// Reads how the running engine treats MCP servers. Only the engine knows which of its many files count, and in which
// order it applies rules.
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
  /** Whether a rule forbids the agent all tools of the server. */
  deniesTools(name: string): boolean;
}

/** A short limit, as a person waits for the answer, and an engine that is still starting gives none. */
const LIMIT_MS = 1500;
/** Stands for any tool. It must be short, since another rule hides tools with long names. */
const ANY_TOOL = "-";

/** Reads the state. Without an answer of the engine, the result is empty. */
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
      // Include single tools that a rule names, as it may allow them.
      const named = rules.flatMap(({ permission }) => (permission.startsWith(beginning) ? [permission] : []));
      return [beginning + ANY_TOOL, ...named].every((id) => effectiveToolDecision(rules, id) === "deny");
    },
  };
}
