// Decides where a runner credential may be sent. The page names the address, and a page that has been tampered with
// must not get an intact credential sent to an address of its choice.
import { LOOPBACK_HOSTS, parseUrl } from "@tidewell/base/http-url.ts";
import {
  asText,
  ensurePlainObject,
  parseJsonOrNothing,
  withoutTrailingSlashes,
} from "@tidewell/base/values.ts";

export interface RunnerConfiguration {
  /** In the form that `normalizeRunnerBaseUrl` returns. */
  baseUrl: string;
  /** The runner credential. */
  token: string;
  runnerId: string;
}

/**
 * The address for which a credential was issued, as the credential itself says. Older credentials (version 1) name
 * none.
 */
export type RunnerTokenBinding = { version: 1; audience: null } | { version: 2; audience: string };

/** Returns origin and path, or null if no credential may be sent to the address. */
export function normalizeRunnerBaseUrl(value: unknown): string | null {
  const url = parseUrl(asText(value));
  if (!url || url.username || url.password) return null;
  if (url.protocol !== "https:" && !(url.protocol === "http:" && isThisComputer(url))) return null;
  return withoutTrailingSlashes(url.origin + url.pathname);
}

export function isThisComputer({ hostname }: URL): boolean {
  return LOOPBACK_HOSTS.has(hostname) || hostname.endsWith(".localhost");
}

/**
 * Reads the address that a credential is bound to, or null if it is malformed. The signature is checked by the control
 * plane, not here.
 */
export function runnerTokenBinding(token: string): RunnerTokenBinding | null {
  const [payload, signature, rest] = token.split(".");
  if (!payload || !signature || rest) return null;
  const { v, a } = ensurePlainObject(parseJsonOrNothing(Buffer.from(payload, "base64url").toString()));
  if (v === 1) return { version: 1, audience: null };
  const audience = v === 2 && typeof a === "string" ? normalizeRunnerBaseUrl(a) : null;
  return audience === null ? null : { version: 2, audience };
}

/** Returns the configuration, or the reason why its credential must not be sent. */
export function checkConfiguration(
  next: unknown,
  legacyBaseUrls: ReadonlySet<string>,
): RunnerConfiguration | { refusal: string } {
  const given = ensurePlainObject(next);
  const baseUrl = normalizeRunnerBaseUrl(given.baseUrl);
  const token = asText(given.token);
  const runnerId = asText(given.runnerId);
  const binding = runnerTokenBinding(token);
  const isAllowed =
    baseUrl !== null &&
    (binding?.version === 1 ? legacyBaseUrls.has(baseUrl) : binding?.audience === baseUrl);
  if (isAllowed && runnerId) return { baseUrl, token, runnerId };
  const audience = binding ? (binding.audience ?? "v1 (untrusted here)") : "unreadable";
  const target = baseUrl ?? "an unusable base URL";
  return { refusal: `rejected runner credential for ${target}: token audience ${audience}` };
}
