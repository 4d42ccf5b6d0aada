// The state of one request while it is answered: its log line, its finishing step, its failures.
import { ApiError, errorMessage, formatError } from "@tidewell/base/errors.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { closingJsonResponse } from "../platform/http/closing-response.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { IncomingRequest, throwIfClientLeft } from "../platform/http/incoming-request.ts";
import { logRequest, type ServerLogger } from "../platform/log/logger.ts";
import { captureServerException, isExpectedRequestCancellation } from "../platform/log/telemetry.ts";
import type { ServerConfig } from "../platform/model/types.ts";
import { sanitizeDiagnosticString } from "../platform/redaction/diagnostic-text.ts";
import { withoutKeeping } from "./answer-headers.ts";
import { withCors } from "./cors.ts";
import { diskFailure } from "./disk-failure.ts";

export class RequestScope {
  readonly request: Request;
  /** The request's address, without "/w/<id>" in front of its path. */
  readonly url: URL;
  readonly config: ServerConfig;
  /** No two requests have the same time. */
  readonly startedAt = performance.now();
  /** The access level of the request, for the log. */
  authMode = "none";
  closesOnFailure = false;
  proxyService: string | undefined;
  proxyBaseUrl: string | undefined;
  errorMessage: string | undefined;
  readonly #logger: ServerLogger;
  #errorCode?: string;
  #errorPath?: string;
  #errorCause?: string;

  constructor(request: Request, config: ServerConfig, logger: ServerLogger) {
    this.request = request;
    this.url = request instanceof IncomingRequest ? request.location : new URL(request.url);
    this.config = config;
    this.#logger = logger;
  }

  recordApiError(error: ApiError): void {
    this.errorMessage = error.message;
    this.#errorCode = error.code;
    if (!isRecord(error.details)) return;
    if (typeof error.details.path === "string") this.#errorPath = error.details.path;
    if (typeof error.details.cause === "string") this.#errorCause = error.details.cause;
  }

  /** Finishes an answer: adds the common headers and writes the log line. */
  finalize(response: Response): Response {
    return this.finalizePage(withCors(withoutKeeping(response), this.request, this.config));
  }

  /** Finishes an answer with a built file of the app, which has headers of its own. */
  finalizePage(answer: Response): Response {
    if (this.config.logRequests) this.#log(answer);
    return answer;
  }

  /** Works like `finalize`. But if the client of a read has gone, the request ends as cancelled. */
  finalizeProxyResponse(response: Response): Response {
    const { request } = this;
    const isRead = request.method === "GET" || request.method === "HEAD";
    if (isRead) throwIfClientLeft(request);
    return this.finalize(response);
  }

  /** Turns an error into an answer. `route` names the route in crash reports. */
  failureResponse(failure: unknown, route: string): Response {
    const error = this.#apiError(failure, route);
    this.recordApiError(error);
    const answer = this.closesOnFailure ? closingJsonResponse : jsonResponse;
    return answer(formatError(error), error.status);
  }

  #apiError(failure: unknown, route: string): ApiError {
    const known = knownFailure(failure);
    if (known) return known;
    const { method, signal } = this.request;
    if (isExpectedRequestCancellation(failure, signal)) {
      return new ApiError(499, "request_aborted", "Request was canceled");
    }
    captureServerException(failure, { method, route, requestSignal: signal });
    this.#errorCause = sanitizeDiagnosticString(failureTrace(failure));
    return new ApiError(500, "internal_error", "Unexpected server error");
  }

  #log(response: Response): void {
    logRequest({
      logger: this.#logger,
      request: this.request,
      response,
      durationMs: Math.round(performance.now() - this.startedAt),
      authMode: this.authMode,
      proxyService: this.proxyService,
      proxyBaseUrl: this.proxyBaseUrl,
      error: this.errorMessage,
      errorCode: this.#errorCode,
      errorPath: this.#errorPath,
      errorCause: this.#errorCause,
    });
  }
}

/** Returns the failure if it tells the client what is wrong. */
export function knownFailure(failure: unknown): ApiError | undefined {
  return failure instanceof ApiError ? failure : diskFailure(failure);
}

/** Returns the error with its causes, for the log: the reason of a 500 must be found afterwards. */
function failureTrace(failure: unknown): string {
  if (!(failure instanceof Error)) return String(failure);
  const trace = failure.stack ?? failure.message;
  return failure.cause === undefined ? trace : `${trace}\nCause: ${errorMessage(failure.cause)}`;
}

/** Prints an unexpected failure for the person at the terminal. The client doesn't see it. */
export function printUnhandled(failure: unknown): void {
  console.error(
    "[tidewell-server] Unhandled error:",
    failure instanceof Error ? failure : errorMessage(failure),
  );
}
