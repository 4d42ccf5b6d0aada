// Signs out of the organisation's cloud. All stored data of the cloud is removed, and every engine's client.
import { createWorkspaceOpencodeClient } from "../../engine/proxy/client.ts";
import { deleteEngineMcpRegistration } from "../../engine/sync/mcp/mcp-evidence.ts";
import { disconnectMcpFromOpencodeEngine } from "../../engine/sync/mcp/mcp-registration.ts";
import type { EngineMcpServerState } from "../../engine/sync/mcp/mcp-state.ts";
import { isCloudName } from "../../platform/model/cloud-names.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readGlobalRuntimeMcpConfig } from "../../platform/store/engine-config.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "./contracts.ts";
import { forgetDeliveredEntries } from "./delivery.ts";
import { noteCloudSignOut, readCloudSignOut } from "./entry/sign-out-record.ts";
import { readMcpStatuses } from "./health/engine-inspection.ts";
import { removeTidewellCloudMcpDesiredConfig } from "./stored-entry.ts";

/** Signs out. Returns false when no engine can have had the entry. */
export async function signOutOfCloud(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
): Promise<boolean> {
  forgetDeliveredEntries(config);
  const { changed, removedNames } = await removeTidewellCloudMcpDesiredConfig(config);
  if (changed) await dropClients(config, engineMcpState, removedNames);
  return changed;
}

/**
 * Finishes a sign-out at the start. An engine that another program runs outlives the server, and may have been
 * unreachable at the sign-out.
 */
export async function finishCloudSignOut(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
): Promise<void> {
  const { clients } = await readCloudSignOut(config);
  if (clients.length === 0) return;
  // If the member has signed in again, the clients were replaced already.
  const isSignedIn = (await readGlobalRuntimeMcpConfig(config, TIDEWELL_CLOUD_MCP_NAME)) !== null;
  await dropClients(config, engineMcpState, isSignedIn ? [] : clients);
}

/** Removes the clients from this server's engines after another server of the same user has signed out. */
export async function dropCloudClients(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
): Promise<void> {
  forgetDeliveredEntries(config);
  await disconnectIn(config.workspaces, config, engineMcpState, async (workspace) => {
    const statuses = await readMcpStatuses(createWorkspaceOpencodeClient(config, workspace));
    return statuses.failure ? [TIDEWELL_CLOUD_MCP_NAME] : Object.keys(statuses.data).filter(isCloudName);
  });
}

async function dropClients(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
  names: readonly string[],
): Promise<void> {
  const isRemote = ({ workspaceType }: WorkspaceInfo) => workspaceType === "remote";
  const elsewhere = config.workspaces.filter(isRemote);
  const here = config.workspaces.filter((workspace) => !isRemote(workspace));
  const disconnect = (workspaces: readonly WorkspaceInfo[]) =>
    disconnectIn(workspaces, config, engineMcpState, () => names);
  const left = await disconnect(here);
  await noteCloudSignOut(config, { clients: elsewhere.length > 0 ? [...names] : left });
  if (elsewhere.length === 0) return;
  // Don't wait for other computers, which may be unreachable.
  void disconnect(elsewhere)
    .then((more) => noteCloudSignOut(config, { clients: [...new Set([...left, ...more])] }))
    .catch(() => {});
}

/** Disconnects the clients. Returns the names of those that an engine may still have. */
async function disconnectIn(
  workspaces: readonly WorkspaceInfo[],
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
  namesFor: (workspace: WorkspaceInfo) => readonly string[] | Promise<readonly string[]>,
): Promise<string[]> {
  const left = new Set<string>();
  await Promise.all(
    workspaces.map((workspace) =>
      // Wait for running deliveries: one that has read the entry already would restore the client.
      engineMcpState.registrationChain.run(workspace.id, async () => {
        for (const name of await namesFor(workspace)) {
          deleteEngineMcpRegistration(config, engineMcpState, workspace, name);
          await disconnectMcpFromOpencodeEngine(config, workspace, name).catch(() => left.add(name));
        }
      }),
    ),
  );
  return [...left];
}
