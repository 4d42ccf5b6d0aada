// The signed text that goes with a user to the provider and comes back: it tells whose sign-in it is.
import { randomBytes, timingSafeEqual } from "node:crypto";
import { ApiError } from "../../platform/base/errors.ts";
import { isRecord } from "../../platform/base/util.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { localManagedMcpCallbackUrl } from "./gateway-entry.ts";
import { requireConnection, withVaultRead } from "./vault.ts";
import { vaultHmac, vaultKey } from "./vault-key.ts";

export interface ManagedMcpOAuthState {
  version: 1;
  workspaceId: string;
  name: string;
  connectionId: string;
  redirectUri: string;
  expiresAt: number;
  nonce: string;
}

const STATE_MS = 10 * 60_000;

export async function createAuthorizationState(
  config: ServerConfig,
  workspaceId: string,
  name: string,
): Promise<string> {
  const { id } = await withVaultRead(config, (vault) => requireConnection(vault, workspaceId, name));
  const state: ManagedMcpOAuthState = {
    version: 1,
    workspaceId,
    name,
    connectionId: id,
    redirectUri: localManagedMcpCallbackUrl(config),
    expiresAt: Date.now() + STATE_MS,
    nonce: randomBytes(24).toString("base64url"),
  };
  const payload = Buffer.from(JSON.stringify(state)).toString("base64url");
  return `${payload}.${vaultHmac(await vaultKey(config), payload)}`;
}

export async function verifyAuthorizationState(
  config: ServerConfig,
  text: string,
): Promise<ManagedMcpOAuthState> {
  const [payload, tag, ...more] = text.split(".");
  if (!payload || !tag || more.length > 0) throw refusal("OAuth state is invalid");
  const given = Buffer.from(tag, "base64url");
  const expected = Buffer.from(vaultHmac(await vaultKey(config), payload), "base64url");
  // Nothing is read of a text that we didn't sign.
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) {
    throw refusal("OAuth state is invalid");
  }
  const state = parsePayload(payload);
  if (!isOAuthState(state) || state.expiresAt <= Date.now()) {
    throw refusal("OAuth state is invalid or expired");
  }
  const { id } = await withVaultRead(config, (vault) =>
    requireConnection(vault, state.workspaceId, state.name),
  );
  if (id !== state.connectionId || state.redirectUri !== localManagedMcpCallbackUrl(config)) {
    throw refusal("OAuth state does not match this connection");
  }
  return state;
}

function parsePayload(payload: string): Record<string, unknown> {
  try {
    const state: unknown = JSON.parse(Buffer.from(payload, "base64url").toString("utf8"));
    if (isRecord(state)) return state;
  } catch {}
  throw refusal("OAuth state is invalid");
}

function isOAuthState(
  state: Record<string, unknown>,
): state is ManagedMcpOAuthState & Record<string, unknown> {
  const texts = [state.workspaceId, state.name, state.connectionId, state.redirectUri, state.nonce];
  return (
    state.version === 1 &&
    typeof state.expiresAt === "number" &&
    texts.every((text) => typeof text === "string")
  );
}

function refusal(message: string): ApiError {
  return new ApiError(400, "managed_mcp_oauth_state_invalid", message);
}
