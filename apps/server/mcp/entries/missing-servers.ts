// Which MCP servers of a workspace the agent has to do without.
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { readEngineJson } from "../../engine/calls/call.ts";
import { engineTarget } from "../../engine/proxy/connection.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { listMcp } from "./listing.ts";

/** A message waits for this. */
const STATUS_MS = 2000;

/** By the engine's own word; it is no engine's fault that somebody has switched a server off. */
export async function missingMcpServers(config: ServerConfig, workspace: WorkspaceInfo): Promise<string[]> {
  const wanted = (await listMcp(config, workspace.id, workspace.path)).filter(
    ({ config: entry, disabledByTools }) => ensurePlainObject(entry).enabled !== false && !disabledByTools,
  );
  const target = engineTarget(config, workspace);
  if (wanted.length === 0 || !target) return [];
  const statuses = new Map(
    Object.entries(ensurePlainObject(await readEngineJson(target, "/mcp", { timeoutMs: STATUS_MS }))),
  );
  const isThere = (name: string) => ensurePlainObject(statuses.get(name)).status === "connected";
  return wanted.map(({ name }) => name).filter((name) => !isThere(name));
}
