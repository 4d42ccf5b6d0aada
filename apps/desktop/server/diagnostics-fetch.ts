// Fetches a diagnostics report for the app's page, within the page's deadline. The request carries the tokens
// of one server, so it never follows a redirect to another.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { withDeadline } from "@tidewell/base/deadline.ts";
import type { Transport } from "@tidewell/base/transports.ts";

/** Largest possible report: 18 checks of 30 details with 100 entries of up to 2 kB make some 105 MB. */
export const AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES = 128 * 1024 * 1024;

const MESSAGES = {
  agent_context_diagnostics_request_timed_out: "The diagnostics report did not arrive in time.",
  agent_context_diagnostics_response_too_large: "The diagnostics report is too large.",
};

export class AgentContextDiagnosticsFetchError extends Error {
  readonly code: keyof typeof MESSAGES;

  constructor(code: keyof typeof MESSAGES) {
    super(MESSAGES[code]);
    this.name = "AgentContextDiagnosticsFetchError";
    this.code = code;
  }
}

/** Returns the answer with its whole body, whatever its status. `deadlineAtMs` is a time since the epoch. */
export async function fetchAgentContextDiagnosticsResponse(
  fetchImpl: Transport,
  url: string,
  init: RequestInit,
  deadlineAtMs: number,
): Promise<Response> {
  const exchange = async (signal: AbortSignal) => {
    const response = await fetchImpl(url, { ...init, redirect: "error", signal });
    const body = await readWhole(response, signal);
    const { status, statusText, headers } = response;
    return new Response(body.length === 0 ? null : body, { status, statusText, headers });
  };
  return withDeadline(deadlineAtMs - Date.now(), exchange, {
    signal: init.signal,
    onTimeout: () => new AgentContextDiagnosticsFetchError("agent_context_diagnostics_request_timed_out"),
  });
}

async function readWhole(response: Response, signal: AbortSignal): Promise<Buffer<ArrayBuffer>> {
  const tooLarge = () =>
    new AgentContextDiagnosticsFetchError("agent_context_diagnostics_response_too_large");
  if (Number(response.headers.get("content-length")) > AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES) {
    await response.body?.cancel();
    throw tooLarge();
  }
  // Read through a pipe: it ends with the signal and cancels the body, even if the body ignores the signal.
  const chunks = response.body?.pipeThrough(new TransformStream<Uint8Array, Uint8Array>(), { signal });
  const body = await readBoundedBody(chunks ?? null, AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES);
  if (!body) throw tooLarge();
  return body;
}
