// MCP entries carry credentials. An engine on another computer gets none by itself, and only over a safe way those that
// are meant for it.
import { LOOPBACK_HOSTS, parseUrl } from "@tidewell/base/http-url.ts";
import { resolveOpencodeDirectory } from "../../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { callEngine } from "../../calls/call.ts";
import { type EngineTarget, isHosted, resolveWorkspaceOpencodeConnection } from "../../proxy/connection.ts";

/** Another server of this kind looks after the connections of its engine itself. */
export function mayReceiveMcpEntries(config: ServerConfig, workspace: WorkspaceInfo): boolean {
  if (workspace.workspaceType !== "remote") return true;
  if (isHosted(workspace) || resolveOpencodeDirectory(workspace) === null) return false;
  const url = parseUrl(resolveWorkspaceOpencodeConnection(config, workspace).baseUrl?.trim() ?? "");
  return url !== undefined && (url.protocol === "https:" || LOOPBACK_HOSTS.has(url.hostname));
}

/** An engine that only disconnects an entry still knows its credential; this takes the entry's place. */
const EMPTY_ENTRY = { type: "remote", url: "https://removed.invalid/mcp", enabled: false };

export async function blankMcpEntry(target: EngineTarget, name: string, timeoutMs: number): Promise<void> {
  await callEngine(target, "/mcp", { method: "POST", body: { name, config: EMPTY_ENTRY }, timeoutMs });
}
