// Failures of a site's tool, as the agent is told of them. Only failures made here carry a text of their own: the text
// of any other could come from the site.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { UNTRUSTED } from "../agent/failure.ts";

export class WebMcpBrokerError extends Error {
  override readonly name = "WebMcpBrokerError";
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** Added to failures after which nobody knows what the site has done. */
export interface SafetyNote {
  warning: string;
  mayHaveChangedState: boolean;
}

const UNKNOWN = "The website operation could not finish. Refresh the page observation before continuing.";

export function resultError(error: unknown, fallbackCode = "webmcp_failed", note?: SafetyNote) {
  const isOurs = error instanceof WebMcpBrokerError;
  return {
    ok: false,
    ...(note && { trust: UNTRUSTED, ...note, retrySafe: false }),
    code: isOurs ? error.code : fallbackCode,
    error: isOurs ? error.message : UNKNOWN,
  };
}

export function timeoutError(kind: string): WebMcpBrokerError {
  return new WebMcpBrokerError(`${kind}_timeout`, `The WebMCP ${kind} timed out.`);
}

export function settleWithTimeout<T>(operation: Promise<T>, ms: number, kind: string): Promise<T> {
  return withDeadline(ms, () => operation, { onTimeout: () => timeoutError(kind) });
}
