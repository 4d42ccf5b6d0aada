// Adds an MCP server whose sign-in this server manages. The server is kept only if the first handshake succeeds or
// leads to a sign-in.
import { randomUUID } from "node:crypto";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import {
  asText,
  ensurePlainObject,
  isRecord,
  type JsonRecord,
  nonBlank,
  textOrEmpty,
} from "@tidewell/base/values.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { validateUserMcpName } from "../../workspace/resources/validators.ts";
import { cleanConnectionError } from "../managed/connection-status.ts";
import {
  createLocalManagedMcpConnection,
  deleteLocalManagedMcp,
  type ManagedMcpConnectionInput,
} from "../managed/connections.ts";
import { type ManagedMcpAuthorizationStart, startLocalManagedMcpAuthorization } from "../managed/sign-in.ts";
import { listMcp } from "./listing.ts";
import { editMcp, mcpExists } from "./workspace-mcp.ts";

/**
 * `addManagedMcp` fills in the workspace, so a request can't choose one itself.
 */
export type ManagedMcpRequest = Omit<ManagedMcpConnectionInput, "workspaceId">;

const MAX_CAUSE_LENGTH = 300;

/**
 * Turns an unknown body into a request. A bad name or a blank URL throws, while unusable optional
 * settings are dropped or replaced by defaults.
 */
export function readManagedMcpRequest(body: unknown): ManagedMcpRequest {
  const given = ensurePlainObject(body);
  const name = asText(given.name).trim();
  validateUserMcpName(name);
  const serverUrl = nonBlank(given.url);
  if (!serverUrl) throw new ApiError(400, "invalid_payload", "Managed MCP URL is required");
  const oauth = ensurePlainObject(given.oauth);
  const scopes = Array.isArray(oauth.requestedScopes) ? oauth.requestedScopes : [];
  // Any application type but "web" becomes "native", and scopes that are blank or no strings are
  // left out.
  return {
    name,
    serverUrl,
    oauth: {
      applicationType: oauth.applicationType === "web" ? "web" : "native",
      requestedScopes: scopes.filter((scope): scope is string => nonBlank(scope) !== undefined),
      authorizationServerIssuer: nonBlank(oauth.authorizationServerIssuer),
      clientId: nonBlank(oauth.clientId),
      clientSecret: nonBlank(oauth.clientSecret),
    },
  };
}

/** Throws when an entry of any configuration layer has the name, as the new connection would hide that entry. */
export async function requireFreeMcpName(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  // The list covers the files as well as the runtime's entries, so a name used only in the global
  // file is taken too.
  const items = await listMcp(config, workspace.id, workspace.path);
  if (items.some((item) => item.name === name)) throw mcpExists(name);
}

/**
 * Stores the connection first, as the sign-in looks it up by workspace and name. If the sign-in
 * can't start, the connection is removed and the entry it replaced is restored.
 */
export async function addManagedMcp(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  request: ManagedMcpRequest,
): Promise<ManagedMcpAuthorizationStart> {
  const { name, replaced } = request;
  const id = randomUUID();
  // Outside the `try`, so a failed creation deletes nothing.
  await createLocalManagedMcpConnection(config, { ...request, id, workspaceId: workspace.id });
  try {
    // The `await` is needed: a promise returned without it would reject past the `catch`.
    return await startLocalManagedMcpAuthorization(config, workspace.id, name);
  } catch (failure) {
    // Name the id, as another connection may have taken the name during the handshake.
    const isGone = await deleteLocalManagedMcp(config, workspace.id, name, id).catch(() => false);
    // Only after this very connection is gone may the old entry return. A failed deletion counts
    // as not gone, and the original failure is still the one thrown.
    if (isGone && replaced) await editMcp(config, workspace.id, (mcp) => putBack(mcp, name, replaced));
    throw failure instanceof ApiError ? failure : signInFailed(failure);
  }
}

/**
 * Signs in to a server of the workspace for this workspace alone. The engine would use one account for all servers of
 * this name, whatever their workspace.
 */
export async function signInApart(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
  entry: JsonRecord,
): Promise<ManagedMcpAuthorizationStart> {
  const plain = new Map(Object.entries(runtimeMcpMap(await readRuntimeOpencodeConfig(config, workspace.id))));
  // Found only if the workspace's own runtime configuration holds the name. An entry from a file
  // isn't stored there, so nothing needs to be put back for it.
  const replaced = plain.get(name);
  const { clientId, clientSecret, scope } = ensurePlainObject(entry.oauth);
  // An empty scope gives [""] and a double space an empty item; `readManagedMcpRequest` drops
  // both.
  const oauth = { clientId, clientSecret, requestedScopes: textOrEmpty(scope).split(" ") };
  const request = readManagedMcpRequest({ name, url: entry.url, oauth });
  // `replaced` is added afterwards because `readManagedMcpRequest` returns only the name, URL and
  // OAuth settings.
  return addManagedMcp(config, workspace, { ...request, ...(isRecord(replaced) && { replaced }) });
}

/**
 * Checked within the edit, so an entry that has taken the name since then isn't overwritten.
 */
function putBack(mcp: Map<string, unknown>, name: string, entry: JsonRecord): void {
  if (!mcp.has(name)) mcp.set(name, entry);
}

function signInFailed(failure: unknown): ApiError {
  const message =
    "TideWell could not start sign-in with this MCP server. Check the server URL, OAuth settings, and network connection, then try again.";
  // Cleaned before it is cut, so that the cut can't split something the cleaning would have
  // recognised.
  const cause = cleanConnectionError(errorMessage(failure)).trim().slice(0, MAX_CAUSE_LENGTH);
  if (!cause) return new ApiError(502, "managed_mcp_connection_failed", message);
  return new ApiError(502, "managed_mcp_connection_failed", `${message} (${cause})`, { cause });
}
