// Reports unexpected server failures to the desktop app's crash reporting, when there is one.
import { errorCode } from "../base/errors.ts";

interface DesktopTelemetry {
  /** Whether the failure was reported. */
  captureException(error: unknown, context: Record<string, unknown>): boolean;
}

declare global {
  /** Installed by the desktop app; looked up at every use, since it may come and go. */
  var __tidewellDesktopTelemetry: DesktopTelemetry | undefined;
}

export interface CaptureContext {
  method: string;
  route: string;
  /** The signal of the request being handled: a client that went away is no failure. */
  requestSignal?: AbortSignal;
}

const MAX_CAUSES = 6;

const CANCELLATION_CODES = new Set([
  "ABORT_ERR",
  "ECONNRESET",
  "ERR_STREAM_PREMATURE_CLOSE",
  "UND_ERR_SOCKET",
]);

const CANCELLATION_MESSAGE = /^(aborted\.?|the operation was aborted\.?|terminated)$/i;

export function captureServerException(error: unknown, context: CaptureContext): boolean {
  const { requestSignal, ...reported } = context;
  if (isExpectedRequestCancellation(error, requestSignal)) return false;
  return (
    globalThis.__tidewellDesktopTelemetry?.captureException(error, { surface: "server", ...reported }) ??
    false
  );
}

/** Whether a failure is only the echo of a request that was in fact cancelled. */
export function isExpectedRequestCancellation(error: unknown, requestSignal?: AbortSignal | null): boolean {
  if (!requestSignal?.aborted) return false;
  const visited = new Set<unknown>();
  let link = error;
  while (link !== undefined && link !== null && visited.size < MAX_CAUSES) {
    if (link === requestSignal.reason) return true;
    if (typeof link !== "object" || visited.has(link)) return false;
    if (describesCancellation(link)) return true;
    visited.add(link);
    link = "cause" in link ? link.cause : undefined;
  }
  return false;
}

function describesCancellation(error: object): boolean {
  if ("name" in error && error.name === "AbortError") return true;
  if (CANCELLATION_CODES.has(errorCode(error) ?? "")) return true;
  return "message" in error && typeof error.message === "string" && CANCELLATION_MESSAGE.test(error.message);
}
