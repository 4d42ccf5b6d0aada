// Decides the next step of a journalled task from what the engine shows. These functions have no side effects beside
// the task's own record.
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { TaskRecoveryRecord } from "./journal.ts";
import type { RecoverySnapshot } from "./snapshot.ts";

/** The time between two looks at the engine, and the least time between two continuations. */
export const RECOVERY_INTERVAL_MS = 2000;
/** The most tasks to resume at a time, and the most sessions to look at together. */
export const RECOVERY_CONCURRENCY = 2;
/** How long a prompt may take to show in the engine. */
const OBSERVING_GRACE_MS = 30_000;
/**
 * The most continuations in a row. Otherwise a task that crashes the engine, or the whole app, could do so for ever.
 */
const MAX_CONTINUATIONS = 3;

export interface RecoveryTask {
  record: TaskRecoveryRecord;
  /** True if the task's engine has ended, and the task's state is not known yet. */
  startup: boolean;
  /** True if an earlier run of the server began the task. */
  inherited: boolean;
  /** True if the task counts against the limit of resumed tasks. */
  recovered: boolean;
  /** True while a prompt is being sent to the engine. */
  sending: boolean;
  observingSince: number;
  /** True if the user stopped the task while its prompt was being sent. */
  aborted: boolean;
  /** True if nothing has happened since the last look, as the engine's events would have reported it. */
  isKnown: boolean;
  /** The latest answer that the engine has reported. Each step of a turn has one. */
  answer?: JsonRecord;
}

export interface Situation {
  now: number;
  /** The earliest time for the next continuation. */
  nextLaunch: number;
  recoveredCount: number;
}

/**
 * "watch": the task runs or waits in the engine. "resume": a continuation must be sent. "interrupted" and
 * "undelivered": the turn does not go on, for that reason.
 */
export type Step = "wait" | "drop" | "watch" | "resume" | "interrupted" | "undelivered";

export function admittedTask(
  identity: Pick<TaskRecoveryRecord, "workspaceId" | "directory" | "sessionId" | "engine">,
  now: number,
): RecoveryTask {
  return {
    record: { ...identity, phase: "observing", userId: null, shutdown: false, at: now },
    startup: false,
    inherited: false,
    recovered: false,
    sending: true,
    observingSince: now,
    aborted: false,
    isKnown: false,
  };
}

export function interruptedTask(record: TaskRecoveryRecord): RecoveryTask {
  return {
    record,
    startup: true,
    inherited: true,
    recovered: false,
    sending: false,
    observingSince: 0,
    aborted: false,
    isKnown: false,
  };
}

/**
 * Marks a task whose engine has ended unexpectedly. An abort caused by that end doesn't count as the user's. Another
 * engine of the server may be running the task already.
 */
export function interrupt(task: RecoveryTask): void {
  task.record = { ...task.record, shutdown: true };
  task.startup = true;
  task.inherited = false;
  task.recovered = false;
  task.isKnown = false;
}

export function nextStep(task: RecoveryTask, snapshot: RecoverySnapshot, situation: Situation): Step {
  const { phase, userId, continuations = 0 } = task.record;
  const { active, blocked, asks } = snapshot;
  const isClaimed = phase === "claimed";
  if (isClaimed && active) return "wait";
  const hasNewerTurn = !isClaimed && userId !== null && userId !== snapshot.userId;
  const isInHand = active || (blocked && (asks || !task.startup));
  if (snapshot.terminal || hasNewerTurn || (task.inherited && task.startup && blocked && isInHand))
    return "drop";
  if (isInHand) return "watch";

  if (!task.startup) {
    const isNew = phase === "observing" || isClaimed;
    // Don't wait if the turn has ended: a short one may be over before the first look.
    const isDone = snapshot.userAt !== undefined && hasArrived(task.record, snapshot) && !snapshot.unfinished;
    if (isNew && !isDone && situation.now - task.observingSince <= OBSERVING_GRACE_MS) return "wait";
    if (!isClaimed) return "drop";
  }
  if (phase === "observing" && !hasArrived(task.record, snapshot)) return "undelivered";
  if (!snapshot.unfinished) return "drop";
  const mayGoOn = (phase === "observing" || phase === "running") && !blocked;
  if (!mayGoOn || continuations >= MAX_CONTINUATIONS) return "interrupted";
  const hasRoom =
    situation.recoveredCount < RECOVERY_CONCURRENCY && snapshot.activeCount < RECOVERY_CONCURRENCY;
  return hasRoom && situation.now >= situation.nextLaunch ? "resume" : "wait";
}

/**
 * Notes that the engine has the user's message. From now on the task's turn is known by that message's id. When the
 * engine sums up a conversation in the middle of a turn, it goes on below further messages of its own.
 */
export function noteMessage(task: RecoveryTask, { id, role, time }: JsonRecord): void {
  const created = isRecord(time) ? Number(time.created) : 0;
  // Ignore earlier messages, which the engine reports again.
  if (role !== "user" || typeof id !== "string" || !(created >= (task.record.at ?? 0))) return;
  task.record = { ...task.record, userId: id, at: created };
}

/** Whether the engine's last user message is the one that was sent last. */
function hasArrived({ at = 0 }: TaskRecoveryRecord, { user, userAt = at }: RecoverySnapshot): boolean {
  return user !== undefined && userAt >= at;
}

/** Whether the engine already shows the result of a prompt that it has accepted. */
export function hasShown(record: TaskRecoveryRecord, snapshot: RecoverySnapshot): boolean {
  return hasArrived(record, snapshot) && (snapshot.active || !snapshot.unfinished);
}

/** Notes that the engine runs the task. A task from the journal that runs already was resumed by the engine itself. */
export function watch(task: RecoveryTask, { blocked, userId }: RecoverySnapshot): void {
  task.record = { ...task.record, phase: blocked ? "blocked" : "running", userId, shutdown: false };
  task.recovered ||= task.startup && !blocked;
  task.startup = false;
}

export function claim(task: RecoveryTask, now: number): void {
  const continuations = (task.record.continuations ?? 0) + 1;
  task.record = { ...task.record, phase: "claimed", at: now, continuations };
  task.observingSince = now;
  task.recovered = true;
  task.startup = false;
}

/** Notes that the engine has accepted the continuation. The task is now like any other. */
export function observeContinuation(task: RecoveryTask, now: number): void {
  task.record = { ...task.record, phase: "observing", userId: null, shutdown: false };
  task.observingSince = now;
}

/** Whether a stop has to ask if the task is running. */
export function needsCheckpoint({ startup, record }: RecoveryTask): boolean {
  return !startup && record.phase !== "claimed";
}

/** Notes that the server ends. If nothing more is learnt of the task, it counts as cut off, as after a crash. */
export function expectEnd(task: RecoveryTask): void {
  task.record = { ...task.record, shutdown: true };
}

export function checkpoint(task: RecoveryTask, snapshot: RecoverySnapshot, now: number): void {
  const { userId } = snapshot;
  const isSameTurn = userId !== null && (task.record.userId === null || task.record.userId === userId);
  if (!snapshot.active || snapshot.terminal || !isSameTurn)
    task.record = { ...task.record, phase: "blocked", shutdown: false };
  // A request that the task waits for ends with the engine, so the task can't go on.
  else if (snapshot.blocked) task.record = { ...task.record, phase: "interrupted", userId, at: now };
  else task.record = { ...task.record, phase: "running", userId, shutdown: true, continuations: 0 };
}
