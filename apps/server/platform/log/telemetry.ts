// Reports unexpected server failures to the desktop app's crash reporting, when there is one.
import { errorCode } from "@tidewell/base/errors.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { causesOf } from "../http/network-failure.ts";

interface DesktopTelemetry {
  /** Returns whether the failure was reported. */
  captureException(error: unknown, context: Record<string, unknown>): boolean;
}

declare global {
  /** Set by the desktop app. Read at every use, since the app may set or remove it at any time. */
  var __tidewellDesktopTelemetry: DesktopTelemetry | undefined;
}

export interface CaptureContext {
  method: string;
  route: string;
  /** The request's signal: a client that went away is no failure. */
  requestSignal?: AbortSignal;
}

/** How many causes are searched, besides the failure itself. */
const MAX_CAUSES = 5;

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

/** Whether the failure only follows from a cancelled request. */
export function isExpectedRequestCancellation(error: unknown, requestSignal?: AbortSignal | null): boolean {
  if (!requestSignal?.aborted) return false;
  return causesOf(error, MAX_CAUSES).some(
    (link) => link === requestSignal.reason || describesCancellation(link),
  );
}

function describesCancellation(link: unknown): boolean {
  if (!isRecord(link)) return false;
  const { name, message } = link;
  if (name === "AbortError" || CANCELLATION_CODES.has(errorCode(link) ?? "")) return true;
  return typeof message === "string" && CANCELLATION_MESSAGE.test(message);
}
