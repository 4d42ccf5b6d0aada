// How the client is known to the authorization server: registered beforehand, or by itself (RFC 7591).
import { registerClient } from "@modelcontextprotocol/sdk/client/auth.js";
import type { AuthorizationServer } from "./discovery.ts";
import { fetchCompleted } from "./oauth-documents.ts";
import type { Operation } from "./operation.ts";
import type { EnterpriseMcpClientRegistration } from "./types.ts";

export async function clientRegistration(
  operation: Operation,
  server: AuthorizationServer,
): Promise<EnterpriseMcpClientRegistration> {
  const { store, context } = operation;
  const stored = await store.clientRegistrations.load(context);
  if (stored && isUsable(stored, server)) return stored;
  if (stored) await store.clientRegistrations.invalidate({ context });

  const { client_secret_expires_at: expires, ...answer } = await register(operation, server);
  return store.clientRegistrations.save({
    context,
    clientInformation: { ...answer, issuer: server.issuer },
    source: "dynamic",
    // In seconds; 0 says that it never ends.
    ...(expires && { expiresAt: expires * 1000 }),
  });
}

/** One server's client means nothing to another, and its secret is none of the other's business. */
function isUsable(
  { clientInformation, expiresAt }: EnterpriseMcpClientRegistration,
  server: AuthorizationServer,
): boolean {
  const belongsHere = !clientInformation.issuer || clientInformation.issuer === server.issuer;
  return belongsHere && (expiresAt === undefined || expiresAt > Date.now());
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
    ...(metadata && { metadata }),
    clientMetadata,
    ...(scope && { scope }),
    fetchFn: fetchCompleted(operation, "oauth-client-registration", { redirect_uris: [redirectUri] }),
  });
}

/** A secret that every installation could read protects nothing; some servers insist on one. */
function authenticationMethod(supported: readonly string[] = ["none"]): string {
  const wanted = ["none", "client_secret_post", "client_secret_basic"];
  return wanted.find((method) => supported.includes(method)) ?? "none";
}
