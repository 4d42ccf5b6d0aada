// Ends what the agent does in a folder that is no workspace any more: nobody can see it there, or stop it.
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { isCloudName } from "../../platform/model/cloud-names.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readEffectiveRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { engineAddress } from "../calls/call.ts";
import { turnsStartingIn } from "../calls/starting-turns.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import { disconnectMcpFromOpencodeEngine } from "./mcp/mcp-registration.ts";
import { activeEngineMcpServerState } from "./mcp/mcp-state.ts";
import { disposeEngineInstance, withoutMcpEvidence } from "./reload.ts";

/** A link may have made two workspaces of one folder. */
export async function isServedByAnotherName(config: ServerConfig, removed: WorkspaceInfo): Promise<boolean> {
  const folderOf = async (workspace: WorkspaceInfo) => {
    const directory = workspace.workspaceType === "remote" ? null : resolveOpencodeDirectory(workspace);
    return directory && realFolder(directory);
  };
  const folder = await folderOf(removed);
  return Boolean(folder) && (await Promise.all(config.workspaces.map(folderOf))).includes(folder);
}

/** Only in engines of our own: others may work in the same folder with one that isn't. Never fails. */
export async function endWorkInRemovedWorkspace(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<void> {
  if (workspace.workspaceType === "remote") return takeBackCloudEntries(config, workspace);
  const directory = resolveOpencodeDirectory(workspace);
  if (directory === null) return;
  // One that begins after the dispose would go on.
  await Promise.all(turnsStartingIn(config, directory));
  // One that was replaced may still finish a turn.
  const connections = enginePoolForConfig(config)?.connections() ?? [];
  const dispose = () =>
    Promise.allSettled(
      connections.map((connection) => disposeEngineInstance(config, engineAddress(connection, directory))),
    );
  await withoutMcpEvidence(activeEngineMcpServerState(config), workspace.id, dispose);
}

/** They hold the member's credential, and no sign-out reaches the workspace any more. */
async function takeBackCloudEntries(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  const row = await readEffectiveRuntimeOpencodeConfig(config, workspace.id).catch(() => ({}));
  const names = Object.keys(runtimeMcpMap(row)).filter(isCloudName);
  await Promise.allSettled(names.map((name) => disconnectMcpFromOpencodeEngine(config, workspace, name)));
}
