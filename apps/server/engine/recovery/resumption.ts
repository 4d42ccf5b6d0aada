// Looks at the tasks in turn, and resumes interrupted ones. Each interruption is resumed once, and only a few tasks at
// a time.
import { continuationFor, type EngineSender, observe, sendContinuation } from "./engine-calls.ts";
import type { RecoverySnapshot } from "./snapshot.ts";
import type { TaskList } from "./task-list.ts";
import {
  claim,
  nextStep,
  observeContinuation,
  RECOVERY_CONCURRENCY,
  RECOVERY_INTERVAL_MS,
  type RecoveryTask,
  watch,
} from "./transitions.ts";

export interface ResumptionOptions {
  tasks: TaskList;
  now: () => number;
  beforeResume(): Promise<void>;
  senderFor(task: RecoveryTask): EngineSender;
  /** Whether the engine's events report what happens to the task, so that it needs no further look until then. */
  isReported(task: RecoveryTask): boolean;
  /** Whether the workspace still has the folder in which the task began. */
  isServed(task: RecoveryTask): boolean;
}

export class Resumption {
  readonly #options: ResumptionOptions;
  readonly #tasks: TaskList;
  /** The place on the list where the next look begins. */
  #cursor = 0;
  /** The earliest time for the next continuation. */
  #nextLaunch = 0;

  constructor(options: ResumptionOptions) {
    this.#options = options;
    this.#tasks = options.tasks;
  }

  /** Looks at the next few tasks. Never throws: a state that can't be read is read again later. */
  async checkNextTasks(): Promise<void> {
    const check = (tasks: RecoveryTask[]) => Promise.allSettled(tasks.map((task) => this.#check(task)));
    const isRecovered = ({ recovered }: RecoveryTask) => recovered;
    // Look at resumed tasks every time, so that the next one can start as soon as one has finished.
    await check(this.#tasks.all.filter(isRecovered));
    const others = this.#tasks.all.filter((task) => !isRecovered(task));
    const start = this.#cursor % Math.max(1, others.length);
    this.#cursor = start + RECOVERY_CONCURRENCY;
    await check([...others.slice(start), ...others.slice(0, start)].slice(0, RECOVERY_CONCURRENCY));
  }

  async #check(task: RecoveryTask): Promise<void> {
    const { now, beforeResume, senderFor, isReported, isServed } = this.#options;
    if (!isServed(task)) return this.#drop(task);
    if (task.sending || task.isKnown) return;
    if (task.startup) await beforeResume();
    task.isKnown = isReported(task);
    const { userId } = task.record;
    const snapshot = await observe(senderFor(task), task.record).catch((error) => {
      task.isKnown = false;
      throw error;
    });
    // If the engine has told of a new message meanwhile, the next look shows what belongs to it.
    if (!this.#tasks.isCurrent(task) || task.record.userId !== userId) return;

    const recoveredCount = this.#tasks.all.filter(({ recovered }) => recovered).length;
    const step = nextStep(task, snapshot, { now: now(), nextLaunch: this.#nextLaunch, recoveredCount });
    if (step === "drop") return this.#drop(task);
    if (step === "interrupted" || step === "undelivered") return this.#giveUp(task, step);
    if (step === "resume") return this.#resume(task, snapshot);
    if (step === "watch") {
      watch(task, snapshot);
      await this.#tasks.save();
    } else task.isKnown = false;
  }

  async #resume(task: RecoveryTask, { user }: RecoverySnapshot): Promise<void> {
    const { now, senderFor } = this.#options;
    const continuation = continuationFor(task.record.engine, user);
    if (!continuation) return this.#giveUp(task, "interrupted");
    claim(task, now());
    this.#nextLaunch = now() + RECOVERY_INTERVAL_MS;
    // Save the claim before the continuation is sent. If the server dies in between, the continuation is lost, but
    // never doubled.
    await this.#tasks.save();
    if (!this.#tasks.isCurrent(task)) return;
    await sendContinuation(senderFor(task), task.record, continuation);
    this.#nextLaunch = now() + RECOVERY_INTERVAL_MS;
    if (!this.#tasks.isCurrent(task)) return;
    observeContinuation(task, now());
    await this.#tasks.save();
  }

  /** Forgets a task that doesn't have to go on. */
  async #drop(task: RecoveryTask): Promise<void> {
    if (this.#tasks.isCurrent(task) && this.#tasks.remove(task)) await this.#tasks.save();
  }

  /** Notes that a turn doesn't go on, for clients to see. */
  async #giveUp(task: RecoveryTask, phase: "interrupted" | "undelivered"): Promise<void> {
    this.#tasks.lostTurns.add({ ...task.record, phase, at: this.#options.now() });
    await this.#drop(task);
  }
}
