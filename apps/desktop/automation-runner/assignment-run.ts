// Runs one claimed item, from its start to the report of its end. Heartbeats keep the lease of an Automation while it
// runs. The control plane can end the run with its answer to one of them.
import { sleep } from "@tidewell/base/deadline.ts";
import { isRecord, isText } from "@tidewell/base/values.ts";
import type { AutomationAssignment, RemoteSessionAssignment } from "./assignments.ts";
import type { Connection } from "./connection.ts";
import { createDelivery } from "./delivery.ts";
import { classifyAutomationExecutionError, serializedError } from "./failures.ts";
import { executeDesktopAutomation, type Thread, type Usage } from "./local-execution.ts";
import type { LocalExecutionOptions } from "./local-thread.ts";
import { executeDesktopRemoteSession } from "./remote-session.ts";
import { isRefusal } from "./requests.ts";

export interface RunTimes {
  heartbeatIntervalMs: number;
  heartbeatTimeoutMs: number;
  heartbeatMissLimit: number;
  lifecycleRequestTimeoutMs: number;
}

export interface RunOptions extends Omit<LocalExecutionOptions, "signal"> {
  times: RunTimes;
  log(line: string): void;
  /** Called with an Automation's thread, and with undefined once it is done. */
  onThread?: (thread: Thread | undefined) => void;
  /** Called with the reason when the person can't find it in a thread. */
  onFailure?: (reason: string) => void;
  /** What an earlier attempt has done. If it is there, it is reported, and nothing is done again. */
  done?: RunResult | undefined;
}

export interface RunResult {
  status: "succeeded" | "failed" | "cancelled";
  sessionId: string | null;
  workspaceId: string | null;
  resultSummary: string | null;
  usage: Usage;
  error: { code: string; message: string; retryable: false } | null;
}

const TARGET = "desktop";
const MAX_MESSAGE = 2000;

/**
 * Runs a claimed Automation and reports how it ended. Returns the result if the work is done, but the control plane may
 * not know that. Never fails.
 */
export async function runAssignment(
  connection: Connection,
  assignment: AutomationAssignment,
  cancellation: AbortController,
  options: RunOptions,
): Promise<RunResult | undefined> {
  const { attempt, instructions } = assignment;
  const timeoutMs = options.times.lifecycleRequestTimeoutMs;
  const path = `/v1/automation-runs/${encodeURIComponent(assignment.runId)}`;
  let sequence = 0;
  const sendEvent = (type: string, payload: object) => {
    sequence += 1;
    const body = { attempt, sequence, type, payload, createdAt: Date.now() };
    return connection.request(`${path}/events`, { body, timeoutMs });
  };
  const execute = async (): Promise<RunResult> => {
    const { signal } = cancellation;
    const begin = () => sendEvent("user", { text: instructions, executionTarget: TARGET });
    const failure = await createDelivery(connection, options)("user event", begin);
    // The control plane refuses the first event if the run is not, or no longer, for this computer.
    if (isRefusal(failure)) throw failure;
    signal.throwIfAborted();
    if (options.done) return options.done;
    const result = await executeDesktopAutomation(assignment, { ...options, signal }).catch((error) => {
      const { code, status } = Object(error);
      // Failures with this code come from the thread, which shows them. A missing thread was deleted by the person.
      const isKnown = code === "execution_failed" || status === 404;
      const isFailure = describeFailure(error, signal).status === "failed";
      if (isFailure && !isKnown && !connection.signal.aborted) options.onFailure?.(serializedError(error));
      throw error;
    });
    return { status: "succeeded", ...result, error: null };
  };

  const ended = new AbortController();
  void holdLease(connection, { path, attempt }, { cancellation, ended: ended.signal }, options);
  const result = await execute().catch((error: unknown) => describeFailure(error, cancellation.signal));
  options.onThread?.(undefined);
  const { status, sessionId, workspaceId, resultSummary, usage } = result;
  const deliver = createDelivery(connection, options);
  if (status === "succeeded") {
    const answer = { text: resultSummary, sessionId, workspaceId };
    if (resultSummary) await deliver("assistant event", () => sendEvent("assistant", answer));
    await deliver("usage event", () => sendEvent("usage", usage));
  }
  ended.abort();
  const end = { status, executionTarget: TARGET, sessionId };
  await deliver("terminal event", () => sendEvent("terminal", end));
  const body = { ...result, attempt };
  const complete = () => connection.request(`${path}/complete`, { body, timeoutMs });
  // The report of the end matters most, so it gets a time limit of its own, whatever the events before it have used up.
  const failure = await createDelivery(connection, options)("completion", complete);
  return failure && status === "succeeded" ? result : undefined;
}

function describeFailure(failure: unknown, { aborted, reason }: AbortSignal): RunResult {
  const { sessionId, workspaceId } = Object(failure);
  const isCancelled = aborted && serializedError(reason).toLowerCase().includes("cancel");
  const message = failure instanceof Error ? failure.message : "Automation run cancelled";
  const error = isCancelled ? { code: "cancelled", message } : classifyAutomationExecutionError(failure);
  return {
    status: isCancelled ? "cancelled" : "failed",
    sessionId: isText(sessionId) ? sessionId : null,
    workspaceId: isText(workspaceId) ? workspaceId : null,
    resultSummary: null,
    usage: { inputTokens: null, outputTokens: null, costMicros: null },
    error: { ...error, retryable: false },
  };
}

/**
 * Sends one heartbeat after another until the run has ended. A missed one does no harm, several in a row end the run.
 */
async function holdLease(
  connection: Connection,
  { path, attempt }: { path: string; attempt: unknown },
  { cancellation, ended }: { cancellation: AbortController; ended: AbortSignal },
  { times, log }: Pick<RunOptions, "times" | "log">,
): Promise<void> {
  const { heartbeatIntervalMs, heartbeatTimeoutMs, heartbeatMissLimit } = times;
  const isOver = () => ended.aborted || cancellation.signal.aborted;
  const beat = async () => {
    const body = { attempt };
    const verdict = await connection.request(`${path}/heartbeat`, { body, timeoutMs: heartbeatTimeoutMs });
    if (!isRecord(verdict)) throw new Error("The heartbeat had no answer");
    return verdict.leaseValid === true && verdict.cancelRequested !== true;
  };
  for (let misses = 0; ; ) {
    await sleep(heartbeatIntervalMs, ended);
    if (isOver()) return;
    try {
      const mayGoOn = await beat();
      misses = 0;
      if (!mayGoOn) cancellation.abort(new Error("Automation run cancelled or lease lost"));
    } catch (error) {
      if (isOver()) return;
      misses += 1;
      const text = serializedError(error);
      if (misses < heartbeatMissLimit) {
        log(`runner heartbeat missed (${misses}/${heartbeatMissLimit}): ${text}`);
      } else {
        cancellation.abort(new Error(`Automation run heartbeat failed ${misses} times: ${text}`));
      }
    }
  }
}

/** Opens a remote session and reports how that went. Fails only if the report does. */
export async function runRemoteSessionCommand(
  connection: Connection,
  assignment: RemoteSessionAssignment,
  cancellation: AbortController,
  options: RunOptions,
): Promise<void> {
  const body = await executeDesktopRemoteSession(assignment, {
    ...options,
    signal: cancellation.signal,
  }).then(
    ({ sessionId, workspaceId }) => ({
      status: "delivered",
      sessionId,
      workspaceId,
      resultSummary: "Remote session created",
    }),
    // The message is all of a failure that leaves this computer.
    (error: unknown) => {
      const message = (serializedError(error) || "Remote session creation failed").slice(0, MAX_MESSAGE);
      return { status: "failed", error: { code: "execution_failed", message } };
    },
  );
  const path = `/v1/remote-session-commands/${encodeURIComponent(assignment.commandId)}/complete`;
  await connection.request(path, { body, timeoutMs: options.times.lifecycleRequestTimeoutMs });
}
