// Gets the key that seals the vault of managed MCP connections. This code never writes the key to disk.
import { createHash, createHmac } from "node:crypto";
import { envText } from "@tidewell/base/env.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

const KEY_BYTES = 32;
const UNAVAILABLE = "managed_mcp_secure_storage_unavailable";

interface KeyState {
  key?: Promise<Buffer>;
  wasMissing: boolean;
  onFound: () => void;
}

const keyStates = perConfigState((): KeyState => ({ wasMissing: false, onFound: () => {} }));

/** Returns a copy of the key. Callers at the same time share one attempt. After a failure the next call tries again. */
export async function vaultKey(config: ServerConfig): Promise<Buffer> {
  const state = keyStates(config);
  state.key ??= resolveVaultKey(config).catch((error) => {
    delete state.key;
    state.wasMissing = true;
    throw error;
  });
  const key = await state.key;
  if (state.wasMissing) {
    state.wasMissing = false;
    state.onFound();
  }
  return Buffer.from(key);
}

/**
 * Sets a function to call when the key becomes available later: secure storage may be locked when the server starts.
 */
export function onVaultKeyFound(config: ServerConfig, listener: () => void): void {
  keyStates(config).onFound = listener;
}

export function isKeyUnavailable(error: unknown): boolean {
  return error instanceof ApiError && error.code === UNAVAILABLE;
}

/** Signs a text. The result proves that the text is ours, or replaces a text that must not be stored itself. */
export function vaultHmac(key: Uint8Array, text: string): string {
  return createHmac("sha256", key).update(text).digest("base64url");
}

async function resolveVaultKey(config: ServerConfig): Promise<Buffer> {
  if (config.localManagedMcpVaultKey) {
    const provided = await config.localManagedMcpVaultKey().catch(() => undefined);
    if (provided?.length === KEY_BYTES) return Buffer.from(provided);
    throw secureVaultStorageUnavailable();
  }
  const text = envText("TIDEWELL_ENCRYPTION_KEY");
  if (!text) throw secureVaultStorageUnavailable();
  return createHash("sha256").update(text).digest();
}

export function secureVaultStorageUnavailable(): ApiError {
  return new ApiError(
    503,
    UNAVAILABLE,
    "Secure storage for TideWell-managed MCP credentials is unavailable. " +
      "Start through TideWell Desktop or set TIDEWELL_ENCRYPTION_KEY.",
  );
}
