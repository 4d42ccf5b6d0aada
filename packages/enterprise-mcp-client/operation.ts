// State that the steps of one operation share: its limit, its phase, and its way to the network.
import { limitAnswers, type McpFetch } from "@tidewell/mcp-exchange";
import { EnterpriseMcpClientError, FAILURES } from "./errors.ts";
import type {
  EnterpriseMcpClientOptions,
  EnterpriseMcpConnection,
  EnterpriseMcpDiagnosticEvent,
  EnterpriseMcpPersistence,
  EnterpriseMcpPersistenceContext,
  EnterpriseMcpRequestPhase,
} from "./types.ts";

export interface Operation {
  options: EnterpriseMcpClientOptions;
  connection: EnterpriseMcpConnection;
  redirectUri: string;
  store: EnterpriseMcpPersistence;
  context: EnterpriseMcpPersistenceContext;
  /** Has the time limit begin anew. */
  extend: () => void;
  /** The present step of the MCP exchange. A sign-in happens within one. */
  phase: EnterpriseMcpRequestPhase;
  failure: (typeof FAILURES)[keyof typeof FAILURES];
  /** True if the provider wants a new access token, and none could be had. */
  failedToRenew: boolean;
}

/** Limit for all answers of one operation. Tools may answer with pictures, but nobody needs more than this. */
const MAX_ANSWER_BYTES = 64 * 1024 * 1024;

/** Runs `work` within the operation's time limit, and converts its errors. */
export async function runOperation<T>(
  options: EnterpriseMcpClientOptions,
  call: Pick<Operation, "connection" | "redirectUri"> & { signal?: AbortSignal },
  failure: keyof typeof FAILURES,
  work: (operation: Operation) => Promise<T>,
): Promise<T> {
  const { connection, redirectUri, signal } = call;
  const limit = new AbortController();
  const fetch = limitAnswers(options.fetch, { bytesLeft: MAX_ANSWER_BYTES });
  const operation: Operation = {
    options: { ...options, fetch },
    connection,
    redirectUri,
    store: connection.authorization.persistence,
    context: { signal: limit.signal, commitExpiresAt: Date.now() + options.operationTimeoutMs },
    extend: () => void timer.refresh(),
    phase: "mcp-discovery",
    failure: FAILURES[failure],
    failedToRenew: false,
  };
  const expired = new Promise<never>((_resolve, reject) => {
    // Reject later, so that the running request fails first and reaches the diagnostics.
    limit.signal.addEventListener("abort", () => setImmediate(reject, limit.signal.reason), { once: true });
  });
  const tooLong = Object.assign(new Error("the MCP server took too long to answer."), { code: "ETIMEDOUT" });
  const timer = setTimeout(() => limit.abort(tooLong), options.operationTimeoutMs);
  const giveUp = () => limit.abort(signal?.reason);
  signal?.addEventListener("abort", giveUp);
  try {
    signal?.throwIfAborted();
    return await Promise.race([work(operation), expired]);
  } catch (cause) {
    throw new EnterpriseMcpClientError(operation.failure, operation.phase, cause);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", giveUp);
  }
}

/** Returns the caller's fetch with the operation's limit. The diagnostic sink hears of every request. */
export function fetchFor(
  { options, context }: Pick<Operation, "options" | "context">,
  requestPhase: EnterpriseMcpRequestPhase,
): McpFetch {
  const report = (event: Omit<EnterpriseMcpDiagnosticEvent, "kind" | "requestPhase">) =>
    options.diagnosticSink?.({ kind: "request", requestPhase, ...event });
  return async (input, init) => {
    report({ outcome: "started" });
    try {
      const answer = await options.fetch(input, { ...init, signal: context.signal });
      report({ outcome: answer.ok ? "succeeded" : "failed", httpStatus: answer.status });
      return answer;
    } catch (error) {
      report({ outcome: "failed" });
      throw error;
    }
  };
}
