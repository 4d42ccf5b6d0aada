// Decides which names the user's stored environment variables may have.

export const ENV_KEY_PATTERN = /^[A-Za-z_][A-Za-z0-9_]*$/;

/** Prefixes of internal keys, which a child process never gets. */
const RESERVED_PREFIXES = ["TIDEWELL_", "OPENCODE_"];

/** Internal keys that the product's own services store here. */
const PERSISTABLE_INTERNAL_KEYS = new Set([
  "TIDEWELL_API_KEY",
  "TIDEWELL_MODELS_API_KEY",
  "TIDEWELL_INFERENCE_BASE_URL",
  "TIDEWELL_MODELS_BASE_URL",
]);

export function isValidEnvKey(key: string): boolean {
  return ENV_KEY_PATTERN.test(key);
}

export function isReservedEnvKey(key: string): boolean {
  return isInternalEnvKey(key) && !PERSISTABLE_INTERNAL_KEYS.has(key);
}

export function isInternalEnvKey(key: string): boolean {
  return RESERVED_PREFIXES.some((prefix) => key.startsWith(prefix));
}

const KEY_REFUSALS = {
  invalid_env_key: "Invalid environment variable name: ",
  reserved_env_key: "Environment variable name is reserved for TideWell internals: ",
} as const;

export class InvalidEnvKeyError extends Error {
  readonly code: keyof typeof KEY_REFUSALS;
  override readonly name = "InvalidEnvKeyError";

  constructor(key: string, code: keyof typeof KEY_REFUSALS) {
    super(KEY_REFUSALS[code] + key);
    this.code = code;
  }
}
