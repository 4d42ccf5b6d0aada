// Makes and checks the signed text that goes with a user to the provider and back. It tells whose sign-in it is.
import { randomBytes } from "node:crypto";
import { equalSecrets } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { isRecord, isText, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { localManagedMcpCallbackUrl } from "./gateway-entry.ts";
import { requireConnection, withVaultRead } from "./vault.ts";
import { vaultHmac, vaultKey } from "./vault-key.ts";

/**
 * The content of the signed text. It is encoded but not encrypted, so whoever holds the text can
 * read it, and no secret belongs here.
 */
export interface ManagedMcpOAuthState {
  version: 1;
  workspaceId: string;
  name: string;
  connectionId: string;
  redirectUri: string;
  /**
   * Milliseconds since the epoch, as Date.now() gives them.
   */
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
  // The payload in base64url has no dot, so the first dot ends it. The signature covers the
  // encoded form, and can be checked without decoding.
  const payload = Buffer.from(JSON.stringify(state)).toString("base64url");
  return `${payload}.${vaultHmac(await vaultKey(config), payload)}`;
}

export async function verifyAuthorizationState(
  config: ServerConfig,
  text: string,
): Promise<ManagedMcpOAuthState> {
  const [payload, tag, ...more] = text.split(".");
  // Exactly two parts that are not empty are accepted: "a", "a." and "a.b.c" are all refused.
  if (!payload || !tag || more.length > 0) throw refusal("OAuth state is invalid");
  // Check the signature before anything of the text is read.
  if (!equalSecrets(tag, vaultHmac(await vaultKey(config), payload))) throw refusal("OAuth state is invalid");
  const state = parseJsonOrNothing(Buffer.from(payload, "base64url").toString("utf8"));
  // The shape is checked first, as the expiry is only a number after that. A state made at 0 ms is
  // refused from 600,000 ms on, that instant included.
  if (!isOAuthState(state) || state.expiresAt <= Date.now()) {
    throw refusal("OAuth state is invalid or expired");
  }
  const { id } = await withVaultRead(config, (vault) =>
    requireConnection(vault, state.workspaceId, state.name),
  );
  // Minutes may have passed since the signing. The name may now stand for a connection with
  // another id, or the callback address may have changed, and then the sign-in must not go on.
  if (id !== state.connectionId || state.redirectUri !== localManagedMcpCallbackUrl(config)) {
    throw refusal("OAuth state does not match this connection");
  }
  return state;
}

function isOAuthState(state: unknown): state is ManagedMcpOAuthState {
  if (!isRecord(state)) return false;
  const texts = [state.workspaceId, state.name, state.connectionId, state.redirectUri, state.nonce];
  return state.version === 1 && typeof state.expiresAt === "number" && texts.every(isText);
}

/**
 * Every refusal here has the same status and code, so callers can tell them apart by the message
 * only.
 */
function refusal(message: string): ApiError {
  return new ApiError(400, "managed_mcp_oauth_state_invalid", message);
}
