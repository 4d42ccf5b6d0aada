/*
 * Starts real processes that look like hanging searches, and tells `LeftSearches` of the turns of
 * several sessions. Searches in the places of finished turns must end, but only when no turn still
 * at work may need them. A search elsewhere, or one that a command of the agent has started, must
 * live on.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { symlink } from "node:fs/promises";
import { join } from "node:path";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { LeftSearches } from "./left-searches.ts";

it.runIf(process.platform === "linux")(
  "ends a search that hangs, once no other turn may need it, and no command of the agent's",
  async () => {
    const [folder, other] = [await temporaryFolder(), await temporaryFolder()];
    const allowed = await temporaryFolder();
    // A link to `sleep` gives a process that is called "rg" and hangs for as long as the test
    // needs.
    const program = join(folder, "rg");
    await symlink("/bin/sleep", program);
    const startIn = (cwd: string, command: string, ...args: string[]) => {
      const child = spawn(command, args, { cwd, detached: true });
      onTestFinished(() => void (child.exitCode === null && child.kill("SIGKILL")));
      return child;
    };
    const search = startIn(folder, program, "600");
    const searchOutside = startIn(allowed, program, "600");
    const elsewhere = startIn(other, program, "600");
    // Here "rg" is a child of the shell, not of this process. The shell prints its number, which
    // also shows that it has started.
    const command = startIn(folder, "sh", "-c", `${program} 600 & echo $!; wait`);
    const [said] = await once(command.stdout, "data");
    // Only `setTimeout` is faked, so the exits of the real processes still arrive.
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    // The spy only records calls: the signals are still sent.
    const kill = vi.spyOn(process, "kill");
    onTestFinished(() => void kill.mockRestore());
    const searches = new LeftSearches(folder);
    await searches.beforeTool("grep", {}, "one");
    await searches.beforeTool("grep", { path: allowed }, "two");
    await searches.beforeTool("bash", {}, "three");
    // The agent of another workspace still searches there.
    await searches.beforeTool("grep", { path: other }, "two");
    // Session "four" never becomes idle, so the search in `other` must survive, although "two" has
    // looked there as well and finishes.
    await new LeftSearches(other).beforeTool("grep", {}, "four");
    for (const session of ["one", "three"]) searches.onIdle(session);
    vi.runAllTimers();
    expect(kill).not.toHaveBeenCalled();
    searches.onIdle("two");
    // Listen before the timers run, or an exit could be missed.
    const ended = Promise.all([search, searchOutside].map((one) => once(one, "exit")));
    vi.runAllTimers();
    expect(await ended).toEqual([
      [null, "SIGTERM"],
      [null, "SIGTERM"],
    ]);
    for (const pid of [Number(said), elsewhere.pid ?? 0]) expect(processAlive(pid)).toBe(true);
    // The negative number reaches the whole process group, which `detached` has created. Killing
    // the shell alone would leave its "rg" running.
    process.kill(-(command.pid ?? 0), "SIGKILL");
  },
);
