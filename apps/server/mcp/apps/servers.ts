// Finds the servers that can show Apps in a workspace: the configured ones, and the organisation's connections, which
// are in no configuration.
import { readEffectiveRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { listMcpFromRuntimeSnapshot, type McpListItem } from "../entries/listing.ts";
import {
  type AppHostInput,
  type AppServerReference,
  type NamedServer,
  type OrganisationConnection,
  refusal,
} from "./host.ts";

const CATALOG_PROBLEMS: Record<string, string> = {
  missing_app_host_auth:
    "The Connect MCP App host needs a fresh private authorization. Sync TideWell Connect and try again.",
  untrusted_origin: "The Connect MCP catalog origin is not trusted.",
  invalid_catalog: "The Connect MCP catalog is invalid. Ask your administrator to check the Orvik catalog.",
  invalid_proxy_descriptor:
    "The Connect MCP catalog contains an invalid provider proxy descriptor. Ask your administrator to correct it in Orvik.",
  discovery_unavailable:
    "The Connect MCP catalog could not be discovered. Try again; this does not establish that the connection is missing.",
};

/** Lists the configured servers, including the account's own entries, as the agent's tools come from the same list. */
export async function configuredServers(input: AppHostInput): Promise<McpListItem[]> {
  const { serverConfig, workspaceId, workspaceRoot } = input;
  const runtime = await readEffectiveRuntimeOpencodeConfig(serverConfig, workspaceId);
  return listMcpFromRuntimeSnapshot(workspaceRoot, runtime);
}

/** Finds a connection. Returns undefined if the reference names none, or one that the organisation doesn't have. */
export async function privateConnectMcpConfig(
  input: AppHostInput,
  reference: AppServerReference,
): Promise<NamedServer | undefined> {
  const { serverConfig, workspaceId, connections } = input;
  const { connectionId, serverName = "" } = reference;
  // Return early for configured servers, which must work without the organisation's cloud.
  if (connectionId === undefined && !serverName.startsWith(connections.hostNamePrefix)) return undefined;
  const find = () => connections.find(serverConfig, workspaceId, reference);
  let connection = await find();
  if (!connection) {
    const { status, diagnostic } = await connections.refresh(serverConfig, workspaceId);
    if (diagnostic !== "ready" && diagnostic !== "empty") throw connectCatalogError(diagnostic);
    if (status === "synced") connection = await find();
  }
  if (!connection) return undefined;
  const server = await openConnection(input, connection);
  if (!server) throw connectCatalogError("missing_app_host_auth");
  return server;
}

/** Returns the connection with its headers, or undefined without a credential for its address. */
export async function openConnection(
  { serverConfig, workspaceId, connections }: AppHostInput,
  { connectionId, url }: OrganisationConnection,
): Promise<NamedServer | undefined> {
  const headers = await connections.headers(serverConfig, workspaceId, url);
  if (!headers) return undefined;
  return {
    serverName: connections.hostName(connectionId),
    config: { type: "remote", url, enabled: true, headers },
  };
}

export function connectCatalogError(diagnostic: string) {
  const message = CATALOG_PROBLEMS[diagnostic] ?? CATALOG_PROBLEMS.discovery_unavailable ?? "";
  return refusal(`connect_catalog_${diagnostic}`, message);
}
