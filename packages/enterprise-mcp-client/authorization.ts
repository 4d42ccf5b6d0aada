// The user's sign-in: the page on which it begins, and the code with which it ends (OAuth 2.1 with PKCE).
import { exchangeAuthorization, startAuthorization } from "@modelcontextprotocol/sdk/client/auth.js";
import { InvalidClientError, OAuthError } from "@modelcontextprotocol/sdk/server/auth/errors.js";
import {
  type AuthorizationServer,
  assertNamedUrl,
  discoverAuthorizationServer,
  knownAuthorizationServer,
  noteMissingScope,
  withoutMissingScope,
} from "./discovery.ts";
import { EnterpriseMcpSignInError, ScopeNeededError } from "./errors.ts";
import { fetchCompleted } from "./oauth-documents.ts";
import type { Operation } from "./operation.ts";
import { clientRegistration, forgetClient } from "./registration.ts";
import { McpSession } from "./session.ts";
import { storableTokens, USUAL_TOKENS } from "./tokens.ts";

const AUTHORIZATION_MS = 10 * 60_000;

/** Returns the address of the page where the user signs in. */
export async function beginAuthorization(operation: Operation, id: string): Promise<string> {
  const { store, context, redirectUri } = operation;
  const server = await discoverAuthorizationServer(operation);
  const registration = await clientRegistration(operation, server);
  const { authorizationUrl, codeVerifier } = await startAuthorization(server.url, {
    ...requestOptions(server),
    clientInformation: registration.clientInformation,
    redirectUrl: redirectUri,
    state: id,
    scope: server.scope,
  });
  await assertNamedUrl(operation, authorizationUrl.href);
  await store.authorizations.begin({
    context,
    id,
    codeVerifier,
    expiresAt: Date.now() + AUTHORIZATION_MS,
    clientRegistrationRevision: registration.revision,
    clientInformation: registration.clientInformation,
  });
  return authorizationUrl.href;
}

/** Finishes a sign-in. The credential is stored only after the MCP server itself has accepted it. */
export async function finishAuthorization(
  operation: Operation,
  {
    authorizationId: id,
    code,
    responseIssuer,
  }: { authorizationId: string; code: string; responseIssuer?: string | undefined },
): Promise<void> {
  const { store, context, redirectUri } = operation;
  const pending = await store.authorizations.load({ context, id });
  if (!pending)
    throw new EnterpriseMcpSignInError("ended", "this sign-in is unknown or was already completed.");
  if (pending.handle.expiresAt <= Date.now()) {
    await store.authorizations.invalidate({ context, id });
    throw new EnterpriseMcpSignInError("ended", "this sign-in has expired.");
  }
  const server = await knownAuthorizationServer(operation);
  assertResponseIssuer(server, responseIssuer);
  await store.discovery.save({ context, state: withoutMissingScope(server) });
  const client =
    pending.clientInformation ?? (await store.clientRegistrations.load(context))?.clientInformation;
  if (!client) throw new Error("the OAuth client of this sign-in is unknown.");

  const tokens = await exchangeAuthorization(server.url, {
    ...requestOptions(server),
    clientInformation: client,
    authorizationCode: code,
    codeVerifier: pending.codeVerifier,
    redirectUri,
    fetchFn: fetchCompleted(operation, "oauth-token", USUAL_TOKENS),
  }).catch(async (error) => {
    // The server doesn't know the client. Once forgotten, it is registered again by the next sign-in.
    if (error instanceof InvalidClientError) await forgetClient(operation, client);
    const answer = error instanceof OAuthError ? `answered "${error.errorCode}"` : "gave no access token";
    throw new EnterpriseMcpSignInError("refused", `the authorization server ${answer}.`);
  });
  const session = new McpSession(operation, { accessToken: tokens.access_token });
  try {
    await session.handshake();
  } catch (error) {
    if (error instanceof ScopeNeededError) await noteMissingScope(operation, error.scope);
    throw error;
  } finally {
    session.close();
  }
  await store.credentials.save({
    context,
    ...storableTokens(tokens, server, client),
    source: "authorization-code",
    authorization: pending.handle,
    clientRegistrationRevision: pending.handle.clientRegistrationRevision,
  });
}

/** Returns the library's options for a server, the same for sign-ins and refreshes. */
export function requestOptions({ metadata, resource }: AuthorizationServer) {
  return { metadata, resource };
}

/**
 * Refuses a code from another server than the one that was asked. It must not go to this one's token endpoint (RFC
 * 9207).
 */
function assertResponseIssuer(server: AuthorizationServer, given: string | undefined): void {
  if (given === undefined ? server.signsRedirects : given !== server.issuer) {
    const message = "the answer to the sign-in does not come from the authorization server that was asked.";
    throw new EnterpriseMcpSignInError("foreign", message);
  }
}
