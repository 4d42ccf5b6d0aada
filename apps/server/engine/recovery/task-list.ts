// Keeps the tasks that may have to be resumed, and the turns that don't go on, and saves both in the journal.
import { errorMessage } from "@tidewell/base/errors.ts";
import type { WarnErrorLogger } from "../../platform/model/types.ts";
import { recordKey, type TaskRecoveryJournal, type TaskRecoveryRecord } from "./journal.ts";
import { LostTurns } from "./lost-turns.ts";
import { interruptedTask, type RecoveryTask } from "./transitions.ts";

export interface TaskListOptions {
  journal: TaskRecoveryJournal;
  logger: WarnErrorLogger;
  /** The records that the journal held at the start. */
  interrupted: readonly TaskRecoveryRecord[];
}

export class TaskList {
  readonly lostTurns = new LostTurns();
  /** True once the server is stopping. No task is begun or resumed then. */
  isClosed = false;
  readonly #options: TaskListOptions;
  /** By session. */
  readonly #tasks = new Map<string, RecoveryTask>();

  constructor(options: TaskListOptions) {
    this.#options = options;
    for (const record of options.interrupted) {
      if (!this.lostTurns.add(record)) this.put(interruptedTask(record));
    }
  }

  get all(): RecoveryTask[] {
    return [...this.#tasks.values()];
  }

  /** Adds a task, in place of the session's last one. */
  put(task: RecoveryTask): void {
    this.#tasks.set(recordKey(task.record), task);
  }

  /** Takes a session's task off the list, so that it is never resumed. */
  take(key: string): RecoveryTask | undefined {
    const task = this.#tasks.get(key);
    this.#tasks.delete(key);
    return task;
  }

  /** Takes off this very task. Returns false if it is no longer on the list. */
  remove(task: RecoveryTask): boolean {
    return this.has(task) && this.#tasks.delete(recordKey(task.record));
  }

  has(task: RecoveryTask): boolean {
    return this.#tasks.get(recordKey(task.record)) === task;
  }

  /**
   * Whether the task is still to be handled. Check this after every wait, as the user or a stop may have been faster.
   */
  isCurrent(task: RecoveryTask): boolean {
    return !this.isClosed && this.has(task);
  }

  save(): Promise<void> {
    const records = this.all.map(({ record }) => record);
    return this.#options.journal.write([...records, ...this.lostTurns.records]);
  }

  /** Saves the journal. A failure is only logged, as some writes must reach the engine even when the disk is full. */
  async saveIfPossible(): Promise<void> {
    try {
      await this.save();
    } catch (error) {
      this.#options.logger.warn("The task recovery journal cannot be written.", {
        "task_recovery.failure": errorMessage(error),
      });
    }
  }

  /** Resolves once everything is saved. */
  saved(): Promise<void> {
    return this.#options.journal.settled();
  }
}
