// Protects the credentials in MCP entries from other computers. An engine there gets no entries by itself, and those
// that are meant for it only over a safe connection.
import { LOOPBACK_HOSTS, parseUrl } from "@tidewell/base/http-url.ts";
import { resolveOpencodeDirectory } from "../../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { callEngine } from "../../calls/call.ts";
import { type EngineTarget, engineTarget, isHosted } from "../../proxy/connection.ts";

/**
 * Whether the workspace's engine may get entries. A workspace on another server of this kind gets none, as that server
 * looks after its engine's connections itself.
 */
export function mayReceiveMcpEntries(config: ServerConfig, workspace: WorkspaceInfo): boolean {
  if (workspace.workspaceType !== "remote") return true;
  if (isHosted(workspace) || resolveOpencodeDirectory(workspace) === null) return false;
  const url = parseUrl(engineTarget(config, workspace)?.baseUrl ?? "");
  return url !== undefined && (url.protocol === "https:" || LOOPBACK_HOSTS.has(url.hostname));
}

/** Takes the place of a removed entry. An engine that only disconnects an entry still knows its credential. */
const EMPTY_ENTRY = { type: "remote", url: "https://removed.invalid/mcp", enabled: false };

export async function blankMcpEntry(target: EngineTarget, name: string, timeoutMs: number): Promise<void> {
  await callEngine(target, "/mcp", { method: "POST", body: { name, config: EMPTY_ENTRY }, timeoutMs });
}
