// Finds the authorization server, which signs users in for an MCP server (RFC 9728, RFC 8414, OpenID Connect
// Discovery).
import { buildDiscoveryUrls, extractWWWAuthenticateParams } from "@modelcontextprotocol/sdk/client/auth.js";
import {
  type AuthorizationServerMetadata,
  OAuthMetadataSchema,
  type OAuthProtectedResourceMetadata,
  OAuthProtectedResourceMetadataSchema,
} from "@modelcontextprotocol/sdk/shared/auth.js";
import { checkResourceAllowed } from "@modelcontextprotocol/sdk/shared/auth-utils.js";
import { isRecord } from "@tidewell/base/values.ts";
import { discard } from "@tidewell/mcp-exchange";
import { EnterpriseMcpAnswerError } from "./errors.ts";
import { completed } from "./oauth-documents.ts";
import { fetchFor, type Operation } from "./operation.ts";
import { discover } from "./session.ts";

/** What is known of the authorization server. Kept in the discovery store between the operations of a connection. */
export interface AuthorizationServer {
  url: string;
  /** The server's own name for itself. Its redirects contain the same text. */
  issuer: string;
  /** The server's metadata. Absent for older servers, whose endpoints have fixed paths. */
  metadata?: AuthorizationServerMetadata;
  /** True if the server has promised to put its name into every redirect (RFC 9207). */
  signsRedirects?: boolean;
  resource?: string;
  scope?: string;
  /** A scope whose lack has made a request fail. Each sign-in asks for it too, until one has an outcome. */
  missingScope?: string;
}

/** Returns the server that was found when the sign-in began. Its credentials must go nowhere else. */
export async function knownAuthorizationServer(operation: Operation): Promise<AuthorizationServer> {
  return (await storedAuthorizationServer(operation)) ?? discoverAuthorizationServer(operation);
}

export async function storedAuthorizationServer({
  store,
  context,
}: Operation): Promise<AuthorizationServer | undefined> {
  const stored = await store.discovery.load(context);
  return isAuthorizationServer(stored) ? stored : undefined;
}

/**
 * Removes the missing scope once a sign-in was answered, either way. Otherwise, a scope that this user can't have would
 * spoil all later sign-ins.
 */
export function withoutMissingScope(discovered: unknown): unknown {
  if (!isAuthorizationServer(discovered)) return discovered;
  const { missingScope: _, ...server } = discovered;
  return server;
}

export async function noteMissingScope(operation: Operation, needed: string): Promise<void> {
  const { store, context } = operation;
  const server = await knownAuthorizationServer(operation);
  // Keep the earlier scopes: the new token replaces the old one, and must allow as much.
  const missingScope = joinScopes(server.scope, server.missingScope, needed);
  await store.discovery.save({ context, state: { ...server, missingScope } });
}

export async function discoverAuthorizationServer(operation: Operation): Promise<AuthorizationServer> {
  const { connection, store, context } = operation;
  operation.phase = "mcp-discovery";
  const challenge = await askForChallenge(operation);
  const resource = await findResourceMetadata(operation, challenge.resourceMetadataUrl);
  const { requestedScopes, authorizationServerIssuer } = connection.authorization.configuration;
  const named = authorizationServerIssuer ?? resource?.authorization_servers?.[0];
  const url = named ?? new URL("/", connection.serverUrl).href;
  const found = await findServerMetadata(operation, url, named !== undefined);
  const missingScope = (await storedAuthorizationServer(operation))?.missingScope;
  const scope = joinScopes(
    requestedScopes?.join(" ") || challenge.scope || resource?.scopes_supported?.join(" "),
    missingScope,
  );
  const state: AuthorizationServer = {
    url,
    issuer: found?.metadata.issuer ?? url,
    ...found,
    resource: resource?.resource,
    ...(scope && { scope }),
    ...(missingScope && { missingScope }),
  };
  await store.discovery.save({ context, state });
  return state;
}

/** Sends a request without a credential. The refusal names the address of the resource's metadata. */
async function askForChallenge(operation: Operation) {
  const answer = await discover(operation);
  discard(answer);
  if (answer.status >= 500) throw httpFailure(answer.status);
  return extractWWWAuthenticateParams(answer);
}

async function findResourceMetadata(
  operation: Operation,
  named: URL | undefined,
): Promise<OAuthProtectedResourceMetadata | undefined> {
  const { serverUrl } = operation.connection;
  const { origin, pathname } = new URL(serverUrl);
  const path = pathname.replace(/\/$/, "");
  const places = [
    `/.well-known/oauth-protected-resource${path}`,
    "/.well-known/oauth-protected-resource",
    `${path}/.well-known/oauth-protected-resource`,
  ].map((place) => new URL(origin + place));
  const document = await findDocument(operation, "resource", [...(named ? [named] : []), ...places]);
  if (!document) return undefined;
  const metadata = OAuthProtectedResourceMetadataSchema.parse(completed(document));
  // Ends in a slash, so that the address matches with its last slash or without.
  const requestedResource = `${origin}${path}/`;
  // Refuse another resource: this server could then use the token there.
  if (!checkResourceAllowed({ requestedResource, configuredResource: metadata.resource })) {
    throw new Error("the MCP server asks for a sign-in to another resource.");
  }
  return metadata;
}

async function findServerMetadata(
  operation: Operation,
  serverUrl: string,
  isNamed: boolean,
): Promise<Required<Pick<AuthorizationServer, "metadata" | "signsRedirects">> | undefined> {
  const places = buildDiscoveryUrls(serverUrl).map(({ url }) => url);
  const { origin, pathname } = new URL(operation.connection.serverUrl);
  // Some servers keep the document below the path of the MCP server.
  if (new URL(serverUrl).origin === origin) {
    places.push(new URL(`/.well-known/oauth-authorization-server${pathname.replace(/\/$/, "")}`, origin));
  }
  const document = await findDocument(operation, "issuer", places);
  if (!document) return undefined;
  const metadata = OAuthMetadataSchema.parse(completed(document, { response_types_supported: ["code"] }));
  // Older servers have no resource metadata that names an issuer. An issuer of the server's own origin can't pretend to
  // be somebody else.
  const isOwn = !isNamed && metadata.issuer.startsWith(`${origin}/`);
  if (!isOwn && !isSameIssuer(metadata.issuer, serverUrl)) {
    throw new Error("the authorization server's metadata names another issuer.");
  }
  await assertEndpoints(operation, metadata);
  const promise = "authorization_response_iss_parameter_supported";
  return { metadata, signsRedirects: document[promise] === true };
}

/** Returns the first document with this member. A place that fails counts only if no other has the document. */
async function findDocument(
  operation: Operation,
  member: string,
  places: readonly URL[],
): Promise<Record<string, unknown> | undefined> {
  const fetch = fetchFor(operation, "mcp-discovery");
  const tried = new Set<string>();
  let failedStatus = 0;
  for (const url of places) {
    if (tried.has(url.href)) continue;
    tried.add(url.href);
    const answer = await fetch(url, { headers: { accept: "application/json" } });
    // Some sites answer every path with a page, or with an object that reports an error.
    const value: unknown = answer.ok ? await answer.json().catch(() => undefined) : undefined;
    if (isRecord(value) && member in value) return value;
    if (!answer.ok) discard(answer);
    if (answer.status >= 500) failedStatus = answer.status;
  }
  if (failedStatus) throw httpFailure(failedStatus);
  return undefined;
}

/**
 * Compares the issuer's name with its address. Without this check, one server could pass off another's sign-in as its
 * own (RFC 8414, section 3.3).
 */
function isSameIssuer(issuer: string, url: string): boolean {
  const plain = (text: string) => (URL.canParse(text) ? new URL(text).href : text).replace(/\/$/, "");
  return plain(issuer) === plain(url);
}

async function assertEndpoints(operation: Operation, metadata: AuthorizationServerMetadata): Promise<void> {
  const { authorization_endpoint, token_endpoint, registration_endpoint } = metadata;
  for (const url of [authorization_endpoint, token_endpoint, registration_endpoint]) {
    if (url) await assertNamedUrl(operation, url);
  }
}

/**
 * Checks an address that a provider has named. A refused one is reported as a failed request, though nothing is sent.
 */
export async function assertNamedUrl({ options }: Operation, url: string): Promise<void> {
  try {
    await options.assertUrl?.(url);
  } catch (error) {
    options.diagnosticSink?.({ kind: "request", requestPhase: "mcp-discovery", outcome: "failed" });
    throw error;
  }
}

function joinScopes(...scopes: (string | undefined)[]): string {
  return [...new Set(scopes.join(" ").split(" "))].filter(Boolean).join(" ");
}

function httpFailure(status: number): EnterpriseMcpAnswerError {
  return new EnterpriseMcpAnswerError(`the MCP server answered with status ${status}.`, status);
}

function isAuthorizationServer(value: unknown): value is AuthorizationServer {
  return isRecord(value) && typeof value.url === "string" && typeof value.issuer === "string";
}
