// Defines the records of managed MCP connections, as the vault stores them and as clients see them.
import type {
  EnterpriseMcpClientRegistration,
  EnterpriseMcpCredential,
} from "@tidewell/enterprise-mcp-client";

export type ManagedMcpStatus = "needs_auth" | "connecting" | "connected" | "reconnect_required";

export interface ManagedMcpOAuthSettings {
  applicationType: "native" | "web";
  requestedScopes?: string[];
  authorizationServerIssuer?: string;
  clientId?: string;
  clientSecret?: string;
}

export interface ManagedMcpPendingAuthorization {
  revision: string;
  expiresAt: number;
  codeVerifier: string;
  clientRegistrationRevision?: string;
  /** The client with which the sign-in began. */
  clientInformation?: EnterpriseMcpClientRegistration["clientInformation"];
}

export interface ManagedMcpConnection {
  id: string;
  workspaceId: string;
  name: string;
  serverUrl: string;
  enabled: boolean;
  oauth: ManagedMcpOAuthSettings;
  status: ManagedMcpStatus;
  lastError?: string;
  createdAt: number;
  updatedAt: number;
  authorizations: Record<string, ManagedMcpPendingAuthorization>;
  clientRegistration?: EnterpriseMcpClientRegistration;
  credential?: EnterpriseMcpCredential;
  discovery?: unknown;
}

export interface ManagedMcpVault {
  schemaVersion: 1;
  connections: Record<string, ManagedMcpConnection>;
}

export interface ManagedMcpVaultIndexEntry {
  id: string;
  workspaceId: string;
  name: string;
  serverUrl: string;
  enabled: boolean;
  oauth: Omit<ManagedMcpOAuthSettings, "clientSecret">;
  status: ManagedMcpStatus;
  lastError?: string;
  createdAt: number;
  updatedAt: number;
  hasCredential: boolean;
}

export interface ManagedMcpVaultRecovery {
  at: number;
  reason: string;
  quarantinedTo: string;
}

export interface ManagedMcpPublicConnection {
  name: string;
  serverUrl: string;
  enabled: boolean;
  status: ManagedMcpStatus;
  lastError: string | null;
  hasCredential: boolean;
  updatedAt: number;
}

export interface ManagedMcpConnectionList {
  connections: ManagedMcpPublicConnection[];
  /** False without a key. The list then comes from the vault's plain index. */
  available: boolean;
  recovery: ManagedMcpVaultRecovery | null;
}

export interface ManagedMcpVaultInspection {
  status: "absent" | "unreadable" | "secure-storage-unavailable" | "recovered" | "ok";
  recovery: ManagedMcpVaultRecovery | null;
}

/** Returns the key of a record. The length tells "a" + "bc" from "ab" + "c". */
export function connectionKey(workspaceId: string, name: string): string {
  return `${workspaceId.length}:${workspaceId}${name}`;
}
