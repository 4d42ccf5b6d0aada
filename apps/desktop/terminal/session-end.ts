// Ends a shell together with everything that was started in its terminal.
import { readdirSync } from "node:fs";
import { sleep } from "@tidewell/base/deadline.ts";
import { processFields } from "@tidewell/base/process-alive.ts";

/** For programs that put their things in order when their terminal goes. */
const GRACE_MS = 1_000;

export async function endSession(shell: { pid: number; kill(): void }, ended: Promise<unknown>) {
  const grace = sleep(GRACE_MS);
  try {
    // Tells the shell that its terminal is gone, and the shell tells its programs.
    shell.kill();
  } catch {
    // It has ended already.
  }
  await Promise.race([ended, grace]);
  if (sessionMembers(shell.pid).length === 0) return;
  await grace;
  for (const pid of sessionMembers(shell.pid)) killNow(pid);
}

/** The processes of the session that the shell leads. Only Linux tells them. */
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
    // It went by itself.
  }
}
