// Adds managed MCP connections, switches them on and off, signs them out and removes them.
import { randomUUID } from "node:crypto";
import { ApiError } from "@tidewell/base/errors.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { mcpExists } from "../entries/workspace-mcp.ts";
import { setStatus } from "./connection-status.ts";
import { assertLocalManagedMcpUrl, LocalManagedMcpPrivateUrlError } from "./egress-guard.ts";
import { removeManagedRuntimeEntry, runtimeConfig, writeManagedRuntimeEntry } from "./gateway-entry.ts";
import {
  mayBeManaged,
  publicConnection,
  requireConnection,
  withVaultMutation,
  withVaultRead,
} from "./vault.ts";
import {
  connectionKey,
  type ManagedMcpConnection,
  type ManagedMcpOAuthSettings,
  type ManagedMcpPublicConnection,
} from "./vault-records.ts";

export interface ManagedMcpConnectionInput {
  /** Set by callers that continue with exactly this connection. */
  id?: string;
  workspaceId: string;
  name: string;
  serverUrl: string;
  /** The workspace's plain entry that the connection takes the place of. */
  replaced?: JsonRecord;
  oauth: {
    applicationType?: "native" | "web";
    requestedScopes?: readonly string[];
    authorizationServerIssuer?: string;
    clientId?: string;
    clientSecret?: string;
  };
}

/** Identifies the account and the client behind a connection's name, without any secret. Changes when either does. */
export interface ManagedMcpAppIdentity {
  id: string;
  serverUrl: string;
  enabled: boolean;
  credentialRevision: string | null;
  registrationRevision: string | null;
}

export async function createLocalManagedMcpConnection(
  config: ServerConfig,
  { id = randomUUID(), workspaceId, name, serverUrl, replaced, oauth }: ManagedMcpConnectionInput,
): Promise<ManagedMcpPublicConnection> {
  const now = Date.now();
  const record: ManagedMcpConnection = {
    id,
    workspaceId,
    name,
    serverUrl: await admittedUrl(serverUrl),
    enabled: true,
    oauth: oauthSettings(oauth),
    status: "needs_auth",
    createdAt: now,
    updatedAt: now,
    authorizations: {},
  };
  await withVaultMutation(config, ({ connections }) => {
    const key = connectionKey(workspaceId, name);
    if (connections[key]) {
      throw new ApiError(409, "managed_mcp_exists", `Managed MCP ${name} already exists`);
    }
    connections[key] = record;
  });
  try {
    const { isOurs } = await writeManagedRuntimeEntry(config, workspaceId, name, true, replaced);
    if (!isOurs) throw mcpExists(name);
  } catch (error) {
    // Remove the connection, which is useless without its entry, and would block the next attempt.
    await removeRecord(config, workspaceId, name, id).catch(() => {});
    throw error;
  }
  return publicConnection(record);
}

/** Switches a connection on or off. Returns false when there is none of this name. */
export async function setLocalManagedMcpEnabled(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  enabled: boolean,
): Promise<boolean> {
  const isManaged = await changeExisting(config, workspaceId, name, (record) => {
    record.enabled = enabled;
    record.updatedAt = Date.now();
  });
  if (isManaged) await writeManagedRuntimeEntry(config, workspaceId, name, enabled);
  return isManaged;
}

/**
 * Signs out. The client's registration stays for the next sign-in. Returns false when there is no connection of this
 * name.
 */
export async function disconnectLocalManagedMcp(
  config: ServerConfig,
  workspaceId: string,
  name: string,
): Promise<boolean> {
  const isManaged = await changeExisting(config, workspaceId, name, (record) => {
    delete record.credential;
    record.authorizations = {};
    record.enabled = false;
    setStatus(record, "needs_auth");
  });
  if (isManaged) await writeManagedRuntimeEntry(config, workspaceId, name, false);
  return isManaged;
}

/**
 * Removes a connection. With an `id`, it is removed only if that connection still has the name. Returns false when
 * there is none.
 */
export async function deleteLocalManagedMcp(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  id?: string,
): Promise<boolean> {
  const wasManaged = await removeRecord(config, workspaceId, name, id);
  if (wasManaged) await removeManagedRuntimeEntry(config, workspaceId, name);
  return wasManaged;
}

/** Returns the identity for the gateway address of this connection, and null for every other address. */
export async function localManagedMcpAppIdentity(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  url: string,
): Promise<ManagedMcpAppIdentity | null> {
  if (url !== runtimeConfig(config, workspaceId, name, true).url) return null;
  return withVaultRead(config, (vault) => {
    const { id, serverUrl, enabled, credential, clientRegistration } = requireConnection(
      vault,
      workspaceId,
      name,
    );
    return {
      id,
      serverUrl,
      enabled,
      credentialRevision: credential?.revision ?? null,
      registrationRevision: clientRegistration?.revision ?? null,
    };
  });
}

async function admittedUrl(text: string): Promise<string> {
  if (!URL.canParse(text)) {
    throw new ApiError(400, "managed_mcp_url_invalid", `Managed MCP server URL "${text}" is invalid.`);
  }
  const { href: url, pathname } = new URL(text);
  if (/\/sse\/?$/.test(pathname)) {
    const message = `URL "${url}" is not allowed: it belongs to the older transport, without TideWell-managed sign-in`;
    throw new ApiError(400, "managed_mcp_url_not_allowed", message);
  }
  await assertLocalManagedMcpUrl(url).catch((error) => {
    if (!(error instanceof LocalManagedMcpPrivateUrlError)) throw error;
    const wantsHttps = error.message.includes("managed MCP egress requires HTTPS");
    const hint = wantsHttps ? "TideWell-managed sign-in requires an HTTPS server URL. " : "";
    throw new ApiError(400, "managed_mcp_url_not_allowed", hint + error.message);
  });
  return url;
}

function oauthSettings(input: ManagedMcpConnectionInput["oauth"]): ManagedMcpOAuthSettings {
  const { applicationType = "native", requestedScopes = [] } = input;
  const { authorizationServerIssuer, clientId, clientSecret } = input;
  return {
    applicationType,
    ...(requestedScopes.length > 0 && { requestedScopes: [...new Set(requestedScopes)] }),
    ...(authorizationServerIssuer && { authorizationServerIssuer }),
    ...(clientId && { clientId }),
    ...(clientSecret && { clientSecret }),
  };
}

/** Changes a connection. If there is none, nothing is written, so that no vault is created. */
async function changeExisting(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  apply: (record: ManagedMcpConnection) => void,
): Promise<boolean> {
  if (!(await mayBeManaged(config, workspaceId, name))) return false;
  return withVaultMutation(
    config,
    ({ connections }) => {
      const record = connections[connectionKey(workspaceId, name)];
      if (record) apply(record);
      return record !== undefined;
    },
    Boolean,
  );
}

async function removeRecord(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  id?: string,
): Promise<boolean> {
  if (!(await mayBeManaged(config, workspaceId, name))) return false;
  return withVaultMutation(
    config,
    ({ connections }) => {
      const key = connectionKey(workspaceId, name);
      const record = connections[key];
      if (!record || (id !== undefined && record.id !== id)) return false;
      delete connections[key];
      return true;
    },
    Boolean,
  );
}
