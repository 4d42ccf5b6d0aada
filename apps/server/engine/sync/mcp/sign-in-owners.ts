// The engine keeps sign-ins to MCP servers by name alone, for all folders. This notes whose each one is. Every other
// workspace gets its server of that name without the sign-in, as its agent would work in somebody else's account.
import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { ensurePlainObject, isRecord, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import { resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { readEffectiveRuntimeOpencodeConfig } from "../../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../../platform/store/engine-config-merge.ts";
import {
  hasTidewellWorkspaceConfig,
  readTidewellWorkspaceConfig,
  writeTidewellWorkspaceConfig,
} from "../../../platform/store/workspace-config.ts";
import { readSignInFile } from "../../calls/sign-in-files.ts";

/** The record's id among the documents of workspaces. No workspace has this id. */
const RECORD = "__mcp_sign_ins__";
/** Stands in the place of a workspace for a server of the user's global file, which is the same one everywhere. */
const EVERYBODY = "*";

/** Returns the address of each server to which the engine is signed in, by the server's name. */
export async function readEngineSignIns(): Promise<Map<string, unknown>> {
  const stored = [...(await readSignInFile("mcp-auth.json"))];
  return new Map(
    stored.flatMap(([name, { tokens, serverUrl }]) => (isRecord(tokens) ? [[name, serverUrl]] : [])),
  );
}

/** Whether the engine would sign in to this server by itself. */
export function hasEngineSignIn(entry: unknown): entry is JsonRecord {
  return isRecord(entry) && entry.type === "remote" && entry.oauth !== false;
}

/** Whether the owners were ever noted. Until then, every workspace uses the engine's sign-ins. */
export function hasSignInOwners(config: ServerConfig): Promise<boolean> {
  return hasTidewellWorkspaceConfig(config, RECORD);
}

/** Returns the owners of each sign-in that was made here, by the server's name. */
export async function readSignInOwners(config: ServerConfig): Promise<Map<string, string[]>> {
  return ownersIn(await readTidewellWorkspaceConfig(config, RECORD));
}

/** Changes the owners. A name that is left out has no sign-in. */
export async function changeSignInOwners(
  config: ServerConfig,
  change: (owners: Map<string, string[]>) => void,
): Promise<void> {
  await writeTidewellWorkspaceConfig(config, RECORD, (record) => {
    const owners = ownersIn(record);
    change(owners);
    return Object.fromEntries(owners);
  });
}

function ownersIn(record: JsonRecord): Map<string, string[]> {
  return new Map(Object.entries(record).map(([name, owners]) => [name, textsIn(owners)]));
}

/** Whether the engine's sign-in under this name belongs to others than the workspace that has this entry. */
export async function isSignInOfOthers(
  config: ServerConfig,
  { id, workspaceType }: Pick<WorkspaceInfo, "id" | "workspaceType">,
  name: string,
  entry: unknown,
): Promise<boolean> {
  // An engine on another computer has sign-ins of its own.
  if (!hasEngineSignIn(entry) || workspaceType === "remote") return false;
  const owners = (await readSignInOwners(config)).get(name) ?? [];
  const isByTerminal = owners.length === 0;
  if (isByTerminal && !((await hasSignInOwners(config)) && (await readEngineSignIns()).has(name)))
    return false;
  const owner = await signInOwner(id, name, entry);
  if (!isByTerminal) return !owners.includes(owner);
  // A terminal knows only the servers of the engine's own files.
  const own = runtimeMcpMap(await readEffectiveRuntimeOpencodeConfig(config, id));
  return owner !== EVERYBODY && Object.hasOwn(own, name);
}

/** Returns whose sign-in it is when the engine signs in to this server. */
export async function signInOwner(workspaceId: string, name: string, entry: unknown): Promise<string> {
  const global = await readJsoncFile(resolveGlobalOpencodeConfigPath(), {}).catch(() => undefined);
  const { [name]: everywhere } = ensurePlainObject(ensurePlainObject(global?.data).mcp);
  const isSame = isRecord(everywhere) && isRecord(entry) && everywhere.url === entry.url;
  return isSame ? EVERYBODY : workspaceId;
}
