// Updates the status of a managed connection, and cleans the message of its last failure.

import { errorMessage } from "@tidewell/base/errors.ts";
import { ScopeNeededError } from "@tidewell/enterprise-mcp-client";
import type { ServerConfig } from "../../platform/model/types.ts";
import { sanitizeDiagnosticString } from "../../platform/redaction/diagnostic-text.ts";
import { requireConnection, withVaultMutation } from "./vault.ts";
import type { ManagedMcpConnection, ManagedMcpStatus } from "./vault-records.ts";

const MAX_ERROR_CHARS = 500;
const OAUTH_VALUES = [
  /([?&](?:access_token|refresh_token|client_secret|code|state)=)[^&\s]*/gi,
  /("(?:access_token|refresh_token|client_secret|code|state)"\s*:\s*")[^"]*/gi,
];

export interface ConnectionReference {
  workspaceId: string;
  name: string;
  connectionId: string;
}

/**
 * Removes credentials from a failure's text, and limits it to 500 characters. Use this for every failure that a person
 * may see.
 */
export function cleanConnectionError(message: string): string {
  return OAUTH_VALUES.reduce(
    (text, pattern) => text.replace(pattern, "$1[REDACTED]"),
    sanitizeDiagnosticString(message),
  ).slice(0, MAX_ERROR_CHARS);
}

export function updateConnectionStatus(
  config: ServerConfig,
  { workspaceId, name, connectionId }: ConnectionReference,
  status: ManagedMcpStatus,
  message?: string,
): Promise<void> {
  return withVaultMutation(config, (vault) =>
    setStatus(requireConnection(vault, workspaceId, name, connectionId), status, message),
  );
}

/**
 * Decides after a failed request of the engine whether the user has to sign in again. Only a connection that was signed
 * in is marked: a new one was never signed in, and a waiting one keeps its reason. A credential with too few
 * permissions is kept, as other tools still work with it.
 */
export async function markReconnectWhenCredentialIsGone(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  failure: unknown,
  fallback: string,
): Promise<boolean> {
  const isTooNarrow = failure instanceof Error && failure.cause instanceof ScopeNeededError;
  const { isNeeded } = await withVaultMutation(
    config,
    (vault) => {
      const record = requireConnection(vault, workspaceId, name);
      const isNeeded = record.credential === undefined || isTooNarrow;
      const isNews = isNeeded && record.status === "connected";
      const message = failure instanceof Error ? errorMessage(failure) : fallback;
      if (isNews) setStatus(record, "reconnect_required", message);
      return { isNeeded, isNews };
    },
    ({ isNews }) => isNews,
  );
  return isNeeded;
}

export function setStatus(record: ManagedMcpConnection, status: ManagedMcpStatus, message?: string): void {
  record.status = status;
  record.updatedAt = Date.now();
  if (message) record.lastError = cleanConnectionError(message);
  else delete record.lastError;
}
