// Every write to an engine passes here. Notes which sessions are at work, and resumes after a start
// what was interrupted: each interruption once, few at a time.
import { resolve } from "node:path";
import { deadlineSignal, sleep } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { ServerConfig, WarnErrorLogger, WorkspaceInfo } from "../../platform/model/types.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { storesMessageOnly } from "../proxy/gate.ts";
import type { TaskRecoveryRoad } from "../proxy/mounts.ts";
import { abortTurn, continuationFor, type EngineRoad, observe, sendContinuation } from "./engine-calls.ts";
import { MAX_TASKS, recordKey, type TaskRecoveryJournal, type TaskRecoveryRecord } from "./journal.ts";
import { LostTurns } from "./lost-turns.ts";
import { parseSessionWrite } from "./session-write.ts";
import type { RecoverySnapshot } from "./snapshot.ts";
import {
  admittedTask,
  checkpoint,
  claim,
  hasShown,
  holdBack,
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

/** The desktop gives the whole server ten seconds. */
const STOP_WINDOW_MS = 5000;
/** A prompt shows in the engine a moment after it was accepted. */
const LATEST_SHOW_MS = 3000;
const SHOW_PAUSE_MS = 50;
/** Set to "off" by clients that see to their own recovery. */
const OPT_OUT_HEADER = "x-tidewell-task-recovery";

export interface TaskRecoveryOptions {
  config: ServerConfig;
  request(request: Request): Promise<Response>;
  beforeResume(): Promise<void>;
  journal: TaskRecoveryJournal;
  logger: WarnErrorLogger;
  /** What the journal held at the start. */
  interrupted: readonly TaskRecoveryRecord[];
  now?: () => number;
}

type Send = () => Promise<Response>;

export class TaskRecoveryCoordinator implements TaskRecoveryRoad {
  readonly #options: TaskRecoveryOptions;
  readonly #now: () => number;
  /** By session. A task that is no longer in here is never acted upon. */
  readonly #tasks = new Map<string, RecoveryTask>();
  readonly #lostTurns = new LostTurns();
  readonly #ownRequests = new WeakMap<Request, RecoveryTask>();
  readonly #writes = new KeyedChain();
  /** The streams of events of the first generation's engines that are being read. */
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

  /** The engines crashed, or were left by the last run and ended at this start: their tasks are to be resumed. */
  noteEnginesEnded(engine: EngineKind): void {
    // `stop` has already noted which tasks were running.
    if (this.#stopping) return;
    for (const task of this.#tasks.values()) if (task.record.engine === engine) interrupt(task);
    void this.#saveIfPossible();
  }

  /** Something that matters has happened in the session, or the engine has the user's message there. */
  hear(sessionId: string, user?: JsonRecord): void {
    for (const task of this.#tasks.values()) {
      const { record } = task;
      if (record.engine !== "v1" || record.sessionId !== sessionId) continue;
      task.isKnown = false;
      if (user) noteMessage(task, user);
    }
  }

  /** Between two streams events get lost, so all is looked at again. */
  follow(source: object, isHeard: boolean): void {
    if (isHeard) this.#heard.add(source);
    else this.#heard.delete(source);
    for (const task of this.#tasks.values()) task.isKnown = false;
  }

  owns(request: Request): boolean {
    return this.#ownRequests.has(request);
  }

  /**
   * Sends a client's request. Prompts are journalled before; writes to one session go one after another, except
   * for those that end a turn or let it go on, and a new title: a turn that another program waits for may take hours.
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
    // A new title changes nothing of what the agent is at. An archived session is not resumed anyway.
    if (write.kind === "edit") return send();
    const replaced = this.#tasks.get(key);
    this.#tasks.delete(key);
    // An abort after the turn was cut off doesn't change that it was; any other write begins a new turn.
    if (write.kind !== "abort") this.#lostTurns.forget(key);
    if (write.kind === "abort" || write.kind === "removal") {
      if (replaced) replaced.aborted = true;
      await this.#saveIfPossible();
      return send();
    }
    const isJournalled =
      write.kind === "prompt" &&
      request.headers.get(OPT_OUT_HEADER) !== "off" &&
      !this.#stopping &&
      this.#tasks.size < MAX_TASKS;
    if (isJournalled) return this.#forwardPrompt(admittedTask(identity, this.#now()), request, send);
    const saved = this.#saveIfPossible();
    return this.#writes.run(key, async () => {
      await saved;
      return send();
    });
  }

  /** Looks at the next few tasks. Never fails: a state that cannot be read is read again later. */
  tick(): Promise<void> {
    if (this.#stopping) return Promise.resolve();
    this.#pass ??= this.#checkNextTasks().finally(() => {
      this.#pass = undefined;
    });
    return this.#pass;
  }

  /** Notes which tasks are running. The engines must still be alive. */
  stop(): Promise<void> {
    this.#stopping ??= this.#checkpoint();
    return this.#stopping.then(() => this.#options.journal.settled());
  }

  async #forwardPrompt(task: RecoveryTask, request: Request, send: Send): Promise<Response> {
    const key = recordKey(task.record);
    const beginsNoTurn = storesMessageOnly(request);
    // The engine may take a minute to make its message, of photographs for example, and then tells of it.
    task.isKnown = this.#tellsOf(task);
    this.#tasks.set(key, task);
    const saved = this.#save();
    const response = await this.#writes.run(key, async () => {
      try {
        await saved;
      } catch (error) {
        this.#forget(task);
        throw error;
      }
      return this.#sendPrompt(task, send);
    });
    const isOver = !response.ok || (await beginsNoTurn);
    if (isOver && this.#forget(task)) await this.#saveIfPossible();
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
      // The user's abort did not wait, so it may have reached the engine before the prompt.
      if (task.aborted) await abortTurn(this.#road(task), task.record).catch(() => {});
    }
  }

  async #checkNextTasks(): Promise<void> {
    const check = (tasks: RecoveryTask[]) => Promise.allSettled(tasks.map((task) => this.#check(task)));
    const isRecovered = ({ recovered }: RecoveryTask) => recovered;
    // Resumed tasks are looked at every time, so that a finished one makes room for the next at once.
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
    const snapshot = await observe(this.#road(task), task.record).catch((error) => {
      task.isKnown = false;
      throw error;
    });
    if (!this.#isCurrent(task)) return;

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
    // On disk before it is sent: should the server die in between, the continuation is lost, but never doubled.
    await this.#save();
    if (!this.#isCurrent(task)) return;
    await sendContinuation(this.#road(task), task.record, continuation);
    this.#nextLaunch = this.#now() + RECOVERY_INTERVAL_MS;
    if (!this.#isCurrent(task)) return;
    observeContinuation(task, this.#now());
    await this.#save();
  }

  async #checkpoint(): Promise<void> {
    clearInterval(this.#timer);
    const candidates = [...this.#tasks.values()].filter(needsCheckpoint);
    const accepted = new Set(candidates.filter(({ record }) => record.phase === "observing"));
    for (const task of candidates) holdBack(task);
    await this.#save();

    const signal = deadlineSignal(STOP_WINDOW_MS);
    this.#stopSignal = signal;
    const latest = deadlineSignal(LATEST_SHOW_MS, signal);
    const waiting = candidates.values();
    const work = async () => {
      for (const task of waiting) {
        if (signal.aborted) return;
        const look = () => observe(this.#road(task), task.record).catch(() => undefined);
        let snapshot = await look();
        while (accepted.has(task) && !(snapshot && hasShown(task.record, snapshot)) && !latest.aborted) {
          await sleep(SHOW_PAUSE_MS, latest);
          snapshot = await look();
        }
        if (snapshot && this.#isHeld(task)) checkpoint(task, snapshot, this.#now());
      }
    };
    await Promise.all(Array.from({ length: RECOVERY_CONCURRENCY }, work));
    await this.#save();
  }

  /** The workspace is still the one that the task began in. */
  #isServed({ workspaceId, directory }: TaskRecoveryRecord): boolean {
    const { workspaces, readOnly } = this.#options.config;
    const workspace = workspaces.find(({ id }) => id === workspaceId);
    return !readOnly && workspace?.workspaceType === "local" && resolve(workspace.path) === directory;
  }

  #road(task: RecoveryTask): EngineRoad {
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

  /** To be asked after every wait: the user or the stop may have overtaken it. */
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

  /** For writes that must reach the engine even when the disk is full. */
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
