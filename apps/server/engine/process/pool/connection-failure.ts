// Tells requests that failed because the engine is dead from requests that failed for another reason.
import { errorCode } from "@tidewell/base/errors.ts";
import { isRecord, isText } from "@tidewell/base/values.ts";
import { causesOf } from "../../../platform/http/network-failure.ts";

const CODES = [
  "ECONNREFUSED",
  "ECONNRESET",
  "ETIMEDOUT",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
];
const MARKERS = [
  ...CODES,
  "socket hang up",
  "other side closed",
  "Unable to connect",
  "Headers Timeout Error",
].map((marker) => marker.toLowerCase());
/** The most causes to examine beside the failure itself. */
const MAX_CAUSES = 5;

/**
 * Whether no engine answered a request. A time limit that the caller has set doesn't count. Use this only for traffic
 * to the engine, never for other hosts.
 */
export function isEngineConnectionFailure(error: unknown): boolean {
  // Accept a missing cause, as the HTTP client can lose the cause of a transport failure.
  if (error instanceof TypeError && error.message === "fetch failed" && !error.cause) return true;
  return causesOf(error, MAX_CAUSES).some((link) => {
    const text = isRecord(link) ? link.message : link;
    return CODES.includes(errorCode(link) ?? "") || (isText(text) && hasMarker(text));
  });
}

function hasMarker(text: string): boolean {
  const lower = text.toLowerCase();
  return MARKERS.some((marker) => lower.includes(marker));
}
