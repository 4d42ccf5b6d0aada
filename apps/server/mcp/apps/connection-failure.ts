// Explains why a server could not be reached, without quoting any message to or from the server.
import { UnauthorizedError } from "@modelcontextprotocol/sdk/client/auth.js";
import { SseError } from "@modelcontextprotocol/sdk/client/sse.js";
import { StreamableHTTPError } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import { ErrorCode, McpError } from "@modelcontextprotocol/sdk/types.js";
import { findCause } from "../../platform/http/network-failure.ts";
import { sanitizeDiagnosticString } from "../../platform/redaction/diagnostic-text.ts";
import { RefusedPostError } from "./refused-post.ts";

const MAX_CAUSES = 3;
const MAX_PROVIDER_ERROR_CHARS = 512;
/** The most characters to read of a server's message, which may be endless. */
const MAX_FAILURE_CHARS = 8192;

const ABORTED = "request timed out or aborted";
const UNTRUSTED = "TLS certificate validation failed";
const TIMED_OUT = "request timed out";
const NO_NETWORK = "network connection failed";

/** Explanations by the name or code of an error. */
const FAILURES = new Map([
  ["AbortError", ABORTED],
  ["TimeoutError", ABORTED],
  ["CERT_HAS_EXPIRED", UNTRUSTED],
  ["DEPTH_ZERO_SELF_SIGNED_CERT", UNTRUSTED],
  ["SELF_SIGNED_CERT_IN_CHAIN", UNTRUSTED],
  ["UNABLE_TO_VERIFY_LEAF_SIGNATURE", UNTRUSTED],
  ["UNABLE_TO_GET_ISSUER_CERT_LOCALLY", UNTRUSTED],
  ["ERR_TLS_CERT_ALTNAME_INVALID", UNTRUSTED],
  ["ETIMEDOUT", TIMED_OUT],
  ["UND_ERR_CONNECT_TIMEOUT", TIMED_OUT],
  ["UND_ERR_HEADERS_TIMEOUT", TIMED_OUT],
  ["ECONNREFUSED", NO_NETWORK],
  ["ECONNRESET", NO_NETWORK],
  ["UND_ERR_SOCKET", NO_NETWORK],
  ["ENOTFOUND", NO_NETWORK],
  ["EAI_AGAIN", NO_NETWORK],
]);

/** Returns the status with which the server refused a request, for either transport. */
export function httpStatus(failure: unknown): number | undefined {
  if (failure instanceof UnauthorizedError) return 401;
  if (failure instanceof RefusedPostError) return failure.status;
  const status =
    failure instanceof StreamableHTTPError || failure instanceof SseError ? failure.code : undefined;
  return status !== undefined && status >= 100 && status <= 599 ? status : undefined;
}

export function connectionFailure(failure: unknown): string {
  const status = httpStatus(failure);
  if (status !== undefined) return `HTTP ${status}`;
  if (failure instanceof McpError && failure.code === ErrorCode.RequestTimeout) return TIMED_OUT;
  const known = findCause(failure, FAILURES, MAX_CAUSES);
  if (known) return known;
  if (failure instanceof McpError) return "MCP initialization rejected";
  return "connection or protocol negotiation failed";
}

/** Returns a short line of a provider's own message. Note that it may quote what was sent to the provider. */
export function providerErrorExcerpt(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined;
  const text = shownFailure(error)
    .replace(/[\u0000-\u001f\u007f-\u009f]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  if (text.length > MAX_PROVIDER_ERROR_CHARS) return `${text.slice(0, MAX_PROVIDER_ERROR_CHARS)}…`;
  return text || undefined;
}

export function shownFailure({ message }: Error): string {
  return sanitizeDiagnosticString(message.slice(0, MAX_FAILURE_CHARS));
}
