// Finds the MCP servers of a workspace whose tools the agent doesn't have.
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { readEngineJson } from "../../engine/calls/call.ts";
import { engineTarget } from "../../engine/proxy/connection.ts";
import { engineHasMcpEntry } from "../../engine/sync/mcp/mcp-evidence.ts";
import { runtimeMcpEntries } from "../../engine/sync/mcp/mcp-registration.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readEffectiveRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { listMcpFromRuntimeSnapshot } from "./listing.ts";

/** A short limit, as a person's message waits for the answer. */
const STATUS_MS = 2000;

/**
 * Returns the names of the missing servers, as the engine reports them. Servers that a person has switched off don't
 * count.
 */
export async function missingMcpServers(config: ServerConfig, workspace: WorkspaceInfo): Promise<string[]> {
  // Include the organisation's entry, which belongs to no single workspace.
  const entries = await readEffectiveRuntimeOpencodeConfig(config, workspace.id);
  const wanted = (await listMcpFromRuntimeSnapshot(workspace.path, entries)).filter(
    ({ config: entry }) => ensurePlainObject(entry).enabled !== false,
  );
  const target = engineTarget(config, workspace);
  if (wanted.length === 0 || !target) return [];
  const names = wanted.map(({ name }) => name);
  const live = await readEngineJson(target, "/mcp", { timeoutMs: STATUS_MS }).catch(() => undefined);
  if (live === undefined) return names.filter(await notHandedOver(config, workspace));
  const statuses = new Map(Object.entries(ensurePlainObject(live)));
  return names.filter((name) => ensurePlainObject(statuses.get(name)).status !== "connected");
}

/**
 * Returns a test for entries that the engine hasn't got yet. While the engine starts a server from the folder's own
 * files, it reports no server, and accepts no further one.
 */
async function notHandedOver(config: ServerConfig, workspace: WorkspaceInfo) {
  const kept = new Map(await runtimeMcpEntries(config, workspace));
  return (name: string) => kept.has(name) && !engineHasMcpEntry(config, workspace, name, kept.get(name));
}
