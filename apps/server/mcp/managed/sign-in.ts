// Signs in to a managed MCP server, from the first handshake to the provider's redirect.
import { type EnterpriseMcpDiagnosticEvent, withoutMissingScope } from "@tidewell/enterprise-mcp-client";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { type ConnectionReference, setStatus, updateConnectionStatus } from "./connection-status.ts";
import { localManagedMcpCallbackUrl, writeManagedRuntimeEntry } from "./gateway-entry.ts";
import { externalHandshakeApiError, wasOutage } from "./handshake-failure.ts";
import { createAuthorizationState, verifyAuthorizationState } from "./oauth-state.ts";
import { enterpriseClient, enterpriseConnection } from "./persistence.ts";
import { tokenExchanges } from "./token-exchanges.ts";
import {
  getLocalManagedMcpConnection,
  requireConnection,
  withVaultMutation,
  withVaultRead,
} from "./vault.ts";
import { vaultHmac, vaultKey } from "./vault-key.ts";
import type { ManagedMcpConnection, ManagedMcpPublicConnection } from "./vault-records.ts";

/**
 * The address exists only with needs_auth, so a caller must look at the status first.
 */
export type ManagedMcpAuthorizationStart =
  { status: "connected" } | { status: "needs_auth"; authorizeUrl: string };

/**
 * The public connection has no workspaceId, so the workspace is handed over beside it.
 */
export interface ManagedMcpAuthorizationCompletion {
  connection: ManagedMcpPublicConnection;
  workspaceId: string;
}

/**
 * Running completions by their state text. A browser may load the callback page twice at once, but a code works only
 * once.
 */
const completions = perConfigState(() => new Map<string, Promise<ManagedMcpAuthorizationCompletion>>());

/**
 * Stores the record as connecting, writes the gateway entry, then shakes hands. If the handshake
 * needs no browser, the tools are read at once. Otherwise the caller gets the provider's address,
 * and the state made here comes back later in completeLocalManagedMcpAuthorization. A failure is
 * noted in the record before it is thrown.
 */
export async function startLocalManagedMcpAuthorization(
  config: ServerConfig,
  workspaceId: string,
  name: string,
): Promise<ManagedMcpAuthorizationStart> {
  // The id goes along with the later updates, so that they aim at this record and not just at its
  // name.
  const connectionId = await withVaultMutation(config, (vault) => {
    const record = requireConnection(vault, workspaceId, name);
    record.enabled = true;
    // The status is stored before the handshake. If the server ends in between, endCutOffStarts
    // finds the record by it.
    setStatus(record, "connecting");
    return record.id;
  });
  const reference = { workspaceId, name, connectionId };
  await writeManagedRuntimeEntry(config, workspaceId, name, true);
  const authorizationId = await createAuthorizationState(config, workspaceId, name);
  const redirectUri = localManagedMcpCallbackUrl(config);
  const diagnostics: EnterpriseMcpDiagnosticEvent[] = [];
  try {
    const connection = await enterpriseConnection(config, workspaceId, name);
    const result = await enterpriseClient(diagnostics).connect({ connection, redirectUri, authorizationId });
    if (result.status === "connected") {
      await verifyTools(config, { ...reference, redirectUri }, diagnostics);
      return { status: "connected" };
    }
    await updateConnectionStatus(config, reference, "needs_auth");
    return { status: "needs_auth", authorizeUrl: result.authorizeUrl };
  } catch (error) {
    // The failure may be undefined. Then the record gets the general message, and the caller gets
    // the original error.
    const failure = externalHandshakeApiError(error, diagnostics);
    const message = failure?.message ?? "Connection failed";
    await withVaultMutation(config, (vault) => {
      const record = requireConnection(vault, workspaceId, name, connectionId);
      // An outage says nothing about a stored credential, so such a record goes back to connected
      // although this start fails. In other cases the user has to reconnect.
      if (record.credential && wasOutage(diagnostics)) setStatus(record, "connected");
      else setStatus(record, "reconnect_required", message);
    });
    throw failure ?? error;
  }
}

/** Resets sign-ins that the last run of the server was still preparing when it ended. */
export function endCutOffStarts(config: ServerConfig): Promise<boolean> {
  return withVaultMutation(
    config,
    ({ connections }) => {
      const cutOff = Object.values(connections).filter(({ status }) => status === "connecting");
      // A credential comes from an earlier sign-in that this start did not touch, so the record
      // returns to connected. Without one there is nothing to fall back on.
      for (const record of cutOff) setStatus(record, record.credential ? "connected" : "needs_auth");
      return cutOff.length > 0;
    },
    Boolean,
  );
}

/**
 * Notes a refusal. If the user has refused, the sign-in is over. Other errors may mean that the provider doesn't know
 * our client.
 */
export async function noteRefusedSignIn(config: ServerConfig, state: string, error: string): Promise<void> {
  // Whatever fails in here, be it the state, the key or the vault, is swallowed, so the caller
  // sees no rejection.
  try {
    const { workspaceId, name } = await verifyAuthorizationState(config, state);
    // A pending sign-in is filed under the HMAC of its state, not the state itself. The same key
    // must be computed here and in complete.
    const pendingKey = vaultHmac(await vaultKey(config), state);
    await withVaultMutation(config, (vault) => {
      const record = requireConnection(vault, workspaceId, name);
      // This happens for every error, while the pending sign-in goes only after access_denied.
      record.discovery = withoutMissingScope(record.discovery);
      if (error === "access_denied") delete record.authorizations[pendingKey];
    });
  } catch {
    // Ignore a state that belongs to no running sign-in.
  }
}

export function completeLocalManagedMcpAuthorization(
  config: ServerConfig,
  state: string,
  code: string,
  responseIssuer?: string,
): Promise<ManagedMcpAuthorizationCompletion> {
  const running = completions(config);
  // No await stands between this lookup and the new entry below, so two calls can't both miss. The
  // entry goes after success and failure alike, and a later visit then runs complete again.
  const known = running.get(state);
  if (known) return known;
  const completion = complete(config, state, code, responseIssuer).finally(() => running.delete(state));
  running.set(state, completion);
  return completion;
}

async function complete(
  config: ServerConfig,
  state: string,
  code: string,
  responseIssuer: string | undefined,
): Promise<ManagedMcpAuthorizationCompletion> {
  const signIn = await verifyAuthorizationState(config, state);
  const { workspaceId, name, redirectUri } = signIn;
  const pendingKey = vaultHmac(await vaultKey(config), state);
  const before = await withVaultRead(config, (vault) => requireConnection(vault, workspaceId, name));
  // A working connection without a pending entry for this state has nothing left to redeem, so a
  // reloaded page just gets the connection. If the entry is still there, as when the user signs in
  // again while connected, the code is exchanged.
  const isSecondVisit = isWorking(before) && !before.authorizations[pendingKey];
  if (!isSecondVisit) {
    const diagnostics: EnterpriseMcpDiagnosticEvent[] = [];
    try {
      const connection = await enterpriseConnection(config, workspaceId, name);
      const answer = { code, authorizationId: state, responseIssuer };
      // Only the exchange is tracked, as its answer can't be fetched twice. A stopping server
      // waits for it, but not for the reading of the tools below.
      await tokenExchanges(config).run(() =>
        enterpriseClient(diagnostics).completeAuthorization({ connection, redirectUri, ...answer }),
      );
      await verifyTools(config, signIn, diagnostics);
      await writeManagedRuntimeEntry(config, workspaceId, name, true);
    } catch (error) {
      const failure = externalHandshakeApiError(error, diagnostics);
      // Keep the status if no sign-in waits for this answer.
      if (failure?.status !== 400) {
        // The record from before the exchange lets markFailedSignIn see whether another credential
        // has come in since.
        await markFailedSignIn(config, before, failure?.message ?? "Authorization failed");
      }
      throw failure ?? error;
    }
  }
  return { connection: await getLocalManagedMcpConnection(config, workspaceId, name), workspaceId };
}

/** Reads the tools. Only then the connection counts as connected. */
async function verifyTools(
  config: ServerConfig,
  { redirectUri, ...reference }: ConnectionReference & { redirectUri: string },
  diagnostics: EnterpriseMcpDiagnosticEvent[],
): Promise<void> {
  const connection = await enterpriseConnection(config, reference.workspaceId, reference.name);
  await enterpriseClient(diagnostics).listTools({ connection, redirectUri });
  await updateConnectionStatus(config, reference, "connected");
}

/** Notes a failed sign-in. A connection that still works with an earlier sign-in keeps its status. */
function markFailedSignIn(
  config: ServerConfig,
  before: ManagedMcpConnection,
  message: string,
): Promise<boolean> {
  return withVaultMutation(
    config,
    (vault) => {
      const record = requireConnection(vault, before.workspaceId, before.name, before.id);
      // With revision "r1" before and now, the old sign-in still stands and keeps its status. If
      // the exchange stored "r2" but the tools could not be read, the revisions differ and the
      // user must reconnect.
      const isUntouched = isWorking(record) && record.credential?.revision === before.credential?.revision;
      if (!isUntouched) setStatus(record, "reconnect_required", message);
      return !isUntouched;
    },
    Boolean,
  );
}

function isWorking({ status, credential }: ManagedMcpConnection): boolean {
  return status === "connected" && credential !== undefined;
}
