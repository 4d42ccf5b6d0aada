// Maintenance of one engine folder, such as replacing its MCP clients or changing its run mode, happens one step
// at a time. Prompts and other proxied requests never wait for it.

import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";

const fences = perConfigState(() => new KeyedChain());

/** Not re-entrant: the operation must not wait for anything that takes the same fence. */
export function withEngineDirectoryFence<T>(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  operation: () => Promise<T>,
): Promise<T> {
  return fences(config).run(resolveOpencodeDirectory(workspace) ?? `workspace:${workspace.id}`, operation);
}
