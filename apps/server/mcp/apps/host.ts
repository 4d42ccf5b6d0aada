// What every operation of the MCP Apps host is given: the workspace, and the way to the organisation's connections.
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import { McpAppHostError } from "../../platform/model/mcp-app-host-error.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

export interface AppHostInput {
  serverConfig: ServerConfig;
  workspaceId: string;
  workspaceRoot: string;
  connections: OrganisationConnections;
}

/** The organisation's connections as the App host sees them, and the credential that only it uses. */
export interface OrganisationConnections {
  hostNamePrefix: string;
  /** The name that stands for a connection wherever a server's name is wanted. */
  hostName(connectionId: string): string;
  /** Of the stored catalog. */
  list(config: ServerConfig, workspaceId: string): Promise<OrganisationConnection[]>;
  find(
    config: ServerConfig,
    workspaceId: string,
    reference: AppServerReference,
  ): Promise<OrganisationConnection | null>;
  /** Reads the catalog from the cloud. */
  refresh(
    config: ServerConfig,
    workspaceId: string,
  ): Promise<{ status: "synced" | "unavailable"; diagnostic: string }>;
  /** The headers that open a connection; null without a credential for this very address. */
  headers(config: ServerConfig, workspaceId: string, url: string): Promise<Record<string, string> | null>;
  /** Changes with every write of the credential. */
  credentialRevision(config: ServerConfig, workspaceId: string): Promise<number | null>;
}

export interface OrganisationConnection {
  connectionId: string;
  name: string;
  url: string;
}

export interface AppServerReference {
  connectionId?: string;
  serverName?: string;
}

/** A server to connect to, with its entry as it stands in the configuration. */
export interface NamedServer {
  serverName: string;
  config: unknown;
}

/** Where a client wants to show an App. */
export interface McpAppLaunchContext {
  /** Null for a dashboard view, which belongs to no conversation. */
  sessionId: string | null;
  /** The view may only display. */
  readOnly: boolean;
  engine?: EngineKind;
}

export function refusal(code: string, message: string): McpAppHostError {
  return new McpAppHostError(code, message);
}
