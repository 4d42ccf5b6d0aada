// Engine and server don't start on a damaged database. The person can put it aside and go on with a new one.
import { rename } from "node:fs/promises";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import { DAMAGED_CONVERSATIONS } from "@tidewell/server/engine/process/database-failure.ts";
import { putAside } from "../app/put-aside.ts";

const DAMAGE = [DAMAGED_CONVERSATIONS, "settings_damaged"];
/** What SQLite keeps beside a database, and finds by its name. */
const COMPANIONS = ["-wal", "-shm"];

export class DamagedFile {
  #path: string | undefined;

  /** The failure of the last start, or nothing when that went well. */
  note(failure?: unknown): void {
    const { path } = ensurePlainObject(failure instanceof ApiError ? failure.details : failure);
    this.#path = DAMAGE.includes(errorCode(failure) ?? "") ? nonBlank(path) : undefined;
  }

  get path(): string | null {
    return this.#path ?? null;
  }

  /** Answers where the file now lies. Nothing is moved that the last start has not complained of. */
  async putAside(): Promise<string> {
    const path = this.#path;
    if (!path) throw new Error("No file is damaged.");
    this.#path = undefined;
    const backup = await putAside(path);
    for (const end of COMPANIONS) await rename(path + end, backup + end).catch(ifMissing);
    return backup;
  }
}
