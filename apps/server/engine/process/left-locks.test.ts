/*
 * Checks that a lock without an owner is removed only if nobody is named in it during the waiting
 * time.
 */
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { removeLeftLocks } from "./left-locks.ts";

afterEach(() => void vi.useRealTimers());

it("gives an engine the time to name itself in its lock", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const state = await temporaryFolder();
  const locks = join(state, "opencode", "locks");
  for (const name of ["living.lock", "left.lock"]) await mkdir(join(locks, name), { recursive: true });
  const removed = removeLeftLocks({ XDG_STATE_HOME: state });
  // Both locks are nameless at first, so wait until both removals sleep. Naming the owner earlier
  // would skip the wait that is tested. `setImmediate` stays real and lets the file calls go on.
  while (vi.getTimerCount() < 2) await new Promise(setImmediate);
  const owner = JSON.stringify({ pid: process.pid, hostname: hostname() });
  await writeFile(join(locks, "living.lock", "meta.json"), owner);
  vi.advanceTimersByTime(1000);
  await removed;
  expect(await readdir(locks)).toEqual(["living.lock"]);
});
