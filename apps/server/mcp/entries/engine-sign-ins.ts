// Looks after the sign-ins to MCP servers that the engine itself keeps. There is one for each name, so it belongs to the
// workspaces that have made it or have always used it, and to no other.
import { join } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { opencodeDataDirs } from "@tidewell/paths";
import { runtimeMcpEntries } from "../../engine/sync/mcp/mcp-registration.ts";
import type { EngineMcpServerState } from "../../engine/sync/mcp/mcp-state.ts";
import {
  changeSignInOwners,
  hasEngineSignIn,
  isSignInOfOthers,
  readSignInOwners,
  signInOwner,
} from "../../engine/sync/mcp/sign-in-owners.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { replaceMcpClient, signOutOfEngineMcp } from "./engine-clients.ts";
import { listMcp } from "./listing.ts";

const MAX_FILE_BYTES = 4 * 1024 * 1024;

/** Returns a function that tells whether there is a sign-in for this name at the entry's address. */
export async function readEngineSignIns(): Promise<(name: string, entry: unknown) => boolean> {
  const stored = await readStored();
  return (name, entry) => {
    const { tokens, serverUrl } = ensurePlainObject(stored.get(name));
    return isRecord(tokens) && isRecord(entry) && serverUrl === entry.url;
  };
}

/**
 * Returns the owners of each sign-in, by the server's name. Those that were made without this server belong to all
 * workspaces that use them now.
 */
export async function findSignInOwners(config: ServerConfig): Promise<Map<string, string[]>> {
  const known = await readSignInOwners(config);
  const stored = [...(await readStored())].filter(
    ([name, { tokens }]) => isRecord(tokens) && !known.has(name),
  );
  if (stored.length === 0) return known;
  const users = new Map(stored.map(([name]) => [name, new Set<string>()]));
  for (const { id, path, workspaceType } of [...config.workspaces]) {
    if (workspaceType === "remote" || (await askFolder(path)).realPath === undefined) continue;
    for (const { name, config: entry } of await listMcp(config, id, path).catch(() => [])) {
      if (hasEngineSignIn(entry)) users.get(name)?.add(await signInOwner(id, name, entry));
    }
  }
  await changeSignInOwners(config, (owners) => {
    for (const [name, ids] of users) if (!owners.has(name)) owners.set(name, [...ids]);
  });
  return readSignInOwners(config);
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
  const [[, entry] = []] = await runtimeMcpEntries(config, workspace, [name]);
  const owner = await signInOwner(workspace.id, name, entry);
  const wasOfOthers = await isSignInOfOthers(config, workspace, name, entry);
  await changeSignInOwners(config, (owners) => {
    const before = owners.get(name) ?? [];
    if (before.length > 0 && !before.includes(owner)) {
      throw new ApiError(409, "mcp_sign_in_taken", `Another workspace is signed in to an MCP server ${name}`);
    }
    owners.set(name, [owner]);
  });
  // Until now, the engine had this server without a sign-in.
  if (wasOfOthers) await replaceMcpClient(config, serverState, workspace, name);
  await deliverToOthers(config, serverState, workspace, name);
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
  const owner = await signInOwner(workspace.id, name, entry);
  const others = (await findSignInOwners(config)).get(name)?.filter((id) => id !== owner) ?? [];
  const isLast = others.length === 0;
  if (isLast) await signOutOfEngineMcp(config, workspace, name);
  await changeSignInOwners(config, (owners) => {
    if (isLast) owners.delete(name);
    else owners.set(name, others);
  });
  if (isLast) await deliverToOthers(config, serverState, workspace, name);
  return isLast;
}

/** Delivers the other workspaces' servers of a name anew, as they get the engine's sign-in only if it is theirs. */
async function deliverToOthers(
  config: ServerConfig,
  serverState: EngineMcpServerState,
  { id }: WorkspaceInfo,
  name: string,
): Promise<void> {
  for (const other of config.workspaces.filter((workspace) => workspace.id !== id)) {
    const record = serverState.evidenceByWorkspace.get(other.id)?.registrations.get(name);
    const [[, entry] = []] = record ? await runtimeMcpEntries(config, other, [name]) : [];
    if (!record || !hasEngineSignIn(entry)) continue;
    if (record.status !== "connected" || (await isSignInOfOthers(config, other, name, entry))) {
      await replaceMcpClient(config, serverState, other, name);
    }
  }
}

async function readStored(): Promise<Map<string, Record<string, unknown>>> {
  const [folder = ""] = opencodeDataDirs();
  const options = { maxBytes: MAX_FILE_BYTES };
  const text = await readBoundedRegularTextFile(join(folder, "mcp-auth.json"), options).catch(() => "");
  const stored = Object.entries(ensurePlainObject(parseJsonOrNothing(text)));
  return new Map(stored.map(([name, signIn]) => [name, ensurePlainObject(signIn)]));
}
