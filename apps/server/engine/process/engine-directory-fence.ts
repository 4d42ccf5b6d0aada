// Lets only one step of maintenance run in an engine folder at a time, such as replacing its MCP clients or changing
// its run mode. Prompts and other proxied requests never wait for these steps.

import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";

const fences = perConfigState(() => new KeyedChain());

/**
 * Runs an operation when the folder's earlier ones have ended. Not re-entrant: the operation must not wait for another
 * one of the same folder.
 */
export function withEngineDirectoryFence<T>(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  operation: () => Promise<T>,
): Promise<T> {
  return fences(config).run(resolveOpencodeDirectory(workspace) ?? `workspace:${workspace.id}`, operation);
}
