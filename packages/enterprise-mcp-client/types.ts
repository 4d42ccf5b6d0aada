// What the client needs of its caller, and what it returns.
import type { OAuthClientInformationMixed, OAuthTokens } from "@modelcontextprotocol/sdk/shared/auth.js";
import type { McpFetch } from "@tidewell/mcp-exchange";

export interface EnterpriseMcpClientOptions {
  fetch: McpFetch;
  /**
   * Fails for an address that must not be used. Asked for every endpoint that a provider names, also for
   * the page that a browser opens and no request of this client ever reaches.
   */
  assertUrl?: (url: string) => Promise<void>;
  clientName: string;
  clientVersion: string;
  operationTimeoutMs: number;
  diagnosticSink?: (event: EnterpriseMcpDiagnosticEvent) => void;
}

export type EnterpriseMcpRequestPhase =
  "mcp-discovery" | "mcp-initialize" | "mcp-request" | "oauth-client-registration" | "oauth-token";

export interface EnterpriseMcpDiagnosticEvent {
  kind: "request";
  outcome: "started" | "succeeded" | "failed";
  requestPhase: EnterpriseMcpRequestPhase | null;
  /** Absent when no answer arrived. */
  httpStatus?: number;
}

export interface EnterpriseMcpConnection {
  id: string;
  serverUrl: string;
  authorization: {
    type: "oauth";
    persistence: EnterpriseMcpPersistence;
    configuration: {
      applicationType: "native" | "web";
      requestedScopes?: string[];
      authorizationServerIssuer?: string;
    };
  };
}

export interface EnterpriseMcpClientRegistration {
  clientInformation: OAuthClientInformationMixed;
  revision: string;
  source: string;
  expiresAt?: number;
}

/** With the client that they were given to: no other can renew them. */
export type StoredTokens = OAuthTokens & { client?: OAuthClientInformationMixed };

export interface EnterpriseMcpCredential {
  tokens: StoredTokens;
  revision: string;
  expiresAt?: number;
}

export interface EnterpriseMcpAuthorizationHandle {
  id: string;
  revision: string;
  expiresAt: number;
  clientRegistrationRevision?: string;
}

/** Goes with every call of the persistence: after its end nothing may be stored. */
export interface EnterpriseMcpPersistenceContext {
  signal: AbortSignal;
  commitExpiresAt: number;
}

interface Call {
  context: EnterpriseMcpPersistenceContext;
}

export interface CredentialSave extends Call {
  tokens: StoredTokens;
  expiresAt?: number;
  source: "authorization-code" | "refresh";
  authorization?: EnterpriseMcpAuthorizationHandle;
  clientRegistrationRevision?: string;
  expectedCredentialRevision?: string;
}

export interface AuthorizationBegin extends Call {
  id: string;
  codeVerifier: string;
  expiresAt: number;
  clientRegistrationRevision?: string;
  /** The connection may have another client by the time when the user comes back. */
  clientInformation?: OAuthClientInformationMixed;
}

export interface RegistrationSave extends Call {
  clientInformation: OAuthClientInformationMixed;
  source: string;
  expiresAt?: number;
}

export interface PendingAuthorization {
  handle: EnterpriseMcpAuthorizationHandle;
  codeVerifier: string;
  clientInformation?: OAuthClientInformationMixed;
}

/** Where all that outlives one operation is kept. */
export interface EnterpriseMcpPersistence {
  clientRegistrations: {
    load(context: EnterpriseMcpPersistenceContext): Promise<EnterpriseMcpClientRegistration | undefined>;
    /** The first stored registration wins; later calls get that one. */
    save(call: RegistrationSave): Promise<EnterpriseMcpClientRegistration>;
    invalidate(call: Call): Promise<void>;
  };
  credentials: {
    load(context: EnterpriseMcpPersistenceContext): Promise<EnterpriseMcpCredential | undefined>;
    save(call: CredentialSave): Promise<void>;
    /** Leaves a credential of another revision alone. */
    invalidate(call: Call & { expectedCredentialRevision?: string }): Promise<void>;
    /** Runs the connection's renewals one after another, also those of other programs that share the store. */
    inTurn<T>(renewal: () => Promise<T>): Promise<T>;
  };
  authorizations: {
    begin(call: AuthorizationBegin): Promise<void>;
    load(call: Call & { id: string }): Promise<PendingAuthorization | undefined>;
    /** Whether a sign-in that began with this client has not come back. */
    isAwaited(call: Call & { clientRegistrationRevision: string }): Promise<boolean>;
    invalidate(call: Call & { id: string }): Promise<void>;
  };
  discovery: {
    load(context: EnterpriseMcpPersistenceContext): Promise<unknown>;
    save(call: Call & { state: unknown }): Promise<void>;
    invalidate(call: Call): Promise<void>;
  };
}

interface Operation {
  connection: EnterpriseMcpConnection;
  redirectUri: string;
  /** Ends the operation, and what the provider does for it. */
  signal?: AbortSignal;
}

export type ConnectResult = { status: "connected" } | { status: "needs_auth"; authorizeUrl: string };

export interface EnterpriseMcpClient {
  connect(operation: Operation & { authorizationId: string }): Promise<ConnectResult>;
  completeAuthorization(
    operation: Operation & {
      code: string;
      authorizationId: string;
      responseIssuer?: string;
    },
  ): Promise<void>;
  listTools(operation: Operation): Promise<Record<string, unknown>[]>;
  callTool(
    operation: Operation & { toolName: string; arguments: Record<string, unknown> },
  ): Promise<Record<string, unknown>>;
}
