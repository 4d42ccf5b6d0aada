// The stored state of the import: which profile, which sites, and which cookies were copied. Never a cookie's value.

import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { asText, isRecord, isText, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { registrableDomain } from "@tidewell/browser-logins";
import type { ManagedCookie } from "./managed-cookies.ts";
import { type PublicSource, publicSource } from "./sources.ts";

export interface BrowserLoginSyncState {
  version: 1;
  /** Whether the person has agreed. Holds no longer than the process lives. */
  userEnabled: boolean;
  source: PublicSource | null;
  selectedSites: string[];
  managedCookies: ManagedCookie[];
  status: "not_configured" | "paused" | "syncing" | "synced" | "error";
  /** Milliseconds since 1970. */
  lastSyncedAt: number | null;
  errorCode: SyncErrorCode | null;
  /** Fingerprint of the source when it was last read. */
  sourceFingerprint: string | null;
}

export type SyncErrorCode =
  | "source_missing"
  | "key_denied"
  | "key_unavailable"
  | "source_busy"
  | "unsupported_encryption"
  | "read_failed"
  | "incomplete_source"
  | "target_write_failed"
  | "target_remove_failed";

export function emptySyncState(): BrowserLoginSyncState {
  return {
    version: 1,
    userEnabled: false,
    source: null,
    selectedSites: [],
    managedCookies: [],
    status: "not_configured",
    lastSyncedAt: null,
    errorCode: null,
    sourceFingerprint: null,
  };
}

const FAILURES: [RegExp, SyncErrorCode][] = [
  [/profile is no longer available|enoent|no such file/i, "source_missing"],
  [/key-denied/i, "key_denied"],
  [/key-not-found|key-unavailable|no-key/i, "key_unavailable"],
  [/source-changing/i, "source_busy"],
  [/app-bound-encryption/i, "unsupported_encryption"],
];

/** Turns a failure into its code, which is all that the page gets. */
export function syncErrorCode(error: unknown): SyncErrorCode {
  return FAILURES.find(([words]) => words.test(String(error)))?.[1] ?? "read_failed";
}

/** Far more than any real state needs. */
const MAX_BYTES = 32 * 1024 * 1024;

export async function readSyncState(path: string): Promise<BrowserLoginSyncState> {
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_BYTES }).catch(() => "");
  return normalizePersistedState(parseJsonOrNothing(text));
}

export function writeSyncState(path: string, state: BrowserLoginSyncState): Promise<void> {
  const { version, userEnabled, source, selectedSites, managedCookies, lastSyncedAt, sourceFingerprint } =
    state;
  const stored = {
    version,
    userEnabled,
    source,
    selectedSites,
    managedCookies,
    lastSyncedAt,
    sourceFingerprint,
  };
  return writeFileAtomic(path, jsonFileText(stored), { mode: 0o600 });
}

/** Checks a stored state. Whatever the file says, a new process reads no browser before the person has agreed again. */
export function normalizePersistedState(stored: unknown): BrowserLoginSyncState {
  const state = emptySyncState();
  if (!isRecord(stored) || Number(stored.version) !== state.version || !isPublicSource(stored.source)) {
    return state;
  }
  const { source, selectedSites, managedCookies, lastSyncedAt, sourceFingerprint } = stored;
  return {
    ...state,
    source: publicSource(source),
    selectedSites: normalizeSites(selectedSites),
    managedCookies: Array.isArray(managedCookies) ? managedCookies.flatMap(normalizeManagedCookie) : [],
    status: "paused",
    lastSyncedAt: typeof lastSyncedAt === "number" ? lastSyncedAt : null,
    sourceFingerprint: isText(sourceFingerprint) ? sourceFingerprint : null,
  };
}

function isPublicSource(value: unknown): value is PublicSource {
  return isRecord(value) && [value.id, value.browser, value.label, value.profile].every(isText);
}

/** Returns the sites sorted and without repetition, or none if the argument is no list. */
export function normalizeSites(sites: unknown): string[] {
  if (!Array.isArray(sites)) return [];
  const domains = sites.map((site) => registrableDomain(asText(site))).filter((site) => site !== "");
  return [...new Set(domains)].sort();
}

function normalizeManagedCookie(stored: unknown): ManagedCookie[] {
  if (!isRecord(stored)) return [];
  const [host, name] = [asText(stored.host), asText(stored.name)];
  const site = registrableDomain(asText(stored.site ?? host));
  if (!host || !name || !site) return [];
  return [{ host, name, path: asText(stored.path ?? "/"), secure: stored.secure === true, site }];
}

export type PublicState = ReturnType<typeof publicState>;

export function publicState(state: BrowserLoginSyncState, policyAllowed: boolean) {
  const { source, selectedSites, status, lastSyncedAt, errorCode, managedCookies, userEnabled } = state;
  const configured = source !== null && selectedSites.length > 0;
  return {
    policyAllowed,
    configured,
    active: policyAllowed && configured && userEnabled,
    source,
    selectedSites: [...selectedSites],
    status: !policyAllowed ? "policy_off" : configured ? status : "not_configured",
    lastSyncedAt,
    errorCode,
    managedCookieCount: managedCookies.length,
  };
}
