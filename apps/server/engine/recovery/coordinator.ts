// Notes which sessions have running tasks, and resumes interrupted ones after a start. Every write to an engine passes
// here. Each interruption is resumed once, and only a few tasks at a time.
import { resolve } from "node:path";
import { deadlineSignal, sleep } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { ServerConfig, WarnErrorLogger, WorkspaceInfo } from "../../platform/model/types.ts";
import { doesOwnRecovery } from "../calls/headers.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { storesMessageOnly } from "../proxy/gate.ts";
import type { TaskRecoveryForwarder } from "../proxy/mounts.ts";
import { abortTurn, continuationFor, type EngineSender, observe, sendContinuation } from "./engine-calls.ts";
import { MAX_TASKS, recordKey, type TaskRecoveryJournal, type TaskRecoveryRecord } from "./journal.ts";
import { LostTurns } from "./lost-turns.ts";
import { parseSessionWrite } from "./session-write.ts";
import { endOfTurn, type RecoverySnapshot } from "./snapshot.ts";
import {
  admittedTask,
  checkpoint,
  claim,
  expectEnd,
  hasShown,
  interrupt,
  interruptedTask,
  needsCheckpoint,
  nextStep,
  noteMessage,
  observeContinuation,
  RECOVERY_CONCURRENCY,
  RECOVERY_INTERVAL_MS,
  type RecoveryTask,
  watch,
} from "./transitions.ts";

/** Part of the ten seconds that the desktop gives the whole server. */
const STOP_WINDOW_MS = 5000;
/** How long to look for an accepted prompt, which the engine shows a moment later. */
const LATEST_SHOW_MS = 3000;
const SHOW_PAUSE_MS = 50;

export interface TaskRecoveryOptions {
  config: ServerConfig;
  request(request: Request): Promise<Response>;
  beforeResume(): Promise<void>;
  journal: TaskRecoveryJournal;
  logger: WarnErrorLogger;
  /** The records that the journal held at the start. */
  interrupted: readonly TaskRecoveryRecord[];
  now?: () => number;
}

type Send = () => Promise<Response>;

export class TaskRecoveryCoordinator implements TaskRecoveryForwarder {
  readonly #options: TaskRecoveryOptions;
  readonly #now: () => number;
  /** The tasks by session. A task that was removed from this list is never resumed. */
  readonly #tasks = new Map<string, RecoveryTask>();
  readonly #lostTurns = new LostTurns();
  readonly #ownRequests = new WeakMap<Request, RecoveryTask>();
  readonly #writes = new KeyedChain();
  /** The event streams of first-generation engines that are being read. */
  readonly #heard = new Set<object>();
  #timer: NodeJS.Timeout | undefined;
  #pass: Promise<void> | undefined;
  #cursor = 0;
  #nextLaunch = 0;
  #stopping: Promise<void> | undefined;
  #stopSignal: AbortSignal | undefined;

  constructor(options: TaskRecoveryOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    for (const record of options.interrupted) {
      if (!this.#lostTurns.add(record)) this.#tasks.set(recordKey(record), interruptedTask(record));
    }
  }

  start(): void {
    this.#timer = setInterval(() => void this.tick(), RECOVERY_INTERVAL_MS);
    this.#timer.unref();
  }

  /**
   * Marks an engine's tasks as interrupted, to be resumed. The engine has crashed, or was left by the last run and
   * ended at this start.
   */
  noteEnginesEnded(engine: EngineKind): void {
    for (const task of this.#tasks.values()) if (task.record.engine === engine) interrupt(task);
    void this.#saveIfPossible();
  }

  /** Notes an event that matters for a session's task. `message` is set if the event is about a message. */
  hear(sessionId: string, message?: JsonRecord): void {
    for (const task of this.#tasks.values()) {
      const { record } = task;
      if (record.engine !== "v1" || record.sessionId !== sessionId) continue;
      if (message?.role === "assistant") task.answer = message;
      // With each step, the engine tells of the user's message again.
      else if (!message || message.id !== record.userId) task.isKnown = false;
      if (message) noteMessage(task, message);
      else if (endOfTurn(record, [{ info: task.answer }]) && this.#forget(task)) void this.#saveIfPossible();
    }
  }

  /**
   * Notes that an event stream begins or ends. Events get lost between two streams, so all tasks are looked at again.
   */
  follow(source: object, isHeard: boolean): void {
    if (isHeard) this.#heard.add(source);
    else this.#heard.delete(source);
    for (const task of this.#tasks.values()) task.isKnown = false;
  }

  owns(request: Request): boolean {
    return this.#ownRequests.has(request);
  }

  /**
   * Sends a client's request. Prompts are journalled before. Writes to one session go one after another. Only writes
   * that end a turn, answer its question or change the title go at once, as the engine may take hours to answer the
   * prompt before.
   */
  async forward(
    workspace: WorkspaceInfo,
    engine: EngineKind,
    facts: EngineRequestFacts,
    request: Request,
    send: Send,
  ): Promise<Response> {
    const isLocal = workspace.workspaceType === "local";
    const write = isLocal ? parseSessionWrite(engine, facts) : undefined;
    if (write?.kind === "answer") return send();
    const own = this.#ownRequests.get(request);
    if (!write) return own ? send() : this.#lostTurns.answer(workspace, engine, facts, request, send);
    if (own) return write.kind === "abort" ? send() : this.#forwardContinuation(own, request, send);

    const identity = {
      workspaceId: workspace.id,
      directory: resolve(workspace.path),
      sessionId: write.sessionId,
      engine,
    };
    const key = recordKey(identity);
    // Keep the task: a new title doesn't change it, and an archived session isn't resumed anyway.
    if (write.kind === "edit") return send();
    const replaced = this.#tasks.get(key);
    this.#tasks.delete(key);
    // Keep the note of an interrupted turn after an abort. Any other write begins a new turn.
    if (write.kind !== "abort") this.#lostTurns.forget(key);
    if (write.kind === "abort" || write.kind === "removal") {
      if (replaced) replaced.aborted = true;
      await this.#saveIfPossible();
      return send();
    }
    const isJournalled =
      write.kind === "prompt" &&
      !doesOwnRecovery(request.headers) &&
      !this.#stopping &&
      this.#tasks.size < MAX_TASKS;
    if (isJournalled)
      return this.#forwardPrompt(admittedTask(identity, this.#now()), replaced, request, send);
    const saved = this.#saveIfPossible();
    return this.#writes.run(key, async () => {
      await saved;
      return send();
    });
  }

  /** Looks at the next few tasks. Never throws: a state that can't be read is read again later. */
  tick(): Promise<void> {
    if (this.#stopping) return Promise.resolve();
    this.#pass ??= this.#checkNextTasks().finally(() => {
      this.#pass = undefined;
    });
    return this.#pass;
  }

  /**
   * Stops all tasks for good, as if the person had stopped each. The server is about to end: what still arrives isn't
   * resumed either.
   */
  abortAll(): Promise<void> {
    this.#stopping ??= this.#abortTasks();
    return this.#stopping;
  }

  /** Notes which tasks are running. When a whole session of the desktop ends, the engines may be gone already. */
  stop(): Promise<void> {
    this.#stopping ??= this.#checkpoint();
    return this.#stopping.then(() => this.#options.journal.settled());
  }

  async #forwardPrompt(
    task: RecoveryTask,
    replaced: RecoveryTask | undefined,
    request: Request,
    send: Send,
  ): Promise<Response> {
    const key = recordKey(task.record);
    const beginsNoTurn = storesMessageOnly(request);
    // Trust the engine's events, if they are read. The engine may take a minute to store a message, for example with
    // photographs, and then reports it.
    task.isKnown = this.#tellsOf(task);
    this.#tasks.set(key, task);
    const saved = this.#save();
    const withdraw = () => {
      if (!this.#forget(task)) return false;
      // The turn before may still run, and goes on without this message.
      if (replaced) this.#tasks.set(key, Object.assign(replaced, { isKnown: false }));
      return true;
    };
    const response = await this.#writes.run(key, async () => {
      try {
        await saved;
      } catch (error) {
        withdraw();
        throw error;
      }
      return this.#sendPrompt(task, send);
    });
    const isOver = !response.ok || (await beginsNoTurn);
    if (isOver && withdraw()) await this.#saveIfPossible();
    return response;
  }

  #forwardContinuation(task: RecoveryTask, request: Request, send: Send): Promise<Response> {
    return this.#writes.run(recordKey(task.record), () => {
      if (!this.#isCurrent(task) || request.signal.aborted) throw new Error("Recovery admission cancelled");
      return this.#sendPrompt(task, send);
    });
  }

  async #sendPrompt(task: RecoveryTask, send: Send): Promise<Response> {
    task.sending = true;
    try {
      return await send();
    } finally {
      task.sending = false;
      task.observingSince = this.#now();
      // Repeat the user's abort, which did not wait and may have reached the engine before the prompt.
      if (task.aborted) await abortTurn(this.#sender(task), task.record).catch(() => {});
    }
  }

  async #checkNextTasks(): Promise<void> {
    const check = (tasks: RecoveryTask[]) => Promise.allSettled(tasks.map((task) => this.#check(task)));
    const isRecovered = ({ recovered }: RecoveryTask) => recovered;
    // Look at resumed tasks every time, so that the next one can start as soon as one has finished.
    await check([...this.#tasks.values()].filter(isRecovered));
    const others = [...this.#tasks.values()].filter((task) => !isRecovered(task));
    const start = this.#cursor % Math.max(1, others.length);
    this.#cursor = start + RECOVERY_CONCURRENCY;
    await check([...others.slice(start), ...others.slice(0, start)].slice(0, RECOVERY_CONCURRENCY));
  }

  async #check(task: RecoveryTask): Promise<void> {
    if (!this.#isServed(task.record)) return this.#drop(task);
    if (task.sending || task.isKnown) return;
    if (task.startup) await this.#options.beforeResume();
    task.isKnown = this.#tellsOf(task);
    const { userId } = task.record;
    const snapshot = await observe(this.#sender(task), task.record).catch((error) => {
      task.isKnown = false;
      throw error;
    });
    // If the engine has told of a new message meanwhile, the next look shows what belongs to it.
    if (!this.#isCurrent(task) || task.record.userId !== userId) return;

    const recoveredCount = [...this.#tasks.values()].filter(({ recovered }) => recovered).length;
    const situation = { now: this.#now(), nextLaunch: this.#nextLaunch, recoveredCount };
    const step = nextStep(task, snapshot, situation);
    if (step === "drop") return this.#drop(task);
    if (step === "interrupted" || step === "undelivered") return this.#lose(task, step);
    if (step === "resume") return this.#resume(task, snapshot);
    if (step === "watch") {
      watch(task, snapshot);
      await this.#save();
    } else task.isKnown = false;
  }

  async #resume(task: RecoveryTask, { user }: RecoverySnapshot): Promise<void> {
    const continuation = continuationFor(task.record.engine, user);
    if (!continuation) return this.#lose(task, "interrupted");
    claim(task, this.#now());
    this.#nextLaunch = this.#now() + RECOVERY_INTERVAL_MS;
    // Save the claim before the continuation is sent. If the server dies in between, the continuation is lost, but
    // never doubled.
    await this.#save();
    if (!this.#isCurrent(task)) return;
    await sendContinuation(this.#sender(task), task.record, continuation);
    this.#nextLaunch = this.#now() + RECOVERY_INTERVAL_MS;
    if (!this.#isCurrent(task)) return;
    observeContinuation(task, this.#now());
    await this.#save();
  }

  async #abortTasks(): Promise<void> {
    clearInterval(this.#timer);
    this.#stopSignal = deadlineSignal(STOP_WINDOW_MS);
    const tasks = [...this.#tasks.values()];
    this.#tasks.clear();
    for (const task of tasks) task.aborted = true;
    await this.#saveIfPossible();
    await Promise.allSettled(tasks.map((task) => abortTurn(this.#sender(task), task.record)));
  }

  async #checkpoint(): Promise<void> {
    clearInterval(this.#timer);
    const candidates = [...this.#tasks.values()].filter(needsCheckpoint);
    const accepted = new Set(candidates.filter(({ record }) => record.phase === "observing"));
    for (const task of candidates) expectEnd(task);
    await this.#save();

    const signal = deadlineSignal(STOP_WINDOW_MS);
    this.#stopSignal = signal;
    const latest = deadlineSignal(LATEST_SHOW_MS, signal);
    const waiting = candidates.values();
    const work = async () => {
      for (const task of waiting) {
        if (signal.aborted) return;
        const look = () => observe(this.#sender(task), task.record).catch(() => undefined);
        const isAwaited = () => accepted.has(task) && needsCheckpoint(task) && !latest.aborted;
        let snapshot = await look();
        while (isAwaited() && !(snapshot && hasShown(task.record, snapshot))) {
          await sleep(SHOW_PAUSE_MS, latest);
          snapshot = await look();
        }
        // If the engine has ended meanwhile, the next one knows nothing of the task.
        if (snapshot && this.#isHeld(task) && needsCheckpoint(task)) checkpoint(task, snapshot, this.#now());
      }
    };
    await Promise.all(Array.from({ length: RECOVERY_CONCURRENCY }, work));
    await this.#save();
  }

  /** Whether the workspace still has the folder in which the task began. */
  #isServed({ workspaceId, directory }: TaskRecoveryRecord): boolean {
    const { workspaces, readOnly } = this.#options.config;
    const workspace = workspaces.find(({ id }) => id === workspaceId);
    return !readOnly && workspace?.workspaceType === "local" && resolve(workspace.path) === directory;
  }

  #sender(task: RecoveryTask): EngineSender {
    const { config, request: dispatch } = this.#options;
    return {
      config,
      signal: this.#stopSignal,
      send: (request) => {
        this.#ownRequests.set(request, task);
        return dispatch(request);
      },
    };
  }

  #tellsOf({ record }: RecoveryTask): boolean {
    return record.engine === "v1" && this.#heard.size > 0;
  }

  /**
   * Whether the task is still to be handled. Check this after every wait, as the user or a stop may have been faster.
   */
  #isCurrent(task: RecoveryTask): boolean {
    return !this.#stopping && this.#isHeld(task);
  }

  #isHeld(task: RecoveryTask): boolean {
    return this.#tasks.get(recordKey(task.record)) === task;
  }

  async #drop(task: RecoveryTask): Promise<void> {
    if (this.#isCurrent(task) && this.#forget(task)) await this.#save();
  }

  async #lose(task: RecoveryTask, phase: "interrupted" | "undelivered"): Promise<void> {
    this.#lostTurns.add({ ...task.record, phase, at: this.#now() });
    await this.#drop(task);
  }

  #forget(task: RecoveryTask): boolean {
    return this.#isHeld(task) && this.#tasks.delete(recordKey(task.record));
  }

  #save(): Promise<void> {
    const tasks = [...this.#tasks.values()].map(({ record }) => record);
    return this.#options.journal.write([...tasks, ...this.#lostTurns.records]);
  }

  /** Saves the journal. A failure is only logged, as some writes must reach the engine even when the disk is full. */
  async #saveIfPossible(): Promise<void> {
    try {
      await this.#save();
    } catch (error) {
      this.#options.logger.warn("The task recovery journal cannot be written.", {
        "task_recovery.failure": errorMessage(error),
      });
    }
  }
}
