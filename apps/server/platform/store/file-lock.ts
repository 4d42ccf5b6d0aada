// One change at a time to a file that several programs have in common. The lock is the operating system's, so it ends
// with its holder, however that ends.
import { mkdirSync, statSync, truncateSync } from "node:fs";
import { dirname } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { keepFilePrivate, openDatabase, type RuntimeDatabase, whenUnlocked } from "./runtime-db.ts";

/** By path, in the order of the calls: to find out where a path leads takes now shorter, now longer. */
const calls = new KeyedChain();
/** By the place that it leads to. */
const changes = new KeyedChain();

/** Runs `work` while no other program, and nobody else in this one, holds the file's lock. */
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

/** Far longer than the lock is usually held. */
const BLOCKING_WAIT_MS = 3000;

/** The same, synchronously, for short work that must not be interrupted. */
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

/** SQLite knows how to lock a file on every system. Nothing is ever written to this one. */
function openLock(path: string, timeout: number): RuntimeDatabase {
  const place = `${path}.lock`;
  keepFilePrivate(place);
  // Damaged: it would be refused for ever.
  if (statSync(place).size > 0) truncateSync(place);
  const lock = openDatabase(place, timeout);
  // Not by `pragma`, which would keep the file open, and with it the lock, until its memory is collected.
  lock.exec("PRAGMA journal_mode = MEMORY");
  return lock;
}
