/*
 * Tests `clearOldLock` on real folders that hold links like Chromium's and, where the lock must
 * stay, on a live process whose arguments look like a browser's.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readdir, rm, symlink } from "node:fs/promises";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { clearOldLock } from "./profile-lock.ts";

async function lockedFolder(owner: (folder: string) => string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "profile-lock-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  await symlink(owner(folder), join(folder, "SingletonLock"));
  await symlink("/nowhere/SingletonSocket", join(folder, "SingletonSocket"));
  return folder;
}

// On Linux, each owner fails at another step: the host's name differs, the id isn't alive, or the
// arguments of the live program don't name the folder. The last is the test's own process.
it.each([
  ["of a computer with another name", "elsewhere-1"],
  ["of a process that is gone", `${hostname()}-999999999`],
  ["whose id is another program's by now", `${hostname()}-${process.pid}`],
])("takes away the lock %s", async (_, owner) => {
  const folder = await lockedFolder(() => owner);
  clearOldLock(folder);
  expect(await readdir(folder)).toEqual([]);
});

it("leaves the lock of a browser that still runs there", async () => {
  let begins: Promise<unknown> | undefined;
  const folder = await lockedFolder((path) => {
    const code = "console.log(1); setInterval(() => {}, 1e6)";
    // Node hands what follows "--" to the script, so the folder's flag stands among the process's
    // arguments, where `clearOldLock` looks for it.
    const browser = spawn(process.execPath, ["-e", code, "--", `--user-data-dir=${path}`]);
    onTestFinished(async () => {
      browser.kill();
      await once(browser, "exit");
    });
    begins = once(browser.stdout, "data");
    return `${hostname()}-${browser.pid}`;
  });
  // Until then, its arguments may be missing.
  await begins;
  clearOldLock(folder);
  expect(await readdir(folder)).toHaveLength(2);
});
