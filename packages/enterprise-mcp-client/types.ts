// What the client needs from its caller, and what it returns.
import type { OAuthClientInformationMixed, OAuthTokens } from "@modelcontextprotocol/sdk/shared/auth.js";
import type { McpFetch } from "@tidewell/mcp-exchange";

export interface EnterpriseMcpClientOptions {
  fetch: McpFetch;
  /**
   * Throws for an address that must not be used. Called for every endpoint that a provider names, even for the page
   * that only a browser opens.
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
  /** Absent if no answer has arrived. */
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

/** Tokens with the client to which they were given. No other client can renew them. */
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

/** Passed with every call of the persistence. Nothing may be stored after its end. */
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
  /** The client that began the sign-in. By the time the user comes back, the connection may have another one. */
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

/** Stores everything that outlives one operation. */
export interface EnterpriseMcpPersistence {
  clientRegistrations: {
    load(context: EnterpriseMcpPersistenceContext): Promise<EnterpriseMcpClientRegistration | undefined>;
    /** Stores a registration and returns the one that counts. The first one wins, so later calls get that. */
    save(call: RegistrationSave): Promise<EnterpriseMcpClientRegistration>;
    invalidate(call: Call): Promise<void>;
  };
  credentials: {
    load(context: EnterpriseMcpPersistenceContext): Promise<EnterpriseMcpCredential | undefined>;
    save(call: CredentialSave): Promise<void>;
    /** Removes the credential, unless its revision differs from the expected one. */
    invalidate(call: Call & { expectedCredentialRevision?: string }): Promise<void>;
    /** Runs the connection's renewals one after another, together with those of other programs on the same store. */
    inTurn<T>(renewal: () => Promise<T>): Promise<T>;
  };
  authorizations: {
    begin(call: AuthorizationBegin): Promise<void>;
    load(call: Call & { id: string }): Promise<PendingAuthorization | undefined>;
    /** Whether a sign-in with this client has begun and not come back. */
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
  /** Ends the operation, and the provider's work for it. */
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
    operation: Operation & {
      toolName: string;
      arguments: Record<string, unknown>;
      /** Called when the server tells how far it is. The time limit then begins anew. */
      onProgress?: (progress: Record<string, unknown>) => void;
    },
  ): Promise<Record<string, unknown>>;
}
