/*
 * Feeds engine answers of the second generation's form through `readSnapshot` and then `nextStep`,
 * so that reading a state and deciding on it are tested together, with no engine, journal or
 * clock. The table covers tasks inherited from an earlier run of the server. The tests after it
 * cover a task whose engine ended while the server went on, and answers that can't be read.
 */
import { expect, test } from "vitest";
import type { TaskRecoveryRecord } from "./journal.ts";
import { type EngineAnswers, readSnapshot } from "./snapshot.ts";
import { admittedTask, interrupt, interruptedTask, nextStep, type Step, watch } from "./transitions.ts";

/**
 * Has no `at`, so `hasArrived` compares with 0 and accepts a user message without a time.
 * Otherwise the "observing" case would end as "undelivered".
 */
const record: TaskRecoveryRecord = {
  workspaceId: "w",
  directory: "/w",
  sessionId: "s",
  engine: "v2",
  phase: "running",
  userId: "u",
  shutdown: false,
};
const stopped = { ...record, shutdown: true };
/**
 * Lets a continuation start at once: 10 is past `nextLaunch` 0. With `nextLaunch` 11, the same
 * task has to wait.
 */
const idle = { now: 10, nextLaunch: 0, recoveredCount: 0 };
const user = { id: "u", type: "user" };
const cutOff = { type: "assistant", time: {} };
/**
 * Means two things: with `shutdown` set the abort counts as unfinished, without it as the user's
 * own and so terminal.
 */
const aborted = { type: "assistant", time: { completed: 1 }, error: { name: "MessageAbortedError" } };
/**
 * Blocks the session without asking a person. After a restart such a task isn't in hand, so it
 * becomes "interrupted" rather than "watch".
 */
const delegating = {
  ...cutOff,
  content: [{ type: "tool", name: "subagent", state: { status: "running" } }],
};

/**
 * Each row holds a name, the expected step, the record, and what differs from the default answers
 * and from `idle`. Two busy sessions give an `activeCount` of 2, which reaches
 * `RECOVERY_CONCURRENCY`, hence "wait".
 */
const cases: [string, Step, TaskRecoveryRecord, Partial<EngineAnswers>, Partial<typeof idle>?][] = [
  ["cut off", "resume", record, {}],
  ["aborted by the stop", "resume", stopped, { history: [user, aborted] }],
  [
    "interrupted by the stop before any answer",
    "resume",
    stopped,
    { session: { outcome: "interrupted" }, history: [user] },
  ],
  [
    "between two tool calls",
    "resume",
    record,
    { history: [user, { ...cutOff, time: { completed: 1 }, finish: "tool-calls" }] },
  ],
  ["aborted by the user", "drop", record, { history: [user, aborted] }],
  ["failed", "drop", stopped, { history: [user, { ...aborted, error: { name: "Other" } }] }],
  ["completed", "drop", record, { history: [user, { ...cutOff, time: { completed: 1 }, finish: "stop" }] }],
  [
    "succeeded after a tool call",
    "drop",
    stopped,
    {
      session: { outcome: "succeeded" },
      history: [user, { ...cutOff, time: { completed: 1 }, finish: "tool-calls" }],
    },
  ],
  ["cut off, its last turn's outcome still there", "resume", record, { session: { outcome: "succeeded" } }],
  ["archived", "drop", record, { session: { time: { archived: 5 } } }],
  ["followed by a newer message", "drop", record, { history: [user, cutOff, { ...user, id: "v" }, cutOff] }],
  ["waiting for a permission", "drop", record, { permissions: [{ sessionID: "s" }] }],
  ["waiting for delegated work", "interrupted", record, { history: [user, delegating] }],
  ["cut off before its first word", "resume", { ...record, phase: "observing" }, { history: [user] }],
  ["that a person had to allow something", "interrupted", { ...record, phase: "blocked" }, {}],
  [
    "resumed by the engine, its last turn's outcome still there",
    "watch",
    record,
    { status: { s: { type: "running" } }, session: { outcome: "succeeded" } },
  ],
  ["beside two active sessions", "wait", record, { status: { x: { type: "busy" }, y: { type: "retry" } } }],
  ["beside two resumed tasks", "wait", record, {}, { recoveredCount: 2 }],
  ["too soon after another continuation", "wait", record, {}, { nextLaunch: 11 }],
];

test.each(cases)("an interrupted task, %s: %s", (_name, step, interrupted, answers, situation) => {
  const snapshot = readSnapshot(interrupted, {
    session: {},
    status: {},
    history: [user, cutOff],
    permissions: [],
    questions: [],
    ...answers,
  });
  expect(nextStep(interruptedTask(interrupted), snapshot, { ...idle, ...situation })).toBe(step);
});

test("a task that waits for a person is kept when another engine of the server ends", () => {
  const task = admittedTask(record, 0);
  // Sets `startup` but clears `inherited`. An inherited task with the same open request would be
  // dropped.
  interrupt(task);
  const permissions = [{ sessionID: "s" }];
  const answers = { session: {}, status: {}, history: [user, cutOff], permissions, questions: [] };
  const snapshot = readSnapshot(task.record, answers);
  expect(nextStep(task, snapshot, idle)).toBe("watch");
  watch(task, snapshot);
  // Such a task doesn't count against the limit of resumed tasks.
  expect(task.recovered).toBe(false);
});

test("an answer of the wrong shape never counts as idle", () => {
  // Valid as a whole, so that only the replaced answer can cause the error.
  const answers = { session: {}, status: {}, history: [], permissions: [], questions: [] };
  for (const name of ["session", "status", "history", "permissions", "questions"]) {
    expect(() => readSnapshot(record, { ...answers, [name]: "starting" })).toThrow(
      "Invalid recovery snapshot",
    );
  }
});
