// Saves which sessions have tasks that may have to be resumed. Their messages are never saved.

import { errorMessage } from "@tidewell/base/errors.ts";
import * as z from "zod/mini";
import type { ServerConfig, WarnErrorLogger } from "../../platform/model/types.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";

/** The most sessions to keep. */
export const MAX_TASKS = 1000;

const recordSchema = z.object({
  workspaceId: z.string(),
  directory: z.string(),
  sessionId: z.string(),
  engine: z.enum(["v1", "v2"]),
  /**
   * "observing": sent, but not yet seen running. "claimed": a continuation is being sent, and no other one may follow.
   * "interrupted" and "undelivered" are final: the turn was cut off and does not go on, or its prompt never reached the
   * engine.
   */
  phase: z.enum(["observing", "running", "blocked", "claimed", "interrupted", "undelivered"]),
  /** The id of the turn's user message, once the engine has shown it. */
  userId: z.nullable(z.string()),
  /** True if a graceful stop saw the turn running. An abort that follows comes from the stop, not from the user. */
  shutdown: z.boolean(),
  /** The time in milliseconds when the last prompt was sent, or the turn was given up. */
  at: z.optional(z.number()),
  /** How often the task was continued since the user's own prompt or a graceful stop. */
  continuations: z.optional(z.number()),
});

export type TaskRecoveryRecord = Readonly<z.infer<typeof recordSchema>>;

/** Returns the key of a record. Each session has one record. */
export function recordKey({
  workspaceId,
  engine,
  sessionId,
}: Pick<TaskRecoveryRecord, "workspaceId" | "engine" | "sessionId">): string {
  return JSON.stringify([workspaceId, engine, sessionId]);
}

const ROW = "desktop";

const store = createWorkspaceKvStore<readonly unknown[]>({
  tableName: "desktop_task_recovery",
  valueColumn: "state_json",
  parse: (text) => z.array(z.unknown()).parse(JSON.parse(text)),
  serialize: (records) => JSON.stringify(records),
});

export class TaskRecoveryJournal {
  readonly #config: ServerConfig;
  readonly #logger: WarnErrorLogger;
  /** The text on the disk; undefined if that is unknown. */
  #saved: string | undefined;
  #lastWrite: Promise<void> = Promise.resolve();

  constructor(config: ServerConfig, logger: WarnErrorLogger) {
    this.#config = config;
    this.#logger = logger;
  }

  /** Reads the tasks of the run before. Damaged entries are skipped, as they must not keep the server from starting. */
  async load(): Promise<TaskRecoveryRecord[]> {
    const entries = await this.#read();
    const records = entries.flatMap((entry) => recordSchema.safeParse(entry).data ?? []);
    const damaged = entries.length - records.length;
    if (damaged > 0) this.#logger.warn(`Skipped ${damaged} damaged entries of the task recovery journal.`);
    return records.slice(0, MAX_TASKS);
  }

  /** Saves the records as they are now. Writes happen in the order of the calls. */
  write(records: readonly TaskRecoveryRecord[]): Promise<void> {
    const text = store.serialize(records);
    const save = async () => {
      if (text === this.#saved) return;
      this.#saved = undefined;
      await store.setSerialized(this.#config, ROW, text, Date.now());
      this.#saved = text;
    };
    const write = this.#lastWrite.then(save, save);
    // Avoid an unhandled rejection, as the caller may wait for this write only later.
    write.catch(() => {});
    this.#lastWrite = write;
    return write;
  }

  /** Settles like the last write. */
  settled(): Promise<void> {
    return this.#lastWrite;
  }

  async #read(): Promise<readonly unknown[]> {
    try {
      const row = await store.getRow(this.#config, ROW);
      this.#saved = row?.valueJson ?? store.serialize([]);
      return row?.value ?? [];
    } catch (error) {
      this.#logger.error("The task recovery journal cannot be read; interrupted tasks are not resumed.", {
        "task_recovery.failure": errorMessage(error),
      });
      return [];
    }
  }
}
