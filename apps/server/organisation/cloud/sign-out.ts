// Signing out of the organisation's cloud: nothing of it stays stored, and no engine keeps a client.
import type { EngineMcpServerState } from "../../engine/sync/mcp/mcp-state.ts";
import { dropMcpClient } from "../../mcp/entries/engine-clients.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { removeTidewellCloudMcpDesiredConfig } from "./stored-entry.ts";

/** False when no engine can have had the entry. */
export async function signOutOfCloud(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
): Promise<boolean> {
  const { changed, removedNames } = await removeTidewellCloudMcpDesiredConfig(config);
  if (!changed) return false;
  await Promise.all(
    config.workspaces.map((workspace) =>
      // In its turn: a delivery that has read the entry before would bring the client back.
      engineMcpState.registrationChain.run(workspace.id, async () => {
        for (const name of removedNames) await dropMcpClient(config, engineMcpState, workspace, name);
      }),
    ),
  );
  return true;
}
