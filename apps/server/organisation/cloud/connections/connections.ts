// Keeps the organisation's connections: for the App host as a private catalog, and for the model those that an
// administrator exposed to it directly, as entries of the engine's configuration.
import { hashToken } from "@tidewell/base/digests.ts";
import { slugOf } from "@tidewell/base/slug.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { type JsonRecord, parseJsonOrNothing, textMembers } from "@tidewell/base/values.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { writeRuntimeOpencodeConfig } from "../../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../../platform/store/engine-config-merge.ts";
import { createWorkspaceKvStore } from "../../../platform/store/kv-store.ts";
import {
  type CloudMcpDesiredConfig,
  CONNECT_DIRECT_MCP_SERVER_NAME_PREFIX,
  CONNECT_MCP_SERVER_NAME_PREFIX,
  type ConnectMcpCatalogDiagnostic,
} from "../contracts.ts";
import { authorizationHeader } from "../entry/desired-config.ts";
import { readPersistedDesiredConfig } from "../entry/desired-state.ts";
import { changeCloudEntry } from "../entry/entry-changes.ts";
import {
  readTideWellConnectMcpAppHostAuthorization,
  revokeEveryAppHostCredential,
  writeTideWellConnectMcpAppHostAuthorization,
} from "./app-host-credential.ts";
import { trustedAppHostCloudEndpoint } from "./app-host-endpoint.ts";
import {
  type ConnectMcpServerDescriptor,
  type ConnectMcpServerIndex,
  connectionIndexSchema,
  connectMcpAppHostName,
  emptyConnectionIndex,
  readTideWellConnectMcpServerIndexWithDiagnostics,
} from "./connection-index.ts";

export interface ConnectCatalogRefresh {
  status: "synced" | "unavailable";
  diagnostic: ConnectMcpCatalogDiagnostic;
  /** Of the stored catalog. */
  appHostNames: string[];
}

/** Rules for tools go by it, too: `engine-plugins/ground-rules/former-names.ts` knows the longer names of before. */
const DIRECT_SLUG_LENGTH = 10;

const UNAVAILABLE: ConnectCatalogRefresh = {
  status: "unavailable",
  diagnostic: "discovery_unavailable",
  appHostNames: [],
};

export interface ConnectCatalogReconcile extends ConnectCatalogRefresh {
  /** Entries of the engine's configuration that the model sees now. */
  directNames: string[];
  /** Entries that are gone; the caller has the engine drop them. */
  removedNames: string[];
}

export interface ConnectCatalogReconcileInput {
  config: ServerConfig;
  workspace: Pick<WorkspaceInfo, "id">;
  cloudMcp: CloudMcpDesiredConfig;
  /** A new credential; without it the stored one is used. */
  appHostAuthorization?: string;
  fetcher?: Transport;
}

const catalogs = createWorkspaceKvStore<ConnectMcpServerIndex>({
  tableName: "connect_mcp_app_host_catalogs",
  valueColumn: "catalog_json",
  parse: (text) => soundIndex(parseJsonOrNothing(text)),
  serialize: (value) => JSON.stringify(value),
});

/**
 * Fails closed: without an index that can be read and trusted, nothing of an earlier one stays, unless the cloud is
 * only away for a while. Nothing at all is stored for an entry that is no longer the server's own.
 */
export async function reconcileTideWellConnectMcpServers(
  input: ConnectCatalogReconcileInput,
): Promise<ConnectCatalogReconcile> {
  const { config, workspace, cloudMcp, appHostAuthorization, fetcher } = input;
  const { url } = cloudMcp;
  const whileSignedIn = holdingEntry(config, workspace.id, cloudMcp);
  const isTrusted = (await trustedAppHostCloudEndpoint(cloudMcp)) !== null;
  const earlierAuthorization = await readTideWellConnectMcpAppHostAuthorization(config, workspace.id, url);
  if (isTrusted && appHostAuthorization !== undefined) {
    await whileSignedIn(() =>
      writeTideWellConnectMcpAppHostAuthorization(config, workspace.id, appHostAuthorization, url),
    );
  }
  const authorization = isTrusted
    ? await readTideWellConnectMcpAppHostAuthorization(config, workspace.id, url)
    : null;
  const { index, diagnostic, isOutage } = await readTideWellConnectMcpServerIndexWithDiagnostics(
    cloudMcp,
    authorization,
    fetcher,
  );
  // An outage keeps the stored catalog, but only for the same credential: with another it may be another member's.
  const isKept = isOutage && authorization === earlierAuthorization;
  const catalog =
    index ??
    (isKept ? await readTideWellConnectMcpAppHostCatalog(config, workspace.id) : emptyConnectionIndex());
  const projected = await whileSignedIn(async () => {
    await catalogs.set(config, workspace.id, catalog);
    return projectDirectEntries(config, workspace.id, directConnectMcpRuntimeEntries(cloudMcp, catalog));
  });
  if (!projected) return { ...UNAVAILABLE, directNames: [], removedNames: [] };
  return {
    status: index ? "synced" : "unavailable",
    diagnostic,
    appHostNames: appHostNames(catalog),
    ...projected,
  };
}

/** For an App that the stored catalog lacks. When the cloud can't be read, the stored catalog stays. */
export async function refreshTideWellConnectMcpAppHostCatalog(
  config: ServerConfig,
  workspaceId: string,
  fetcher?: Transport,
): Promise<ConnectCatalogRefresh> {
  const cloudMcp = await readPersistedDesiredConfig(config, workspaceId);
  if (!cloudMcp) return UNAVAILABLE;
  const whileSignedIn = holdingEntry(config, workspaceId, cloudMcp);
  const authorization = await readTideWellConnectMcpAppHostAuthorization(config, workspaceId, cloudMcp.url);
  const { index, diagnostic } = await readTideWellConnectMcpServerIndexWithDiagnostics(
    cloudMcp,
    authorization,
    fetcher,
  );
  if (!index) return { ...UNAVAILABLE, diagnostic };
  const stored = await whileSignedIn(async () => {
    await catalogs.set(config, workspaceId, index);
    return true;
  });
  return stored ? { status: "synced", diagnostic, appHostNames: appHostNames(index) } : UNAVAILABLE;
}

export async function readTideWellConnectMcpAppHostCatalog(
  config: ServerConfig,
  workspaceId: string,
): Promise<ConnectMcpServerIndex> {
  return (await catalogs.get(config, workspaceId)) ?? emptyConnectionIndex();
}

export async function findTideWellConnectMcpAppHostServer(
  config: ServerConfig,
  workspaceId: string,
  { connectionId, serverName }: { connectionId?: string; serverName?: string | undefined },
): Promise<ConnectMcpServerDescriptor | null> {
  const { servers } = await readTideWellConnectMcpAppHostCatalog(config, workspaceId);
  const found = servers.find(
    (server) =>
      server.connectionId === connectionId || connectMcpAppHostName(server.connectionId) === serverName,
  );
  return found ?? null;
}

/** At sign-out: no workspace keeps a credential or a catalog. */
export async function forgetEveryConnection(config: ServerConfig): Promise<void> {
  await revokeEveryAppHostCredential(config);
  if ((await catalogs.workspaceIds(config)).length === 0) return;
  await catalogs.transact(config, (table) => {
    for (const workspaceId of table.workspaceIds()) table.set(workspaceId, emptyConnectionIndex());
  });
}

/** They carry the member's credential, as the cloud's own entry does. */
export function directConnectMcpRuntimeEntries(
  cloudMcp: CloudMcpDesiredConfig,
  { servers }: ConnectMcpServerIndex,
): JsonRecord {
  const headers = textMembers(cloudMcp.headers);
  if (Object.keys(headers).length === 0) return {};
  const enabled = cloudMcp.enabled !== false;
  return Object.fromEntries(
    servers
      .filter(({ exposeDirectly }) => exposeDirectly)
      .map((server) => [
        connectDirectMcpRuntimeName(server),
        // Without OAuth an expired credential is a plain refusal, and the engine opens no sign-in page.
        { type: "remote", url: server.url, enabled, headers: { ...headers }, oauth: false },
      ]),
  );
}

/** By the names of their entries, what people call the connections that the model sees directly. */
export async function readDirectConnectionTitles(
  config: ServerConfig,
  workspaceId: string,
): Promise<Map<string, string>> {
  const { servers } = await readTideWellConnectMcpAppHostCatalog(config, workspaceId);
  const direct = servers.filter(({ exposeDirectly }) => exposeDirectly);
  return new Map(direct.map((server) => [connectDirectMcpRuntimeName(server), server.name]));
}

/** Short, since providers take no tool whose name is longer than 64 characters with this one before it. */
export function connectDirectMcpRuntimeName({
  name,
  connectionId,
}: Pick<ConnectMcpServerDescriptor, "name" | "connectionId">): string {
  const slug = slugOf(name).slice(0, DIRECT_SLUG_LENGTH);
  const digest = hashToken(connectionId).slice(0, 6);
  return CONNECT_DIRECT_MCP_SERVER_NAME_PREFIX + (slug ? `${slug}-${digest}` : digest);
}

/** Replaces the entries of earlier connections, and leaves every other one as it is. */
async function projectDirectEntries(
  config: ServerConfig,
  workspaceId: string,
  direct: JsonRecord,
): Promise<Pick<ConnectCatalogReconcile, "directNames" | "removedNames">> {
  let removedNames: string[] = [];
  await writeRuntimeOpencodeConfig(config, workspaceId, (current) => {
    const before = Object.entries(runtimeMcpMap(current));
    const kept = before.filter(([name]) => !isConnectionName(name));
    removedNames = before
      .map(([name]) => name)
      .filter((name) => isConnectionName(name) && !Object.hasOwn(direct, name));
    const mcp = { ...Object.fromEntries(kept), ...direct };
    return { ...current, ...((current.mcp || Object.keys(mcp).length > 0) && { mcp }) };
  });
  return { directNames: Object.keys(direct).sort(), removedNames: removedNames.sort() };
}

function isConnectionName(name: string): boolean {
  return (
    name.startsWith(CONNECT_DIRECT_MCP_SERVER_NAME_PREFIX) || name.startsWith(CONNECT_MCP_SERVER_NAME_PREFIX)
  );
}

/**
 * Runs writes for what was read with this entry's credential. Returns undefined if the member has signed out
 * meanwhile, or somebody else in.
 */
function holdingEntry(config: ServerConfig, workspaceId: string, cloudMcp: CloudMcpDesiredConfig) {
  return <T>(write: () => Promise<T>): Promise<T | undefined> =>
    changeCloudEntry(config, async () => {
      const stored = await readPersistedDesiredConfig(config, workspaceId);
      const isHeld = stored && authorizationHeader(stored) === authorizationHeader(cloudMcp);
      return isHeld ? write() : undefined;
    });
}

function soundIndex(value: unknown): ConnectMcpServerIndex {
  return connectionIndexSchema.safeParse(value).data ?? emptyConnectionIndex();
}

function appHostNames({ servers }: ConnectMcpServerIndex): string[] {
  return servers.map(({ connectionId }) => connectMcpAppHostName(connectionId)).sort();
}
