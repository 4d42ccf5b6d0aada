// The input of every operation of the MCP Apps host: the workspace, and access to the organisation's connections.
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import { McpAppHostError } from "../../platform/model/mcp-app-host-error.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

export interface AppHostInput {
  serverConfig: ServerConfig;
  workspaceId: string;
  workspaceRoot: string;
  connections: OrganisationConnections;
}

/** Gives the App host the organisation's connections, and the credential that only this host uses. */
export interface OrganisationConnections {
  hostNamePrefix: string;
  /** Returns the name that stands for a connection wherever a server's name is expected. */
  hostName(connectionId: string): string;
  /** Lists the connections of the stored catalog. */
  list(config: ServerConfig, workspaceId: string): Promise<OrganisationConnection[]>;
  find(
    config: ServerConfig,
    workspaceId: string,
    reference: AppServerReference,
  ): Promise<OrganisationConnection | null>;
  /** Reads the catalog from the cloud again. */
  refresh(
    config: ServerConfig,
    workspaceId: string,
  ): Promise<{ status: "synced" | "unavailable"; diagnostic: string }>;
  /** Returns the headers for a connection, or null without a credential for exactly this address. */
  headers(config: ServerConfig, workspaceId: string, url: string): Promise<Record<string, string> | null>;
  /** Returns a number that changes with every write of the credential. */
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

/** A server to connect to, with its configuration entry. */
export interface NamedServer {
  serverName: string;
  config: unknown;
}

/** The place where a client wants to show an App. */
export interface McpAppLaunchContext {
  /** The conversation; null for a dashboard view, which belongs to none. */
  sessionId: string | null;
  /** True if the view may only display. */
  readOnly: boolean;
  engine?: EngineKind;
}

export function refusal(code: string, message: string): McpAppHostError {
  return new McpAppHostError(code, message);
}
