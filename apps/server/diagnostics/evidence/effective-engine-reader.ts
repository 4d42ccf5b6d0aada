// Asks a workspace's engine what it runs with.

import { loopbackFetch } from "@tidewell/base/transports.ts";
import { createWorkspaceOpencodeClient, unwrapOpencodeResult } from "../../engine/proxy/client.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { createAgentDiagnosticsEngineFetch } from "./agent-context-engine-inspection.ts";

export type EffectiveEngineReader = (signal: AbortSignal) => Promise<{ config: unknown; agents: unknown }>;

/**
 * Makes the reader for a workspace's engine. Throws at once if the workspace has none. The reader throws the engine's
 * own failures.
 */
export function effectiveEngineReader(config: ServerConfig, workspace: WorkspaceInfo): EffectiveEngineReader {
  const fetch = createAgentDiagnosticsEngineFetch(loopbackFetch);
  const client = createWorkspaceOpencodeClient(config, workspace, { fetch });
  return async (signal) => {
    const read = async (path: string) => unwrapOpencodeResult(await client.get(path, { signal }), path);
    const [engineConfig, agents] = await Promise.all([read("/config"), read("/agent")]);
    return { config: engineConfig, agents };
  };
}
