// Lists every App that can be opened outside a conversation. Each server is asked again, so the list also says which
// servers can be reached.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { readConfigLayers } from "../entries/config-layers.ts";
import { toolDenyFinder } from "../entries/tool-denies.ts";
import { projectedMcpToolName } from "../entries/tool-names.ts";
import { isManagedGatewayRuntimeEntry } from "../managed/gateway-entry.ts";
import { type RemoteClient, remoteUrl, withRemoteClient } from "./connection.ts";
import { httpStatus, shownFailure } from "./connection-failure.ts";
import type { AppHostInput, NamedServer, OrganisationConnection } from "./host.ts";
import { configuredServers, openConnection } from "./servers.ts";
import {
  listTools,
  soundResourceUri,
  toolRequiresApproval,
  toolRequiresInput,
  toolVisibility,
} from "./tools.ts";

export interface McpAppCatalogServer {
  serverName: string;
  displayName?: string;
  /** The id of the organisation's connection, if the server is one. */
  connectionId?: string;
  reachable: boolean;
  /** The reason why the server can't be reached. */
  error?: string;
  apps: McpAppCatalogEntry[];
}

export interface McpAppCatalogEntry {
  serverName: string;
  connectionId?: string;
  toolName: string;
  projectedToolName: string;
  resourceUri: string;
  title: string | null;
  description: string | null;
  requiresInput: boolean;
  requiresApproval: boolean;
}

export interface AppSelection {
  serverName: string;
  workspaceRoot: string;
  connectionId?: string;
  /** True for configured servers. Their Apps are opened by the id of a tool that the engine offers the model. */
  requireModelVisibility: boolean;
}

export const CATALOG_PROBE_TIMEOUT_MS = 10_000;
const MAX_TEXT_CHARS = 500;

export async function listMcpAppCatalog(input: AppHostInput): Promise<McpAppCatalogServer[]> {
  const configured = await configuredServers(input);
  const connections = await organisationConnections(input);
  const ownedNames = new Set(connections.map(({ connectionId }) => input.connections.hostName(connectionId)));
  const servers = configured.filter(({ name, config }) => remoteUrl(config) && !ownedNames.has(name));
  return Promise.all([
    ...servers.map(({ name, config }) => probeConfigured(input, { serverName: name, config })),
    ...connections.map((connection) => probeConnection(input, connection)),
  ]);
}

export async function catalogAppsFromClient(
  client: RemoteClient,
  { serverName, workspaceRoot, connectionId, requireModelVisibility }: AppSelection,
): Promise<McpAppCatalogEntry[]> {
  const tools = await listTools(client);
  const { project, global } = await readConfigLayers(workspaceRoot);
  const denies = toolDenyFinder(project, global);
  return tools.flatMap((tool) => {
    if (requireModelVisibility && !toolVisibility(tool, "model")) return [];
    const resourceUri = toolVisibility(tool, "app") ? soundResourceUri(tool) : undefined;
    const projectedToolName = projectedMcpToolName(serverName, tool.name);
    if (!resourceUri || denies(serverName, [projectedToolName]).length > 0) return [];
    return {
      serverName,
      connectionId,
      toolName: tool.name,
      projectedToolName,
      resourceUri,
      title: displayTitle(tool),
      description: typeof tool.description === "string" ? shortened(tool.description) : null,
      requiresInput: toolRequiresInput(tool),
      requiresApproval: toolRequiresApproval(tool),
    };
  });
}

/** Limits a probe. One that answers too late ends by itself, and its result is ignored. */
export function withCatalogProbeTimeout<T>(work: () => Promise<T>): Promise<T> {
  return withDeadline(CATALOG_PROBE_TIMEOUT_MS, work, {
    onTimeout: () => new Error("The MCP server did not respond in time."),
  });
}

/**
 * Lists the organisation's connections. An empty list is read once more from the cloud; if that fails, the list stays
 * empty.
 */
async function organisationConnections({
  serverConfig,
  workspaceId,
  connections,
}: AppHostInput): Promise<OrganisationConnection[]> {
  const stored = await connections.list(serverConfig, workspaceId);
  if (stored.length > 0) return stored;
  const { status } = await connections.refresh(serverConfig, workspaceId);
  return status === "synced" ? connections.list(serverConfig, workspaceId) : [];
}

async function probeConfigured(input: AppHostInput, server: NamedServer): Promise<McpAppCatalogServer> {
  const { serverName } = server;
  // The gateway forwards tools, but no pages.
  if (isManagedGatewayRuntimeEntry(server.config)) {
    const error = "Apps of a server that needs a sign-in can't be shown.";
    return { serverName, reachable: false, error, apps: [] };
  }
  const { workspaceRoot } = input;
  const selection = { serverName, workspaceRoot, requireModelVisibility: true };
  return probe({ serverName }, server, selection, "The MCP server could not be reached.");
}

async function probeConnection(
  input: AppHostInput,
  connection: OrganisationConnection,
): Promise<McpAppCatalogServer> {
  const { connectionId, name } = connection;
  const serverName = input.connections.hostName(connectionId);
  const base = { serverName, displayName: name, connectionId };
  const server = await openConnection(input, connection);
  if (!server) {
    const error = "The Connect MCP provider is not authorized for this workspace.";
    return { ...base, reachable: false, error, apps: [] };
  }
  const { workspaceRoot } = input;
  const selection = { serverName, workspaceRoot, connectionId, requireModelVisibility: false };
  return probe(base, server, selection, "The Connect MCP provider could not be reached.");
}

/** Lists the Apps of one server. Never throws: a failure becomes part of the result. */
async function probe(
  base: Omit<McpAppCatalogServer, "reachable" | "apps">,
  { config }: NamedServer,
  selection: AppSelection,
  unknownFailure: string,
): Promise<McpAppCatalogServer> {
  try {
    const apps = await withCatalogProbeTimeout(() =>
      withRemoteClient(config, (client) => catalogAppsFromClient(client, selection)),
    );
    return { ...base, reachable: true, apps };
  } catch (failure) {
    const status = httpStatus(failure);
    // Don't quote the server's page, as viewers read this. It often repeats the whole address, which may hold a key.
    if (status !== undefined) return { ...base, reachable: false, error: `HTTP ${status}`, apps: [] };
    const error = failure instanceof Error ? shownFailure(failure) : unknownFailure;
    return { ...base, reachable: false, error, apps: [] };
  }
}

function displayTitle({ title, annotations }: JsonRecord): string | null {
  const titles = [title, isRecord(annotations) ? annotations.title : undefined];
  const given = titles.find((each): each is string => nonBlank(each) !== undefined);
  return given === undefined ? null : shortened(given);
}

/**
 * Shortens a description. Servers write whole pages for the model, for up to two thousand tools. A list for people
 * shows only a few lines of each.
 */
function shortened(text: string): string {
  return text.length > MAX_TEXT_CHARS ? `${text.slice(0, MAX_TEXT_CHARS)}…` : text;
}
