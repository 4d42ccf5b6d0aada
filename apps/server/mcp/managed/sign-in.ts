// Signing in to a managed MCP server: from the first handshake to the provider's redirect.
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

export type ManagedMcpAuthorizationStart =
  { status: "connected" } | { status: "needs_auth"; authorizeUrl: string };

export interface ManagedMcpAuthorizationCompletion {
  connection: ManagedMcpPublicConnection;
  workspaceId: string;
}

/** By state text: a browser may load the callback page twice at once, and a code works once. */
const completions = perConfigState(() => new Map<string, Promise<ManagedMcpAuthorizationCompletion>>());

export async function startLocalManagedMcpAuthorization(
  config: ServerConfig,
  workspaceId: string,
  name: string,
): Promise<ManagedMcpAuthorizationStart> {
  const connectionId = await withVaultMutation(config, (vault) => {
    const record = requireConnection(vault, workspaceId, name);
    record.enabled = true;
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
    const failure = externalHandshakeApiError(error, diagnostics);
    const message = failure?.message ?? "Connection failed";
    await withVaultMutation(config, (vault) => {
      const record = requireConnection(vault, workspaceId, name, connectionId);
      if (record.credential && wasOutage(diagnostics)) setStatus(record, "connected");
      else setStatus(record, "reconnect_required", message);
    });
    throw failure ?? error;
  }
}

/** For the start of a server: what the one before was preparing when it ended comes to nothing. */
export function endCutOffStarts(config: ServerConfig): Promise<boolean> {
  return withVaultMutation(
    config,
    ({ connections }) => {
      const cutOff = Object.values(connections).filter(({ status }) => status === "connecting");
      for (const record of cutOff) setStatus(record, record.credential ? "connected" : "needs_auth");
      return cutOff.length > 0;
    },
    Boolean,
  );
}

/** With the user's own refusal the sign-in is over. Other errors may mean that our client is unknown. */
export async function noteRefusedSignIn(config: ServerConfig, state: string, error: string): Promise<void> {
  try {
    const { workspaceId, name } = await verifyAuthorizationState(config, state);
    const pendingKey = vaultHmac(await vaultKey(config), state);
    await withVaultMutation(config, (vault) => {
      const record = requireConnection(vault, workspaceId, name);
      record.discovery = withoutMissingScope(record.discovery);
      if (error === "access_denied") delete record.authorizations[pendingKey];
    });
  } catch {
    // The state belongs to no sign-in that is under way here.
  }
}

export function completeLocalManagedMcpAuthorization(
  config: ServerConfig,
  state: string,
  code: string,
  responseIssuer?: string,
): Promise<ManagedMcpAuthorizationCompletion> {
  const running = completions(config);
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
  const isSecondVisit = isWorking(before) && !before.authorizations[pendingKey];
  if (!isSecondVisit) {
    const diagnostics: EnterpriseMcpDiagnosticEvent[] = [];
    try {
      const connection = await enterpriseConnection(config, workspaceId, name);
      const answer = { code, authorizationId: state, responseIssuer };
      await tokenExchanges(config).run(() =>
        enterpriseClient(diagnostics).completeAuthorization({ connection, redirectUri, ...answer }),
      );
      await verifyTools(config, signIn, diagnostics);
      await writeManagedRuntimeEntry(config, workspaceId, name, true);
    } catch (error) {
      const failure = externalHandshakeApiError(error, diagnostics);
      // An answer that no sign-in waits for changes nothing.
      if (failure?.status !== 400) {
        await markFailedSignIn(config, before, failure?.message ?? "Authorization failed");
      }
      throw failure ?? error;
    }
  }
  return { connection: await getLocalManagedMcpConnection(config, workspaceId, name), workspaceId };
}

/** A connection counts as connected only once its tools could be read. */
async function verifyTools(
  config: ServerConfig,
  { redirectUri, ...reference }: ConnectionReference & { redirectUri: string },
  diagnostics: EnterpriseMcpDiagnosticEvent[],
): Promise<void> {
  const connection = await enterpriseConnection(config, reference.workspaceId, reference.name);
  await enterpriseClient(diagnostics).listTools({ connection, redirectUri });
  await updateConnectionStatus(config, reference, "connected");
}

/** A second sign-in that fails takes nothing from a connection that works with the first. */
function markFailedSignIn(
  config: ServerConfig,
  before: ManagedMcpConnection,
  message: string,
): Promise<boolean> {
  return withVaultMutation(
    config,
    (vault) => {
      const record = requireConnection(vault, before.workspaceId, before.name, before.id);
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
