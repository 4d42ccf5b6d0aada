// Tells failures that the provider or the network caused from our own. The first kind becomes one fixed
// error, without the provider's words; the second must be seen and reported.
import {
  EnterpriseMcpAnswerError,
  EnterpriseMcpClientError,
  type EnterpriseMcpDiagnosticEvent,
} from "@tidewell/enterprise-mcp-client";
import { ApiError, errorCode } from "../../platform/base/errors.ts";
import { isRecord } from "../../platform/base/util.ts";
import { LocalManagedMcpPrivateUrlError } from "./egress-guard.ts";

const EXTERNAL_PHASES = new Set<string | null>([
  "oauth-client-registration",
  "mcp-discovery",
  "mcp-initialize",
]);
const HANDSHAKE_FAILURES = new Map([
  ["MCP_CONNECTION_HANDSHAKE_FAILED", "connection-handshake"],
  ["MCP_AUTHORIZATION_CALLBACK_FAILED", "authorization-callback"],
]);
const NETWORK_CODES = new Set([
  "ECONNREFUSED",
  "ECONNRESET",
  "ENETUNREACH",
  "ENOTFOUND",
  "EAI_AGAIN",
  "ETIMEDOUT",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
]);
const MAX_CAUSES = 6;

/** Nothing when the failure has to pass unchanged. */
export function externalHandshakeApiError(
  failure: unknown,
  diagnostics: readonly EnterpriseMcpDiagnosticEvent[],
): ApiError | undefined {
  if (!(failure instanceof EnterpriseMcpClientError)) return undefined;
  if (failure.cause instanceof AggregateError || failure.requestPhase === null) return undefined;
  if (HANDSHAKE_FAILURES.get(failure.code) !== failure.operationPhase) return undefined;
  const request = lastHandshakeRequestDiagnostic(diagnostics);
  if (request?.outcome !== "failed" || !hasConcreteRequestCause(failure, request)) return undefined;
  return new ApiError(
    502,
    "managed_mcp_connection_failed",
    "TideWell could not connect to this MCP server. Check its OAuth settings and availability, then try again.",
  );
}

function lastHandshakeRequestDiagnostic(
  diagnostics: readonly EnterpriseMcpDiagnosticEvent[],
): EnterpriseMcpDiagnosticEvent | undefined {
  return diagnostics.findLast(
    ({ kind, outcome, requestPhase }) =>
      kind === "request" && outcome !== "started" && EXTERNAL_PHASES.has(requestPhase),
  );
}

function hasConcreteRequestCause(
  failure: EnterpriseMcpClientError,
  { httpStatus }: EnterpriseMcpDiagnosticEvent,
): boolean {
  const causes = errorCauseChain(failure);
  if (httpStatus === undefined) return causes.some(isNetworkFailure);
  return (
    httpStatus >= 400 &&
    httpStatus <= 599 &&
    causes.some((cause) => cause instanceof EnterpriseMcpAnswerError)
  );
}

function errorCauseChain(failure: EnterpriseMcpClientError): unknown[] {
  const chain: unknown[] = [];
  let link = failure.cause;
  while (link !== undefined && link !== null && chain.length < MAX_CAUSES && !chain.includes(link)) {
    chain.push(link);
    link = causeOf(link);
  }
  return chain;
}

function causeOf(link: unknown): unknown {
  if (!isRecord(link)) return undefined;
  return link.cause ?? (isRecord(link.data) ? link.data.cause : undefined);
}

function isNetworkFailure(cause: unknown): boolean {
  if (cause instanceof LocalManagedMcpPrivateUrlError) return true;
  return (
    (cause instanceof Error && cause.message === "fetch failed") || NETWORK_CODES.has(errorCode(cause) ?? "")
  );
}
