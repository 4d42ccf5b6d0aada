// Reads the signed-in member's session with the organisation's control plane, which the desktop sends.
import { parseUrl } from "@tidewell/base/http-url.ts";
import { isRecord, nonBlank, withoutTrailingSlashes } from "@tidewell/base/values.ts";

export interface OrvikSession {
  /** The address without slashes at its end. It may contain a path, as request paths are appended to the text. */
  baseUrl: string;
  /** The member's bearer. It must never reach a file, a status or a log. */
  token: string;
  orgId: string;
}

/** Reads a session. Returns undefined if no request could be made with it. */
export function parseCloudProviderOrvikSession(value: unknown): OrvikSession | undefined {
  if (!isRecord(value)) return undefined;
  const baseUrl = nonBlank(value.baseUrl);
  const token = nonBlank(value.token);
  const orgId = nonBlank(value.orgId);
  if (!baseUrl || !token || !orgId || !isUsableBase(baseUrl)) return undefined;
  // Refuse these texts here: the HTTP client would refuse them as well, and quote them in its error.
  if (!isHeaderValue(token) || !isHeaderValue(orgId)) return undefined;
  return { baseUrl: withoutTrailingSlashes(baseUrl), token, orgId };
}

export function isSameSession(first: OrvikSession | null, second: OrvikSession | null): boolean {
  if (!first || !second) return first === second;
  return first.baseUrl === second.baseUrl && first.token === second.token && first.orgId === second.orgId;
}

/** Returns the headers for every request to the control plane. */
export function orvikHeaders({ token, orgId }: OrvikSession): Record<string, string> {
  return {
    Accept: "application/json",
    Authorization: `Bearer ${token}`,
    "x-tidewell-legacy-org-id": orgId,
    "x-tidewell-org-id": orgId,
  };
}

/**
 * Whether paths can be appended to the address. A login in it would show in errors, and a query or fragment would
 * swallow the paths.
 */
function isUsableBase(text: string): boolean {
  const url = parseUrl(text);
  if (!url || !/^https?:$/.test(url.protocol)) return false;
  return !url.username && !url.password && !/[?#]/.test(text);
}

function isHeaderValue(text: string): boolean {
  return /^[\t\x20-\x7e\x80-\xff]+$/.test(text);
}
