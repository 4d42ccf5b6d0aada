// Looks after the sign-ins to MCP servers that the engine itself keeps. There is one for each name, so it belongs to the
// workspaces that have made it or have always used it, and to no other.
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { requireRoomForSignIns } from "../../engine/calls/sign-in-files.ts";
import { runtimeMcpEntries } from "../../engine/sync/mcp/mcp-registration.ts";
import type { EngineMcpServerState } from "../../engine/sync/mcp/mcp-state.ts";
import {
  changeSignInOwners,
  hasEngineSignIn,
  hasSignInOwners,
  isSignInOfOthers,
  readEngineSignIns,
  readSignInOwners,
  signInOwner,
} from "../../engine/sync/mcp/sign-in-owners.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { isForgottenFolder } from "../../workspace/records/folder.ts";
import { replaceMcpClient, signOutOfEngineMcp } from "./engine-clients.ts";
import { listMcp } from "./listing.ts";

/**
 * Notes owners for the sign-ins that are older than the list of owners: all workspaces that use them now. Does nothing
 * once there is a list, so call this before any other change of it.
 */
export async function noteFirstSignInOwners(config: ServerConfig): Promise<void> {
  if (config.readOnly || (await hasSignInOwners(config))) return;
  const users = await findUsers(config, [...(await readEngineSignIns()).keys()]);
  await changeSignInOwners(config, (owners) => {
    for (const [name, ids] of users) if (ids.size > 0 && !owners.has(name)) owners.set(name, [...ids]);
  });
}

/** Returns who uses sign-ins that were made without this server, by the server's name. */
async function findUsers(config: ServerConfig, names: string[]): Promise<Map<string, Set<string>>> {
  const users = new Map(names.map((name) => [name, new Set<string>()]));
  for (const workspace of names.length > 0 ? [...config.workspaces] : []) {
    if (workspace.workspaceType === "remote") continue;
    for (const [name, entry] of await serversOf(config, workspace)) {
      const ids = users.get(name);
      if (!ids || !hasEngineSignIn(entry) || (await isSignInOfOthers(config, workspace, name, entry)))
        continue;
      ids.add(await signInOwner(workspace.id, name, entry));
    }
  }
  return users;
}

/** Lists a workspace's servers. If its drive doesn't answer, those of the folder's own files are missing. */
async function serversOf(config: ServerConfig, { id, path }: WorkspaceInfo): Promise<[string, unknown][]> {
  const isThere = (await askFolder(path)).realPath !== undefined;
  const listed = isThere && (await listMcp(config, id, path).catch(() => undefined));
  if (listed) return listed.map(({ name, config: entry }) => [name, entry]);
  return Object.entries(runtimeMcpMap(await readRuntimeOpencodeConfig(config, id)));
}

/**
 * Prepares a sign-in by the engine, which is then the workspace's own. Throws if there is one that belongs to others.
 */
export async function claimEngineSignIn(
  config: ServerConfig,
  serverState: EngineMcpServerState,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  await noteFirstSignInOwners(config);
  const [[, given] = []] = await runtimeMcpEntries(config, workspace, [name]);
  // Else look into the files: what the engine has told of them is forgotten whenever it loads the folder again.
  const entry = given ?? new Map(await serversOf(config, workspace)).get(name);
  const wasOfOthers = await isSignInOfOthers(config, workspace, name, entry);
  // Look whether the others' sign-in really exists. They may never have finished it, or have ended it in a terminal.
  const isTaken = wasOfOthers && (await readEngineSignIns()).has(name);
  if (isTaken && !(await isLeftBehind(config, name))) {
    throw new ApiError(409, "mcp_sign_in_taken", `Another workspace is signed in to an MCP server ${name}`);
  }
  await requireRoomForSignIns("mcp-auth.json");
  // Otherwise, the engine would go on with the account of the former owners.
  if (isTaken) await signOutOfEngineMcp(config, workspace, name);
  const owner = await signInOwner(workspace.id, name, entry);
  await changeSignInOwners(config, (owners) => void owners.set(name, [owner]));
  // Until now, the engine had this server without a sign-in.
  if (wasOfOthers) await replaceMcpClient(config, serverState, workspace, name);
  await deliverToOthers(config, serverState, workspace, name);
}

/** Whether all owners of a sign-in were taken from the list, such as a folder that has another name now. */
async function isLeftBehind(config: ServerConfig, name: string): Promise<boolean> {
  const owners = (await readSignInOwners(config)).get(name) ?? [];
  const areForgotten = await Promise.all(owners.map((id) => isForgottenFolder(config, id)));
  return owners.length > 0 && areForgotten.every(Boolean);
}

/**
 * Ends a workspace's part in a sign-in. The last owner is signed out for good, as the next server of this name would
 * begin with that account. Returns false if others stay signed in.
 */
export async function endEngineSignIn(
  config: ServerConfig,
  serverState: EngineMcpServerState,
  workspace: WorkspaceInfo,
  name: string,
  entry: unknown,
): Promise<boolean> {
  if (workspace.workspaceType === "remote") {
    await signOutOfEngineMcp(config, workspace, name);
    return true;
  }
  await noteFirstSignInOwners(config);
  if (await isSignInOfOthers(config, workspace, name, entry)) return false;
  const owner = await signInOwner(workspace.id, name, entry);
  const others = (await ownersOf(config, name)).filter((id) => id !== owner);
  const isLast = others.length === 0;
  if (isLast) {
    await requireRoomForSignIns("mcp-auth.json");
    await signOutOfEngineMcp(config, workspace, name);
  }
  await changeSignInOwners(config, (owners) => {
    if (isLast) owners.delete(name);
    else owners.set(name, others);
  });
  if (isLast) await deliverToOthers(config, serverState, workspace, name);
  return isLast;
}

async function ownersOf(config: ServerConfig, name: string): Promise<string[]> {
  const noted = (await readSignInOwners(config)).get(name);
  if (noted || !(await readEngineSignIns()).has(name)) return noted ?? [];
  return [...((await findUsers(config, [name])).get(name) ?? [])];
}

/** Delivers the other workspaces' servers of a name anew, as they get the engine's sign-in only if it is theirs. */
async function deliverToOthers(
  config: ServerConfig,
  serverState: EngineMcpServerState,
  { id }: WorkspaceInfo,
  name: string,
): Promise<void> {
  const signedInAt = (await readEngineSignIns()).get(name);
  for (const other of config.workspaces.filter((workspace) => workspace.id !== id)) {
    const record = serverState.evidenceByWorkspace.get(other.id)?.registrations.get(name);
    const [[, entry] = []] = record ? await runtimeMcpEntries(config, other, [name]) : [];
    if (!record || !hasEngineSignIn(entry)) continue;
    // Leave alone what is connected without this sign-in, as the agent may be using it.
    const loses = signedInAt === entry.url && (await isSignInOfOthers(config, other, name, entry));
    if (record.status !== "connected" || loses) {
      await replaceMcpClient(config, serverState, other, name);
    }
  }
}
