// Runs an Automation as a thread that the person sees, and waits for what the agent makes of it.

import { withDeadline } from "@tidewell/base/deadline.ts";
import type {
  HeadlessThreadClient,
  ThreadMessage,
  ThreadModel,
  ThreadSnapshot,
} from "@tidewell/headless-threads";
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import type { AutomationAssignment } from "./assignments.ts";
import { classifyAutomationExecutionError, isRefusedKey, modelLoss, type RunFailure } from "./failures.ts";
import { failureAt, type LocalExecutionOptions, openWorkspace } from "./local-thread.ts";
import { cancellationOf, pause } from "./pause.ts";

export interface Usage {
  inputTokens: number | null;
  outputTokens: number | null;
  costMicros: null;
}

export interface Thread {
  sessionId: string;
  workspaceId: string;
}

export interface ExecutionResult extends Thread {
  resultSummary: string | null;
  usage: Usage;
}

export interface AutomationExecutionOptions extends LocalExecutionOptions {
  /** Called with the thread as soon as it exists. */
  onThread?: (thread: Thread) => void;
}

const TITLE_LENGTH = 120;
const SUMMARY_LENGTH = 20_000;
const MESSAGES_READ = 200;
const POLL_PAUSE_MS = 500;
/**
 * Longest time without any work in the thread. A new thread shows none at first, and one whose engine has died never
 * ends its message.
 */
const LONGEST_SILENCE_MS = 10_000;
/** Longest absence of a model. After that, the model counts as removed. */
const LONGEST_ABSENCE_MS = 30_000;
/** Time limit for an assignment that names none, or no valid one. */
const DEFAULT_TIMEOUT_MS = 60 * 60 * 1000;
const TIMED_OUT = "Desktop Automation execution timed out";

export async function executeDesktopAutomation(
  assignment: Pick<
    AutomationAssignment,
    "automationName" | "instructions" | "model" | "workspaceId" | "timeoutMs"
  >,
  options: AutomationExecutionOptions,
): Promise<ExecutionResult> {
  const { automationName, instructions, model } = assignment;
  const { signal, onThread } = options;
  const { workspaceId, client } = await openWorkspace(options, assignment.workspaceId);
  const { id: sessionId } = await client.createThread({
    title: `Automation: ${automationName}`.slice(0, TITLE_LENGTH),
    prompt: instructions,
    model,
    signal,
    abortUnanswered: true,
  });
  const thread = { sessionId, workspaceId };
  onThread?.(thread);
  try {
    const readAll = (until: AbortSignal) => readThread(client, sessionId, assignment, until);
    const read = goingOnAfterRefusal(readAll, options, (until) =>
      client.promptThread(sessionId, RECOVERY_PROMPT, { model, signal: until }),
    );
    return { ...thread, ...(await waitForResult(read, assignment.timeoutMs, signal)) };
  } catch (error) {
    // Stop the agent: nobody watches the thread any more.
    client.abortThread(sessionId).catch(() => {});
    throw failureAt(error, thread);
  }
}

type ThreadReader = (signal: AbortSignal) => Promise<ThreadSnapshot>;

/** Lets the work go on once after a refused key, if the organisation has replaced that key meanwhile. */
function goingOnAfterRefusal(
  read: ThreadReader,
  { renewKeys }: Pick<LocalExecutionOptions, "renewKeys">,
  goOn: (signal: AbortSignal) => Promise<void>,
): ThreadReader {
  let refused: ThreadMessage | undefined;
  return async (signal) => {
    const snapshot = await read(signal);
    const { messages } = snapshot;
    const last = messages.at(-1);
    if (!refused && last && isRefusedKey(last.error) && (await renewKeys?.())) {
      await goOn(signal);
      refused = last;
      // The search for new keys must not count as silence of the agent.
      return { ...snapshot, messages: [], status: { type: "busy" } };
    }
    // Leave out the messages up to the refusal, whose turn has come to nothing.
    return { ...snapshot, messages: messages.slice(messages.findIndex(({ id }) => id === refused?.id) + 1) };
  };
}

/**
 * Reads the thread, and fails if its model is missing. The engine itself reports no error then: the thread holds the
 * prompt and nothing else.
 */
async function readThread(
  client: HeadlessThreadClient,
  sessionId: string,
  { model, instructions }: Pick<AutomationAssignment, "model" | "instructions">,
  signal: AbortSignal,
): Promise<ThreadSnapshot> {
  const snapshot = await client.getThreadSnapshot(sessionId, { signal, limit: MESSAGES_READ });
  const { status, messages } = snapshot;
  const isUnanswered = status.type === "idle" && messages.length > 0 && !messages.some(isAssistant);
  if (!model || !instructions || !isUnanswered || !(await lacksModel(client, model, signal))) return snapshot;
  // The organisation may be replacing its models just now.
  const start = performance.now();
  while (await lacksModel(client, model, signal)) {
    if (performance.now() - start > LONGEST_ABSENCE_MS) {
      throw errorOf(modelLoss(`${model.providerId}/${model.modelId}`));
    }
    await pause(POLL_PAUSE_MS, signal);
  }
  await client.promptThread(sessionId, instructions, { model, signal });
  return { ...snapshot, status: { type: "busy" } };
}

function lacksModel(client: HeadlessThreadClient, model: ThreadModel, signal: AbortSignal): Promise<boolean> {
  return client.lacksModel(model, signal).catch(() => false);
}

async function waitForResult(read: ThreadReader, timeoutMs: number | undefined, signal: AbortSignal) {
  // The monotonic clock, as the wall clock may jump.
  const start = performance.now();
  let lastBusy = start;
  const isSound = timeoutMs !== undefined && Number.isFinite(timeoutMs) && timeoutMs > 0;
  const deadline = start + (isSound ? timeoutMs : DEFAULT_TIMEOUT_MS);
  let wasBetweenSteps = false;
  for (;;) {
    const snapshot = await readInTime(read, deadline, signal);
    const failure = assistantFailure(snapshot);
    if (failure) throw errorOf(failure);
    const { hasCompletedOutput, ...result } = assistantResult(snapshot);
    // The status was read after the messages, so it can say "idle" while they still lack the end of the answer.
    const isWritten = !snapshot.messages.some((one) => one.isUnfinished);
    const isIdle = snapshot.status.type === "idle";
    // The messages can also end with a step that others have followed since. The next look shows those.
    const isBetweenSteps = isIdle && isWritten && snapshot.messages.at(-1)?.finish === "tool-calls";
    if (isIdle && isWritten && (!isBetweenSteps || wasBetweenSteps)) {
      assertNotCutShort(snapshot);
      if (hasCompletedOutput) return result;
    }
    wasBetweenSteps = isBetweenSteps;
    if (!isIdle) lastBusy = performance.now();
    if (performance.now() - lastBusy > LONGEST_SILENCE_MS) {
      throw new Error("Desktop Automation finished without an assistant result");
    }
    await pause(POLL_PAUSE_MS, signal);
  }
}

/**
 * Fails if a refused permission or the model's limit has ended the turn. The engine reports no error then: the failed
 * tool is the last thing in the turn, or the answer breaks off.
 */
function assertNotCutShort({ messages }: ThreadSnapshot): void {
  const last = messages.at(-1);
  const refusal = last?.finish === "tool-calls" && last.parts.find(({ toolError }) => toolError)?.toolError;
  const reason = last?.finish === "length" ? "the answer became too long and was cut off" : refusal;
  const message = `Desktop Automation ended before its work was done: ${reason}`;
  if (reason) throw errorOf({ code: "execution_failed", message });
}

const errorOf = ({ code, message }: RunFailure) => Object.assign(new Error(message), { code });

/** Reads the thread within a time limit, as a request may hang for good after the computer has slept. */
async function readInTime(
  read: ThreadReader,
  deadline: number,
  signal: AbortSignal,
): Promise<ThreadSnapshot> {
  const left = deadline - performance.now();
  if (left < 0) throw new Error(TIMED_OUT);
  const onTimeout = () => new Error(TIMED_OUT);
  return withDeadline(Math.max(1, left), read, { signal, onTimeout }).catch((error: unknown) => {
    if (signal.aborted) throw cancellationOf(signal);
    throw performance.now() >= deadline ? onTimeout() : error;
  });
}

export function assistantResult({ messages }: Pick<ThreadSnapshot, "messages">) {
  const answers = messages.filter(isAssistant);
  const parts = answers.flatMap((message) => message.parts);
  const texts = parts.flatMap(({ type, text }) => (type === "text" && text?.trim()) || []);
  const resultSummary = texts.at(-1)?.slice(0, SUMMARY_LENGTH) ?? null;
  const usage: Usage = {
    inputTokens: total(answers.map((message) => message.usage.inputTokens)),
    outputTokens: total(answers.map((message) => message.usage.outputTokens)),
    costMicros: null,
  };
  const hasDoneWork = parts.some(({ type, toolStatus }) => type === "tool" && toolStatus === "completed");
  return { resultSummary, hasCompletedOutput: resultSummary !== null || hasDoneWork, usage };
}

export function assistantFailure({ messages }: Pick<ThreadSnapshot, "messages">): RunFailure | null {
  const failed = messages.findLast((message) => isAssistant(message) && message.error !== undefined);
  return failed ? classifyAutomationExecutionError(failed.error) : null;
}

const isAssistant = ({ role }: ThreadMessage) => role === "assistant";

/** Adds up the known counts. Returns null when there is none. */
function total(counts: readonly (number | undefined)[]): number | null {
  const known = counts.filter((count) => count !== undefined);
  return known.length === 0 ? null : known.reduce((sum, count) => sum + count, 0);
}
