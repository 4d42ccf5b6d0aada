// What the client needs of its caller, and what it gives back.
import type { OAuthClientInformationMixed, OAuthTokens } from "@modelcontextprotocol/sdk/shared/auth.js";

export type FetchFunction = (input: string | URL, init?: RequestInit) => Promise<Response>;

export interface EnterpriseMcpClientOptions {
  fetch: FetchFunction;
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

export interface EnterpriseMcpCredential {
  tokens: OAuthTokens;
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
  tokens: OAuthTokens;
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
}

export interface RegistrationSave extends Call {
  clientInformation: OAuthClientInformationMixed;
  source: string;
  expiresAt?: number;
}

/** Where all that outlives one operation is kept. */
export interface EnterpriseMcpPersistence {
  clientRegistrations: {
    load(context: EnterpriseMcpPersistenceContext): Promise<EnterpriseMcpClientRegistration | undefined>;
    /** The first registration stored stays; whoever comes later gets that one. */
    save(call: RegistrationSave): Promise<EnterpriseMcpClientRegistration>;
    invalidate(call: Call): Promise<void>;
  };
  credentials: {
    load(context: EnterpriseMcpPersistenceContext): Promise<EnterpriseMcpCredential | undefined>;
    save(call: CredentialSave): Promise<void>;
    /** Leaves a credential of another revision alone. */
    invalidate(call: Call & { expectedCredentialRevision?: string }): Promise<void>;
  };
  authorizations: {
    begin(call: AuthorizationBegin): Promise<void>;
    load(
      call: Call & { id: string },
    ): Promise<{ handle: EnterpriseMcpAuthorizationHandle; codeVerifier: string } | undefined>;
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
