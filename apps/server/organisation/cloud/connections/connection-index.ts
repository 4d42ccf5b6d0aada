// Reads the organisation's connections from the cloud: remote MCP servers that its administrators set up.

import { hashToken } from "@tidewell/base/digests.ts";
import { externalFetch, type Transport } from "@tidewell/base/transports.ts";
import { ensurePlainObject, parseJsonOrNothing } from "@tidewell/base/values.ts";
import * as z from "zod";
import { readMcpResourceText } from "../catalogs/mcp-resources.ts";
import { soundEntries } from "../catalogs/sound-entries.ts";
import type { CloudMcpDesiredConfig, ConnectMcpCatalogDiagnostic } from "../contracts.ts";
import { validBearer } from "./app-host-credential.ts";
import { normalizeAppHostProxyUrl, trustedAppHostCloudEndpoint } from "./app-host-endpoint.ts";

export const CONNECT_MCP_SERVER_INDEX_URI = "tidewell://connect/mcp-servers/index.json";
export const CONNECT_MCP_SERVER_INDEX_SCHEMA_VERSION = "tidewell.connect/mcp-servers/1";
export const CONNECT_MCP_APP_HOST_NAME_PREFIX = "tidewell-app-host-connect-";
/** The header that goes with the App host's credential on every request. */
export const CONNECT_MCP_APP_HOST_CAPABILITY_HEADER = "x-tidewell-mcp-client-capabilities";
/** The cloud expects exactly this text, which means nothing else. */
export const CONNECT_MCP_APP_HOST_CAPABILITY = "nnb-onv-lycs-w2";

const MAX_CONNECTIONS = 100;
const connectionSchema = z.object({
  connectionId: z.string().min(1).max(160),
  name: z.string().min(1).max(255),
  description: z.string().max(1024).nullable(),
  url: z
    .string()
    .refine((url) => /^https?:\/\//.test(url) && URL.canParse(url), "MCP server URL must use HTTP(S)"),
  /** True if an administrator shows the connection's tools to the model directly. */
  exposeDirectly: z.boolean().default(false),
});
export const connectionIndexSchema = z.object({
  schemaVersion: z.literal(CONNECT_MCP_SERVER_INDEX_SCHEMA_VERSION),
  servers: soundEntries(connectionSchema).transform((servers) => servers.slice(0, MAX_CONNECTIONS)),
});

export type ConnectMcpServerDescriptor = z.infer<typeof connectionSchema>;
export type ConnectMcpServerIndex = z.infer<typeof connectionIndexSchema>;

export interface ConnectionIndexReading {
  /** The index, with the addresses at which the App host reaches the connections. */
  index: ConnectMcpServerIndex | null;
  diagnostic: ConnectMcpCatalogDiagnostic;
  /** True if the cloud could not be reached or was overloaded, which says nothing about the connections. */
  isOutage?: boolean;
}

/** Reads the index. Never throws: the diagnostic says why there is no index. */
export async function readTideWellConnectMcpServerIndexWithDiagnostics(
  cloudMcp: CloudMcpDesiredConfig,
  appHostAuthorization: unknown,
  fetcher: Transport = externalFetch,
): Promise<ConnectionIndexReading> {
  const endpoint = await trustedAppHostCloudEndpoint(cloudMcp);
  if (!endpoint) return { index: null, diagnostic: "untrusted_origin" };
  const authorization = validBearer(appHostAuthorization);
  if (authorization === null) return { index: null, diagnostic: "missing_app_host_auth" };

  // Send only the App host's credential, never the member's own.
  const headers = {
    Authorization: authorization,
    [CONNECT_MCP_APP_HOST_CAPABILITY_HEADER]: CONNECT_MCP_APP_HOST_CAPABILITY,
  };
  let isOutage = false;
  const watched: Transport = async (input, init) => {
    isOutage = true;
    const response = await fetcher(input, init);
    isOutage = response.status >= 500 || response.status === 408 || response.status === 429;
    return response;
  };
  const text = await readMcpResourceText({
    config: { ...cloudMcp, headers },
    fetcher: watched,
    uri: CONNECT_MCP_SERVER_INDEX_URI,
    clientName: "tidewell-server-connect-mcp-catalog",
  }).catch(() => null);
  if (text === null) return { index: null, diagnostic: "discovery_unavailable", isOutage };

  const given = ensurePlainObject(parseJsonOrNothing(text));
  const { data: index } = connectionIndexSchema.safeParse(given);
  const isEmpty = Array.isArray(given.servers) && given.servers.length === 0;
  if (!index || (index.servers.length === 0 && !isEmpty))
    return { index: null, diagnostic: "invalid_catalog" };
  // Leave out connections that lead elsewhere, so that they get no credential.
  const servers = index.servers.flatMap((server) => {
    const url = normalizeAppHostProxyUrl(server, endpoint.href);
    return url === null ? [] : [{ ...server, url }];
  });
  if (servers.length === 0 && !isEmpty) return { index: null, diagnostic: "invalid_proxy_descriptor" };
  return { index: { ...index, servers }, diagnostic: isEmpty ? "empty" : "ready" };
}

export function emptyConnectionIndex(): ConnectMcpServerIndex {
  return { schemaVersion: CONNECT_MCP_SERVER_INDEX_SCHEMA_VERSION, servers: [] };
}

/** Returns the name of a connection inside the server. The engine never sees it. */
export function connectMcpAppHostName(connectionId: string): string {
  return CONNECT_MCP_APP_HOST_NAME_PREFIX + hashToken(connectionId).slice(0, 12);
}
