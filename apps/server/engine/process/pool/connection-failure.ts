// Tells a dead engine from a request that failed for another reason.
import { isRecord } from "../../../platform/base/values.ts";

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
const MAX_CAUSES = 6;

/**
 * Whether a request to the managed engine found nobody at the other end, or nobody who answers. A time limit of the
 * caller's own is no such failure. Only for traffic to the engine, never for other hosts.
 */
export function isEngineConnectionFailure(error: unknown): boolean {
  // The HTTP client can lose the cause of a transport failure.
  if (error instanceof TypeError && error.message === "fetch failed" && !error.cause) return true;
  const seen = new Set<unknown>();
  let level = error;
  for (let depth = 0; depth < MAX_CAUSES; depth += 1) {
    if (typeof level === "string") return hasMarker(level);
    if (!(level instanceof Error || isRecord(level)) || seen.has(level)) return false;
    seen.add(level);
    const { code, message, cause }: { code?: unknown; message?: unknown; cause?: unknown } = level;
    if (typeof code === "string" && CODES.includes(code)) return true;
    if (typeof message === "string" && hasMarker(message)) return true;
    level = cause;
  }
  return false;
}

function hasMarker(text: string): boolean {
  const lower = text.toLowerCase();
  return MARKERS.some((marker) => lower.includes(marker));
}
