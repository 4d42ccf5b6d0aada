// Why a site's tool could not be listed or used, as the agent is told. Only failures made here say why in words of their
// own: any other could hold what a site said.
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

/** For failures after which nobody knows what the site has done. */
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
