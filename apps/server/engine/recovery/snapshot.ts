// Reads the state of a session at one moment from the engine's answers.
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import { busySessions } from "../calls/session-state.ts";
import type { TaskRecoveryRecord } from "./journal.ts";

export interface RecoverySnapshot {
  /** The last user message, and its id. */
  user: JsonRecord | undefined;
  userId: string | null;
  /** The time in milliseconds when the message was stored. */
  userAt: number | undefined;
  active: boolean;
  /** The number of active sessions in the whole folder. */
  activeCount: number;
  /** True if the session waits for a person or for delegated work. */
  blocked: boolean;
  /** True if a person has to answer a request of the session. */
  asks: boolean;
  /** True if the turn has ended in a way that needs no continuation. */
  terminal: boolean;
  /** True if the turn began and did not end properly. */
  unfinished: boolean;
}

/** The bodies of the engine's answers. */
export interface EngineAnswers {
  session: unknown;
  status: unknown;
  history: unknown;
  permissions: unknown;
  questions: unknown;
  /** Only the first generation has this answer. */
  sessionPermissions?: unknown;
}

const DELEGATING_TOOLS = new Set<unknown>(["task", "subagent"]);

interface Message {
  info: JsonRecord;
  kind: unknown;
  parts: unknown;
}

/**
 * Reads a session's state. Throws when an answer has the wrong shape, so that an unreadable answer never counts as
 * idle. With `isKnownTurn`, the first messages of the turn may be missing in the history.
 */
export function readSnapshot(
  record: TaskRecoveryRecord,
  answers: EngineAnswers,
  isKnownTurn = false,
): RecoverySnapshot {
  const { sessionId, engine, shutdown, userId } = record;
  const body = asRecord(answers.session);
  const session = isRecord(body.info) ? body.info : body;
  const busy = asList(busySessions(answers.status));
  const known = isKnownTurn ? { id: userId } : undefined;
  const { user, assistant, turn } = lastTurn(asList(answers.history), engine, known);
  const waiting = [
    ...asList(answers.permissions),
    ...asList(answers.questions),
    ...asList(answers.sessionPermissions ?? []),
  ];

  const active = busy.includes(sessionId);
  const asks = waiting.some((request) => isRecord(request) && request.sessionID === sessionId);
  const error = assistant?.error;
  const aborted = isRecord(error) && error.name === "MessageAbortedError";
  const abortedByStop = shutdown && aborted;
  // The turn was cut off if its answer is missing or not complete.
  const isCut = user !== undefined && (!assistant || (!error && !isCompleted(assistant)));
  return {
    user,
    userId: typeof user?.id === "string" ? user.id : null,
    userAt: isRecord(user?.time) && typeof user.time.created === "number" ? user.time.created : undefined,
    active,
    activeCount: busy.length,
    blocked: asks || turn.some((message) => isDelegating(message, engine)),
    asks,
    terminal:
      isArchived(session) ||
      // Ignore the outcome of a running or interrupted turn: the session still shows that of the turn before.
      (!active && !isCut && (session.outcome === "succeeded" || session.outcome === "failed")) ||
      (Boolean(error) && !abortedByStop),
    unfinished:
      isCut ||
      (!error && assistant?.finish === "tool-calls") ||
      abortedByStop ||
      (shutdown && session.outcome === "interrupted"),
  };
}

/** What the newest message of an idle session says, if it is the regular end of the known turn. */
export function endOfTurn({ userId }: TaskRecoveryRecord, newest: unknown): RecoverySnapshot | undefined {
  const { info } = asRecord(asList(newest)[0] ?? {});
  if (!isRecord(info) || info.parentID !== userId || info.finish !== "stop") return undefined;
  if (info.error || !isCompleted(info)) return undefined;
  return {
    user: { id: userId },
    userId,
    userAt: undefined,
    active: false,
    activeCount: 0,
    blocked: false,
    asks: false,
    terminal: true,
    unfinished: false,
  };
}

/** Whether the engine's list of statuses has the session at work. */
export function isActiveIn(status: unknown, { sessionId }: TaskRecoveryRecord): boolean {
  return asList(busySessions(status)).includes(sessionId);
}

/** Returns the messages of the last turn. `known` is the turn's user message, for a history that doesn't contain it. */
function lastTurn(history: readonly unknown[], engine: EngineKind, known: JsonRecord | undefined) {
  const messages = history.flatMap((item): Message[] => {
    if (!isRecord(item)) return [];
    if (engine === "v2") return [{ info: item, kind: item.type, parts: item.content }];
    return isRecord(item.info) ? [{ info: item.info, kind: item.info.role, parts: item.parts }] : [];
  });
  const start = messages.findLastIndex(({ kind }) => kind === "user");
  const turn = start < 0 && !known ? [] : messages.slice(start + 1);
  return {
    user: messages[start]?.info ?? known,
    assistant: turn.findLast(({ kind }) => kind === "assistant")?.info,
    turn,
  };
}

export function isCompleted({ time }: JsonRecord): boolean {
  return isRecord(time) && typeof time.completed === "number";
}

function isDelegating({ parts }: Message, engine: EngineKind): boolean {
  if (!Array.isArray(parts)) return false;
  return parts.some((part) => {
    if (!isRecord(part) || part.type !== "tool" || !isRecord(part.state)) return false;
    const { status } = part.state;
    const tool = engine === "v1" ? part.tool : part.name;
    return DELEGATING_TOOLS.has(tool) && (status === "pending" || status === "running");
  });
}

function isArchived({ time }: JsonRecord): boolean {
  return isRecord(time) && typeof time.archived === "number" && time.archived > 0;
}

function asRecord(value: unknown): JsonRecord {
  if (!isRecord(value)) throw new Error("Invalid recovery snapshot");
  return value;
}

function asList(value: unknown): readonly unknown[] {
  if (!Array.isArray(value)) throw new Error("Invalid recovery snapshot");
  return value;
}
