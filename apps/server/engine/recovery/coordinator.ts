// Notes which sessions have running tasks, so that interrupted ones are resumed after a start. Every write to an engine
// passes here.
import { resolve } from "node:path";
import { deadlineSignal, sleep } from "@tidewell/base/deadline.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { doesOwnRecovery } from "../calls/headers.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { storesMessageOnly } from "../proxy/gate.ts";
import type { TaskRecoveryForwarder } from "../proxy/mounts.ts";
import { abortTurn, type EngineSender, observe } from "./engine-calls.ts";
import { MAX_TASKS, recordKey } from "./journal.ts";
import { Resumption } from "./resumption.ts";
import { parseSessionWrite } from "./session-write.ts";
import { endOfTurn } from "./snapshot.ts";
import { TaskList, type TaskListOptions } from "./task-list.ts";
import {
  admittedTask,
  checkpoint,
  expectEnd,
  hasShown,
  interrupt,
  needsCheckpoint,
  noteMessage,
  RECOVERY_CONCURRENCY,
  RECOVERY_INTERVAL_MS,
  type RecoveryTask,
} from "./transitions.ts";

/** Part of the ten seconds that the desktop gives the whole server. */
const STOP_WINDOW_MS = 5000;
/** How long to look for an accepted prompt, which the engine shows a moment later. */
const LATEST_SHOW_MS = 3000;
const SHOW_PAUSE_MS = 50;

export interface TaskRecoveryOptions extends TaskListOptions {
  config: ServerConfig;
  request(request: Request): Promise<Response>;
  beforeResume(): Promise<void>;
  now?: () => number;
}

type Send = () => Promise<Response>;

export class TaskRecoveryCoordinator implements TaskRecoveryForwarder {
  readonly #options: TaskRecoveryOptions;
  readonly #now: () => number;
  readonly #tasks: TaskList;
  readonly #resumption: Resumption;
  /** The requests that recovery itself sends, each with its task. */
  readonly #ownRequests = new WeakMap<Request, RecoveryTask>();
  readonly #writes = new KeyedChain();
  /** The event streams of first-generation engines that are being read. */
  readonly #heard = new Set<object>();
  #timer: NodeJS.Timeout | undefined;
  #pass: Promise<void> | undefined;
  #stopping: Promise<void> | undefined;
  #stopSignal: AbortSignal | undefined;

  constructor(options: TaskRecoveryOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#tasks = new TaskList(options);
    this.#resumption = new Resumption({
      tasks: this.#tasks,
      now: this.#now,
      beforeResume: options.beforeResume,
      senderFor: (task) => this.#senderFor(task),
      isReported: (task) => this.#isReported(task),
      isServed: (task) => this.#isServed(task),
    });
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
    for (const task of this.#tasks.all) if (task.record.engine === engine) interrupt(task);
    void this.#tasks.saveIfPossible();
  }

  /** Notes an event that matters for a session's task. `message` is set if the event is about a message. */
  hear(sessionId: string, message?: JsonRecord): void {
    for (const task of this.#tasks.all) {
      const { record } = task;
      if (record.engine !== "v1" || record.sessionId !== sessionId) continue;
      if (message?.role === "assistant") task.answer = message;
      // With each step, the engine tells of the user's message again.
      else if (!message || message.id !== record.userId) task.isKnown = false;
      if (message) noteMessage(task, message);
      else if (endOfTurn(record, [{ info: task.answer }]) && this.#tasks.remove(task))
        void this.#tasks.saveIfPossible();
    }
  }

  /**
   * Notes that an event stream begins or ends. Events get lost between two streams, so all tasks are looked at again.
   */
  follow(source: object, isHeard: boolean): void {
    if (isHeard) this.#heard.add(source);
    else this.#heard.delete(source);
    for (const task of this.#tasks.all) task.isKnown = false;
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
    if (!write) return own ? send() : this.#tasks.lostTurns.answer(workspace, engine, facts, request, send);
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
    const replaced = this.#tasks.take(key);
    // Keep the note of an interrupted turn after an abort. Any other write begins a new turn.
    if (write.kind !== "abort") this.#tasks.lostTurns.forget(key);
    if (write.kind === "abort" || write.kind === "removal") {
      if (replaced) replaced.aborted = true;
      await this.#tasks.saveIfPossible();
      return send();
    }
    const isJournalled =
      write.kind === "prompt" &&
      !doesOwnRecovery(request.headers) &&
      !this.#tasks.isClosed &&
      this.#tasks.all.length < MAX_TASKS;
    if (isJournalled)
      return this.#forwardPrompt(admittedTask(identity, this.#now()), replaced, request, send);
    const saved = this.#tasks.saveIfPossible();
    return this.#writes.run(key, async () => {
      await saved;
      return send();
    });
  }

  /** Looks at the next few tasks. Never throws: a state that can't be read is read again later. */
  tick(): Promise<void> {
    if (this.#stopping) return Promise.resolve();
    this.#pass ??= this.#resumption.checkNextTasks().finally(() => {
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
    return this.#stopping.then(() => this.#tasks.saved());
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
    task.isKnown = this.#isReported(task);
    this.#tasks.put(task);
    const saved = this.#tasks.save();
    const withdraw = () => {
      if (!this.#tasks.remove(task)) return false;
      // The turn before may still run, and goes on without this message.
      if (replaced) this.#tasks.put(Object.assign(replaced, { isKnown: false }));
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
    if (isOver && withdraw()) await this.#tasks.saveIfPossible();
    return response;
  }

  #forwardContinuation(task: RecoveryTask, request: Request, send: Send): Promise<Response> {
    return this.#writes.run(recordKey(task.record), () => {
      if (!this.#tasks.isCurrent(task) || request.signal.aborted)
        throw new Error("Recovery admission cancelled");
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
      if (task.aborted) await abortTurn(this.#senderFor(task), task.record).catch(() => {});
    }
  }

  async #abortTasks(): Promise<void> {
    this.#close();
    this.#stopSignal = deadlineSignal(STOP_WINDOW_MS);
    const tasks = this.#tasks.all;
    for (const task of tasks) {
      this.#tasks.remove(task);
      task.aborted = true;
    }
    await this.#tasks.saveIfPossible();
    await Promise.allSettled(tasks.map((task) => abortTurn(this.#senderFor(task), task.record)));
  }

  async #checkpoint(): Promise<void> {
    this.#close();
    const candidates = this.#tasks.all.filter(needsCheckpoint);
    const accepted = new Set(candidates.filter(({ record }) => record.phase === "observing"));
    for (const task of candidates) expectEnd(task);
    await this.#tasks.save();

    const signal = deadlineSignal(STOP_WINDOW_MS);
    this.#stopSignal = signal;
    const latest = deadlineSignal(LATEST_SHOW_MS, signal);
    const waiting = candidates.values();
    const work = async () => {
      for (const task of waiting) {
        if (signal.aborted) return;
        const look = () => observe(this.#senderFor(task), task.record).catch(() => undefined);
        const isAwaited = () => accepted.has(task) && needsCheckpoint(task) && !latest.aborted;
        let snapshot = await look();
        while (isAwaited() && !(snapshot && hasShown(task.record, snapshot))) {
          await sleep(SHOW_PAUSE_MS, latest);
          snapshot = await look();
        }
        // If the engine has ended meanwhile, the next one knows nothing of the task.
        if (snapshot && this.#tasks.has(task) && needsCheckpoint(task))
          checkpoint(task, snapshot, this.#now());
      }
    };
    await Promise.all(Array.from({ length: RECOVERY_CONCURRENCY }, work));
    await this.#tasks.save();
  }

  #close(): void {
    clearInterval(this.#timer);
    this.#tasks.isClosed = true;
  }

  #isServed({ record: { workspaceId, directory } }: RecoveryTask): boolean {
    const { workspaces, readOnly } = this.#options.config;
    const workspace = workspaces.find(({ id }) => id === workspaceId);
    return !readOnly && workspace?.workspaceType === "local" && resolve(workspace.path) === directory;
  }

  #senderFor(task: RecoveryTask): EngineSender {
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

  #isReported({ record }: RecoveryTask): boolean {
    return record.engine === "v1" && this.#heard.size > 0;
  }
}
