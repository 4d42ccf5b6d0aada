// One change at a time to a file that several programs have in common. The lock is the operating system's, so it ends
// with its holder, however that ends.
import { dirname } from "node:path";
import Database from "libsql";
import { canonicalPath } from "../base/contain.ts";
import { ApiError, errorCode } from "../base/errors.ts";
import { KeyedChain } from "../base/keyed-chain.ts";
import { ensureDir } from "../base/util.ts";
import { keepFilePrivate, whenUnlocked } from "./runtime-db.ts";

const changes = new KeyedChain();

/** Runs `work` while no other program, and nobody else in this one, holds the file's lock. */
export async function withFileLock<T>(path: string, work: () => Promise<T>): Promise<T> {
  const place = await canonicalPath(path);
  return changes.run(place, async () => {
    const lock = await openLock(`${place}.lock`);
    try {
      await whenUnlocked(() => lock.exec("BEGIN IMMEDIATE")).catch((error) => {
        if (!errorCode(error)?.startsWith("SQLITE_BUSY")) throw error;
        throw new ApiError(503, "file_busy", `Another program is changing ${path} and does not finish`);
      });
      return await work();
    } finally {
      lock.close();
    }
  });
}

/** SQLite knows how to lock a file on every system. Nothing is ever written to this one. */
async function openLock(path: string): Promise<Database.Database> {
  await ensureDir(dirname(path), 0o700);
  keepFilePrivate(path);
  const lock = new Database(path, { timeout: 0 });
  // Not by `pragma`, which would keep the file open, and with it the lock, until its memory is collected.
  lock.exec("PRAGMA journal_mode = MEMORY");
  return lock;
}
