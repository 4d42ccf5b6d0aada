// Registers the client with the authorization server (RFC 7591), unless it was registered beforehand.
import { registerClient } from "@modelcontextprotocol/sdk/client/auth.js";
import type { OAuthClientInformationMixed } from "@modelcontextprotocol/sdk/shared/auth.js";
import type { AuthorizationServer } from "./discovery.ts";
import { fetchCompleted } from "./oauth-documents.ts";
import type { Operation } from "./operation.ts";
import type { EnterpriseMcpClientRegistration } from "./types.ts";

const DYNAMIC = "dynamic";

export async function clientRegistration(
  operation: Operation,
  server: AuthorizationServer,
): Promise<EnterpriseMcpClientRegistration> {
  const { store, context } = operation;
  const stored = await store.clientRegistrations.load(context);
  if (!stored || !isUsable(stored, operation, server)) return registerAnew(operation, server);
  const isDoubtful =
    stored.source === DYNAMIC &&
    (await store.authorizations.isAwaited({ context, clientRegistrationRevision: stored.revision }));
  // Register again if an earlier sign-in has not come back: the server may have forgotten the client. It then shows an
  // error page to the user, and we don't hear of it.
  return isDoubtful ? registerAnew(operation, server).catch(() => stored) : stored;
}

/** Removes a client that its server doesn't know any more. */
export async function forgetClient(
  { store, context }: Operation,
  { client_id }: OAuthClientInformationMixed,
): Promise<void> {
  const stored = await store.clientRegistrations.load(context);
  if (stored?.clientInformation.client_id === client_id)
    await store.clientRegistrations.invalidate({ context });
}

/** Whether the client can be used here. Another server doesn't know it, and must not get its secret. */
function isUsable(
  { clientInformation, expiresAt }: EnterpriseMcpClientRegistration,
  { redirectUri }: Operation,
  { issuer }: AuthorizationServer,
): boolean {
  const belongsHere = !clientInformation.issuer || clientInformation.issuer === issuer;
  const comesBackHere =
    !("redirect_uris" in clientInformation) || clientInformation.redirect_uris.includes(redirectUri);
  return belongsHere && comesBackHere && (expiresAt === undefined || expiresAt > Date.now());
}

async function registerAnew(
  operation: Operation,
  server: AuthorizationServer,
): Promise<EnterpriseMcpClientRegistration> {
  const { store, context } = operation;
  const { client_secret_expires_at: expires, ...answer } = await register(operation, server);
  await store.clientRegistrations.invalidate({ context });
  return store.clientRegistrations.save({
    context,
    clientInformation: { ...answer, issuer: server.issuer },
    source: DYNAMIC,
    // The end in seconds; 0 means that there is none.
    ...(expires && { expiresAt: expires * 1000 }),
  });
}

function register(operation: Operation, { url, metadata, scope }: AuthorizationServer) {
  const { options, connection, redirectUri } = operation;
  const clientMetadata = {
    client_name: options.clientName,
    software_version: options.clientVersion,
    application_type: connection.authorization.configuration.applicationType,
    redirect_uris: [redirectUri],
    grant_types: ["authorization_code", "refresh_token"],
    response_types: ["code"],
    token_endpoint_auth_method: authenticationMethod(metadata?.token_endpoint_auth_methods_supported),
  };
  return registerClient(url, {
    metadata,
    clientMetadata,
    scope,
    fetchFn: fetchCompleted(operation, "oauth-client-registration", { redirect_uris: [redirectUri] }),
  });
}

/** Prefers no secret: one that every installation could read protects nothing. Some servers insist on one. */
function authenticationMethod(supported: readonly string[] = ["none"]): string {
  const wanted = ["none", "client_secret_post", "client_secret_basic"];
  return wanted.find((method) => supported.includes(method)) ?? "none";
}
