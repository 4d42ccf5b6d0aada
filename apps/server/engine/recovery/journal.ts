// The sessions whose tasks may have to be resumed, on disk: who and where, never what was said.

import { errorMessage } from "@tidewell/base/errors.ts";
import * as z from "zod/mini";
import type { ServerConfig, WarnErrorLogger } from "../../platform/model/types.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";

/** The most sessions that are kept. */
export const MAX_TASKS = 1000;

const recordSchema = z.object({
  workspaceId: z.string(),
  directory: z.string(),
  sessionId: z.string(),
  engine: z.enum(["v1", "v2"]),
  /**
   * "observing": sent, but not yet seen at work. "claimed": a continuation is on its way; never another one.
   * The last two are for good: the turn was cut and does not go on, or its prompt never reached the engine.
   */
  phase: z.enum(["observing", "running", "blocked", "claimed", "interrupted", "undelivered"]),
  /** The user message of the turn, once it has been seen. */
  userId: z.nullable(z.string()),
  /** A graceful stop saw the turn running, so an abort that follows is the stop's doing and not the user's. */
  shutdown: z.boolean(),
  /** When the last prompt was sent, or the turn given up, in milliseconds. */
  at: z.optional(z.number()),
  /** How often it was gone on with since the user's own prompt or a proper stop. */
  continuations: z.optional(z.number()),
});

export type TaskRecoveryRecord = Readonly<z.infer<typeof recordSchema>>;

/** There is one record for each session. */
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
  /** What the disk holds, as far as that is known. */
  #saved: string | undefined;
  #lastWrite: Promise<void> = Promise.resolve();

  constructor(config: ServerConfig, logger: WarnErrorLogger) {
    this.#config = config;
    this.#logger = logger;
  }

  /** The tasks of the run before. What is damaged is passed over: it must not keep the server from starting. */
  async load(): Promise<TaskRecoveryRecord[]> {
    const entries = await this.#read();
    const records = entries.flatMap((entry) => recordSchema.safeParse(entry).data ?? []);
    const damaged = entries.length - records.length;
    if (damaged > 0) this.#logger.warn(`Skipped ${damaged} damaged entries of the task recovery journal.`);
    return records.slice(0, MAX_TASKS);
  }

  /** Saves the records as they are now. Writes happen in the order in which they were asked for. */
  write(records: readonly TaskRecoveryRecord[]): Promise<void> {
    const text = store.serialize(records);
    const save = async () => {
      if (text === this.#saved) return;
      this.#saved = undefined;
      await store.setSerialized(this.#config, ROW, text, Date.now());
      this.#saved = text;
    };
    const write = this.#lastWrite.then(save, save);
    // A failure is for the caller that waits for this write, and none may be waiting yet.
    write.catch(() => {});
    this.#lastWrite = write;
    return write;
  }

  /** The outcome of the last write. */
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
