// The life of a journalled task, as pure steps: what follows from what the engine shows.
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { TaskRecoveryRecord } from "./journal.ts";
import type { RecoverySnapshot } from "./snapshot.ts";

/** Between two looks at the engine, and at least between two continuations. */
export const RECOVERY_INTERVAL_MS = 2000;
/** The most resumed tasks at a time, and the most sessions looked at together. */
export const RECOVERY_CONCURRENCY = 2;
/** How long a prompt may take to show in the engine. */
const OBSERVING_GRACE_MS = 30_000;
/** In a row: a task that ends the engine, or the whole app, each time must not do so for ever. */
const MAX_CONTINUATIONS = 3;

export interface RecoveryTask {
  record: TaskRecoveryRecord;
  /** Its engine has ended, and what became of it is not known yet. */
  startup: boolean;
  /** An earlier run of the server began it. */
  inherited: boolean;
  /** Counts against the limit of resumed tasks. */
  recovered: boolean;
  /** A prompt is on its way to the engine. */
  sending: boolean;
  observingSince: number;
  /** The user stopped it while its prompt was on its way. */
  aborted: boolean;
  /** Nothing has happened since it was looked at: the engine's events would have told. */
  isKnown: boolean;
}

export interface Situation {
  now: number;
  /** No continuation may start before. */
  nextLaunch: number;
  recoveredCount: number;
}

/**
 * "watch": it works or waits, in the engine's care. "resume": send the continuation. The last two are for a turn
 * that does not go on, and say why.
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
 * The engine was not stopped on purpose: an abort that its end has caused is not the user's. Another engine of the
 * server may have the task in hand.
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
    // A short turn may be over before the first look.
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

/** The engine has the user's message: the task's turn is known from here on, whatever else the history holds. */
export function noteMessage(task: RecoveryTask, { id, role, time }: JsonRecord): void {
  const { phase, userId, at = 0 } = task.record;
  const created = isRecord(time) ? Number(time.created) : 0;
  // The engine also tells of the message before once more, at the end of its turn.
  if (phase !== "observing" || userId !== null || role !== "user" || !(created >= at)) return;
  if (typeof id === "string") task.record = { ...task.record, userId: id };
}

/** Whether the last message in the engine is the one that was sent last. */
function hasArrived({ at = 0 }: TaskRecoveryRecord, { user, userAt = at }: RecoverySnapshot): boolean {
  return user !== undefined && userAt >= at;
}

/** Whether the engine shows what became of a prompt that it has accepted. */
export function hasShown(record: TaskRecoveryRecord, snapshot: RecoverySnapshot): boolean {
  return hasArrived(record, snapshot) && (snapshot.active || !snapshot.unfinished);
}

/** The engine has the task in hand; one from the journal was resumed by the engine itself. */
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

/** The continuation was taken: from here on it is a task like any other. */
export function observeContinuation(task: RecoveryTask, now: number): void {
  task.record = { ...task.record, phase: "observing", userId: null, shutdown: false };
  task.observingSince = now;
}

/** Whether a stop has to find out if the task is running. */
export function needsCheckpoint({ startup, record }: RecoveryTask): boolean {
  return !startup && record.phase !== "claimed";
}

/** Marks the task as not to be resumed, until its checkpoint has found that it was running. */
export function holdBack(task: RecoveryTask): void {
  task.record = { ...task.record, phase: "blocked", shutdown: false };
}

export function checkpoint(task: RecoveryTask, snapshot: RecoverySnapshot, now: number): void {
  const { userId } = snapshot;
  const isSameTurn = userId !== null && (task.record.userId === null || task.record.userId === userId);
  if (!snapshot.active || snapshot.terminal || !isSameTurn) return;
  // What it waits for ends with the engine.
  if (snapshot.blocked) task.record = { ...task.record, phase: "interrupted", userId, at: now };
  else task.record = { ...task.record, phase: "running", userId, shutdown: true, continuations: 0 };
}
