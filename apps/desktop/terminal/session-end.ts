// Ends a shell together with everything that was started in its terminal.
import { readdirSync } from "node:fs";
import { sleep } from "@tidewell/base/deadline.ts";
import { processFields } from "@tidewell/base/process-alive.ts";

/** Time for programs that tidy up when their terminal goes. */
const GRACE_MS = 1_000;

export async function endSession(shell: { pid: number; kill(): void }, ended: Promise<unknown>) {
  const grace = sleep(GRACE_MS);
  try {
    // SIGHUP tells the shell that its terminal is gone. The shell passes that on to its programs.
    shell.kill();
  } catch {
    // The shell has ended already.
  }
  await Promise.race([ended, grace]);
  if (sessionMembers(shell.pid).length === 0) return;
  await grace;
  for (const pid of sessionMembers(shell.pid)) killNow(pid);
}

/** Lists the processes of the session that the shell leads. Only Linux offers this list. */
function sessionMembers(leader: number): number[] {
  if (process.platform !== "linux") return [];
  return readdirSync("/proc")
    .map(Number)
    .filter((pid) => pid > 0 && sessionOf(pid) === leader);
}

function sessionOf(pid: number): number | undefined {
  const [state, , , session] = processFields(pid);
  return state === "Z" ? undefined : Number(session);
}

function killNow(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // The process has just ended by itself.
  }
}
