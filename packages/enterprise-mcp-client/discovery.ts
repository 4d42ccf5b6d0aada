// Finds out who signs users in for an MCP server (RFC 9728, RFC 8414, OpenID Connect Discovery).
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

/** Kept in the discovery store between the operations of a connection. */
export interface AuthorizationServer {
  url: string;
  /** What the server calls itself; redirects from it carry the same text. */
  issuer: string;
  /** Absent for servers from before there was such a document: their endpoints have fixed paths. */
  metadata?: AuthorizationServerMetadata;
  /** It has promised to put its name into every redirect (RFC 9207). */
  signsRedirects?: boolean;
  resource?: string;
  scope?: string;
  /** What a sign-in asks for as well, since a request was refused for the lack of it; until one has an outcome. */
  missingScope?: string;
}

/** The server found when the sign-in began; the credentials that came of it go nowhere else. */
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

/** Once a sign-in has been answered, either way: a scope that this user can't have must not spoil all later ones. */
export function withoutMissingScope(discovered: unknown): unknown {
  if (!isAuthorizationServer(discovered)) return discovered;
  const { missingScope: _, ...server } = discovered;
  return server;
}

export async function noteMissingScope(operation: Operation, needed: string): Promise<void> {
  const { store, context } = operation;
  const server = await knownAuthorizationServer(operation);
  // The new token takes the place of the old one, so it must allow what that did.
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

/** A request without a credential; its refusal names the place of the resource's metadata. */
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
  // The address may be known with its last slash or without.
  const requestedResource = `${origin}${path}/`;
  // A token for another resource would be good there too, in the hands of this server.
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
  // Some keep it below the path of the MCP server.
  if (new URL(serverUrl).origin === origin) {
    places.push(new URL(`/.well-known/oauth-authorization-server${pathname.replace(/\/$/, "")}`, origin));
  }
  const document = await findDocument(operation, "issuer", places);
  if (!document) return undefined;
  const metadata = OAuthMetadataSchema.parse(completed(document, { response_types_supported: ["code"] }));
  // A server from before resource metadata names no issuer: any of its own origin passes nobody else off.
  const isOwn = !isNamed && metadata.issuer.startsWith(`${origin}/`);
  if (!isOwn && !isSameIssuer(metadata.issuer, serverUrl)) {
    throw new Error("the authorization server's metadata names another issuer.");
  }
  await assertEndpoints(operation, metadata);
  const promise = "authorization_response_iss_parameter_supported";
  return { metadata, signsRedirects: document[promise] === true };
}

/** The first of the places that has a document with this member. One that fails counts only when no other has it. */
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
    // Some sites answer every path, with a page or with an object that says so.
    const value: unknown = answer.ok ? await answer.json().catch(() => undefined) : undefined;
    if (isRecord(value) && member in value) return value;
    if (!answer.ok) discard(answer);
    if (answer.status >= 500) failedStatus = answer.status;
  }
  if (failedStatus) throw httpFailure(failedStatus);
  return undefined;
}

/** Without this, one server could pass the sign-in at another off as its own (RFC 8414, section 3.3). */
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

/** A refused address counts as a request that failed, though nothing is sent. */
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
