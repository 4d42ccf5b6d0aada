// Signing out of the organisation's cloud: nothing of it stays stored, and no engine keeps a client.
import { deleteEngineMcpRegistration } from "../../engine/sync/mcp/mcp-evidence.ts";
import { disconnectMcpFromOpencodeEngine } from "../../engine/sync/mcp/mcp-registration.ts";
import type { EngineMcpServerState } from "../../engine/sync/mcp/mcp-state.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readGlobalRuntimeMcpConfig } from "../../platform/store/engine-config.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "./contracts.ts";
import { forgetHeldEntries } from "./delivery.ts";
import { noteCloudSignOut, readCloudSignOut } from "./entry/sign-out-record.ts";
import { removeTidewellCloudMcpDesiredConfig } from "./stored-entry.ts";

/** False when no engine can have had the entry. */
export async function signOutOfCloud(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
): Promise<boolean> {
  forgetHeldEntries(config);
  const { changed, removedNames } = await removeTidewellCloudMcpDesiredConfig(config);
  if (changed) await dropClients(config, engineMcpState, removedNames);
  return changed;
}

/** At the start: an engine that somebody else runs outlives the server, and may have been away at the sign-out. */
export async function finishCloudSignOut(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
): Promise<void> {
  const { clients } = await readCloudSignOut(config);
  if (clients.length === 0) return;
  // A sign-in since then has replaced them.
  const isSignedIn = (await readGlobalRuntimeMcpConfig(config, TIDEWELL_CLOUD_MCP_NAME)) !== null;
  await dropClients(config, engineMcpState, isSignedIn ? [] : clients);
}

async function dropClients(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
  names: readonly string[],
): Promise<void> {
  const left = new Set<string>();
  await Promise.all(
    config.workspaces.map((workspace) =>
      // In its turn: a delivery that has read the entry before would bring the client back.
      engineMcpState.registrationChain.run(workspace.id, async () => {
        for (const name of names) {
          deleteEngineMcpRegistration(config, engineMcpState, workspace, name);
          await disconnectMcpFromOpencodeEngine(config, workspace, name).catch(() => left.add(name));
        }
      }),
    ),
  );
  await noteCloudSignOut(config, { clients: [...left] });
}
