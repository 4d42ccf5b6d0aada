// A lock for files that several programs change, one change at a time. The lock belongs to the operating system, so it
// ends with its holder, however that ends.
import { mkdirSync, statSync, truncateSync } from "node:fs";
import { dirname } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { keepFilePrivate, openDatabase, type RuntimeDatabase, whenUnlocked } from "./runtime-db.ts";

/** Keeps the calls for a path in their order, as resolving a path takes a varying time. */
const calls = new KeyedChain();
/** Runs the work on a file one after another, by its real path. */
const changes = new KeyedChain();

/** Runs `work` while nobody else holds the file's lock, in this program or in another. */
export function withFileLock<T>(path: string, work: () => Promise<T>): Promise<T> {
  return calls.run(path, async () => {
    const place = await canonicalPath(path);
    return changes.run(place, () => lockedAt(place, path, work));
  });
}

async function lockedAt<T>(place: string, path: string, work: () => Promise<T>): Promise<T> {
  await ensureDir(dirname(place), 0o700);
  const lock = openLock(place, 0);
  try {
    await whenUnlocked(() => lock.exec("BEGIN IMMEDIATE")).catch((error) => {
      if (!errorCode(error)?.startsWith("SQLITE_BUSY")) throw error;
      throw new ApiError(503, "file_busy", `Another program is changing ${path} and does not finish`);
    });
    return await work();
  } finally {
    lock.close();
  }
}

/** How long the synchronous version waits. Far longer than the lock is usually held. */
const BLOCKING_WAIT_MS = 3000;

/** Works like `withFileLock`, but synchronously, for short work that must not be interrupted. */
export function withFileLockAtOnce<T>(path: string, work: () => T): T {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const lock = openLock(path, BLOCKING_WAIT_MS);
  try {
    lock.exec("BEGIN IMMEDIATE");
    return work();
  } finally {
    lock.close();
  }
}

/**
 * Opens the lock, an empty SQLite database: SQLite knows how to lock a file on every system. Nothing is ever written
 * into it.
 */
function openLock(path: string, timeout: number): RuntimeDatabase {
  const place = `${path}.lock`;
  keepFilePrivate(place);
  // A lock file with content is damaged, and would be refused for ever.
  if (statSync(place).size > 0) truncateSync(place);
  const lock = openDatabase(place, timeout);
  // With `exec`, not `pragma`: that would keep the file open until its memory is collected, and the lock with it.
  lock.exec("PRAGMA journal_mode = MEMORY");
  return lock;
}
