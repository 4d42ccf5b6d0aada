// The signed-in member's session with the organisation's control plane, as the desktop hands it over.
import { parseUrl } from "@tidewell/base/http-url.ts";
import { isRecord, nonBlank, withoutTrailingSlashes } from "@tidewell/base/values.ts";

export interface OrvikSession {
  /** Without slashes at its end. Request paths are appended as text, so it may have a path of its own. */
  baseUrl: string;
  /** The member's bearer: it never reaches a file, a status or a log. */
  token: string;
  orgId: string;
}

/** Returns undefined for what no request could be made with. */
export function parseCloudProviderOrvikSession(value: unknown): OrvikSession | undefined {
  if (!isRecord(value)) return undefined;
  const baseUrl = nonBlank(value.baseUrl);
  const token = nonBlank(value.token);
  const orgId = nonBlank(value.orgId);
  if (!baseUrl || !token || !orgId || !isUsableBase(baseUrl)) return undefined;
  // The HTTP client refuses other texts, and quotes them in its error.
  if (!isHeaderValue(token) || !isHeaderValue(orgId)) return undefined;
  return { baseUrl: withoutTrailingSlashes(baseUrl), token, orgId };
}

export function isSameSession(first: OrvikSession | null, second: OrvikSession | null): boolean {
  if (!first || !second) return first === second;
  return first.baseUrl === second.baseUrl && first.token === second.token && first.orgId === second.orgId;
}

/** What every request to the control plane carries. */
export function orvikHeaders({ token, orgId }: OrvikSession): Record<string, string> {
  return {
    Accept: "application/json",
    Authorization: `Bearer ${token}`,
    "x-tidewell-legacy-org-id": orgId,
    "x-tidewell-org-id": orgId,
  };
}

/** A login in the address would show in errors; a query or fragment would swallow the paths. */
function isUsableBase(text: string): boolean {
  const url = parseUrl(text);
  if (!url || !/^https?:$/.test(url.protocol)) return false;
  return !url.username && !url.password && !/[?#]/.test(text);
}

function isHeaderValue(text: string): boolean {
  return /^[\t\x20-\x7e\x80-\xff]+$/.test(text);
}
