// Stores the App host's credential, one for each workspace. It never enters the engine's configuration, a log or a
// report.
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../../platform/model/types.ts";
import { createWorkspaceKvStore, type KvTable } from "../../../platform/store/kv-store.ts";
import type { CloudMcpDesiredConfig } from "../contracts.ts";
import { credentialOrigin, trustedAppHostCloudEndpoint } from "./app-host-endpoint.ts";

export interface ConnectMcpAppHostCredential {
  /** The whole header value. */
  authorization: string;
  /** The origin of the address with which the credential was supplied. It is sent nowhere else. */
  origin: string;
}

const MAX_BEARER_LENGTH = 8192;

const credentials = createWorkspaceKvStore<ConnectMcpAppHostCredential | null>({
  tableName: "connect_mcp_app_host_authorizations",
  valueColumn: "authorization_json",
  parse: parseCredential,
  serialize: (value) => JSON.stringify(value),
});

/** Returns the credential for requests to this address, or null without one. */
export async function readTideWellConnectMcpAppHostAuthorization(
  config: ServerConfig,
  workspaceId: string,
  endpointUrl: unknown,
  { readOnly = false }: { readOnly?: boolean } = {},
): Promise<string | null> {
  const credential = await credentials[readOnly ? "getExisting" : "get"](config, workspaceId);
  const origin = credentialOrigin(endpointUrl);
  if (!credential || origin === null || credential.origin !== origin) return null;
  return validBearer(credential.authorization);
}

/**
 * Whether there is a credential for the cloud's entry. The credential isn't tested. Null when the entry can't have one.
 */
export async function readTideWellConnectMcpAppHostAuthorizationReady(
  config: ServerConfig,
  workspaceId: string,
  cloudMcp: CloudMcpDesiredConfig | null | undefined,
): Promise<boolean | null> {
  if (cloudMcp?.type !== "remote" || cloudMcp.enabled !== true) return null;
  if (!(await trustedAppHostCloudEndpoint(cloudMcp))) return null;
  const options = { readOnly: true };
  const { url } = cloudMcp;
  return (await readTideWellConnectMcpAppHostAuthorization(config, workspaceId, url, options)) !== null;
}

/** Stores the credential. If it is not valid, the stored one is revoked. */
export async function writeTideWellConnectMcpAppHostAuthorization(
  config: ServerConfig,
  workspaceId: string,
  value: unknown,
  sourceUrl: unknown,
): Promise<void> {
  const authorization = validBearer(value);
  const origin = credentialOrigin(sourceUrl);
  const next = authorization !== null && origin !== null ? { authorization, origin } : null;
  await credentials.transact(config, (table) => {
    const stored = table.getRow(workspaceId)?.value;
    const isKnown = next && stored?.authorization === next.authorization && stored.origin === next.origin;
    if (!isKnown) replaceCredential(table, workspaceId, next);
  });
}

/** Finds another workspace's credential for a workspace that was added after the member signed in. */
export async function inheritedAppHostAuthorization(
  config: ServerConfig,
  workspaceId: string,
  endpointUrl: unknown,
): Promise<string | undefined> {
  if (await credentials.getRow(config, workspaceId)) return undefined;
  for (const { id } of config.workspaces) {
    const authorization = await readTideWellConnectMcpAppHostAuthorization(config, id, endpointUrl);
    if (authorization) return authorization;
  }
  return undefined;
}

/** Returns a number that rises with every change. Code that has used the credential compares it. */
export async function readTideWellConnectMcpAppHostAuthorizationRevision(
  config: ServerConfig,
  workspaceId: string,
): Promise<number | null> {
  return (await credentials.getRow(config, workspaceId))?.updatedAt ?? null;
}

/** Revokes the credentials of all workspaces at a sign-out, even of removed ones. */
export async function revokeEveryAppHostCredential(config: ServerConfig): Promise<void> {
  if ((await credentials.workspaceIds(config)).length === 0) return;
  await credentials.transact(config, (table) => {
    for (const workspaceId of table.workspaceIds()) replaceCredential(table, workspaceId, null);
  });
}

function replaceCredential(
  table: KvTable<ConnectMcpAppHostCredential | null>,
  workspaceId: string,
  next: ConnectMcpAppHostCredential | null,
): void {
  const revision = table.getRow(workspaceId)?.updatedAt ?? 0;
  table.set(workspaceId, next, Math.max(Date.now(), revision + 1));
}

/** Returns the trimmed header value, or null if it is no bearer header. */
export function validBearer(value: unknown): string | null {
  const text = typeof value === "string" ? value.trim() : "";
  return text.length <= MAX_BEARER_LENGTH && /^bearer\s+[^\s,]+$/i.test(text) ? text : null;
}

function parseCredential(text: string): ConnectMcpAppHostCredential | null {
  const value = parseJsonOrNothing(text);
  if (!isRecord(value)) return null;
  const { authorization, origin } = value;
  const isSound = typeof authorization === "string" && typeof origin === "string" && URL.canParse(origin);
  return isSound ? { authorization, origin } : null;
}
