// Separates failures of the provider or the network from faults of this server. A provider's failure becomes a fixed
// error without the provider's words. A fault of this server must be seen and reported.

import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import {
  EnterpriseMcpAnswerError,
  EnterpriseMcpClientError,
  type EnterpriseMcpDiagnosticEvent,
  EnterpriseMcpSignInError,
  isOutage,
} from "@tidewell/enterprise-mcp-client";
import { causesOf } from "../../platform/http/network-failure.ts";
import { LocalManagedMcpPrivateUrlError } from "./egress-guard.ts";

/**
 * Only requests in these phases can count as a failed handshake; those in other phases are passed
 * over. The type admits null so that the phase of any diagnostic can be looked up as it is.
 */
const EXTERNAL_PHASES = new Set<string | null>([
  "oauth-client-registration",
  "mcp-discovery",
  "mcp-initialize",
]);
/**
 * Pairs an error code with the operation phase that it must come with. An error that fits no pair
 * passes unchanged.
 */
const HANDSHAKE_FAILURES = new Map([
  ["MCP_CONNECTION_HANDSHAKE_FAILED", "connection-handshake"],
  ["MCP_AUTHORIZATION_CALLBACK_FAILED", "authorization-callback"],
]);
/**
 * Failures below HTTP, such as a refused connection or a failed name lookup. They are looked at
 * only if a request ended without an HTTP status.
 */
const NETWORK_CODES = new Set([
  "ECONNREFUSED",
  "ECONNRESET",
  "ENETUNREACH",
  "ENOTFOUND",
  "EAI_AGAIN",
  "ETIMEDOUT",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
  "UND_ERR_SOCKET",
]);

/** Returns the fixed error, or undefined if the failure must pass unchanged. */
export function externalHandshakeApiError(
  failure: unknown,
  diagnostics: readonly EnterpriseMcpDiagnosticEvent[],
): ApiError | undefined {
  if (!(failure instanceof EnterpriseMcpClientError)) return undefined;
  // Settle sign-in errors first, as their reason alone decides and they need no failed request
  // among the diagnostics.
  if (failure.cause instanceof EnterpriseMcpSignInError) return signInApiError(failure.cause);
  // Several errors in one, or an error outside of any request, can't be traced to one request, so
  // they pass unchanged.
  if (failure.cause instanceof AggregateError || failure.requestPhase === null) return undefined;
  if (HANDSHAKE_FAILURES.get(failure.code) !== failure.operationPhase) return undefined;
  const request = lastHandshakeRequestDiagnostic(diagnostics);
  // The error alone is not enough. If the last handshake request to end did not fail, or no cause
  // fits its failure, the fault may be ours and must stay visible.
  if (request?.outcome !== "failed" || !hasConcreteRequestCause(failure, request)) return undefined;
  return connectionFailed();
}

/** Whether the provider could not be reached, which says nothing about the credential. */
export function wasOutage(diagnostics: readonly EnterpriseMcpDiagnosticEvent[]): boolean {
  // Skip mere starts, so that the last event with a result counts. Without such an event the
  // answer is false.
  const last = diagnostics.findLast(({ outcome }) => outcome !== "started");
  return last?.outcome === "failed" && isOutage(last.httpStatus);
}

function connectionFailed(): ApiError {
  return new ApiError(
    502,
    "managed_mcp_connection_failed",
    "TideWell could not connect to this MCP server. Check its OAuth settings and availability, then try again.",
  );
}

function signInApiError({ reason }: EnterpriseMcpSignInError): ApiError {
  if (reason === "refused") return connectionFailed();
  if (reason === "ended") {
    return new ApiError(400, "managed_mcp_oauth_state_invalid", "OAuth state is invalid or expired");
  }
  const message = "OAuth callback does not come from the authorization server that was asked";
  return new ApiError(400, "managed_mcp_oauth_callback_invalid", message);
}

function lastHandshakeRequestDiagnostic(
  diagnostics: readonly EnterpriseMcpDiagnosticEvent[],
): EnterpriseMcpDiagnosticEvent | undefined {
  return diagnostics.findLast(
    ({ kind, outcome, requestPhase }) =>
      kind === "request" && outcome !== "started" && EXTERNAL_PHASES.has(requestPhase),
  );
}

/**
 * Without a status no answer came, so a cause must be a network failure. With one, both the status
 * and the cause must point to the provider: 503 with an answer error counts, 200 with the same
 * error does not.
 */
function hasConcreteRequestCause(
  failure: EnterpriseMcpClientError,
  { httpStatus }: EnterpriseMcpDiagnosticEvent,
): boolean {
  const causes = causesOf(failure.cause);
  if (httpStatus === undefined) return causes.some(isNetworkFailure);
  return (
    httpStatus >= 400 &&
    httpStatus <= 599 &&
    causes.some((cause) => cause instanceof EnterpriseMcpAnswerError)
  );
}

function isNetworkFailure(cause: unknown): boolean {
  if (cause instanceof LocalManagedMcpPrivateUrlError) return true;
  // Node's fetch rejects with this bare message and keeps the real reason in its cause.
  return (
    (cause instanceof Error && cause.message === "fetch failed") || NETWORK_CODES.has(errorCode(cause) ?? "")
  );
}
