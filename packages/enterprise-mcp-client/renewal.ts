// Replaces a refused access token. Refresh tokens work only once, so each connection renews one at a time.
import { refreshAuthorization } from "@modelcontextprotocol/sdk/client/auth.js";
import { InvalidClientError } from "@modelcontextprotocol/sdk/server/auth/errors.js";
import { requestOptions } from "./authorization.ts";
import { knownAuthorizationServer } from "./discovery.ts";
import { isOutage, SignInNeededError } from "./errors.ts";
import { fetchCompleted } from "./oauth-documents.ts";
import type { Operation } from "./operation.ts";
import { forgetClient } from "./registration.ts";
import { storableTokens, USUAL_TOKENS } from "./tokens.ts";
import type { EnterpriseMcpCredential } from "./types.ts";

/** Returns the credential that replaces `used`. */
export function renewCredential(
  operation: Operation,
  used: EnterpriseMcpCredential,
): Promise<EnterpriseMcpCredential> {
  return operation.store.credentials.inTurn(() => renew(operation, used));
}

async function renew(caller: Operation, used: EnterpriseMcpCredential): Promise<EnterpriseMcpCredential> {
  caller.context.signal.throwIfAborted();
  const operation = withLimitOfItsOwn(caller);
  const { store, context } = operation;
  const stored = await store.credentials.load(context);
  if (!stored) throw new SignInNeededError("the connection is signed out.");
  // Another request has already renewed it.
  if (stored.revision !== used.revision) return stored;
  try {
    await refresh(operation, stored);
  } catch (error) {
    const newer = await store.credentials.load(context);
    if (newer && newer.revision !== used.revision) return newer;
    if (error instanceof SignInNeededError) {
      await store.credentials.invalidate({ context, expectedCredentialRevision: used.revision });
    }
    throw error;
  }
  const fresh = await store.credentials.load(context);
  if (!fresh) throw new SignInNeededError("the connection was signed out.");
  return fresh;
}

/**
 * Gives the renewal a limit of its own. Once the old refresh token is used, the new one must be stored, even if the
 * caller waits no more.
 */
function withLimitOfItsOwn(operation: Operation): Operation {
  const { operationTimeoutMs } = operation.options;
  const context = {
    signal: AbortSignal.timeout(operationTimeoutMs),
    commitExpiresAt: Date.now() + operationTimeoutMs,
  };
  return { ...operation, context };
}

async function refresh(operation: Operation, { tokens, revision }: EnterpriseMcpCredential): Promise<void> {
  const { store, context } = operation;
  if (!tokens.refresh_token) throw new SignInNeededError("the access token has ended.");
  const server = await knownAuthorizationServer(operation);
  const client = tokens.client ?? (await store.clientRegistrations.load(context))?.clientInformation;
  if (!client || (tokens.issuer && tokens.issuer !== server.issuer)) {
    throw new SignInNeededError("the connection has another authorization server now.");
  }
  let status: number | undefined;
  const noteStatus = (answered: number) => {
    status = answered;
  };
  const fresh = await refreshAuthorization(server.url, {
    ...requestOptions(server),
    clientInformation: client,
    refreshToken: tokens.refresh_token,
    fetchFn: fetchCompleted(operation, "oauth-token", USUAL_TOKENS, noteStatus),
  }).catch(async (error) => {
    // All other answers without a token are refusals, whatever they say.
    if (isOutage(status)) throw error;
    if (error instanceof InvalidClientError) await forgetClient(operation, client);
    throw new SignInNeededError("the authorization server gives no new access token.");
  });
  await store.credentials.save({
    context,
    ...storableTokens(fresh, server, client),
    source: "refresh",
    expectedCredentialRevision: revision,
  });
}
