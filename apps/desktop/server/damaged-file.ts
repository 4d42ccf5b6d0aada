// Remembers the damaged database that kept the engine or the server from starting. The person can put it aside and go
// on with a new one.
import { rename, writeFile } from "node:fs/promises";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import { DAMAGED_CONVERSATIONS } from "@tidewell/server/engine/process/database-failure.ts";
import { putAside } from "../app/put-aside.ts";

const DAMAGE = [DAMAGED_CONVERSATIONS, "settings_damaged"];
/** Endings of the files that SQLite keeps beside a database. */
const COMPANIONS = ["-wal", "-shm"];

export class DamagedFile {
  #path: string | undefined;

  /** Takes the failure of the last start, or undefined if the start went well. */
  note(failure?: unknown): void {
    const { path } = ensurePlainObject(failure instanceof ApiError ? failure.details : failure);
    this.#path = DAMAGE.includes(errorCode(failure) ?? "") ? nonBlank(path) : undefined;
  }

  get path(): string | null {
    return this.#path ?? null;
  }

  /** Moves the damaged file and returns its new path. No other file can be moved this way. */
  async putAside(): Promise<string> {
    const path = this.#path;
    if (!path) throw new Error("No file is damaged.");
    this.#path = undefined;
    const backup = await putAside(path);
    for (const end of COMPANIONS) await rename(path + end, backup + end).catch(ifMissing);
    // An empty file is an empty database. Without one, this process would go on with the old file if it has that open.
    await writeFile(path, "", { flag: "wx", mode: 0o600 }).catch(() => {});
    return backup;
  }
}
