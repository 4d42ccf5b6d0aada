// Stores the organisation's connections. The App host gets them as a private catalog. The model gets those that an
// administrator shows directly, as entries of the engine's configuration.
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
  /** The names of the connections in the stored catalog. */
  appHostNames: string[];
}

/**
 * The length of a connection's name in its entry. It leaves 35 characters for the name of a tool, which public servers
 * do need. Rules for tools use this name, too: with another length, the person's own would no longer fit.
 */
const DIRECT_SLUG_LENGTH = 5;

const UNAVAILABLE: ConnectCatalogRefresh = {
  status: "unavailable",
  diagnostic: "discovery_unavailable",
  appHostNames: [],
};

export interface ConnectCatalogReconcile extends ConnectCatalogRefresh {
  /** The present entries of the engine's configuration that the model sees. */
  directNames: string[];
  /** Removed entries. The caller must make the engine drop them. */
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
 * Updates the connections. Without a readable and trusted index, all earlier ones are removed, unless the cloud is only
 * unavailable for a while. Nothing is stored for an entry that the server no longer has.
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
  // Keep the stored catalog during an outage, but only for the same credential. With another one, the catalog may
  // belong to another member.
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

/** Reads the catalog again for an App that it lacks. If the cloud can't be read, the stored catalog stays. */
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

/** Removes the credentials and catalogs of all workspaces at a sign-out. */
export async function forgetEveryConnection(config: ServerConfig): Promise<void> {
  await revokeEveryAppHostCredential(config);
  if ((await catalogs.workspaceIds(config)).length === 0) return;
  await catalogs.transact(config, (table) => {
    for (const workspaceId of table.workspaceIds()) table.set(workspaceId, emptyConnectionIndex());
  });
}

/** Makes the entries for the engine. They hold the member's credential, like the cloud's own entry. */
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
        // Switch OAuth off. An expired credential is then a plain refusal, and the engine opens no sign-in page.
        { type: "remote", url: server.url, enabled, headers: { ...headers }, oauth: false },
      ]),
  );
}

/** Returns the readable names of the connections that the model sees directly, by the names of their entries. */
export async function readDirectConnectionTitles(
  config: ServerConfig,
  workspaceId: string,
): Promise<Map<string, string>> {
  const { servers } = await readTideWellConnectMcpAppHostCatalog(config, workspaceId);
  const direct = servers.filter(({ exposeDirectly }) => exposeDirectly);
  return new Map(direct.map((server) => [connectDirectMcpRuntimeName(server), server.name]));
}

/**
 * Returns the name of a connection's entry. It is short, as it begins the names of the tools, and providers refuse
 * those above 64 characters.
 */
export function connectDirectMcpRuntimeName({
  name,
  connectionId,
}: Pick<ConnectMcpServerDescriptor, "name" | "connectionId">): string {
  const slug = slugOf(name).slice(0, DIRECT_SLUG_LENGTH);
  const digest = hashToken(connectionId).slice(0, 6);
  return CONNECT_DIRECT_MCP_SERVER_NAME_PREFIX + (slug ? `${slug}-${digest}` : digest);
}

/** Replaces the entries of earlier connections, and leaves all others unchanged. */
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
 * Returns a function that runs writes of data that was read with this entry's credential. It returns undefined if the
 * member has signed out meanwhile, or another one has signed in.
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
